#include <gtest/gtest.h>

#include <cmath>
#include <numeric>
#include <random>
#include <set>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/connectivity/MeshCharacteristics.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/topo/MeshHoleFill.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

class MeshHoleFillTest : public testing::Test {
 protected:
  void compute() {
    meshAdjTris(m_mesh, m_adjacency);
    meshAdjVertices(m_mesh, m_adjacency, m_neighbours);
    meshComputeBoundary(m_mesh, m_adjacency, m_neighbours, m_boundaries);
  }
  void computeSurface() {  // without seams
    const CompactMesh surface = meshJoinPlaces(m_mesh, MeshSeams(m_mesh).join());
    meshAdjTris(surface, m_adjacency);
    meshAdjVertices(surface, m_adjacency, m_neighbours);
    meshComputeBoundary(surface, m_adjacency, m_neighbours, m_boundaries);
  }
  // Gives the triangles of a sheet right of this column vertices of their own: those from n on.
  void changePicture(int column) {
    const int n = m_mesh.getNumVertices(), width = int(std::sqrt(n)) - 1;
    Array<int> all(n);
    std::iota(all.begin(), all.end(), 0);
    m_mesh.allocUVArray();
    appendVertexCopies(m_mesh, n, all.data());
    for (int v = n; v < 2 * n; ++v) m_mesh.getUVs()[v] = {1, 1};
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      if (t / 2 % width < column) continue;
      for (int& v : m_mesh.getTriangles()[t].vertices) v += n;
    }
  }
  template <class Condition>
  void deleteTriangles(const Condition& condition) {
    Array<MeshTriangle> kept;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const MeshTriangle& corners = m_mesh.getTriangles()[t];
      krLinear::Vector sum;
      for (const int v : corners.vertices) sum += m_mesh.getVertices()[v].asPoint().asVector();
      if (!condition(sum / 3)) kept.append(corners);
    }
    m_mesh.copyTriangles(kept.size(), kept.data());
    compute();
  }
  int fill(HoleQuality quality, const kr::list<int>& loops) {
    return meshHoleFill(m_mesh, m_adjacency, m_neighbours, m_boundaries, loops, quality,
                        m_progress);
  }

  CompactMesh m_mesh;
  MeshAdjTris m_adjacency;
  MeshAdjVertices m_neighbours;
  MeshBoundaries m_boundaries;
  krUtil::Progress m_progress;
};

// The top of a sphere is missing.
TEST_F(MeshHoleFillTest, Sphere) {
  const CompactMesh sphere = test::makeSphere(4);
  for (const HoleQuality quality : {kTriangulated, kRefined, kFaired}) {
    m_mesh = sphere;
    deleteTriangles([](const krLinear::Vector& at) { return at.z > 0.8; });
    ASSERT_EQ(m_boundaries.size(), 1);
    const int length = m_boundaries.getLength(0), numTriangles = m_mesh.getNumTriangles();
    int numUsed = 0;
    for (int v = 0; v < m_mesh.getNumVertices(); ++v) numUsed += m_adjacency.numTris(v) > 0;
    EXPECT_EQ(fill(quality, {0}), 1);
    EXPECT_DOUBLE_EQ(m_progress.get(), 1);
    compute();
    EXPECT_EQ(m_boundaries.size(), 0);
    double top = 0, area = 0;
    int numVertices = 0;
    for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
      if (m_adjacency.numTris(v) == 0) continue;
      ++numVertices;
      top = std::max(top, double(m_mesh.getVertices()[v].z));
    }
    for (int t = numTriangles; t < m_mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
      const krLinear::Point p = m_mesh.getVertices()[a].asPoint();
      area += cross(m_mesh.getVertices()[b].asPoint() - p, m_mesh.getVertices()[c].asPoint() - p).z;
    }
    EXPECT_GT(area, 0);  // looks up, as the sphere did
    if (quality == kTriangulated) {
      EXPECT_EQ(m_mesh.getNumTriangles(), numTriangles + length - 2);
      EXPECT_EQ(numVertices, numUsed);
    } else {
      EXPECT_GT(numVertices, numUsed + 20);
    }
    if (quality == kFaired)
      EXPECT_NEAR(top, 1, 0.08);
    else
      EXPECT_LT(top, 0.83);
  }
}

