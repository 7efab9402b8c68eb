#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krGeom/adjacency.h"

// Boundary loops. They run with the winding of the triangles beside them, and none passes a vertex
// twice: holes that touch at a vertex come out as several loops.
namespace krGeom {

namespace Boundary {

// The vertex after v in the triangle; -1 when v is not in it.
int findEdge(int v, const MeshTriangle& triangle);
// Whether a triangle's edge runs from a to b.
bool hasEdge(const CompactMesh& mesh, const MeshAdjTris& adjacency, int a, int b);
// Whether a boundary edge starts at v, and where it ends.
bool walkBoundary(int v, int& next, const CompactMesh& mesh, const MeshAdjTris& adjacency,
                  const MeshAdjVertices& neighbours);

}  // namespace Boundary

// The loops begin at their lowest vertex and come in that order.
void meshComputeBoundary(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                         const MeshAdjVertices& neighbours, MeshBoundaries& out);

// Of the triangles that regionOfTriangle gives the region's number. The loops begin at vertices of
// the subset, in its order. A vertex with several regionsOfVertex lies where regions meet.
void meshComputeSubsetBoundary(const CompactMesh& mesh, const MeshSubset& subset, int region,
                               const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours,
                               const ArrayOfSets& regionsOfVertex, const Remap& regionOfTriangle,
                               MeshBoundaries& out);

// Each loop begins at its first half-edge in the mesh's list. Here a loop may pass a vertex twice.
void meshComputeBoundary(const TopoMesh& mesh, kr::vector<kr::vector<TopoMeshEdge>>& out);

}  // namespace krGeom
