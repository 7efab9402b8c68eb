/*
 * Merges the vertices of small meshes built in code and looks at their number, their order and the
 * remap. A square whose triangles share no vertices shows which channels keep vertices apart, and
 * that listeners hear only of real changes. A row of points with a checker of its own shows from
 * where a tolerance is measured. Random coordinates with signed zeros, infinities and NaN are
 * counted against a std::set, and an empty mesh has to pass as well.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// Two triangles of a square, each with corners of its own.
CompactMesh makeLooseSquare() {
  // Vertices 2 and 4 agree in everything. Vertices 1 and 5 share a place, as 0 equals -0, but
  // differ in their UVs.
  const MeshVertex vertices[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0},
                                 {1, 1, 0}, {0, 1, 0}, {1, 0, -0.f}};
  const MeshNormal normals[] = {{0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}, {0, 0, 1}};
  const MeshUV uvs[] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}, {0, 1}, {5, 5}};
  CompactMesh mesh(6, vertices, normals, uvs, nullptr);
  const MeshTriangle triangles[] = {{{0, 1, 2}}, {{3, 4, 5}}};
  mesh.copyTriangles(2, triangles);
  return mesh;
}

TEST(MeshCompact, ChannelsKeepVerticesApart) {
  krUtil::Progress progress;
  CompactMesh mesh = makeLooseSquare();
  const test::MeshListener listener(mesh);
  Remap remap;
  meshCompact(mesh, progress, remap);  // one corner differs in its UVs
  EXPECT_EQ(mesh.getNumVertices(), 5);
  EXPECT_EQ(remap(2), remap(4));
  EXPECT_NE(remap(1), remap(5));
  EXPECT_EQ(mesh.getVertices()[0], (MeshVertex{0, 0, 0}));
  EXPECT_EQ(mesh.getVertices()[1], (MeshVertex{0, 1, 0}));  // in ascending order
  // The places sort as (0,0,0), (0,1,0), twice (1,0,0), then (1,1,0), so old vertex 4 is now 1.
  EXPECT_EQ(mesh.getTriangles()[1][1], 1);
  EXPECT_EQ(listener.count, 1);
  meshCompact(mesh, progress, remap);
  EXPECT_EQ(remap(4), 4);
  EXPECT_EQ(listener.count, 1);  // nothing to merge

  // Each channel does so, whichever others there are. Only computed normals don't.
  const struct {
    // Changes vertex 5 alone. Vertices 2 and 4 merge in any case, so 5 are left if the channel
    // keeps 5 from 1, and 4 if not.
    void (*differ)(CompactMesh&);
    int numVertices;
  } cases[] = {
      {[](CompactMesh& m) { m.allocNormalArray(), m.getNormals()[5].x = 1; }, 5},
      {[](CompactMesh& m) { m.allocUVArray(), m.getUVs()[5].v = 1; }, 5},
      {[](CompactMesh& m) { m.allocSTArray(), m.getSTs()[5].v = 1; }, 5},
      {[](CompactMesh& m) { m.allocColourArray(), m.getColours()[5].a = 1; }, 5},
      {[](CompactMesh& m) { m.allocAttributes("heat", 1)->asFloat()[5] = 1; }, 5},
      {[](CompactMesh& m) {
         m.allocNormalArray(), m.getNormals()[5].x = 1;
         m.setNormalsComputed(true);
       },
       4},
  };
  for (const auto& c : cases) {
    mesh = makeLooseSquare();
    // The square's own normals and UVs go, or the UVs would already keep 1 and 5 apart in each
    // case.
    mesh.deleteNormals();
    mesh.deleteUVs();
    c.differ(mesh);
    meshCompact(mesh, progress, remap);
    EXPECT_EQ(mesh.getNumVertices(), c.numVertices) << &c - cases;
  }
}

TEST(MeshCompact, ToleranceCountsFromTheFirst) {
  struct Near : IMeshVertexEqualityChecker {
    bool equal(const float* a, const float* b) override { return std::abs(a[0] - b[0]) <= 1; }
  } nearby;
  CompactMesh mesh;
  mesh.resizeVertexArray(5);
  // The x are 0, 0.75, 1.5, 2.25 and 3. The third is 1.5 from the first and opens a group, and so
  // does the fifth, 1.5 from the third. Compared with their predecessors, all would become one.
  for (int v = 0; v < 5; ++v) mesh.getVertices()[v].x = 0.75f * float(v);
  krUtil::Progress progress;
  Remap remap;
  meshCompact(mesh, progress, remap, nearby);
  const int expected[] = {0, 0, 1, 1, 2};
  for (int v = 0; v < 5; ++v) EXPECT_EQ(remap(v), expected[v]);
}

TEST(MeshCompact, AnyNumbers) {
  // The fixed seed gives the same mesh in each run. Nine values allow 729 different places, so
  // 3000 vertices are bound to repeat some.
  std::mt19937 random(1);
  const float values[] = {-1, -0.f, 0, 1e-30f, 2, NAN, -NAN, INFINITY, -INFINITY};
  CompactMesh mesh;
  mesh.resizeVertexArray(3000);
  std::set<std::array<float, 3>> distinct;
  int numNaN = 0;
  for (int v = 0; v < 3000; ++v) {
    std::array<float, 3> p;
    for (float& x : p) x = values[random() % 9];
    mesh.getVertices()[v].set(p.data());
    // A NaN would break the order of the set, so these are counted by themselves, each as a vertex
    // that stays. The set takes 0 and -0 as one.
    if (p[0] != p[0] || p[1] != p[1] || p[2] != p[2])
      ++numNaN;
    else
      distinct.insert(p);
  }
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  EXPECT_EQ(mesh.getNumVertices(), int(distinct.size()) + numNaN);
  CompactMesh empty;
  meshCompact(empty, progress);
}

}  // namespace
}  // namespace krGeom
