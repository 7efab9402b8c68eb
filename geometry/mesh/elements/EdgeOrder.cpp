#include "geometry/mesh/elements/EdgeOrder.h"

#include <algorithm>

namespace krGeom {

Array<MeshLine> triangleEdges(const CompactMesh& mesh) {
  Array<MeshLine> edges(3 * mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    for (int i = 0; i < 3; ++i) edges[3 * t + i] = {{corners[i], corners[(i + 1) % 3]}};
  }
  return edges;
}

// A counting sort by the smaller vertex leaves a few edges for each to be compared.
Array<int> sortEdges(int numVertices, Array<MeshLine>& edges) {
  Array<int> ends(numVertices + 1);
  for (MeshLine& edge : edges) {
    if (edge[0] > edge[1]) std::swap(edge[0], edge[1]);
    ++ends[edge[0] + 1];
  }
  for (int v = 0; v < numVertices; ++v) ends[v + 1] += ends[v];
  Array<int> order(edges.size());
  for (int i = 0; i < edges.size(); ++i) order[ends[edges[i][0]]++] = i;

  const auto less = [&](int a, int b) {
    const int difference = edges[a][1] - edges[b][1];
    return difference ? difference < 0 : a < b;
  };
  for (int v = 0, begin = 0; v < numVertices; begin = ends[v++]) {
    std::sort(order.begin() + begin, order.begin() + ends[v], less);
  }
  return order;
}

}  // namespace krGeom
