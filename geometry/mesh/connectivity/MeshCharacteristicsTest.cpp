#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <numeric>
#include <random>
#include <span>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshCharacteristics.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

using testing::ElementsAre;

// Vertices on a curve that no plane holds four of.
CompactMesh makeMesh(int numVertices, const std::vector<MeshTriangle>& triangles) {
  CompactMesh mesh;
  mesh.resizeVertexArray(numVertices);
  mesh.allocColourArray();
  for (int v = 0; v < numVertices; ++v) {
    const float x = float(v) / 4;
    mesh.getVertices()[v] = {x, x * x, x * x * x};
    mesh.getColours()[v].r = float(v);
  }
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

MeshAdjTris adjacencyOf(const CompactMesh& mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  return adjacency;
}

MeshManifoldResult findFaults(const CompactMesh& mesh) {
  MeshManifoldResult result;
  meshManifold(mesh, adjacencyOf(mesh), result);
  return result;
}

TEST(MeshManifold, SurplusTrianglesGo) {
  // Three triangles on the edge 0-1; that to 4 leads to the least used vertex. One is selected.
  CompactMesh mesh = makeMesh(7, {{{0, 1, 2}}, {{1, 0, 3}}, {{0, 1, 4}}, {{1, 5, 2}}, {{0, 6, 3}}});
  mesh.getSelectedTriangles().resize(5);
  mesh.getSelectedTriangles().setBit(3);
  const MeshManifoldResult result = findFaults(mesh);
  ASSERT_EQ(result.badEdges.size(), 1);
  EXPECT_EQ(result.badEdges[0][1], 1);
  EXPECT_EQ(result.badVertices.numSet(), 0);
  meshMakeManifold(mesh);
  EXPECT_EQ(mesh.getNumTriangles(), 4);
  EXPECT_EQ(mesh.getNumVertices(), 6);
  EXPECT_TRUE(mesh.getSelectedTriangles().isBitSet(2));
  EXPECT_EQ(mesh.getColours()[mesh.getTriangles()[2][1]].r, 5);
}

TEST(MeshManifold, SolidsThatTouchStayOriented) {
  std::vector<MeshTriangle> triangles = {{{0, 1, 2}}, {{0, 1, 4}}, {{1, 0, 3}}, {{1, 0, 5}},
                                         {{0, 2, 3}}, {{1, 3, 2}}, {{0, 4, 5}}, {{1, 5, 4}}};
  std::vector<int> order = {0, 1, 2, 3};  // of those on the common edge
  do {
    std::vector<MeshTriangle> mixed = triangles;
    for (int i = 0; i < 4; ++i) mixed[i] = triangles[order[i]];
    CompactMesh mesh = makeMesh(6, mixed);
    meshMakeManifold(mesh);
    EXPECT_EQ(mesh.getNumTriangles(), 6);
    EXPECT_TRUE(meshOriented(mesh, adjacencyOf(mesh)));
  } while (std::next_permutation(order.begin(), order.end()));
}

TEST(MeshManifold, TouchingFansComeApart) {
  CompactMesh mesh = makeMesh(7, {{{0, 1, 2}}, {{0, 3, 4}}, {{0, 4, 1}}, {{5, 0, 6}}});
  ASSERT_EQ(findFaults(mesh).badVertices.numSet(), 1);
  meshMakeManifold(mesh);
  ASSERT_EQ(mesh.getNumVertices(), 8);
  EXPECT_EQ(mesh.getTriangles()[3][1], 7);
  EXPECT_EQ(mesh.getTriangles()[1][0], 0);
  EXPECT_EQ(mesh.getVertices()[7], mesh.getVertices()[0]);
  EXPECT_EQ(findFaults(mesh).badVertices.numSet(), 0);
}

// As where the normals change at each of four edges that meet, so that opposite triangles share a
// vertex.
TEST(MeshManifold, FansAreOneOverSeams) {
  for (const bool isWhole : {true, false}) {
    std::vector<MeshTriangle> triangles = {{{0, 2, 3}}, {{0, 4, 5}}, {{1, 3, 4}}, {{1, 5, 2}}};
    if (!isWhole) triangles.resize(2);
    CompactMesh mesh = makeMesh(6, triangles);
    mesh.getVertices()[1] = mesh.getVertices()[0];
    EXPECT_EQ(findFaults(mesh).badVertices.numSet(), isWhole ? 0 : 1);
  }
}

TEST(MeshManifold, EndsForAnyTriangles) {
  std::vector<std::vector<MeshTriangle>> cases = {{{{5, 3, 5}}, {{5, 3, 7}}},
                                                  {{{1, 1, 1}}, {{1, 1, 1}}, {{1, 2, 3}}},
                                                  {{{1, 1, 2}}, {{2, 1, 1}}}};
  std::mt19937 random(1);
  for (int i = 0; i < 200; ++i) {
    cases.emplace_back(20);
    for (MeshTriangle& t : cases.back()) {
      for (int& v : t.vertices) v = int(random() % 8);
    }
  }
  for (const auto& triangles : cases) {
    CompactMesh mesh = makeMesh(8, triangles);
    meshMakeManifold(mesh);
    const MeshManifoldResult result = findFaults(mesh);
    EXPECT_EQ(result.badVertices.numSet() + result.badEdges.size(), 0);
  }
}

// Two tetrahedra, the first inside out but for one face, beside a sheet.
TEST(MeshOrient, TurnsClosedPiecesOutwardEachByItself) {
  CompactMesh mesh = makeMesh(12, {{{0, 1, 2}},
                                   {{0, 3, 1}},
                                   {{1, 3, 2}},
                                   {{0, 3, 2}},
                                   {{4, 6, 5}},
                                   {{4, 5, 7}},
                                   {{5, 6, 7}},
                                   {{4, 7, 6}},
                                   {{8, 9, 10}},
                                   {{9, 10, 11}}});
  meshTurnOutward(mesh, adjacencyOf(mesh));
  const int* const corners = mesh.getTrianglesRaw();
  EXPECT_THAT(std::vector(corners, corners + 30),
              ElementsAre(0, 2, 1, 0, 1, 3, 1, 2, 3, 0, 3, 2,  //
                          4, 6, 5, 4, 5, 7, 5, 6, 7, 4, 7, 6,  //
                          8, 9, 10, 9, 10, 11));
}

TEST(MeshOrient, TurnsNeighbours) {
  CompactMesh mesh = makeMesh(6, {{{0, 1, 2}}, {{0, 3, 2}}, {{2, 3, 4}}, {{5, 1, 0}}});
  const test::MeshListener listener(mesh);
  const MeshAdjTris adjacency = adjacencyOf(mesh);
  EXPECT_FALSE(meshOriented(mesh, adjacency));
  EXPECT_TRUE(meshMakeOriented(mesh, adjacency));
  EXPECT_THAT(mesh.getTriangles()[1].vertices, ElementsAre(0, 2, 3));
  EXPECT_EQ(listener.count, 1);
  EXPECT_TRUE(meshMakeOriented(mesh, adjacency));
  EXPECT_EQ(listener.count, 1);

  // One that names a vertex twice has no winding, whichever way it is written.
  mesh = makeMesh(4, {{{0, 1, 0}}, {{0, 1, 2}}, {{0, 1, 3}}, {{2, 1, 1}}});
  mesh.allocTriangleNormalArray();
  std::fill_n(mesh.getTriangleNormals(), 4, MeshNormal{0, 0, 1});
  EXPECT_TRUE(meshMakeOriented(mesh, adjacencyOf(mesh)));
  EXPECT_THAT(mesh.getTriangles()[2].vertices, ElementsAre(0, 3, 1));
  EXPECT_EQ(mesh.getTriangleNormals()[2].z, -1);
  EXPECT_EQ(mesh.getTriangleNormals()[1].z, 1);

  // A band with a twist: the last triangle closes it the wrong way.
  CompactMesh band = makeMesh(5, {{{0, 1, 2}}, {{1, 3, 2}}, {{2, 3, 4}}, {{3, 0, 4}}, {{4, 0, 1}}});
  const MeshAdjTris ofBand = adjacencyOf(band);
  MeshOrient orient(band, ofBand);
  orient.orient();
  EXPECT_FALSE(orient.isOriented());
  EXPECT_FALSE(orient.isOrientable());
  EXPECT_GT(orient.getAffectedTriangles().numSet(), 0);
}

// Bodies around a line that have sides in common unless one is higher, each of six sheets that are
// wound one way or the other.
TEST(MeshOrient, TurnsSheetsOfBodiesThatTouch) {
  const CompactMesh box = test::makeBox({2, 2, 2});
  const int n = box.getNumVertices(), numTriangles = box.getNumTriangles();
  const auto makeBodies = [&](int numAround, const std::vector<float>& heights) {
    CompactMesh bodies;
    bodies.resizeVertexArray(int(heights.size()) * n);
    bodies.resizeTriangleArray(int(heights.size()) * numTriangles);
    const auto sideOf = [&](int body) {
      return std::polar(1.f, 2 * std::numbers::pi_v<float> * (body % numAround) / numAround);
    };
    for (int v = 0; v < bodies.getNumVertices(); ++v) {
      const MeshVertex& p = box.getVertices()[v % n];
      const std::complex<float> place = p.x * sideOf(v / n) + p.y * sideOf(v / n + 1);
      bodies.getVertices()[v] = {place.real(), place.imag(), p.z * heights[v / n]};
    }
    for (int t = 0; t < bodies.getNumTriangles(); ++t) {
      const auto [a, b, c] = box.getTriangles()[t % numTriangles].vertices;
      const int first = t / numTriangles * n;
      bodies.getTriangles()[t] = {{a + first, b + first, c + first}};
    }
    return bodies;
  };
  const auto sheetOf = [](int t) { return t / 8; };
  const auto volumeOf = [](const CompactMesh& mesh) {
    krLinear::Vector open;
    double volume = 0;
    for (const MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
      const auto at = [&](int i) { return mesh.getVertices()[t[i]].asPoint().asVector(); };
      open += cross(at(1) - at(0), at(2) - at(0));
      volume += cross(at(0), at(1)) * at(2) / 6;
    }
    EXPECT_LT(open.length(), 1e-9);
    return volume;
  };
  std::mt19937_64 random(8);
  for (int round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    const int numAround = 4 + round % 5;
    std::vector<float> heights(round % 2 ? 2 : numAround, 1);
    if (round % 4 < 2) std::ranges::generate(heights, [&] { return random() % 2 ? 1 : 1.5f; });
    const auto turned = random();
    CompactMesh mesh = test::makeSeams(makeBodies(numAround, heights), sheetOf);
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      MeshTriangle& corners = mesh.getTriangles()[t];
      if (turned >> sheetOf(t) & 1) std::swap(corners[1], corners[2]);
    }
    CompactMesh outward = mesh;
    EXPECT_TRUE(meshMakeOriented(mesh, adjacencyOf(mesh)));
    volumeOf(mesh);  // closed, though bodies may stay inside out
    EXPECT_EQ(meshTurnOutward(outward, adjacencyOf(outward)).numSet(), outward.getNumTriangles());
    const double area = 4 * std::sin(2 * std::numbers::pi / numAround);
    EXPECT_NEAR(volumeOf(outward), 2 * area * std::reduce(heights.begin(), heights.end()), 1e-4);
  }
}

