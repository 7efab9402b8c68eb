#pragma once

#include "krGeom/records.h"

// Corners of a triangle are numbered 0 to 2; its edge i runs from corner i to the next one.
namespace krGeom {

inline int nextCorner(int corner) { return corner == 2 ? 0 : corner + 1; }
inline int previousCorner(int corner) { return corner == 0 ? 2 : corner - 1; }

// The first corner at which the vertex stands, -1 for none.
inline int cornerOf(const MeshTriangle& triangle, int vertex) {
  for (int i = 0; i < 3; ++i) {
    if (triangle[i] == vertex) return i;
  }
  return -1;
}

// The edge that runs from one vertex to the other, -1 for none.
inline int findDirectedEdge(const MeshTriangle& triangle, int from, int to) {
  for (int i = 0; i < 3; ++i) {
    if (triangle[i] == from && triangle[nextCorner(i)] == to) return i;
  }
  return -1;
}

// The edge between the two vertices, whichever way it runs; -1 for none.
inline int findEdge(const MeshTriangle& triangle, int a, int b) {
  const int edge = findDirectedEdge(triangle, a, b);
  return edge >= 0 ? edge : findDirectedEdge(triangle, b, a);
}

// In whatever order.
inline bool haveSameVertices(const MeshTriangle& a, const MeshTriangle& b) {
  return cornerOf(b, a[0]) >= 0 && cornerOf(b, a[1]) >= 0 && cornerOf(b, a[2]) >= 0;
}

inline bool repeatsVertex(const MeshTriangle& triangle) {
  return triangle[0] == triangle[1] || triangle[1] == triangle[2] || triangle[2] == triangle[0];
}

}  // namespace krGeom