// The top of a ball is missing, and its rim slopes by 45 degrees. Triangles as small as those
// around would be over a million.
TEST_F(MeshHoleFillTest, ALongFineRimGetsASmoothPatchOfLargerTriangles) {
  constexpr int kLength = 3000;
  constexpr double kRadius = kLength / 2 / std::numbers::pi;
  m_mesh.resizeVertexArray(4 * kLength);
  Array<MeshTriangle> triangles;
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    const int ring = v / kLength, next = v % kLength == kLength - 1 ? v + 1 - kLength : v + 1;
    const double angle = 2 * std::numbers::pi * v / kLength, radius = kRadius + ring;
    m_mesh.getVertices()[v].set(radius * std::cos(angle), radius * std::sin(angle), -ring);
    if (ring == 3) continue;
    triangles.append({{v, v + kLength, next}});
    triangles.append({{next, v + kLength, next + kLength}});
  }
  m_mesh.copyTriangles(triangles.size(), triangles.data());
  compute();
  EXPECT_EQ(fill(kFaired, {m_boundaries.getStart(0)[0] < kLength ? 0 : 1}), 1);
  EXPECT_LT(m_mesh.getNumTriangles(), 600000);
  krLinear::Range3d box;
  m_mesh.getBoundingBox(box);
  EXPECT_NEAR(box.max.z / kRadius, std::numbers::sqrt2 - 1, 0.06);
}

// Two slopes of a roof and its gables. Along the ridge the vertices of one slope stand between
// those of the other.
TEST_F(MeshHoleFillTest, CracksGetNoFins) {
  constexpr int kLength = 12;
  Array<MeshVertex> points;
  Array<MeshTriangle> triangles;
  points.append({0, 0, 0});
  points.append({0, kLength, 0});
  kr::vector<int> eaves[2];
  for (const int side : {0, 1}) {
    kr::vector<int> ridge{0};
    for (float y = side ? 0.5f : 1; y < kLength; ++y) {
      ridge.append(points.size());
      points.append({0, y, 0});
    }
    ridge.append(1);
    for (const int v : ridge) {
      eaves[side].append(points.size());
      points.append({side ? 1.f : -1.f, points[v].y, -1});
    }
    for (int i = 1; i < ridge.size(); ++i) {
      int a = ridge[i - 1], b = ridge[i], c = eaves[side][i], d = eaves[side][i - 1];
      if (side) std::swap(a, b), std::swap(c, d);
      triangles.append({{a, b, c}});
      triangles.append({{a, c, d}});
    }
  }
  triangles.append({{0, eaves[0].front(), eaves[1].front()}});
  triangles.append({{1, eaves[1].back(), eaves[0].back()}});
  m_mesh.copyVertices(points.size(), points.data());
  m_mesh.copyTriangles(triangles.size(), triangles.data());
  compute();
  ASSERT_EQ(m_boundaries.size(), 2);
  const int crack = m_boundaries.getLength(0) == 2 * kLength + 1 ? 0 : 1;
  ASSERT_EQ(m_boundaries.getLength(crack), 2 * kLength + 1);
  EXPECT_EQ(fill(kFaired, {crack}), 1);
  EXPECT_EQ(m_mesh.getNumVertices(), points.size());  // new ones would leave the ridge
}

