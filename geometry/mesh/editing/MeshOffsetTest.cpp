#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <memory>
#include <numbers>
#include <random>
#include <span>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshCharacteristics.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/editing/MeshOffset.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshUnite.h"
#include "geometry/mesh/repair/TestBodies.h"
#include "geometry/plane/TriangulatePolygon.h"

namespace krGeom {
namespace {

class MeshOffsetTest : public testing::Test {
 protected:
  MeshOffset offset(double distance) {
    m_octree = m_cache.getOctree(m_mesh, 0);
    m_boundaries = m_cache.getBoundaries(m_mesh);
    m_adjacency = m_cache.getAdjTris(m_mesh);
    return MeshOffset(m_mesh, *m_octree, *m_boundaries, *m_adjacency, distance);
  }
  // Sheets of 2 by 2, all seen from above.
  void stackSheets(const std::vector<float>& heights) {
    std::vector<CompactMesh> sheets(heights.size(), test::makeSheet(3));
    kr::list<MeshPlacement> parts;
    for (size_t i = 0; i < heights.size(); ++i) {
      sheets[i].deleteNormals();
      for (MeshVertex& p : std::span(sheets[i].getVertices(), 9)) p.z = heights[i];
      parts.append({{}, &sheets[i]});
    }
    meshConcatenate(m_mesh, parts, nullptr, nullptr);
  }
  // Parts that share corners become one piece.
  void joinPlaces() {
    const MeshPlaces places(m_mesh);
    for (MeshTriangle& corners : std::span(m_mesh.getTriangles(), m_mesh.getNumTriangles()))
      corners = places(corners);
  }
  static double volume(const CompactMesh& mesh) {
    kr::list<kr::Reference<CompactMesh>> solids;
    solids.append(new CompactMesh(mesh));
    return MeshMassCalculator(solids).calculateVolume();
  }
  // How far the middle of a triangle is from the mesh, at most.
  double farthestMiddle(const CompactMesh& offset) {
    const MeshClosestPoint closest(m_mesh, *m_octree, *m_cache.getOctreeTris(m_mesh));
    double farthest = 0;
    for (const MeshTriangle& corners : std::span(offset.getTriangles(), offset.getNumTriangles())) {
      const auto at = [&](int i) { return offset.getVertices()[corners[i]].asPoint(); };
      const krLinear::Point middle = at(0) + (at(1) - at(0) + (at(2) - at(0))) / 3;
      farthest = std::max(farthest, closest.compute(middle, nullptr));
    }
    return farthest;
  }

