#pragma once

#include <span>

#include "krGeom/CompactMesh.h"
#include "krLinear/Line.h"

namespace krScene {

// Appends to `lines` where the planes cut the triangles of the mesh, as far as that lies above all
// the other planes. Each piece is a line strip of two new vertices, placed by `world`. An edge
// within a plane is drawn by the triangle below it. False, and no change, if there is no piece.
bool calculateOutlineForCompactMesh(std::span<const krLinear::Plane> planes,
                                    const krGeom::CompactMesh& mesh,
                                    const krLinear::AffineMatrix& world,
                                    krGeom::CompactMesh& lines);

}  // namespace krScene