// Half a ball. Its flat side is a fan of long triangles from one corner, two of which are missing.
TEST_F(MeshHoleFillTest, FansDontThrowThePatchOut) {
  m_mesh = test::makeSphere(4);
  deleteTriangles([](const krLinear::Vector& at) { return at.z > 0; });
  ASSERT_EQ(m_boundaries.size(), 1);
  const int* const rim = m_boundaries.getStart(0);
  const int length = m_boundaries.getLength(0);
  Array<MeshTriangle> triangles;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) triangles.append(m_mesh.getTriangles()[t]);
  for (int i = 2; i < length; ++i) {
    if (i != length / 2 && i != length / 2 + 1) triangles.append({{rim[0], rim[i], rim[i - 1]}});
  }
  m_mesh.copyTriangles(triangles.size(), triangles.data());
  compute();
  ASSERT_EQ(m_boundaries.size(), 1);
  EXPECT_EQ(fill(kFaired, {0}), 1);
  EXPECT_GT(m_mesh.getNumTriangles(), triangles.size() + 2);
  for (int t = triangles.size(); t < m_mesh.getNumTriangles(); ++t) {
    for (const int v : m_mesh.getTriangles()[t].vertices) {
      EXPECT_LT(m_mesh.getVertices()[v].asPoint().asVector().length(), 1.001);
    }
  }
}

// A tray's wall in three rows: long straight sides, and corners in short steps.
TEST_F(MeshHoleFillTest, APatchDoesntCrossItself) {
  constexpr int kSteps = 10, kLength = 4 * (kSteps + 1);
  for (const float depth : {5.f, 20.f, 40.f}) {
    m_mesh = CompactMesh();
    m_mesh.resizeVertexArray(3 * kLength);
    Array<MeshTriangle> triangles;
    for (int v = 0; v < 3 * kLength; ++v) {
      const int i = v % kLength, corner = i / (kSteps + 1);
      const double angle = M_PI / 2 * (corner + double(i % (kSteps + 1)) / kSteps);
      m_mesh.getVertices()[v].set((corner == 0 || corner == 3 ? 15 : -15) + 6 * std::cos(angle),
                                  (corner < 2 ? 35 : -35) + 6 * std::sin(angle),
                                  double(v / kLength) * depth / 2);
      if (v >= 2 * kLength) continue;
      const int next = v - i + (i + 1) % kLength;
      triangles.append({{v, next, next + kLength}});
      triangles.append({{v, next + kLength, v + kLength}});
    }
    m_mesh.copyTriangles(triangles.size(), triangles.data());
    compute();
    ASSERT_EQ(m_boundaries.size(), 2);
    EXPECT_EQ(fill(kFaired, {1}), 1);
    EXPECT_TRUE(MeshCharacteristics(m_mesh).checkNonIntersecting()) << depth;
  }
}

TEST_F(MeshHoleFillTest, SeveralHolesAndWrongNumbers) {
  m_mesh = test::makeSheet(12);
  deleteTriangles([](const krLinear::Vector& at) {
    return (at.x > 2 && at.x < 5 && at.y > 2 && at.y < 5) ||
           (at.x > 7 && at.x < 9 && at.y > 7 && at.y < 9);
  });
  ASSERT_EQ(m_boundaries.size(), 3);
  m_mesh.getSelectedVertices().resize(m_mesh.getNumVertices());
  m_mesh.getSelectedVertices().setBit(0);
  EXPECT_EQ(fill(kFaired, {1, 7, 2, 1, -1}), 2);
  EXPECT_EQ(m_mesh.getSelectedVertices().numSet(), 1);
  compute();
  EXPECT_EQ(m_boundaries.size(), 1);
  for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
    EXPECT_NEAR(m_mesh.getVertices()[v].z, 0, 1e-6);
  }
  const CompactMesh before = m_mesh;
  EXPECT_EQ(fill(kFaired, {}), 0);
  m_progress.cancel();
  EXPECT_EQ(fill(kFaired, {0}), 0);
  EXPECT_EQ(m_mesh.getNumTriangles(), before.getNumTriangles());
}