TEST(MeshDihedral, FoldsOfABox) {
  // Two squares that meet at a right angle.
  const MeshVertex vertices[] = {{0, 0, 0}, {1, 0, 0},  {1, 1, 0},
                                 {0, 1, 0}, {1, 0, -1}, {1, 1, -1}};
  CompactMesh mesh(6, vertices, nullptr, nullptr, nullptr);
  const MeshTriangle triangles[] = {
      {{0, 1, 2}}, {{0, 2, 3}}, {{1, 4, 5}}, {{1, 5, 2}}, {{0, 3, 0}}};
  mesh.copyTriangles(5, triangles);
  const MeshAdjTris adjacency = adjacencyOf(mesh);
  EXPECT_NEAR(meshMaxDihedralAngle(mesh, adjacency), std::numbers::pi / 2, 1e-9);
  MeshDihedralAnglesResult result;
  for (const auto& [limit, found] : {std::pair(89.0, 0), std::pair(90.1, 1), std::pair(180.0, 3)}) {
    meshFindAnglesLessThan(mesh, adjacency, limit, result);
    EXPECT_EQ(result.edges.size(), found) << limit;
  }
  meshFindAnglesLessThan(mesh, adjacency, 90.1, result);
  kr::vector<int> tris;
  result.getAdjacentTriangles(mesh, adjacency, tris);
  EXPECT_EQ(tris, (kr::vector<int>{0, 3}));
}

