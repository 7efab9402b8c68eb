#pragma once

#include <span>
#include <vector>

#include "krGeom/CompactMesh.h"
#include "krLinear/Line.h"

namespace krScene {

// All that lies above each of the planes; without any, everything.
using Corner = std::vector<krLinear::Plane>;

// Appends to `lines` where the planes cut the triangles of the mesh, as far as that lies above all
// the other planes, and in none of the corners that others cut off. All planes are given in the
// mesh's own coordinates; `world` then places the pieces. Each is a line strip of two new vertices.
// An edge within a plane is drawn by the triangle below it. False, and no change, if there is no
// piece.
bool calculateOutlineForCompactMesh(std::span<const krLinear::Plane> planes,
                                    const krGeom::CompactMesh& mesh,
                                    const krLinear::AffineMatrix& world, krGeom::CompactMesh& lines,
                                    std::span<const Corner> cutOff = {});

}  // namespace krScene
