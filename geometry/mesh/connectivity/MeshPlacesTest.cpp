#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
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

int numLoops(const CompactMesh& mesh) {
  SimpleMeshCache cache;
  const MeshPlaces places = MeshSeams(mesh).join();
  return cache.getBoundaries(meshJoinPlaces(mesh, places))->size();
}

// Whatever parts its picture has, a surface without its seams is what it is without a picture.
TEST(MeshSeams, JoinWhatTheyPart) {
  constexpr int kRings = 8;
  const CompactMesh ball = test::makeBall(kRings);  // open at its poles
  std::mt19937 random(1);
  for (const int numParts : {1, 2, 5, 1000}) {
    const auto part = [&](int) { return int(random() % numParts); };
    EXPECT_EQ(numLoops(test::makeSeams(ball, part)), 2);
  }

  // After a cut the vertices on both sides of it are alike.
  const auto sector = [&](int t) { return t / 2 % (2 * kRings) / 5; };
  const auto isUp = [&](int t) { return t < ball.getNumTriangles() / 2; };
  CompactMesh mesh = test::makeSeams(ball, [&](int t) { return sector(t) + 10 * isUp(t); });
  EXPECT_EQ(numLoops(mesh), 2);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    const float u = float(int(mesh.getUVs()[v].u) % 10);
    mesh.getUVs()[v].u = mesh.getSTs()[v].u = mesh.getColours()[v].r = u;
  }
  EXPECT_EQ(numLoops(mesh), 4);
}

// A tube with three sides, of which one corner lies on the next in the middle ring. If these were
// joined, the sides would have one edge there, and reduced or thickened the tube were no surface.
TEST(MeshSeams, DoNotJoinTheSidesOfNecks) {
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  for (int v = 0; v < 15; ++v) {
    const int ring = v / 3, next = v % 3 == 2 ? v - 2 : v + 1;
    const int corner = v == 7 ? 0 : v % 3;
    vertices.push_back({float(corner == 1), float(corner == 2), float(ring)});
    if (ring == 4) continue;
    triangles.push_back({{v, next, next + 3}});
    triangles.push_back({{v, next + 3, v + 3}});
  }
  CompactMesh tube(15, vertices.data(), nullptr, nullptr, nullptr);
  tube.copyTriangles(int(triangles.size()), triangles.data());
  tube.allocColourArray();
  const CompactMesh surface = meshJoinPlaces(tube, MeshSeams(tube).join());
  MeshManifoldResult result;
  meshManifold(surface, *SimpleMeshCache().getAdjTris(surface), result);
  EXPECT_TRUE(result.badEdges.isEmpty());
  EXPECT_EQ(numLoops(tube), 2);
}

}  // namespace
}  // namespace krGeom