  CompactMesh m_mesh;
  SimpleMeshCache m_cache;
  kr::Reference<Octree> m_octree;
  kr::Reference<MeshBoundaries> m_boundaries;
  kr::Reference<MeshAdjTris> m_adjacency;
};

TEST_F(MeshOffsetTest, ThickensASheet) {
  m_mesh = test::makeSheet(2);
  m_mesh.deleteNormals();
  m_mesh.allocUVArray();
  m_mesh.getUVs()[3] = {7, 8};
  MeshOffset offset = this->offset(1);
  Array<int> vertexMap, offsetIndex;
  for (int round = 0; round < 2; ++round) {
    const std::unique_ptr<CompactMesh> shell(offset.calculate(vertexMap, offsetIndex));
    EXPECT_EQ(shell->getNumVertices(), 8);
    EXPECT_EQ(shell->getNumTriangles(), 12);
    EXPECT_NEAR(volume(*shell), 1, 1e-6);
    const int copy = offsetIndex[3];
    EXPECT_TRUE(shell->getVertices()[copy] == (MeshVertex{1, 1, -1}));
    EXPECT_TRUE(shell->getVertices()[vertexMap[3]] == (MeshVertex{1, 1, 0}));
    EXPECT_EQ(shell->getUVs()[copy].v, 8);
  }
  const std::unique_ptr<CompactMesh> copy(offset.calculate(false));
  EXPECT_EQ(copy->getNumVertices(), 4);
  EXPECT_EQ(copy->getNumTriangles(), 2);
  EXPECT_EQ(copy->getNormals()[0].z, -1);
}

// Sheets with normals keep them. So do their walls, which meet at right angles.
TEST_F(MeshOffsetTest, RimsOfPanesAreSharp) {
  m_mesh = test::makeSheet(3);
  for (const bool isComputed : {false, true}) {
    m_mesh.setNormalsComputed(isComputed);
    const std::unique_ptr<CompactMesh> pane(offset(1).calculate(true));
    for (const MeshTriangle& corners : std::span(pane->getTriangles(), pane->getNumTriangles())) {
      const krLinear::Normal normal = meshTriNormal(pane->getVerticesRaw(), corners.vertices);
      for (const int v : corners.vertices) {
        EXPECT_GT(normal * krLinear::VectorFlt(pane->getNormals()[v]), 0.999) << isComputed;
      }
    }
    EXPECT_EQ(m_cache.getBoundaries(meshJoinPlaces(*pane, MeshSeams(*pane).join()))->size(), 0);
  }
}

// As cuts through scans leave them. The copy of its tip must not lie on it.
TEST_F(MeshOffsetTest, NeedlesThatAreTurnedOverAreThickenedLikeTheRest) {
  constexpr MeshVertex kVertices[] = {{0, 0, 0}, {1, 0, 0}, {0.5f, 1, 0}, {0.5f, 0.001f, 0}};
  constexpr MeshTriangle kTriangles[] = {{{0, 1, 2}}, {{1, 0, 3}}};
  m_mesh = CompactMesh(4, kVertices, nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(2, kTriangles);
  Array<int> vertexMap, offsetIndex;
  for (const double distance : {0.8, -0.8}) {
    const std::unique_ptr<CompactMesh> shell(offset(distance).calculate(vertexMap, offsetIndex));
    ASSERT_GE(offsetIndex[3], 0);
    EXPECT_NEAR(shell->getVertices()[offsetIndex[3]].z, -distance, 0.01);
  }
}

// Blocks stand on a plate. Where the copy of one's foot has moved, it lies beyond a long triangle.
TEST_F(MeshOffsetTest, LongTrianglesGoRoundWhatStandsBesideThem) {
  constexpr MeshVertex kVertices[] = {{18, 1.8f, 9},    {61.5f, 19.2f, 0}, {-3, 0, 9},
                                      {19.5f, 5.2f, 0}, {17, 4.8f, 0},     {0.5f, 1, 0},
                                      {0.5f, 0.4f, 0},  {0.5f, 0, 0}};
  constexpr MeshTriangle kTriangles[] = {{{3, 4, 0}}, {{6, 1, 5}}, {{7, 1, 6}},
                                         {{4, 1, 7}}, {{3, 1, 4}}, {{6, 2, 7}}};
  m_mesh = CompactMesh(8, kVertices, nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(6, kTriangles);
  const std::unique_ptr<CompactMesh> copy(offset(-0.7).calculate(false));
  for (const MeshTriangle& corners : std::span(copy->getTriangles(), copy->getNumTriangles()))
    EXPECT_LT(meshTriNormal(copy->getVerticesRaw(), corners.vertices).z, 0.5);
}

TEST_F(MeshOffsetTest, HollowsASphere) {
  m_mesh = test::makeSphere(4);
  const std::unique_ptr<CompactMesh> shell(offset(0.5).calculate(true));
  EXPECT_EQ(shell->getNumVertices(), 2 * m_mesh.getNumVertices());
  EXPECT_NEAR(volume(*shell), 7 / 8.0 * volume(m_mesh), 0.01);
}

// As rough scans have them. The copies of their sides meet far inside.
TEST_F(MeshOffsetTest, BelowThinTipsTheCopyStaysBesideTheSurface) {
  for (int height = 1; height <= 12; ++height) {
    m_mesh = test::makeSphere(4);
    MeshVertex& tip = m_mesh.getVertices()[0];
    const double scale = 1 + 0.1 * height;
    tip.set(tip.x * scale, tip.y * scale, tip.z * scale);
    const std::unique_ptr<CompactMesh> copy(offset(0.1).calculate(false));
    EXPECT_LT(farthestMiddle(*copy), 0.2) << height;
  }
}

// Triangles with two corners at one place must not lose one of them: the copy would be open there.
TEST_F(MeshOffsetTest, StaysClosedWhereTrianglesAreCollapsed) {
  for (int corner = 0; corner < 3; ++corner) {
    m_mesh = test::makeSphere(2);
    const MeshTriangle& collapsed = m_mesh.getTriangles()[0];
    m_mesh.getVertices()[collapsed[corner]] = m_mesh.getVertices()[collapsed[(corner + 1) % 3]];
    m_cache.clear();
    const std::unique_ptr<CompactMesh> shell(offset(0.1).calculate(true));
    EXPECT_EQ(m_cache.getBoundaries(*shell)->size(), 0) << corner;
  }
}

// Also at edges and corners the walls are as thick as asked for, however few vertices there are. A
// plate that is thinner than its walls becomes solid.
TEST_F(MeshOffsetTest, WallsOfBoxesAreExact) {
  const struct {
    double height, distance, volume;
  } cases[] = {{40, 2, 64000 - 36 * 36 * 36}, {40, -2, 44 * 44 * 44 - 64000}, {1, 0.8, 1600}};
  for (const auto& c : cases) {
    m_mesh = test::makeBox({1, 1, 1});
    for (int v = 0; v < 8; ++v) {
      MeshVertex& p = m_mesh.getVertices()[v];
      p = {40 * p.x, 40 * p.y, float(c.height) * p.z};
    }
    m_cache.clear();
    const std::unique_ptr<CompactMesh> shell(offset(c.distance).calculate(true));
    EXPECT_NEAR(std::abs(volume(*shell)), c.volume, 1e-5 * c.volume) << c.distance;
  }
}

// The hollow of a gable roof is a smaller one. Its eaves are sharp, and the copies there go far.
TEST_F(MeshOffsetTest, RoofsOfAnyPitchAreHollow) {
  constexpr double kWidth = 10, kLength = 12, kWall = 0.2;
  for (const double pitch : {20, 30, 39, 50}) {
    const double slope = std::tan(pitch * std::numbers::pi / 180), height = kWidth / 2 * slope;
    const auto area = [&](double width) { return width * width * slope / 4; };
    const float w = kWidth, l = kLength, h = float(height);
    const MeshVertex vertices[] = {{0, 0, 0}, {w, 0, 0}, {w / 2, 0, h},
                                   {0, l, 0}, {w, l, 0}, {w / 2, l, h}};
    constexpr MeshTriangle kTriangles[] = {{{0, 1, 2}}, {{3, 5, 4}}, {{0, 3, 4}}, {{0, 4, 1}},
                                           {{1, 4, 5}}, {{1, 5, 2}}, {{0, 2, 5}}, {{0, 5, 3}}};
    m_mesh = CompactMesh(6, vertices, nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(8, kTriangles);
    m_cache.clear();
    const double inside = kWidth - 2 * kWall / std::tan(pitch * std::numbers::pi / 360);
    const double expected = area(inside) * (kLength - 2 * kWall);
    const std::unique_ptr<CompactMesh> hollow(offset(kWall).calculate(false));
    EXPECT_NEAR(-volume(*hollow), expected, 1e-4 * expected) << pitch;
  }
}

// Of rectangles above each other, the first and the last filled. Each has half its two lengths and
// a height.
CompactMesh makeStack(const std::vector<std::array<double, 3>>& rectangles) {
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles{{{0, 2, 1}}, {{0, 3, 2}}};
  for (const auto& [x, y, z] : rectangles) {
    const int first = int(vertices.size());
    for (const auto& [sideX, sideY] : {std::pair(-1, -1), {1, -1}, {1, 1}, {-1, 1}})
      vertices.push_back({float(sideX * x), float(sideY * y), float(z)});
    for (int i = 0; first > 0 && i < 4; ++i) {
      const int a = first + i, b = first + (i + 1) % 4;
      triangles.insert(triangles.end(), {{{a - 4, b - 4, b}}, {{a - 4, b, a}}});
    }
  }
  const int last = int(vertices.size()) - 4;
  triangles.insert(triangles.end(), {{{last, last + 1, last + 2}}, {{last, last + 2, last + 3}}});
  CompactMesh mesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// The profile lies in the plane of x and z.
CompactMesh makePrism(const kr::vector<krLinear::Point>& profile, double length) {
  const int n = profile.size();
  std::vector<MeshVertex> vertices;
  for (const double y : {0.0, length}) {
    for (const krLinear::Point& p : profile) vertices.push_back({float(p.x), float(y), float(p.z)});
  }
  kr::vector<int> side;
  triangulatePolygon(profile, side);
  std::vector<MeshTriangle> triangles;
  for (int i = 0; i < side.size(); i += 3) {
    const int a = side[i], b = side[i + 1], c = side[i + 2];
    triangles.insert(triangles.end(), {{{a, b, c}}, {{n + b, n + a, n + c}}});
  }
  for (int a = 0; a < n; ++a) {
    const int b = (a + 1) % n;
    triangles.insert(triangles.end(), {{{b, a, n + a}}, {{b, n + a, n + b}}});
  }
  CompactMesh mesh(2 * n, vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// Its section is half a square. With ends sawn off aslant, a sharp edge is the longest side of the
// narrow triangles beside it, as it would be of needles.
TEST_F(MeshOffsetTest, LongBarsAreHollowBesideSharpEdges) {
  constexpr double kWidth = 7, kLength = 800, kWall = 1.2;
  m_mesh = makePrism({{0, 0, 0}, {kWidth, 0, 0}, {0, 0, kWidth}}, kLength);
  for (int v = 0; v < 6; ++v) {
    MeshVertex& p = m_mesh.getVertices()[v];
    p.y += p.y > 0 ? p.x : -p.x;
  }
  const double width = kWidth - kWall * (2 + std::numbers::sqrt2);
  const double length = kLength + 2 * (kWall + width / 3 - kWall * std::numbers::sqrt2);
  const double expected = width * width / 2 * length;
  const std::unique_ptr<CompactMesh> hollow(offset(kWall).calculate(false));
  EXPECT_NEAR(-volume(*hollow), expected, 1e-4 * expected);
}

// There the first place of a copy is beyond the wall, and its right one far from the rim.
TEST_F(MeshOffsetTest, BodiesWithThinRimsAreHollow) {
  const struct {
    const char* name;
    std::vector<std::array<double, 3>> body, hollow;
    double wall;
  } cases[] = {
      {"a low lid",
       {{6, 5, 0}, {6, 5, 0.3}, {1.2, 0.2, 2.3}},
       {{5.72, 4.72, 0.2}, {1.16, 0.16, 2.1}},
       0.2},
      {"a tray",
       {{30, 25, 0}, {30, 25, 40}, {28.8, 23.8, 40}, {28.8, 23.8, 36}},
       {{28, 23, 2}, {28, 23, 34}},
       2},
      {"a knob on a rod",
       {{0.03, 0.03, 0}, {0.03, 0.03, 30}, {0.03, 0.03, 60}, {2.8, 2.8, 60}, {2.8, 2.8, 68}},
       {{1.8, 1.8, 61}, {1.8, 1.8, 67}},
       1},
  };
  for (const auto& c : cases) {
    m_mesh = makeStack(c.body);
    m_cache.clear();
    const std::unique_ptr<CompactMesh> inside(offset(c.wall).calculate(false));
    const double expected = volume(makeStack(c.hollow));
    EXPECT_NEAR(-volume(*inside), expected, 1e-3 * expected) << c.name;
  }
}

// Open at both ends. Its sides, continued, have the distance from each other far outside of it.
TEST_F(MeshOffsetTest, CopiesOfThinTubesStayInThem) {
  CompactMesh tube = makeStack({{0.6, 0.6, 0}, {0.5, 0.5, 12}});
  m_mesh = tube;
  m_mesh.copyTriangles(8, tube.getTriangles() + 2);
  const std::unique_ptr<CompactMesh> copy(offset(1).calculate(false));
  for (const MeshVertex& p : std::span(copy->getVertices(), copy->getNumVertices()))
    EXPECT_LE(std::max(std::abs(p.x), std::abs(p.z - 6) - 6), 0.6);
}

// The sides of the rib, continued, have the distance from each other in the block, far from its
// end.
TEST_F(MeshOffsetTest, RibsOnBlocksLeaveTheirHollows) {
  const kr::vector<krLinear::Point> profile = {{0, 0, -0.25}, {0, 0, -1.25}, {8, 0, -1.5},
                                               {8, 0, -4},    {18, 0, -4},   {18, 0, 10},
                                               {8, 0, 10},    {8, 0, 0}};
  m_mesh = makePrism(profile, 23);
  const std::unique_ptr<CompactMesh> hollow(offset(1).calculate(false));
  EXPECT_NEAR(std::abs(volume(*hollow)), 8 * 12 * 21, 1);
}

// The first places of copies at the pot's rim are in the lid.
TEST_F(MeshOffsetTest, PotsKeepTheirDistanceFromLidsThatLieOnThem) {
  CompactMesh pot = makeStack({{10, 8, 0}, {10, 8, 20}, {7, 5, 20}, {7, 5, 3}});
  CompactMesh lid = makeStack({{12, 10, 20}, {12, 10, 25}});
  meshConcatenate(m_mesh, {{{}, &pot}, {{}, &lid}}, nullptr, nullptr);
  const std::unique_ptr<CompactMesh> copies(offset(-1).calculate(false));
  EXPECT_NEAR(std::abs(volume(*copies)), 22 * 18 * 20 - 12 * 8 * 15 + 26 * 22 * 7, 1);
}

// Its rim leads inwards and back again. At its corners sides face each other in all directions.
TEST_F(MeshOffsetTest, WallsBelowRimsWithoutThicknessAreThickened) {
  m_mesh = makeStack({{20, 20, 0}, {20, 20, 40}, {15, 15, 40}, {20, 20, 40}, {19, 19, 1}});
  for (MeshTriangle& corners : std::span(m_mesh.getTriangles(), m_mesh.getNumTriangles()))
    for (int& v : corners.vertices) v = v >= 12 && v < 16 ? v - 8 : v;
  const std::unique_ptr<CompactMesh> shell(offset(-0.5).calculate(true));
  EXPECT_GT(std::abs(volume(*shell)), 41 * 41 * 41 - 40 * 40 * 40);
}

// As layers of clothes have it: a sheet between sides that face each other faces like one of them.
TEST_F(MeshOffsetTest, SheetsWithinThinWallsLeaveNoGaps) {
  stackSheets({0, -0.65f, -1.3f});
  for (MeshTriangle& corners : std::span(m_mesh.getTriangles() + 16, 8))
    std::swap(corners[0], corners[1]);
  const std::unique_ptr<CompactMesh> shell(offset(1).calculate(true));
  EXPECT_NEAR(volume(*shell), 4 * 1.3, 0.05 * 4 * 1.3);
}

// A copy may come close to the back of the next sheet, and fills the gap before it at most.
TEST_F(MeshOffsetTest, SheetsBehindEachOtherAreEnclosedOnce) {
  stackSheets({0, 1, 2});
  for (const double wall : {0.4, 0.6, 0.9, 1.2, 2.5}) {
    for (const int side : {1, -1}) {
      const std::unique_ptr<CompactMesh> shell(offset(side * wall).calculate(true));
      const double expected = 4 * (wall + 2 * std::min(wall, 1.0));
      EXPECT_NEAR(side * volume(*shell), expected, wall < 1 ? 1e-5 : 0.03 * expected)
          << side * wall;
    }
  }
}

// The copies of its corners lie beyond the ends of its slots, where nothing is too close.
TEST_F(MeshOffsetTest, SlotsOfHeatSinksBecomeSolid) {
  constexpr int kNumFins = 5;
  constexpr double kBase = 2, kHeight = 8, kLength = 10, kDistance = 1;
  for (const double slot : {0.4, 1.0, 1.8}) {
    const double width = kNumFins + (kNumFins - 1) * slot;
    kr::vector<krLinear::Point> profile;
    for (const double x : {0.0, width}) profile.append({x, 0, 0});
    for (int i = kNumFins - 1; i >= 0; --i) {
      const double x = i * (1 + slot);
      if (i < kNumFins - 1) profile.append({x + 1, 0, kBase});
      for (const double side : {x + 1, x}) profile.append({side, 0, kHeight});
      if (i > 0) profile.append({x, 0, kBase});
    }
    m_mesh = makePrism(profile, kLength);
    m_cache.clear();
    const std::unique_ptr<CompactMesh> copy(offset(-kDistance).calculate(false));
    const double expected =
        (width + 2 * kDistance) * (kHeight + 2 * kDistance) * (kLength + 2 * kDistance);
    EXPECT_NEAR(std::abs(volume(*copy)), expected, 1e-4 * expected) << slot;
  }
}

TEST_F(MeshOffsetTest, SlotsThatWidenBecomeSolid) {
  const kr::vector<krLinear::Point> profile = {{0, 0, 0}, {7, 0, 0}, {7, 0, 8}, {5, 0, 8},
                                               {4, 0, 2}, {3, 0, 2}, {2, 0, 8}, {0, 0, 8}};
  m_mesh = makePrism(profile, 10);
  const std::unique_ptr<CompactMesh> copy(offset(-2).calculate(false));
  EXPECT_NEAR(std::abs(volume(*copy)), 11 * 12 * 14, 1);
}

// Where the cut has a vertex beside a corner of the blade, in a chamfer or not, and where turned
// parts have rounded coordinates. The groove's first corner decides how its sides are divided.
TEST_F(MeshOffsetTest, LacqueredGroovesStayOpen) {
  const struct {
    double chamfer, start, turn;  // start: of the groove
    int corner;
  } cases[] = {{1, 0.5, 0, 0}, {1, 0.5, 0, 1}, {1, 0.75, 0, 0}, {2, 1.5, 0, 0}, {1, 4.25, 0.4, 0}};
  for (const auto& [chamfer, start, turn, corner] : cases) {
    const auto makeBlade = [&](double layer) {  // all its sides are moved outwards by that
      const double slant = (std::numbers::sqrt2 - 1) * layer;
      CompactMesh blade = makePrism({{-layer, 0, -layer},
                                     {20 - chamfer + slant, 0, -layer},
                                     {20 + layer, 0, chamfer - slant},
                                     {20 + layer, 0, 6 + layer},
                                     {-layer, 0, 6 + layer}},
                                    3 + 2 * layer);
      const double low = start + layer, high = start + 1.5 - layer;
      kr::vector<krLinear::Point> sides = {
          {-1, 0, low}, {30, 0, low}, {30, 0, high}, {-1, 0, high}};
      std::rotate(sides.begin(), sides.begin() + corner, sides.end());
      CompactMesh groove = makePrism(sides, 3);
      for (MeshVertex& p : std::span(groove.getVertices(), 8)) p.y += float(1 + 2 * layer);
      meshReverseWinding(groove, true);
      kr::list<MeshPlacement> parts;
      parts.append({{}, &blade});
      parts.append({{}, &groove});
      CompactMesh result;
      meshConcatenate(result, parts, nullptr, nullptr);
      EXPECT_TRUE(meshUniteBodies(result));
      krUtil::Progress progress;
      meshCompact(result, progress);
      return result;
    };
    m_mesh = makeBlade(0);
    m_cache.clear();
    const krLinear::AffineMatrix matrix = krLinear::AffineMatrix().rotateX(turn).rotateZ(turn);
    for (MeshVertex& p : std::span(m_mesh.getVertices(), m_mesh.getNumVertices())) {
      const krLinear::Point turned = p.asPoint() * matrix;
      p.set(turned.x, turned.y, turned.z);
    }
    for (const double layer : {0.05, 0.1, 0.2}) {
      const std::unique_ptr<CompactMesh> lacquer(offset(-layer).calculate(true));
      const double expected = volume(makeBlade(layer)) - volume(m_mesh);
      EXPECT_NEAR(-volume(*lacquer), expected, 0.01 * expected) << start << " " << layer;
    }
  }
}

// The copies of screw holes are wider, and long triangles lead from one to the next.
TEST_F(MeshOffsetTest, WallsAroundScrewHolesAreAsThickAsOthers) {
  constexpr int kSides = 48;
  constexpr double kStep = std::numbers::pi / kSides, kRadius = 3, kWall = 1.5;
  std::vector<CompactMesh> bodies = {
      makePrism({{0, 0, 0}, {70, 0, 0}, {70, 0, 40}, {0, 0, 40}}, 30)};
  for (const double x : {10, 60}) {
    for (const double z : {10, 30}) {
      kr::vector<krLinear::Point> circle;
      for (int i = 0; i < kSides; ++i)
        circle.append(
            {x + kRadius * std::cos(2 * i * kStep), 0, z + kRadius * std::sin(2 * i * kStep)});
      bodies.push_back(makePrism(circle, 32));
      for (MeshVertex& p : std::span(bodies.back().getVertices(), 2 * kSides)) p.y -= 1;
      meshReverseWinding(bodies.back(), true);
    }
  }
  kr::list<MeshPlacement> parts;
  for (CompactMesh& body : bodies) parts.append({{}, &body});
  meshConcatenate(m_mesh, parts, nullptr, nullptr);
  ASSERT_TRUE(meshUniteBodies(m_mesh));
  krUtil::Progress progress;
  meshCompact(m_mesh, progress);
  const std::unique_ptr<CompactMesh> hollow(offset(kWall).calculate(false));
  const double inside = kRadius * std::cos(kStep) + kWall;
  const double expected = (67 * 37 - 4 * kSides * std::tan(kStep) * inside * inside) * 27;
  EXPECT_NEAR(-volume(*hollow), expected, 1e-4 * expected);
}

// Each corner where the top of the lower one meets the bottom of the upper one has two copies. Also
// with a normal for each side, where the corners have several vertices.
TEST_F(MeshOffsetTest, BeamsThatLieAcrossEachOtherKeepTheirCorners) {
  CompactMesh beams = test::makeBoxes({{{14, 4, 3}, {0, 5, 0}}, {{4, 14, 3}, {5, 0, 3}}});
  ASSERT_TRUE(meshUniteBodies(beams));
  for (const bool hasNormals : {false, true}) {
    m_mesh = hasNormals ? test::addNormals(beams) : beams;
    m_cache.clear();
    for (const double grown : {-1.0, -0.5, 0.5, 1.0}) {  // by half of that on each side
      Array<int> vertexMap, copies;
      const std::unique_ptr<CompactMesh> shell(offset(-grown / 2).calculate(vertexMap, copies));
      const double beam = (14 + grown) * (4 + grown) * (3 + grown);
      const double shared = (4 + grown) * (4 + grown) * grown;  // or the neck between them
      EXPECT_NEAR(volume(m_mesh) - volume(*shell), 2 * beam - shared, 1e-3) << grown;
      EXPECT_EQ(test::countHoles(*shell), 0) << grown;
      for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
        if (copies[v] < 0) continue;
        const krLinear::Point copy = shell->getVertices()[copies[v]].asPoint();
        const double gap = (copy - m_mesh.getVertices()[v].asPoint()).length();
        EXPECT_LT(gap, std::sqrt(0.75) * std::abs(grown) + 1e-5) << grown;  // at a cube's corner
      }
    }
  }
}

// Folded up from five rectangles that share the bottom's corners only.
TEST_F(MeshOffsetTest, WallsThatOnlyTouchMeetInside) {
  constexpr MeshVertex kVertices[] = {{0, 0, 0}, {3, 0, 0}, {3, 2, 0}, {0, 2, 0},
                                      {0, 0, 1}, {3, 0, 1}, {3, 0, 1}, {3, 2, 1},
                                      {3, 2, 1}, {0, 2, 1}, {0, 2, 1}, {0, 0, 1}};
  constexpr MeshTriangle kTriangles[] = {{{0, 1, 2}},  {{0, 2, 3}},  {{1, 0, 4}}, {{1, 4, 5}},
                                         {{2, 1, 6}},  {{2, 6, 7}},  {{3, 2, 8}}, {{3, 8, 9}},
                                         {{0, 3, 10}}, {{0, 10, 11}}};
  m_mesh = CompactMesh(12, kVertices, nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(10, kTriangles);
  const std::unique_ptr<CompactMesh> box(offset(-0.05).calculate(true));
  EXPECT_NEAR(std::abs(volume(*box)), 6 - 2.9 * 1.9 * 0.95, 1e-4);
}

// Its copy is too close to the side beside it, and goes to the edge.
TEST_F(MeshOffsetTest, VerticesBesideEdgesChangeNoWalls) {
  m_mesh = test::makeBox({1, 1, 1});
  const int n = m_mesh.getNumVertices(), numTriangles = m_mesh.getNumTriangles();
  m_mesh.resizeVertexArray(n + 1);
  m_mesh.getVertices()[n] = {0.01f, 0.5f, 1};
  const auto isAbove = [&](const MeshTriangle& corners) {
    return std::ranges::all_of(corners.vertices,
                               [&](int v) { return m_mesh.getVertices()[v].z == 1; });
  };
  std::map<std::pair<int, int>, int> sides;  // of the top, which becomes a fan around the vertex
  std::vector<MeshTriangle> triangles;
  for (const MeshTriangle& corners : std::span(m_mesh.getTriangles(), numTriangles)) {
    if (!isAbove(corners)) triangles.push_back(corners);
    for (int i = 0; i < 3 && isAbove(corners); ++i) ++sides[{corners[i], corners[(i + 1) % 3]}];
  }
  for (const auto& [side, count] : sides) {
    if (!sides.contains({side.second, side.first}))
      triangles.push_back({{side.first, side.second, n}});
  }
  m_mesh.copyTriangles(int(triangles.size()), triangles.data());
  const std::unique_ptr<CompactMesh> hollow(offset(0.05).calculate(false));
  EXPECT_NEAR(-volume(*hollow), 0.9 * 0.9 * 0.9, 1e-5);
}

// A bend whose radius is smaller than the distance: the copy would turn inside out there.
TEST_F(MeshOffsetTest, TakesOutWhatIsTooClose) {
  m_mesh = test::makeSheet(21);
  m_mesh.deleteNormals();
  for (int v = 0; v < 441; ++v) {
    MeshVertex& p = m_mesh.getVertices()[v];
    p.z = -0.4f * (p.x - 10) * (p.x - 10);
  }
  Array<int> vertexMap, offsetIndex;
  const std::unique_ptr<CompactMesh> shell(offset(4).calculate(vertexMap, offsetIndex));
  int numRemoved = 0;
  for (const int index : offsetIndex) numRemoved += index < 0;
  EXPECT_GT(numRemoved, 20);
  EXPECT_EQ(shell->getNumVertices(), 882 - numRemoved);
}

// Outwards, what is narrower than twice the distance closes, however deep it is: no copy may stay
// down there, and none stand higher than the distance.
TEST_F(MeshOffsetTest, ClosesDeepGrooves) {
  constexpr double kDistance = 1.5, kSpacing = 0.1;
  const std::function<double(double, double)> grooves[] = {
      [](double x, double y) { return -6 * std::exp(-x * x) - y * y / 6; },
      [](double x, double y) {
        const double across = 0.8 * x + 0.6 * y, along = 0.8 * y - 0.6 * x;
        return -6 * std::exp(-across * across) - along * along / 6;
      },
      [](double x, double) { return -4 * std::exp(-9 * x * x); },
  };
  for (const auto& height : grooves) {
    m_mesh = test::makeSheet(81);
    for (MeshVertex& p : std::span(m_mesh.getVertices(), m_mesh.getNumVertices())) {
      const double x = kSpacing * p.x - 4, y = kSpacing * p.y - 4;
      p = {float(x), float(y), float(height(x, y))};
    }
    m_cache.clear();
    const std::unique_ptr<CompactMesh> copy(offset(-kDistance).calculate(false));
    const MeshClosestPoint closest(m_mesh, *m_octree, *m_cache.getOctreeTris(m_mesh));
    for (const MeshTriangle& corners : std::span(copy->getTriangles(), copy->getNumTriangles())) {
      const auto at = [&](int i) { return copy->getVertices()[corners[i]].asPoint(); };
      const krLinear::Point middle = at(0) + (at(1) - at(0) + (at(2) - at(0))) / 3;
      EXPECT_NEAR(closest.compute(middle, nullptr), kDistance, 0.1 * kDistance);
    }
  }
}

// As between teeth. Its rims are closer than where the planes of its sides meet.
TEST_F(MeshOffsetTest, IsAsThickAboveNarrowGroovesAsElsewhere) {
  const struct {
    double distance;
    float depth;
  } cases[] = {{1.85, 0.5}, {1.85, 1.5}, {0.7, 1.2}};
  for (const auto& [distance, depth] : cases) {
    m_mesh = test::makeSheet(41);
    for (MeshVertex& p : std::span(m_mesh.getVertices(), m_mesh.getNumVertices()))
      p = {0.4f * p.x, 0.4f * p.y, p.x == 20 ? -depth : 0};
    m_cache.clear();
    const std::unique_ptr<CompactMesh> above(offset(-distance).calculate(false));
    for (const MeshVertex& p : std::span(above->getVertices(), above->getNumVertices()))
      EXPECT_NEAR(p.z, distance, 0.1 * distance) << depth;
  }
}

// In valleys narrower than twice the distance. What is left in folds follows what was too close.
TEST_F(MeshOffsetTest, LeavesHardlyAnyFoldsInValleys) {
  m_mesh = test::makeSheet(60);
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    MeshVertex& p = m_mesh.getVertices()[v];
    p.z = 4 * std::sin(0.5f * p.x) * std::cos(0.5f * p.y);
  }
  const std::unique_ptr<CompactMesh> below(offset(2).calculate(false));
  EXPECT_GT(below->getNumTriangles(), 4000);
  int numFolded = 0;
  for (const MeshTriangle& corners : std::span(below->getTriangles(), below->getNumTriangles())) {
    numFolded += meshTriNormal(below->getVerticesRaw(), corners.vertices).z > 0;
  }
  EXPECT_LE(numFolded, 5);
}

// The copy has sharp edges there, along which its own must lie: no triangle may face against all of
// its neighbours.
TEST_F(MeshOffsetTest, HasStraightEdgesBelowRidges) {
  m_mesh = test::makeSheet(60);
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    MeshVertex& p = m_mesh.getVertices()[v];
    p.z = 3 * std::sin(0.5f * p.x) * std::cos(0.35f * p.y);
  }
  const std::unique_ptr<CompactMesh> below(offset(2).calculate(false));
  MeshTriAdjTris neighbours;
  meshTriAdjTris(*below, neighbours);
  const auto normalOf = [&](int t) {
    return meshTriNormal(below->getVerticesRaw(), below->getTriangles()[t].vertices);
  };
  int numTeeth = 0;
  for (int t = 0; t < below->getNumTriangles(); ++t) {
    const std::span beside(neighbours.triIndices(t), neighbours.numTris(t));
    numTeeth +=
        std::ranges::all_of(beside, [&](int b) { return normalOf(b) * normalOf(t) < -0.2; });
  }
  EXPECT_EQ(numTeeth, 0);
}

// Copies near the sharp rim come too close. They meet on a new rim, without folds beside it.
TEST_F(MeshOffsetTest, HollowsALens) {
  m_mesh = test::makeSphere(3);
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) m_mesh.getVertices()[v].z *= 0.1f;
  const std::unique_ptr<CompactMesh> inside(offset(0.05).calculate(false));
  EXPECT_NEAR(-volume(*inside) / volume(m_mesh), 0.3, 0.03);
  int numFolded = 0;
  for (const MeshTriangle& corners : std::span(inside->getTriangles(), inside->getNumTriangles())) {
    const auto at = [&](int i) { return inside->getVertices()[corners[i]].asPoint(); };
    numFolded += cross(at(1) - at(0), at(2) - at(0)) * at(0).asVector() > 0;
  }
  EXPECT_LE(numFolded, 2);
}

// The surface of a box without a lid, with walls of the thickness 1, in unit squares.
CompactMesh makeOpenBox(int size) {
  const auto isSolid = [=](const std::array<int, 3>& cell) {
    const auto [x, y, z] = cell;
    const auto isWall = [=](int i) { return i == 0 || i == size - 1; };
    return std::ranges::min(cell) >= 0 && std::ranges::max(cell) < size &&
           (isWall(x) || isWall(y) || z == 0);
  };
  std::map<std::array<int, 3>, int> numbers;
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  const auto vertexAt = [&](const std::array<int, 3>& p) {
    const auto [place, isNew] = numbers.emplace(p, int(vertices.size()));
    if (isNew) vertices.push_back({float(p[0]), float(p[1]), float(p[2])});
    return place->second;
  };
  for (int i = 0; i < size * size * size * 6; ++i) {
    const int cell = i / 6, axis = i % 3, side = i / 3 % 2;
    std::array<int, 3> p{cell % size, cell / size % size, cell / size / size}, beside = p;
    beside[axis] += side ? 1 : -1;
    if (!isSolid(p) || isSolid(beside)) continue;
    p[axis] += side;
    const int u = (axis + 2 - side) % 3, v = (axis + 1 + side) % 3, a = vertexAt(p);
    ++p[u];
    const int b = vertexAt(p);
    ++p[v];
    const int c = vertexAt(p);
    --p[u];
    triangles.insert(triangles.end(), {{a, b, c}, {a, c, vertexAt(p)}});
  }
  CompactMesh mesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// No triangle may be left that hangs across the hollow.
TEST_F(MeshOffsetTest, WallsThinnerThanTheOffset) {
  constexpr double kDistance = 0.8;
  m_mesh = makeOpenBox(10);
  EXPECT_NEAR(volume(m_mesh), 1000 - 8 * 8 * 9, 1e-3);
  const std::unique_ptr<CompactMesh> inside(offset(kDistance).calculate(false));
  ASSERT_TRUE(inside);
  EXPECT_LT(farthestMiddle(*inside), 2 * kDistance);
}

// Beside long edges, what hangs across the hollow doesn't stand out by its size.
TEST_F(MeshOffsetTest, ThinWallsBesideLongEdges) {
  m_mesh = makeOpenBox(10);
  const int n = m_mesh.getNumVertices(), numTriangles = m_mesh.getNumTriangles();
  m_mesh.resizeVertexArray(n + 3);
  m_mesh.resizeTriangleArray(numTriangles + 1);
  m_mesh.getVertices()[n] = {0, 0, -50};
  m_mesh.getVertices()[n + 1] = {20, 0, -50};
  m_mesh.getVertices()[n + 2] = {20, 0.1f, -50};
  m_mesh.getTriangles()[numTriangles] = {{n, n + 1, n + 2}};
  for (const double distance : {0.4, 0.85}) {
    const std::unique_ptr<CompactMesh> inside(offset(distance).calculate(false));
    ASSERT_TRUE(inside) << distance;
    EXPECT_LT(farthestMiddle(*inside), 2 * distance) << distance;
  }
}

// Around the z axis. Each corner of the profile has a radius and a height.
CompactMesh makeRing(const std::vector<std::array<double, 2>>& profile, int numAround) {
  const int n = int(profile.size()), size = n * numAround;
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  for (int v = 0; v < size; ++v) {
    const auto& [radius, z] = profile[v % n];
    const double angle = 2 * std::numbers::pi * (v / n) / numAround;
    vertices.push_back(
        {float(radius * std::cos(angle)), float(radius * std::sin(angle)), float(z)});
    const int up = v / n * n + (v + 1) % n;
    triangles.insert(triangles.end(),
                     {{v, (v + n) % size, (up + n) % size}, {v, (up + n) % size, up}});
  }
  CompactMesh mesh(size, vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// Where edges are rounded by less than the distance, the hollow has sharp ones. Flat sides have no
// vertices but at such edges, whose copies are all too close.
TEST_F(MeshOffsetTest, HollowsARingWithRoundedEdges) {
  constexpr int kAround = 60, kArc = 4;
  constexpr double kInside = 8.6, kOutside = 10.6, kHeight = 5, kRound = 0.2;
  std::vector<std::array<double, 2>> profile;
  for (int i = 0; i < 4 * (kArc + 1); ++i) {
    const int corner = i / (kArc + 1);
    const double angle = (corner - 1 + i % (kArc + 1) / double(kArc)) * std::numbers::pi / 2;
    const double radius = corner < 2 ? kOutside - kRound : kInside + kRound;
    const double z = corner % 3 == 0 ? kRound : kHeight - kRound;
    profile.push_back({radius + kRound * std::cos(angle), z + kRound * std::sin(angle)});
  }
  m_mesh = makeRing(profile, kAround);
  const double step = std::numbers::pi / kAround;
  for (const double distance : {0.3, 0.5, 0.7}) {
    const double outside = kOutside * std::cos(step) - distance;
    const double inside = kInside * std::cos(step) + distance;
    const double expected =
        kAround * std::tan(step) * (outside * outside - inside * inside) * (kHeight - 2 * distance);
    const std::unique_ptr<CompactMesh> hollow(offset(distance).calculate(false));
    EXPECT_NEAR(-volume(*hollow), expected, 0.01 * expected) << distance;
  }
}

// The sides of their rims nearly lie on each other, and their narrow holes close outwards.
TEST_F(MeshOffsetTest, ThickensFlatCones) {
  constexpr double kRim = 10, kHole = 0.5;
  const struct {
    int numSides;
    double top, height, distance;  // outwards, or inwards if negative
  } cases[] = {{6, 1, 2, 0.5}, {3, 0.5, 2.5, 0.6}, {6, 1.5, 2.4, -0.035}, {3, 2.5, 2, -0.04}};
  for (const auto& [numSides, top, height, distance] : cases) {
    m_mesh = makeRing({{kHole, 0}, {kRim, 0}, {top, height}, {kHole, height}}, numSides);
    m_cache.clear();
    const double step = std::numbers::pi / numSides;
    const double slope = (kRim - top) * std::cos(step) / height;  // outwards for each step down
    const auto radiusAt = [&](double z) {                         // of the circle in the copy
      return kRim * std::cos(step) - slope * z + distance * std::hypot(1, slope);
    };
    const double bottom = radiusAt(-distance), end = radiusAt(height + distance);
    const double hole = std::max(0.0, kHole * std::cos(step) - distance);
    const double expected = numSides * std::tan(step) * (height + 2 * distance) *
                            ((bottom * bottom + bottom * end + end * end) / 3 - hole * hole);
    const std::unique_ptr<CompactMesh> copy(offset(-distance).calculate(false));
    EXPECT_NEAR(std::abs(volume(*copy)), expected, 0.01 * expected) << numSides << ' ' << distance;
  }
}

// Two plates that meet at a sharp edge, as at the bow of a boat. Within, the edge of the copy ends
// some columns before it.
TEST_F(MeshOffsetTest, ThickensAWedge) {
  constexpr int kColumns = 5;
  constexpr double kLength = 100, kHeight = 140;
  for (const auto& [halfAngle, distance] : {std::pair(0.1, 1.), {0.25, 5.}, {0.25, 13.}}) {
    for (const auto& [side, isEven] : {std::pair(1, false), {1, true}, {-1, false}, {-1, true}}) {
      m_mesh = CompactMesh();
      m_cache.clear();
      m_mesh.resizeVertexArray(2 * kColumns);
      for (int v = 0; v < 2 * kColumns; ++v) {
        const double along = (v % kColumns - 2) * kLength / 2;
        m_mesh.getVertices()[v].set(along * std::sin(halfAngle),
                                    -std::abs(along) * std::cos(halfAngle),
                                    v < kColumns ? 0 : kHeight);
      }
      const int below = isEven ? 1 : 2, above = isEven ? 7 : 6;  // one side's edge beside the bow
      const MeshTriangle triangles[] = {{{0, 1, 6}}, {{0, 6, 5}}, {{1, 2, above}}, {{below, 7, 6}},
                                        {{2, 3, 7}}, {{3, 8, 7}}, {{3, 4, 8}},     {{4, 9, 8}}};
      m_mesh.copyTriangles(8, triangles);
      const std::unique_ptr<CompactMesh> wedge(offset(side * distance).calculate(true));
      const double bevel = side * distance / std::tan(halfAngle);
      const double expected = (2 * kLength + bevel) * distance * kHeight;
      EXPECT_NEAR(std::abs(volume(*wedge)), expected, 1e-3 * expected)
          << halfAngle << ' ' << side << ' ' << isEven;
    }
  }
}

// They share one vertex or, with a picture round them, a ring without a radius.
TEST_F(MeshOffsetTest, ThickensConesThatStandTipToTip) {
  constexpr int kAround = 12;
  constexpr double kRadius = 10, kHeight = 12, kDistance = 1;
  constexpr double kProfile[][2] = {
      {0, -kHeight}, {kRadius, -kHeight}, {0, 0}, {kRadius, kHeight}, {0, kHeight}};
  constexpr double kStep = std::numbers::pi / kAround;
  for (const bool hasPicture : {false, true}) {
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    for (int v = 0; v < 5 * (kAround + 1); ++v) {
      const auto& [radius, z] = kProfile[v / (kAround + 1)];
      const int column = v % (kAround + 1);
      const double angle = 2 * kStep * (column % kAround);
      vertices.push_back(
          {float(radius * std::cos(angle)), float(radius * std::sin(angle)), float(z)});
      const int below = v - kAround - 1;
      if (below < 0 || column == 0) continue;
      triangles.insert(triangles.end(), {{below - 1, below, v}, {below - 1, v, v - 1}});
    }
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    if (hasPicture) {
      m_mesh.allocUVArray();
      for (int v = 0; v < m_mesh.getNumVertices(); ++v)
        m_mesh.getUVs()[v] = {float(v % (kAround + 1)), float(v / (kAround + 1))};
    } else {
      const MeshPlaces places(m_mesh);
      for (MeshTriangle& corners : triangles) corners = places(corners);
      std::erase_if(triangles, repeatsVertex);
    }
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    m_cache.clear();
    const double slope = kRadius * std::cos(kStep) / kHeight;
    const double narrow = kDistance * std::hypot(1, slope);
    const double wide = narrow + slope * (kHeight + kDistance);
    const double expected = 2 * kAround * std::tan(kStep) * (kHeight + kDistance) *
                            (narrow * narrow + narrow * wide + wide * wide) / 3;
    const std::unique_ptr<CompactMesh> copy(offset(-kDistance).calculate(false));
    EXPECT_NEAR(std::abs(volume(*copy)), expected, 0.01 * expected) << hasPicture;
  }
}

// Six pyramids around a point, with a picture that starts anew on each side: there each vertex has
// a triangle of every pyramid.
TEST_F(MeshOffsetTest, HollowsPyramidsThatShareTheirTips) {
  constexpr double kWidth = 6, kHeight = 10, kDistance = 0.3;
  std::vector<MeshVertex> vertices(4);
  std::vector<MeshTriangle> triangles;
  for (int pyramid = 0; pyramid < 6; ++pyramid) {
    const int axis = pyramid / 2, base = int(vertices.size());
    const double way = pyramid % 2 ? -1 : 1;
    for (int i = 0; i < 4; ++i) {
      krLinear::Point p;
      p[axis] = way * kHeight;
      p[(axis + 1) % 3] = i == 1 || i == 2 ? kWidth / 2 : -kWidth / 2;
      p[(axis + 2) % 3] = way * (i < 2 ? -kWidth / 2 : kWidth / 2);
      vertices.push_back({float(p.x), float(p.y), float(p.z)});
      triangles.push_back({{i, base + (i + 1) % 4, base + i}});
    }
    triangles.insert(triangles.end(), {{base, base + 1, base + 2}, {base, base + 2, base + 3}});
  }
  m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(int(triangles.size()), triangles.data());
  m_mesh.allocUVArray();
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) m_mesh.getUVs()[v] = {float(v % 4), 0};
  const double solid = kWidth * kWidth * kHeight / 3;
  const double area = kWidth * (kWidth + 2 * std::hypot(kHeight, kWidth / 2));
  const double hollow = solid * std::pow(1 - kDistance * area / (3 * solid), 3);
  const std::unique_ptr<CompactMesh> copy(offset(kDistance).calculate(false));
  EXPECT_NEAR(std::abs(volume(*copy)), 6 * hollow, 1e-3 * hollow);
}

// Else the cavity of a closed body would be filled when bodies are united. With a picture of its
// own, each triangle has its own vertices.
TEST_F(MeshOffsetTest, ListsTheOutsideFirst) {
  for (const bool hasPicture : {false, true}) {
    m_mesh = test::makeBox({10, 10, 10});
    const int n = m_mesh.getNumTriangles();
    if (hasPicture) {
      const CompactMesh box = m_mesh;
      m_mesh.resizeVertexArray(3 * n);
      m_mesh.allocUVArray();
      for (int v = 0; v < 3 * n; ++v) {
        m_mesh.getVertices()[v] = box.getVertices()[box.getTrianglesRaw()[v]];
        m_mesh.getUVs()[v] = {float(v), 0};
        m_mesh.getTrianglesRaw()[v] = v;
      }
    }
    m_mesh.allocTriangleNormalArray();
    for (int t = 0; t < n; ++t) m_mesh.getTriangleNormals()[t] = {0, 0, float(t)};
    m_mesh.getSelectedTriangles().resize(n);
    m_mesh.getSelectedTriangles().setBit(3);
    m_cache.clear();
    const std::unique_ptr<CompactMesh> shell(offset(-1).calculate(true));
    ASSERT_EQ(shell->getNumTriangles(), 2 * n) << hasPicture;
    for (int t = 0; t < n; ++t) {
      EXPECT_GE(shell->getTriangles()[t][0], m_mesh.getNumVertices()) << hasPicture;
      EXPECT_EQ(shell->getTriangles()[n + t][0], m_mesh.getTriangles()[t][0]) << hasPicture;
      EXPECT_EQ(shell->getTriangleNormals()[n + t].z, t) << hasPicture;
    }
    EXPECT_TRUE(shell->getSelectedTriangles().isBitSet(n + 3)) << hasPicture;
    EXPECT_EQ(shell->getSelectedTriangles().numSet(), 1) << hasPicture;
  }
}

// Else the cavities, which all came last, would take away what stands in them, or be filled. That
// may also be the housing's own cavity.
TEST_F(MeshOffsetTest, HollowBodiesHoldOthersWhenUnited) {
  enum { kBox, kSheet, kCavity };
  for (const int kind : {kBox, kSheet, kCavity}) {
    CompactMesh housing = test::makeBox({10, 10, 10});
    CompactMesh part = kind == kSheet ? test::makeSheet(3) : test::makeBox({2, 2, 2});
    part.deleteNormals();
    if (kind == kCavity) meshReverseWinding(part, true);
    for (MeshVertex& p : std::span(part.getVertices(), part.getNumVertices())) {
      p = {p.x + 4, p.y + 4, p.z + 4};
    }
    kr::list<MeshPlacement> parts;
    parts.append({{}, &housing});
    parts.append({{}, &part});
    meshConcatenate(m_mesh, parts, nullptr, nullptr);
    m_cache.clear();
    for (const double distance : {-0.5, 0.5}) {
      const std::unique_ptr<CompactMesh> shell(offset(distance).calculate(true));
      if (distance < 0) meshReverseWinding(*shell, true);
      const double expected = volume(*shell);
      EXPECT_TRUE(meshUniteBodies(*shell));
      EXPECT_NEAR(volume(*shell), expected, 1e-3) << kind << " " << distance;
    }
  }
}

// The few copies that are left cannot go around it, unless they are kept in its walls.
TEST_F(MeshOffsetTest, FollowsAThinPipe) {
  m_mesh = makeRing({{9.8, 0}, {10, 0}, {10, 10}, {9.8, 10}}, 18);
  const std::unique_ptr<CompactMesh> inside(offset(0.25).calculate(false));
  EXPECT_EQ(m_cache.getBoundaries(*inside)->size(), 0);
  EXPECT_NEAR(volume(*inside), 0, 0.1 * volume(m_mesh));
  EXPECT_LT(farthestMiddle(*inside), 0.25);
}

// The copies of thin walls fold, and must not be unfolded across the thick floor. Those at its
// edges must get there although the walls are too thin for them.
TEST_F(MeshOffsetTest, HollowsThickFloorsBesideThinWalls) {
  constexpr double kDistance = 1.1;
  const struct {
    std::vector<std::array<double, 2>> profile;
    int numAround;
    double floor;
  } cases[] = {
      {{{10, 0}, {30, 0}, {30, 40}, {28, 40}, {28, 8}, {10, 8}}, 6, 8},
      {{{10, 0}, {30, 0}, {30, 40}, {28, 40}, {28, 3}, {12, 3}, {12, 40}, {10, 40}}, 24, 3},
      {{{3, 0}, {14.7, 0}, {14.7, 16}, {12.6, 16}, {12.6, 2.53}, {3, 2.53}}, 8, 2.53},
  };
  for (const auto& [profile, numAround, floor] : cases) {
    m_mesh = makeRing(profile, numAround);
    m_cache.clear();
    const double step = std::numbers::pi / numAround;
    const double outside = profile[1][0] * std::cos(step) - kDistance;
    const double inside = profile[0][0] * std::cos(step) + kDistance;
    const double expected = numAround * std::tan(step) * (outside * outside - inside * inside) *
                            (floor - 2 * kDistance);
    const std::unique_ptr<CompactMesh> hollow(offset(kDistance).calculate(false));
    EXPECT_NEAR(-volume(*hollow), expected, 0.1 * expected) << floor;
  }
}

// The rod has hardly any hollow, and that of the knob must not lose its edge for it.
TEST_F(MeshOffsetTest, HollowsAKnobOnARod) {
  constexpr double kDistance = 1.21, kRadius = 4.458, kLow = 5.3, kHigh = 9.807;
  constexpr int kAround = 10;
  m_mesh = makeRing(
      {{0.02, 0}, {1.609, 0}, {1.609, kLow}, {kRadius, kLow}, {kRadius, kHigh}, {0.02, kHigh}},
      kAround);
  const double step = std::numbers::pi / kAround;
  const double outside = kRadius * std::cos(step) - kDistance;
  const double inside = 0.02 * std::cos(step) + kDistance;
  const double expected = kAround * std::tan(step) * (outside * outside - inside * inside) *
                          (kHigh - kLow - 2 * kDistance);
  const std::unique_ptr<CompactMesh> hollow(offset(kDistance).calculate(false));
  EXPECT_NEAR(-volume(*hollow), expected, 0.1 * expected);
}

// Beyond the other side of the bore or slot there is room for its copies again, where they would
// turn it inside out. Nor may those along a bore's axis leave a tunnel.
TEST_F(MeshOffsetTest, BoresAndRoundSlotsNarrowerThanTheLayerBecomeSolid) {
  constexpr int kAround = 24, kRings = 20, kNumFins = 5;
  const std::vector<std::array<double, 2>> plain = {{6, 0}, {6, 500}, {4.5, 500}, {4.5, 0}};
  std::vector<std::array<double, 2>> pipe, fins = {{10, 0}, {19, 0}};
  for (int i = 0; i <= kRings; ++i) pipe.push_back({7.5, 25.0 * i});
  for (int i = kRings; i >= 0; --i) pipe.push_back({6.5, 25.0 * i});
  for (int i = kNumFins - 1; i >= 0; --i) {
    const double inside = 10 + 2 * i, outside = inside + 1;
    if (i < kNumFins - 1) fins.push_back({outside, 2});
    fins.insert(fins.end(), {{outside, 8}, {inside, 8}});
    if (i > 0) fins.push_back({inside, 2});
  }
  std::vector<std::array<double, 2>> grooved = {{8, 0}, {11, 0}, {11, 14}, {8, 14}};
  for (const double top : {12, 8, 4})
    grooved.insert(grooved.end(), {{8, top}, {10, top}, {10, top - 2}, {8, top - 2}});
  const struct {
    const std::vector<std::array<double, 2>>& profile;
    double inside, outside, height, distance;
  } cases[] = {{pipe, 6.5, 7.5, 500, 9},
               {pipe, 6.5, 7.5, 500, 30},
               {plain, 4.5, 6, 500, 20},
               {fins, 10, 19, 8, 2},
               {grooved, 8, 11, 14, 20}};
  for (const auto& [profile, inside, outside, height, distance] : cases) {
    m_mesh = makeRing(profile, kAround);
    m_cache.clear();
    const double step = std::numbers::pi / kAround;
    const double hole = std::max(0.0, inside * std::cos(step) - distance);
    const double rim = outside * std::cos(step) + distance;
    const double expected =
        kAround * std::tan(step) * (rim * rim - hole * hole) * (height + 2 * distance);
    const std::unique_ptr<CompactMesh> copy(offset(-distance).calculate(false));
    EXPECT_NEAR(std::abs(volume(*copy)), expected, 0.01 * expected) << distance;
  }
}

// A disc whose rim just enters a ring around it. Out of the narrow grooves between them copies lead
// over the edges of the disc.
TEST_F(MeshOffsetTest, LayersOverNarrowGroovesDoNotCrossThemselves) {
  constexpr int kSides = 24;
  std::vector<std::array<double, 2>> round;
  for (int i = 0; i < kSides; ++i) {
    const double angle = 2 * std::numbers::pi * i / kSides;
    round.push_back({0.8 + 0.2 * std::cos(angle), 0.2 * std::sin(angle)});
  }
  CompactMesh ring = makeRing(round, 48);
  CompactMesh disc = makeRing({{0.3, -0.08}, {0.61, -0.08}, {0.61, 0.08}, {0.3, 0.08}}, 50);
  meshConcatenate(m_mesh, {{{}, &ring}, {{}, &disc}}, nullptr, nullptr);
  ASSERT_TRUE(meshUniteBodies(m_mesh));
  for (const double distance : {0.02, 0.04, 0.06}) {
    const std::unique_ptr<CompactMesh> layer(offset(-distance).calculate(true));
    EXPECT_TRUE(MeshCharacteristics(*layer).checkNonIntersecting(2e-5)) << distance;
  }
}

// Legs that end below a thin top, at it or in it have all of their layer.
TEST_F(MeshOffsetTest, LayersPassOtherBodies) {
  CompactMesh box = test::makeBox({1, 1, 1});
  for (const double height : {44.8, 45.0, 45.5}) {
    kr::list<MeshPlacement> parts;
    parts.append({krLinear::AffineMatrixFlt().translate(0, 0, 45).scale(50, 30, 1), &box});
    parts.append({krLinear::AffineMatrixFlt().translate(3, 3, 0).scale(5, 5, height), &box});
    meshConcatenate(m_mesh, parts, nullptr, nullptr);
    m_cache.clear();
    const std::unique_ptr<CompactMesh> copy(offset(-1.5).calculate(false));
    const double expected = 53 * 33 * 4 + 8 * 8 * (height + 3);
    EXPECT_NEAR(std::abs(volume(*copy)), expected, 0.01 * expected) << height;
  }
}

// A board that hangs from a post. They share two corners, so all is one piece. The copies of the
// board's other corners, which lie on the post, go through it.
TEST_F(MeshOffsetTest, LayersPassPartsOfOnePieceThatTouch) {
  CompactMesh board = makeStack({{30, 1.5, 0}, {30, 1.5, 78}, {30, 2.5, 78}, {30, 2.5, 80}});
  CompactMesh post = makeStack({{2, 2.5, -30}, {2, 2.5, 80}});
  const auto aside = krLinear::AffineMatrixFlt().translate(32, 0, 0);
  meshConcatenate(m_mesh, {{{}, &board}, {aside, &post}}, nullptr, nullptr);
  joinPlaces();
  const std::unique_ptr<CompactMesh> copy(offset(-1.5).calculate(false));
  const double expected = 63 * 6 * 78 + 63 * 8 * 5 + 7 * 8 * 113;
  EXPECT_NEAR(std::abs(volume(*copy)), expected, 0.03 * expected);
}

// The drawer shares a corner with the top's thin leg, so all is one piece. Ways of copies in the
// one lead through sides of the other.
TEST_F(MeshOffsetTest, PartsOfOnePieceThatOverlapAreHollow) {
  CompactMesh top = makeStack({{0.25, 0.25, 0}, {0.25, 0.25, 12}, {6, 8, 12}, {6, 8, 15}});
  CompactMesh drawer = makeStack({{3, 6, 12}, {3, 6, 15}});
  const auto aside = krLinear::AffineMatrixFlt().translate(-2.75, -5.75, 0);
  meshConcatenate(m_mesh, {{{}, &top}, {aside, &drawer}}, nullptr, nullptr);
  joinPlaces();
  const std::unique_ptr<CompactMesh> hollow(offset(1).calculate(false));
  const double expected = 10 * 14 * 1 + 4 * 10 * 1;
  EXPECT_NEAR(-volume(*hollow), expected, 0.02 * expected);
}

// There is hardly a middle of the wall, but the copy that is kept there must not lie on the rim.
TEST_F(MeshOffsetTest, DoesNotTouchSharpRims) {
  m_mesh = makeRing({{9.8, 0}, {10, 0}, {10, 10}, {9.999, 10}}, 18);
  const std::unique_ptr<CompactMesh> solid(offset(0.25).calculate(true));
  EXPECT_FALSE(MeshPlaces(*solid).areShared());
}

// What is left of the copy within its walls shows the picture where it was.
TEST_F(MeshOffsetTest, ThinPipesKeepTheirPicture) {
  constexpr int kAround = 36;
  const CompactMesh pipe =
      makeRing({{4, 0}, {4, 3}, {4, 6}, {4, 9}, {3.7, 9}, {3.7, 6}, {3.7, 3}, {3.7, 0}}, kAround);
  m_mesh = test::makeSeams(pipe, [&](int t) {
    const int quarter = 4 * t / pipe.getNumTriangles(), side = t % 16 / 8;
    return quarter + 4 * side;
  });
  const std::unique_ptr<CompactMesh> shell(offset(0.7).calculate(true));
  int numSmeared = 0;
  for (const MeshTriangle& corners : std::span(shell->getTriangles(), shell->getNumTriangles())) {
    const auto partAt = [&](int i) { return shell->getColours()[corners[i]].r; };
    numSmeared += partAt(0) != partAt(1) || partAt(1) != partAt(2);
  }
  EXPECT_LE(numSmeared, 0.02 * shell->getNumTriangles());
}

// Their offsets cannot follow them closely.
TEST_F(MeshOffsetTest, DoesNotFailForRoughMeshesOfFewTriangles) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> size(0.4f, 1.6f);
  for (int round = 0; round < 100; ++round) {
    m_mesh = test::makeSphere(1);
    for (MeshVertex& p : std::span(m_mesh.getVertices(), m_mesh.getNumVertices())) {
      const float factor = size(random);
      p = {p.x * factor, p.y * factor, p.z * factor * 0.3f};
    }
    m_cache.clear();
    EXPECT_TRUE(std::unique_ptr<CompactMesh>(offset(0.1).calculate(false))) << round;
  }
}

// A ball with thick walls and a round hole in its top, whose rim is much finer than the rest.
CompactMesh makeHollowBall(double inside, double hole) {
  constexpr int kSteps = 10, kAround = 96;
  std::vector<MeshVertex> vertices{{0, 0, -1}, {0, 0, float(-inside)}};  // the poles
  std::vector<MeshTriangle> triangles;
  const auto addRing = [&](double radius, double z) {
    for (int i = 0; i < kAround; ++i) {
      const double angle = 2 * std::numbers::pi * i / kAround;
      vertices.push_back(
          {float(radius * std::cos(angle)), float(radius * std::sin(angle)), float(z)});
    }
  };
  const auto addArc = [&](double size, double edge, int step) {  // of the profile, up or down
    const double top = std::numbers::pi - std::asin(edge / size);
    for (int i = step > 0 ? 1 : kSteps; i > 0 && i <= kSteps; i += step) {
      addRing(size * std::sin(top * i / kSteps), -size * std::cos(top * i / kSteps));
    }
  };
  addArc(1, hole + 0.01, 1);
  addRing(hole, std::sqrt(1 - (hole + 0.01) * (hole + 0.01)) - 0.01);
  addArc(inside, hole, -1);
  const int numRings = (int(vertices.size()) - 2) / kAround;
  for (int i = 0; i < kAround; ++i) {
    const int next = (i + 1) % kAround;
    const auto at = [](int ring, int k) { return 2 + ring * kAround + k; };
    triangles.push_back({{0, at(0, next), at(0, i)}});
    for (int ring = 0; ring + 1 < numRings; ++ring) {
      const int a = at(ring, i), b = at(ring, next), c = at(ring + 1, next);
      triangles.insert(triangles.end(), {{a, b, c}, {a, c, at(ring + 1, i)}});
    }
    triangles.push_back({{1, at(numRings - 1, i), at(numRings - 1, next)}});
  }
  CompactMesh mesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// Few copies are left at the rim. Taking out what hangs across there must not eat up the walls,
// also where most vertices have no triangles and so no copies.
TEST_F(MeshOffsetTest, KeepsCurvedWallsBesideAFineRim) {
  m_mesh = makeHollowBall(0.7, 0.5);
  m_mesh.resizeVertexArray(40 * m_mesh.getNumVertices());
  for (const auto& [distance, expected] : {std::pair(0.06, 1.44), {0.076, 1.17}, {0.1, 0.78}}) {
    const std::unique_ptr<CompactMesh> inside(offset(distance).calculate(false));
    ASSERT_TRUE(inside) << distance;
    EXPECT_NEAR(std::abs(volume(*inside)), expected, 0.1) << distance;
    EXPECT_LT(farthestMiddle(*inside), 2 * distance) << distance;
  }
}

// The offset of the plate vanishes, although it has most of the vertices.
TEST_F(MeshOffsetTest, KeepsCurvedWallsBesideAFineThinPlate) {
  constexpr int kSize = 160, kSheet = kSize * kSize;
  m_mesh = makeHollowBall(0.7, 0.5);
  const CompactMesh sheet = test::makeSheet(kSize);
  const int n = m_mesh.getNumVertices(), numTriangles = m_mesh.getNumTriangles();
  m_mesh.resizeVertexArray(n + 2 * kSheet);
  m_mesh.resizeTriangleArray(numTriangles + 2 * sheet.getNumTriangles());
  for (int v = 0; v < 2 * kSheet; ++v) {
    const MeshVertex& p = sheet.getVertices()[v % kSheet];
    m_mesh.getVertices()[n + v] = {2 + 0.02f * p.x, 0.02f * p.y, v < kSheet ? 0 : -0.01f};
  }
  for (int t = 0; t < sheet.getNumTriangles(); ++t) {
    const auto [a, b, c] = sheet.getTriangles()[t].vertices;
    MeshTriangle* const triangles = m_mesh.getTriangles() + numTriangles + 2 * t;
    triangles[0] = {{n + a, n + b, n + c}};
    triangles[1] = {{n + kSheet + c, n + kSheet + b, n + kSheet + a}};
  }
  const std::unique_ptr<CompactMesh> inside(offset(0.076).calculate(false));
  ASSERT_TRUE(inside);
  EXPECT_NEAR(std::abs(volume(*inside)), 1.17, 0.1);
  EXPECT_LT(farthestMiddle(*inside), 2 * 0.076);
}

// Without vertices in its sides, a plate has none near most copies, even where they pass it.
TEST_F(MeshOffsetTest, LeavesPlatesThinnerThanTwiceTheDistanceSolid) {
  for (const double thickness : {0.02, 0.1, 0.3, 0.6, 0.9, 1.1}) {
    m_mesh = test::makeBox({1, 1, 1});
    for (int v = 0; v < 8; ++v) {
      MeshVertex& p = m_mesh.getVertices()[v];
      p = {10 * p.x, 8 * p.y, float(thickness) * p.z};
    }
    const std::unique_ptr<CompactMesh> shell(offset(0.5).calculate(true));
    const double inside = thickness > 1 ? 9 * 7 * (thickness - 1) : 0;
    EXPECT_NEAR(volume(*shell), 80 * thickness - inside, 1e-4) << thickness;
  }
}

// Each copy of one side lies just at the distance then, but on the other side.
TEST_F(MeshOffsetTest, LeavesBentWallsAsThickAsTheDistanceSolid) {
  m_mesh = makeRing({{2, 0}, {22, 0}, {30, 8}, {30, 25}, {29, 25}, {29, 8}, {22, 1}, {2, 1}}, 8);
  const std::unique_ptr<CompactMesh> solid(offset(1).calculate(true));
  EXPECT_EQ(solid->getNumTriangles(), m_mesh.getNumTriangles());
}

// There the copies of both sides lie so close to each other that hardly any seems to be too far.
TEST_F(MeshOffsetTest, LeavesRoundWallsTwiceAsThickAsTheDistanceSolid) {
  m_mesh = makeRing({{17, 0}, {20, 0}, {20, 30}, {17, 30}}, 72);
  const std::unique_ptr<CompactMesh> solid(offset(1.5).calculate(true));
  EXPECT_NEAR(volume(*solid), volume(m_mesh), 1e-3 * volume(m_mesh));
}

TEST_F(MeshOffsetTest, KeepsDistancesFarFromTheOrigin) {
  m_mesh = test::makeSheet(12);
  m_mesh.deleteNormals();
  for (int v = 0; v < 144; ++v) m_mesh.getVertices()[v].x += 1000;
  Array<int> vertexMap, offsetIndex;
  const std::unique_ptr<CompactMesh> shell(offset(99.7).calculate(vertexMap, offsetIndex));
  EXPECT_EQ(shell->getNumVertices(), 288);
}

}  // namespace
}  // namespace krGeom