TEST(MeshDuplicates, AreFoundAndRemoved) {
  CompactMesh mesh = makeMesh(7, {{{0, 1, 2}}, {{3, 3, 4}}, {{2, 0, 1}}, {{4, 5, 6}}, {{0, 2, 1}}});
  mesh.getVertices()[6] = mesh.getVertices()[5];
  MeshDuplicateTrisResult result;
  EXPECT_TRUE(meshDuplicateTris(mesh, result));
  EXPECT_THAT(result.duplicates, ElementsAre(2, 4));
  EXPECT_THAT(result.repeatedVertices, ElementsAre(1));
  EXPECT_THAT(result.coincidentCorners, ElementsAre(3));
  meshRemoveDuplicateTris(mesh, adjacencyOf(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 1);
  EXPECT_EQ(mesh.getNumVertices(), 3);
  EXPECT_FALSE(meshDuplicateTris(mesh, result));
}

TEST(MeshDuplicates, VerticesFollowTheStrips) {
  for (const auto& [window, numVertices] : {std::pair(0, 14), std::pair(3, 11), std::pair(99, 8)}) {
    CompactMesh mesh = makeMesh(8, {{{0, 1, 7}}});
    meshRemapStripsAndFans(mesh, window);
    ASSERT_EQ(mesh.getNumTriangles(), 1);
    mesh.getPolys() = MeshSequence({{0, 6, 7}});
    mesh.getTriStrips() = MeshSequence({{5, 4, 3, 2}, {3, 2, 1, 5}});
    mesh.getTriFans() = MeshSequence({{0, 1, 2, 1}});
    mesh.getLineStrips() = MeshSequence({{5, 1, 7}});
    CompactMesh expected = mesh;
    expected.deleteTriangles();
    expected.deletePolys();
    expected.fullyPopulateTriangleArray();
    meshRemapStripsAndFans(mesh, window);
    EXPECT_EQ(mesh.getNumVertices(), numVertices);
    ASSERT_EQ(mesh.getNumTriangles(), 6);
    for (int i = 0; i < 18; ++i) {
      const int vertex = mesh.getTrianglesRaw()[i];
      EXPECT_EQ(mesh.getColours()[vertex].r, expected.getTrianglesRaw()[i]);
    }
    ASSERT_EQ(mesh.getNumLineStripPoints(), 3);
    EXPECT_EQ(mesh.getColours()[mesh.getLineStripPoints()[1]].r, 1);
    EXPECT_EQ(mesh.getColours()[mesh.getLineStripPoints()[2]].r, 7);
    ASSERT_EQ(mesh.getNumPolyPoints(), 3);
    EXPECT_EQ(mesh.getColours()[mesh.getPolyPoints()[1]].r, 6);
  }
}

TEST(MeshComponents, ByVerticesOrByEdges) {
  const CompactMesh mesh = makeMesh(9, {{{0, 1, 2}}, {{6, 7, 8}}, {{2, 3, 4}}});
  Array<int> labels;
  EXPECT_EQ(meshComponents(mesh, adjacencyOf(mesh), &labels), 2);
  EXPECT_THAT(labels, ElementsAre(0, 0, 0, 0, 0, -1, 1, 1, 1));

  TopoMesh half;
  kr::vector<TopoMeshVertex> v;
  for (int i = 0; i < 6; ++i) v.append(half.allocVertex({double(i), double(i * i), 0}));
  half.allocTriangle(v[0], v[1], v[2]);
  half.allocTriangle(v[2], v[1], v[3]);
  half.allocTriangle(v[3], v[4], v[5]);
  meshTwin(half);
  EXPECT_EQ(meshComponents(half), 2);
}

// Nothing may look at all triangles of the hub again for each of them.
TEST(MeshComponents, LargeFansAreQuick) {
  constexpr int kSize = 50000;
  std::vector<MeshTriangle> fan(kSize);
  for (int i = 0; i < kSize; ++i) fan[i] = {{0, i + 1, i + 2}};
  fan.push_back({{0, 1, 2}});  // the first three lie on one edge
  fan.push_back({{0, 1, 2}});
  CompactMesh mesh = makeMesh(kSize + 2, fan);
  EXPECT_EQ(meshComponents(mesh, adjacencyOf(mesh), nullptr), 1);
  meshMakeManifold(mesh);
  EXPECT_EQ(mesh.getNumTriangles(), kSize);
  EXPECT_TRUE(meshMakeOriented(mesh, adjacencyOf(mesh)));
}

TEST(MeshCharacteristics, RemembersAnswers) {
  const CompactMesh clean = makeMesh(4, {{{0, 1, 2}}, {{0, 3, 1}}, {{1, 3, 2}}, {{2, 3, 0}}});
  MeshCharacteristics good(clean);
  EXPECT_TRUE(good.checkGoodTriangles() && good.checkManifold() && good.checkOriented());
  EXPECT_TRUE(good.checkNonIntersecting() && good.checkGoodAngles(0.01));
  EXPECT_EQ(good.getTestsPassed(), 63);
  EXPECT_FALSE(good.checkGoodAngles(179));
  EXPECT_GT(good.getNumFoldedTriangles(), 0);
  good.reset(MeshCharacteristics::kGoodTriangles);
  EXPECT_GT(good.getNumFoldedTriangles(), 0);
  EXPECT_EQ(good.getTestsPerformed(), 30);

  // Two corners at one place, and two triangles that cross.
  const MeshVertex vertices[] = {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {1, 1, -1}, {1, 1, 1},
                                 {2, 0, 0}, {7, 7, 7}, {7, 7, 7}, {8, 8, 9}};
  CompactMesh bad(9, vertices, nullptr, nullptr, nullptr);
  const MeshTriangle triangles[] = {{{0, 1, 2}}, {{6, 7, 8}}, {{3, 4, 5}}};
  bad.copyTriangles(3, triangles);
  for (const bool goodFirst : {true, false}) {
    MeshCharacteristics checks(bad);
    EXPECT_EQ(checks.getNumBadTriangles(), 0);
    EXPECT_TRUE(!goodFirst || !checks.checkGoodTriangles());
    EXPECT_TRUE(checks.checkTopoGoodTriangles());
    EXPECT_FALSE(checks.checkGoodTriangles());
    EXPECT_EQ(checks.getNumBadTriangles(), 1);
    EXPECT_FALSE(checks.checkNonIntersecting());
    EXPECT_EQ(checks.getIntersectingTriangles().numSet(), 2);
    EXPECT_TRUE(checks.getIntersectingTriangles().isBitSet(2));
  }
}

// They cross along a line of 0.1, and each reaches 0.05 through the other's plane. What lies far
// away from them must not count.
TEST(MeshCharacteristics, ToleratesTrianglesThatHardlyCross) {
  for (const float size : {1.f, 1e-7f}) {
    MeshVertex vertices[] = {{-1, 0, 0},          {1, 0, 0},         {0, -0.1f, -1},
                             {-1, -0.01f, -0.6f}, {1, -0.01f, 0.4f}, {0, 0.09f, 0.9f},
                             {1000, 0, 0},        {1001, 0, 0},      {1000, 1, 0}};
    for (MeshVertex& p : vertices) p = {size * p.x, size * p.y, size * p.z};
    CompactMesh mesh(9, vertices, nullptr, nullptr, nullptr);
    const MeshTriangle triangles[] = {{{0, 1, 2}}, {{3, 4, 5}}, {{6, 7, 8}}};
    mesh.copyTriangles(3, triangles);
    MeshCharacteristics checks(mesh);
    EXPECT_FALSE(checks.checkNonIntersecting());
    EXPECT_FALSE(checks.checkNonIntersecting(0.009));
    EXPECT_TRUE(checks.checkNonIntersecting(0.011));
  }
}

}  // namespace
}  // namespace krGeom
