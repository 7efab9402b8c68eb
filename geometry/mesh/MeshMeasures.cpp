/*
 * Compares squared edge lengths, so that one square root at the end suffices; an edge shared by
 * several triangles is measured once for each of them.
 */
#include "geometry/mesh/MeshMeasures.h"

#include "krLinear/operations.h"

namespace krGeom {

double meshLongestEdge(const CompactMesh& mesh) {
  const MeshVertex* vertices = mesh.getVertices();
  double longest2 = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    for (int i = 0; i < 3; ++i) {
      longest2 = std::max(longest2, distance2(vertices[corners[i]].asPoint(),
                                              vertices[corners[(i + 1) % 3]].asPoint()));
    }
  }
  return std::sqrt(longest2);
}

}  // namespace krGeom
