/*
 * Compares the part found with a search over all pairs of vertices, on loose triangles, at radius
 * 0 and above.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshSurroundings.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

TEST(MeshSurroundings, HoldAllThatIsNear) {
  CompactMesh mesh = test::makeTriangleSoup(3000, 0.05f);
  BitVector listed(mesh.getNumVertices());
  for (const int v : {5, 100, 4000}) listed.setBit(v);
  // Vertex 7000 comes to lie on the listed vertex 100, so radius 0 must find its triangle too.
  mesh.getVertices()[7000] = mesh.getVertices()[100];
  mesh.getVertices()[100].z = mesh.getVertices()[7000].z = -0.0f;
  // A listed vertex without a proper place: its distances are NaN, so below v == w alone asks for
  // it.
  mesh.getVertices()[8000].x = NAN;
  listed.setBit(8000);
  for (const double radius : {0.0, 0.1}) {
    const MeshSurroundings found = findSurroundings(mesh, listed, radius);
    std::set<int> corners;
    for (int t = 0; t < found.mesh.getNumTriangles(); ++t) {
      for (const int v : found.mesh.getTriangles()[t].vertices) corners.insert(found.vertices[v]);
    }
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      bool isNear = false;
      for (int w = 0; w < mesh.getNumVertices(); ++w) {
        isNear |=
            listed.isBitSet(w) && (v == w || distance(mesh.getVertices()[v].asPoint(),
                                                      mesh.getVertices()[w].asPoint()) <= radius);
      }
      EXPECT_TRUE(!isNear || corners.contains(v)) << v;
    }
    // Returning the whole mesh would pass the check above, so the size is bounded too.
    EXPECT_LT(found.mesh.getNumTriangles(), radius > 0 ? 300 : 20);
  }
}

}  // namespace
}  // namespace krGeom
