#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Where a mesh is no surface. It goes on over the seams of its normals, pictures and other
// channels.
struct MeshManifoldResult {
  BitVector badVertices;          // whose triangles fall into several fans
  kr::vector<MeshLine> badEdges;  // of more than two triangles, ascending, smaller vertex first
};

// Looks for bad vertices only if there is no bad edge.
void meshManifold(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                  MeshManifoldResult& result);

// One step of repair, by the result for the mesh as it is. Of the triangles on a bad edge the one
// stays that leads to the vertex with the most triangles, and with it the next one that is wound
// alike, if there is any. Without bad edges each bad vertex is doubled, with all its channels, for
// each fan but the first.
void meshMakeManifold(CompactMesh& mesh, const MeshAdjTris& adjacency,
                      const MeshManifoldResult& result);
void meshMakeManifold(CompactMesh& mesh);  // until the mesh is a surface

}  // namespace krGeom
