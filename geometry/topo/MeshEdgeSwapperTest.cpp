/*
 * Tries each veto alone on two triangles that share one edge, then the choice between the two
 * diagonals by a place where a vertex was. The table of cases goes through numSwaps at three
 * sizes, which builds the pair, runs one pass and checks the notice along with the count. The
 * second test calls isBetterSwapped directly and swaps nothing.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/topo/MeshEdgeSwapper.h"
#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

// Two triangles with the edge a-b between them.
int numSwaps(void (*veto)(TopoMeshEdge, bool&), krLinear::Point a, krLinear::Point b,
             krLinear::Point c, krLinear::Point d) {
  TopoMesh mesh;
  const TopoMeshVertex va = mesh.allocVertex(a), vb = mesh.allocVertex(b);
  mesh.allocTriangle(va, vb, mesh.allocVertex(c));
  mesh.allocTriangle(vb, va, mesh.allocVertex(d));
  meshTwin(mesh);
  test::TopoMeshListener listener(mesh);
  MeshEdgeSwapper swapper;
  if (veto) swapper.addVeto(veto);
  // One pass only: preserveFeatures and preventFoldover would let a flat convex pair be swapped
  // back, so repeated passes would not end.
  const int n = meshSwapEdgesOnce(mesh, swapper);
  EXPECT_EQ(listener.count, n > 0);
  return n;
}

TEST(MeshEdgeSwapper, Vetoes) {
  using Swapper = MeshEdgeSwapper;
  // The long diagonal faces two angles of about 143 degrees and the short one two of about 37, so
  // only the long one is swapped. In the square both sums are 180, a tie that the margin refuses.
  const struct {
    const char* name;
    void (*veto)(TopoMeshEdge, bool&);
    krLinear::Point a, b, c, d;
    int numSwaps;
  } cases[] = {
      {"nobody asked", nullptr, {-3, 0, 0}, {3, 0, 0}, {0, 1, 0}, {0, -1, 0}, 0},
      {"long diagonal",
       Swapper::minimizeOppositeAngleSum,
       {-3, 0, 0},
       {3, 0, 0},
       {0, 1, 0},
       {0, -1, 0},
       1},
      {"short diagonal",
       Swapper::minimizeOppositeAngleSum,
       {0, -1, 0},
       {0, 1, 0},
       {-3, 0, 0},
       {3, 0, 0},
       0},
      {"square", Swapper::minimizeOppositeAngleSum, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}, {1, 0, 0}, 0},
      {"flat", Swapper::preserveFeatures, {0, 0, 0}, {1, 1, 0}, {0, 1, 0}, {1, 0, 0}, 1},
      {"crease", Swapper::preserveFeatures, {0, 0, 0}, {1, 0, 0}, {0.5, 1, 0}, {0.5, 0, -1}, 0},
      {"not convex", Swapper::preventFoldover, {0, 0, 0}, {3, 0, 0}, {4, 1, 0}, {4, -1, 0}, 0},
      {"convex", Swapper::preventFoldover, {0, 0, 0}, {3, 0, 0}, {2, 1, 0}, {2, -1, 0}, 1},
      {"boundary", Swapper::preserveBoundary, {0, 0, 0}, {3, 0, 0}, {2, 1, 0}, {2, -1, 0}, 0},
  };
  const krLinear::Point o;
  for (const double size : {1.0, 1e-7, 1e7}) {
    for (const auto& c : cases) {
      EXPECT_EQ(numSwaps(c.veto, o + size * (c.a - o), o + size * (c.b - o), o + size * (c.c - o),
                         o + size * (c.d - o)),
                c.numSwaps)
          << c.name << " of size " << size;
    }
  }
}

TEST(MeshEdgeSwapper, KeepsTheRidgeWhereAVertexWas) {
  const krLinear::Point place;
  const auto isBetter = [&](krLinear::Point a, krLinear::Point b, krLinear::Point c,
                            krLinear::Point d) {
    TopoMesh mesh;
    const TopoMeshVertex va = mesh.allocVertex(a), vb = mesh.allocVertex(b);
    const TopoMeshFace face = mesh.allocTriangle(va, vb, mesh.allocVertex(c));
    mesh.allocTriangle(vb, va, mesh.allocVertex(d));
    meshTwin(mesh);
    // The edge must be the shared one, from a to b, as isBetterSwapped reads its twin without
    // testing for one.
    return MeshEdgeSwapper::isBetterSwapped(face.edge(), place);
  };
  // The ridge runs along x and is the longer diagonal.
  EXPECT_TRUE(isBetter({0, -1, -1}, {0, 1, -1}, {-3, 0, 0}, {3, 0, 0}));
  // The old edge passes through the place, so its sum is 0, against 6 + 6 = 12 for the new one.
  EXPECT_FALSE(isBetter({3, 0, 0}, {-3, 0, 0}, {0, -1, -1}, {0, 1, -1}));
  EXPECT_FALSE(isBetter({0, -1, 0}, {0, 1, 0}, {-3, 0, 0}, {3, 0, 0}));  // flat
  EXPECT_TRUE(isBetter({3, 0, 0}, {-3, 0, 0}, {0, -1, 0}, {0, 1, 0}));
}

}  // namespace
}  // namespace krGeom