// An open pyramid, both of whose diagonals at the top are edges of other triangles.
TEST_F(MeshHoleFillTest, LeavesAHoleThatNeedsAnExistingEdge) {
  m_mesh.resizeVertexArray(9);
  const MeshVertex base[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0.5, 0.5, -1}};
  for (int v = 0; v < 9; ++v)
    m_mesh.getVertices()[v] = v < 5 ? base[v] : MeshVertex{0, float(v), 5};
  const MeshTriangle triangles[] = {{1, 0, 4}, {2, 1, 4}, {3, 2, 4}, {0, 3, 4},
                                    {0, 2, 5}, {2, 0, 6}, {1, 3, 7}, {3, 1, 8}};
  const int ring[] = {0, 3, 2, 1};
  for (const int numTriangles : {8, 4}) {
    m_mesh.copyTriangles(numTriangles, triangles);
    compute();
    int top = 0;
    while (!std::equal(m_boundaries.getStart(top), m_boundaries.getEnd(top), std::begin(ring),
                       std::end(ring))) {
      ASSERT_LT(++top, m_boundaries.size());
    }
    EXPECT_EQ(fill(kTriangulated, {top}), numTriangles == 4);
    EXPECT_EQ(m_mesh.getNumTriangles(), numTriangles == 4 ? 6 : 8);
  }
}

// Of a scan any triangles are missing, so that others hang in the holes by their corners. Once the
// mesh is made manifold, each has corners of its own.
TEST_F(MeshHoleFillTest, WhatHangsInAHoleBecomesPartOfIt) {
  constexpr int n = 21;
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    m_mesh = test::makeSheet(n);
    for (int v = 0; v < n * n; ++v) m_mesh.getVertices()[v].z = 0.1f * float(random() % 100) / 100;
    const int numTriangles = m_mesh.getNumTriangles();
    deleteTriangles([&](const krLinear::Vector& at) {
      return std::min(at.x, at.y) > 1 && std::max(at.x, at.y) < n - 2 && random() % 5 == 0;
    });
    if (round % 2 == 1) meshMakeManifold(m_mesh);
    compute();
    int outer = 0;
    for (int b = 0; b < m_boundaries.size(); ++b) {
      if (m_boundaries.getLength(b) > m_boundaries.getLength(outer)) outer = b;
    }
    kr::list<int> holes;
    for (int b = 0; b < m_boundaries.size(); ++b) {
      if (b != outer) holes.append(b);
    }
    EXPECT_EQ(fill(kTriangulated, holes), holes.size());
    compute();
    EXPECT_EQ(m_boundaries.size(), 1) << round;
    EXPECT_EQ(m_mesh.getNumTriangles(), numTriangles) << round;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
      const krLinear::Point p = m_mesh.getVertices()[a].asPoint();
      const auto area =
          cross(m_mesh.getVertices()[b].asPoint() - p, m_mesh.getVertices()[c].asPoint() - p);
      EXPECT_GT(area.z, 0) << round;
    }
  }
}

// Making a mesh manifold parts the corner in which two holes touch, which so become one loop.
TEST_F(MeshHoleFillTest, HolesThatTouchInAPartedCornerGetNoFold) {
  std::mt19937 random(1);
  for (const auto& [hasSeam, stretch] : {std::pair(false, 1.f), {true, 1.f}, {false, 30.f}}) {
    for (const auto& [first, second] : {std::pair(14, 29), {15, 28}, {17, 30}, {17, 26}}) {
      m_mesh = test::makeSheet(7);
      for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
        m_mesh.getVertices()[v].x *= stretch;
        m_mesh.getVertices()[v].z = 0.1f * float(random() % 100) / 100;
      }
      const double area = meshArea(m_mesh, MeshChannel::kVertices);
      if (hasSeam) changePicture(3);
      int t = -1;
      deleteTriangles([&](const krLinear::Vector&) { return ++t == first || t == second; });
      meshMakeManifold(m_mesh);
      computeSurface();
      ASSERT_EQ(m_boundaries.size(), 2);
      const int hole = m_boundaries.getLength(0) < m_boundaries.getLength(1) ? 0 : 1;
      EXPECT_GT(fill(kTriangulated, {hole}), 0);
      computeSurface();
      EXPECT_EQ(m_boundaries.size(), 1) << first;
      EXPECT_NEAR(meshArea(m_mesh, MeshChannel::kVertices), area, 1e-4) << first;
    }
  }
}

