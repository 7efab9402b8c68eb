#pragma once

#include "krGeom/TopoMesh.h"
#include "krLinear/Line.h"

namespace krGeom {

// Cuts every face into quads, one at each corner: from its middle to the middles of its edges.
// Adds the new vertices to the list, first those in the faces.
void splitTopoMesh(TopoMesh& mesh, kr::vector<TopoMeshVertex>& newVertices);

// A sphere around the plane's origin: an octahedron whose faces are cut like that so many times.
// The caller deletes it.
TopoMesh* constructSubdividedOctahedron(const krLinear::ParamPlane& plane, int levels,
                                        double radius);

}  // namespace krGeom
