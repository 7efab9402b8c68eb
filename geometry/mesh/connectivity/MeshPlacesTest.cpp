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

// Closed at both ends, with a picture round it. The middle ring has some corners on each other:
// there the surface has a point or a line, also where the picture's seam ends.
TEST(MeshSeams, NarrowPlacesAreNoHoles) {
  constexpr int kRings = 5, kSides = 4, kColumns = kSides + 1;
  constexpr float kCorners[kSides][2] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
  constexpr int kMiddles[][kSides] = {{0, 0, 0, 0}, {0, 0, 2, 2}, {0, 1, 1, 0}, {0, 1, 2, 0}};
  for (const auto& middle : kMiddles) {
    CompactMesh mesh;
    mesh.resizeVertexArray(kRings * kColumns);
    mesh.allocUVArray();
    std::vector<MeshTriangle> triangles;
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      const int ring = v / kColumns, column = v % kColumns, side = column % kSides;
      const bool isEnd = ring == 0 || ring == kRings - 1;
      const auto& [x, y] = kCorners[isEnd ? 0 : ring == kRings / 2 ? middle[side] : side];
      mesh.getVertices()[v] = {x, y, float(ring)};
      mesh.getUVs()[v] = {float(column), float(ring)};
      if (ring == 0 || column == 0) continue;
      triangles.push_back({{v - kColumns - 1, v - kColumns, v}});
      triangles.push_back({{v - kColumns - 1, v, v - 1}});
    }
    mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_EQ(numLoops(mesh), 0) << middle[0] << middle[1] << middle[2] << middle[3];
  }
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
