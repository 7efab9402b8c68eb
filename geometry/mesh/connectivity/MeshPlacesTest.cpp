#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/MeshCache.h"

namespace krGeom {
namespace {

TEST(MeshPlaces, AgreeWithTryingAllPairs) {
  std::mt19937 random(1);
  const float values[] = {0, -0.f, 1, 1e-30f, -2, NAN, INFINITY};
  for (const int n : {0, 1, 2, 500}) {
    CompactMesh mesh;
    mesh.resizeVertexArray(n);
    for (int i = 0; i < 3 * n; ++i) mesh.getVerticesRaw()[i] = values[random() % 7];
    const MeshPlaces places(mesh);
    bool areShared = false;
    for (int v = 0; v < n; ++v) {
      int first = 0;
      while (first < v && !(mesh.getVertices()[first] == mesh.getVertices()[v])) ++first;
      EXPECT_EQ(places(v), first);
      areShared |= first < v;
    }
    EXPECT_EQ(places.areShared(), areShared);
  }
}

using Edge = std::pair<int, int>;

// The open edges from place to place, and the number of their loops.
std::pair<std::set<Edge>, int> boundaryOf(const CompactMesh& mesh) {
  SimpleMeshCache cache;
  const MeshPlaces places(mesh);
  MeshBoundaries found;
  Array<int> oldLoops;
  meshJoinBoundaries(places, *cache.getBoundaries(mesh), found, &oldLoops);
  EXPECT_EQ(oldLoops.size(), found.getSequence().numIndices());
  std::set<Edge> edges;
  for (int i = 0; i < found.size(); ++i) {
    int last = found.getEnd(i)[-1];
    for (const int* v = found.getStart(i); v != found.getEnd(i); last = *v++) {
      EXPECT_TRUE(edges.insert({places(last), places(*v)}).second);
    }
  }
  return {edges, found.size()};
}

// Whatever parts its picture has, a surface has the boundaries that it has without one.
TEST(MeshPlaces, SeamsAreNoBoundary) {
  CompactMesh sheet = test::makeSheet(9);  // with two holes that touch at a corner
  const int n = sheet.getNumTriangles();
  std::vector<MeshTriangle> triangles;
  for (int t = 0; t < n; ++t) {
    const int square = t / 2;
    if (square != 2 * 8 + 2 && square != 3 * 8 + 3) triangles.push_back(sheet.getTriangles()[t]);
  }
  sheet.copyTriangles(int(triangles.size()), triangles.data());
  const CompactMesh shapes[] = {sheet, test::makeBall(6), test::makeSphere(2)};
  std::mt19937 random(1);
  for (const CompactMesh& shape : shapes) {
    for (const int numParts : {1, 2, 5, 1000}) {
      const CompactMesh mesh =
          test::makeSeams(shape, [&](int) { return int(random() % numParts); });
      const MeshPlaces places(mesh);
      const auto [edges, numLoops] = boundaryOf(mesh);
      const auto [expected, numExpected] = boundaryOf(meshJoinPlaces(mesh, places));
      EXPECT_EQ(edges, expected);
      EXPECT_EQ(numLoops, numExpected);
    }
  }
}

}  // namespace
}  // namespace krGeom