// The rim of a folded sheet passes a corner twice, and both layers have its neighbours.
TEST_F(MeshHoleFillTest, LayersThatMeetInACornerStayApart) {
  const MeshVertex points[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 0, 0}, {1, 1, 0}, {1, -1, 0}};
  const MeshTriangle triangles[] = {{{0, 1, 2}}, {{1, 0, 3}}, {{1, 4, 2}}, {{5, 0, 2}}};
  m_mesh = CompactMesh(6, points, nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(4, triangles);
  compute();
  ASSERT_EQ(m_boundaries.size(), 1);
  EXPECT_EQ(fill(kTriangulated, {0}), 1);
  compute();
  EXPECT_EQ(m_boundaries.size(), 0);
}

TEST_F(MeshHoleFillTest, ATriangleThatHangsByAllCornersNeedsNoLoop) {
  m_mesh = test::makeSheet(6);
  const krLinear::Vector middle(2 + 2 / 3., 2 + 1 / 3., 0);
  deleteTriangles([&](const krLinear::Vector& at) {
    const double away = (at - middle).length();
    return away > 0.1 && away < 0.8;
  });
  ASSERT_EQ(m_mesh.getNumTriangles(), 47);
  int hole = 0;
  while (m_boundaries.getLength(hole) != 6) ASSERT_LT(++hole, m_boundaries.size());
  EXPECT_GT(fill(kTriangulated, {hole}), 0);
  compute();
  EXPECT_EQ(m_boundaries.size(), 1);
  EXPECT_EQ(m_mesh.getNumTriangles(), 50);
}

// On a box with a deep corner pressed in, where it is not always to be seen which hole goes on
// where.
TEST_F(MeshHoleFillTest, HolesAroundSharpCorners) {
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    m_mesh = test::makeBox({4, 4, 4});
    for (int v = 0; v < m_mesh.getNumVertices(); ++v) {
      MeshVertex& p = m_mesh.getVertices()[v];
      if (p.z == 4 && p.x > 1 && p.x < 4 && p.y > 1 && p.y < 4) p = {p.x, p.y, -20};
    }
    const int numTriangles = m_mesh.getNumTriangles();
    deleteTriangles([&](const krLinear::Vector&) { return random() % 8 == 0; });
    kr::list<int> holes;
    for (int b = 0; b < m_boundaries.size(); ++b) holes.append(b);
    fill(kTriangulated, holes);
    compute();
    EXPECT_EQ(m_boundaries.size(), 0) << round;
    EXPECT_EQ(m_mesh.getNumTriangles(), numTriangles) << round;
  }
}

// Two open boxes that meet at a corner of their rims.
TEST_F(MeshHoleFillTest, BodiesThatTouchGetLidsOfTheirOwn) {
  const CompactMesh box = test::makeBox({2, 2, 2});
  const int n = box.getNumVertices(), numTriangles = box.getNumTriangles();
  m_mesh = box;
  m_mesh.resizeVertexArray(2 * n);
  m_mesh.resizeTriangleArray(2 * numTriangles);
  const auto find = [&](const MeshVertex& place) {
    return int(std::find(box.getVertices(), box.getVertices() + n, place) - box.getVertices());
  };
  for (int v = 0; v < n; ++v) {
    const MeshVertex& p = box.getVertices()[v];
    m_mesh.getVertices()[n + v] = {p.x + 2, p.y + 2, p.z};
  }
  for (int t = 0; t < numTriangles; ++t) {
    for (int i = 0; i < 3; ++i) {
      const int v = box.getTriangles()[t][i];
      m_mesh.getTriangles()[numTriangles + t][i] = v == find({0, 0, 2}) ? find({2, 2, 2}) : n + v;
    }
  }
  deleteTriangles([](const krLinear::Vector& at) { return at.z > 1.99; });
  ASSERT_EQ(m_boundaries.size(), 2);
  EXPECT_GT(fill(kTriangulated, {0, 1}), 0);
  compute();
  EXPECT_EQ(m_boundaries.size(), 0);
  EXPECT_NEAR(meshArea(m_mesh, MeshChannel::kVertices), 48, 1e-5);
}

