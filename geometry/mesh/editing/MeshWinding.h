#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Turns surfaces over. Triangle normals follow.
namespace krGeom {

// All triangles, strips, fans and polygons.
void meshReverseWinding(CompactMesh& mesh, bool negateNormals);

// The selected triangles, with the normals of all their corners. Strips, fans and polygons stay.
void meshReverseSelectedWinding(CompactMesh& mesh);

// Selects, besides what is selected, the triangle and all that hang together with any of these by
// vertices, and turns them.
void meshReverseWinding(CompactMesh& mesh, const MeshAdjTris& adjacency, int triangle);

}  // namespace krGeom
