#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// A part of a mesh for work that depends on nothing else, so that its time goes by that part.
struct MeshSurroundings {
  CompactMesh mesh;     // vertices, normals and triangles
  Array<int> vertices;  // their numbers in the whole mesh, ascending
};

// All triangles with a corner as near to a listed vertex as the radius, and a few more. With a
// radius of 0 these are at least the ones at the vertices' places. The rest of the mesh is only
// passed over.
MeshSurroundings findSurroundings(const CompactMesh& mesh, const BitVector& vertices,
                                  double radius);

}  // namespace krGeom