// Two flat pyramids stand on each other, open where they meet, and a third one touches them at a
// corner.
TEST_F(MeshHoleFillTest, PartsOfACutBodyGetLidsOfTheirOwn) {
  CompactMesh body = test::makeBox({1, 1, 1});
  for (int v = 0; v < body.getNumVertices(); ++v) {
    MeshVertex& p = body.getVertices()[v];
    if (p.z == 0) p = {0.4f + 0.2f * p.x, 0.4f + 0.2f * p.y, 0.8f};
  }
  krLinear::AffineMatrixFlt above, beside;
  above.translate(0, 1, 2).scale(1, -1, -1);
  beside.translate(1, 1, 0);
  meshConcatenate(m_mesh, {{{}, &body}, {above, &body}, {beside, &body}}, nullptr, nullptr);
  deleteTriangles([](const krLinear::Vector& at) { return std::abs(at.z - 1) < 0.01; });
  ASSERT_EQ(m_boundaries.size(), 3);
  EXPECT_EQ(fill(kTriangulated, {0, 1, 2}), 3);
  compute();
  EXPECT_EQ(m_boundaries.size(), 0);
  EXPECT_NEAR(meshArea(m_mesh, MeshChannel::kVertices), 3 * meshArea(body, MeshChannel::kVertices),
              1e-5);
}

TEST_F(MeshHoleFillTest, ThereIsNoHoleBetweenDifferentlyWoundTriangles) {
  m_mesh = test::makeSheet(6);
  for (int t = 0; t < m_mesh.getNumTriangles() / 2; ++t) {
    MeshTriangle& corners = m_mesh.getTriangles()[t];
    std::swap(corners[0], corners[1]);
  }
  compute();
  ASSERT_EQ(m_boundaries.size(), 2);
  EXPECT_EQ(fill(kTriangulated, {0, 1}), 0);
  EXPECT_EQ(m_mesh.getNumTriangles(), 50);
}

TEST_F(MeshHoleFillTest, DropsDoubleVerticesThatHangOnOneFace) {
  m_mesh = test::makeSheet(7);
  deleteTriangles(
      [](const krLinear::Vector& at) { return at.x > 2 && at.x < 4 && at.y > 2 && at.y < 4; });
  // A triangle reaches into the hole up to a copy of a vertex on its edge.
  const int n = m_mesh.getNumVertices(), t = m_mesh.getNumTriangles();
  m_mesh.resizeVertexArray(n + 1);
  m_mesh.getVertices()[n] = m_mesh.getVertices()[4 * 7 + 3];
  m_mesh.resizeTriangleArray(t + 1);
  m_mesh.getTriangles()[t] = {{2 * 7 + 2, 2 * 7 + 3, n}};
  compute();
  ASSERT_EQ(m_boundaries.size(), 2);
  EXPECT_EQ(fill(kTriangulated, {1}), 1);
  EXPECT_EQ(m_mesh.getNumTriangles(), t + 6);
  EXPECT_EQ(m_mesh.getNumVertices(), n);
}

