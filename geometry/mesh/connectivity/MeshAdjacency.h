#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Who touches whom in the triangles of a mesh. All indices of the triangles must be those of
// vertices; triangles that name one twice are let pass.
namespace krGeom {

void meshAdjTris(const CompactMesh& mesh, MeshAdjTris& out);

// In the order in which the vertex's triangles name them. A vertex of a manifold mesh lies on the
// boundary just when it has more of them than triangles.
void meshAdjVertices(const CompactMesh& mesh, const MeshAdjTris& adjacency, MeshAdjVertices& out);

// Edge after edge from the first corner on, ascending at each: all triangles with the same edge,
// whichever way it runs there. Two triangles that share two edges name each other twice.
void meshTriAdjTris(const CompactMesh& mesh, MeshTriAdjTris& out);

// The edges that no other triangle has: number 3 t + i runs from corner i of triangle t to the
// next.
BitVector meshBorderEdges(const CompactMesh& mesh, const MeshTriAdjTris& adjacency);

// The end of an edge that has fewer triangles. Looking for the edge's triangles there is quick even
// if the other end is the hub of a large fan.
inline int quietEnd(const MeshAdjTris& adjacency, int a, int b) {
  return adjacency.numTris(b) < adjacency.numTris(a) ? b : a;
}

// Another triangle, the lowest, that holds both ends of an edge of `triangle`, and the corner at
// which the second of them stands there. Without one the corner is -1 and adjTri keeps its value.
bool getSharedEdgeAdjacentTriangle(const int& triangle, int edge, const MeshTriangle* triangles,
                                   const MeshAdjTris& adjacency, int& adjTri, int& adjCorner);

// Puts a vertex's triangles into the order in which they lie around it, against their winding,
// from the first one on. An open fan comes out whole if that one is its end.
void sortAdjTris(int vertex, int numTris, const int* tris, const MeshTriangle* triangles,
                 kr::vector<int>& out);

}  // namespace krGeom