// A sheet with one picture left of x = 6 and another one right of it, turned or mirrored. Its STs
// are twice as large, and its colours know no seam.
TEST_F(MeshHoleFillTest, PicturesGoOnThroughAHoleOnTheirSeam) {
  for (const HoleQuality quality : {kTriangulated, kRefined}) {
    const auto pictureAt = [&](float x, float y, bool isRight) {
      if (!isRight) return MeshUV{x, y};
      return quality == kRefined ? MeshUV{40 - 2 * y, 2 * x} : MeshUV{40 + 2 * y, 2 * x};
    };
    m_mesh = test::makeSheet(13);
    const int n = m_mesh.getNumVertices();
    changePicture(6);
    m_mesh.allocSTArray(), m_mesh.allocColourArray();
    for (int v = 0; v < 2 * n; ++v) {
      const MeshVertex p = m_mesh.getVertices()[v];
      m_mesh.getColours()[v].r = p.x, m_mesh.getColours()[v].g = p.y;
      const MeshUV uv = m_mesh.getUVs()[v] = pictureAt(p.x, p.y, v >= n);
      m_mesh.getSTs()[v] = {2 * uv.u, 2 * uv.v};
    }
    deleteTriangles(
        [](const krLinear::Vector& at) { return std::hypot(at.x - 6.4, at.y - 6) < 3; });
    const int numTriangles = m_mesh.getNumTriangles();
    computeSurface();
    ASSERT_EQ(m_boundaries.size(), 2);
    const int hole = m_boundaries.getLength(0) < m_boundaries.getLength(1) ? 0 : 1;
    EXPECT_EQ(fill(quality, {hole}), 1);
    for (int t = numTriangles; t < m_mesh.getNumTriangles(); ++t) {
      const MeshTriangle& corners = m_mesh.getTriangles()[t];
      const bool isRight = m_mesh.getUVs()[corners[0]].u > 15;
      float sum = 0;
      for (const int v : corners.vertices) {
        const MeshVertex p = m_mesh.getVertices()[v];
        sum += p.x;
        const MeshUV uv = m_mesh.getUVs()[v], expected = pictureAt(p.x, p.y, isRight);
        EXPECT_NEAR(uv.u, expected.u, 1e-4);
        EXPECT_NEAR(uv.v, expected.v, 1e-4);
        EXPECT_NEAR(m_mesh.getSTs()[v].u, 2 * expected.u, 2e-4);
        EXPECT_NEAR(m_mesh.getSTs()[v].v, 2 * expected.v, 2e-4);
        EXPECT_NEAR(m_mesh.getColours()[v].r, p.x, 1e-4);
        EXPECT_NEAR(m_mesh.getColours()[v].g, p.y, 1e-4);
      }
      EXPECT_EQ(isRight, sum > 3 * 6);
    }
  }
}

TEST_F(MeshHoleFillTest, EachOfSeveralPicturesGoesOnOnItsSide) {
  const auto partOf = [](int t) { return t / 2 % 12 < 6 ? 0 : t / 24 < 6 ? 1 : 2; };
  for (const HoleQuality quality : {kTriangulated, kRefined}) {
    m_mesh = test::makeSeams(test::makeSheet(13), partOf);
    deleteTriangles([](const krLinear::Vector& at) { return std::hypot(at.x - 6, at.y - 6) < 3; });
    const int numTriangles = m_mesh.getNumTriangles();
    computeSurface();
    ASSERT_EQ(m_boundaries.size(), 2);
    EXPECT_EQ(fill(quality, {m_boundaries.getLength(0) < m_boundaries.getLength(1) ? 0 : 1}), 1);
    std::set<int> parts;
    for (int t = numTriangles; t < m_mesh.getNumTriangles(); ++t) {
      const MeshTriangle& corners = m_mesh.getTriangles()[t];
      const int part = int(std::lround(m_mesh.getUVs()[corners[0]].u));
      parts.insert(part);
      for (const int v : corners.vertices) {
        EXPECT_NEAR(m_mesh.getUVs()[v].u, part, 1e-4);
        EXPECT_NEAR(m_mesh.getSTs()[v].u, part, 1e-4);
        EXPECT_NEAR(m_mesh.getColours()[v].r, part, 1e-4);
      }
    }
    EXPECT_EQ(parts.size(), 3);
  }
}

}  // namespace
}  // namespace krGeom
