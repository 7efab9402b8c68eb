#include <gtest/gtest.h>

#include <cmath>
#include <complex>
#include <functional>
#include <map>
#include <numbers>
#include <random>
#include <set>
#include <span>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshStitch.h"

namespace krGeom {
namespace {

// A sheet of n by n vertices of the size 1, with its lower left corner at x and y. UVs follow x
// and y.
void addSheet(CompactMesh& mesh, int n, double x, double y, bool isReversed = false) {
  const CompactMesh sheet = test::makeSheet(n);
  const int numVertices = mesh.getNumVertices(), numTriangles = mesh.getNumTriangles();
  mesh.resizeVertexArray(numVertices + n * n);
  mesh.resizeTriangleArray(numTriangles + sheet.getNumTriangles());
  mesh.allocUVArray();
  for (int v = 0; v < n * n; ++v) {
    const MeshVertex& p = sheet.getVertices()[v];
    mesh.getVertices()[numVertices + v].set(x + p.x / (n - 1), y + p.y / (n - 1), 0);
    mesh.getUVs()[numVertices + v] = {1, 1};
  }
  for (int t = 0; t < sheet.getNumTriangles(); ++t) {
    MeshTriangle& triangle = mesh.getTriangles()[numTriangles + t];
    for (int i = 0; i < 3; ++i) triangle[i] = sheet.getTriangles()[t][i] + numVertices;
    if (isReversed) std::swap(triangle[0], triangle[1]);
  }
}

class MeshStitchTest : public testing::Test {
 protected:
  bool stitch(double tolerance = 0.02, double seamTolerance = 0.01) {
    SimpleMeshCache cache;
    return meshStitch(m_mesh, cache.getAdjTris(m_mesh), cache.getBoundaries(m_mesh), tolerance,
                      seamTolerance);
  }
  int numBoundaries() {
    SimpleMeshCache cache;
    return cache.getBoundaries(m_mesh)->size();
  }
  double boundaryLength() {
    SimpleMeshCache cache;
    const kr::Reference<MeshBoundaries> loops = cache.getBoundaries(m_mesh);
    double length = 0;
    for (int i = 0; i < loops->size(); ++i) {
      krLinear::Point last = m_mesh.getVertices()[loops->getEnd(i)[-1]].asPoint();
      for (const int* v = loops->getStart(i); v != loops->getEnd(i); ++v) {
        const krLinear::Point p = m_mesh.getVertices()[*v].asPoint();
        length += (p - last).length();
        last = p;
      }
    }
    return length;
  }
  double area() const {
    double area = 0;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
      const krLinear::Point p = m_mesh.getVertices()[a].asPoint();
      area += cross(m_mesh.getVertices()[b].asPoint() - p, m_mesh.getVertices()[c].asPoint() - p).z;
    }
    return area / 2;
  }

  double volume() const {
    double volume = 0;
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
      const auto at = [&](int v) { return m_mesh.getVertices()[v].asPoint() - krLinear::Point(); };
      volume += cross(at(a), at(b)) * at(c);
    }
    return volume / 6;
  }

  CompactMesh m_mesh;
};

TEST_F(MeshStitchTest, JoinsNeighbours) {
  const struct {
    bool isReversed, touches;
  } cases[] = {{false, false}, {true, false}, {false, true}, {true, true}};
  for (const auto& [isReversed, touches] : cases) {
    m_mesh = {};
    addSheet(m_mesh, 3, 0, 0);
    addSheet(m_mesh, 5, 1.005, 0, isReversed);
    int* corners = m_mesh.getTrianglesRaw();
    if (touches) std::replace(corners, corners + 3 * m_mesh.getNumTriangles(), 9, 2);
    ASSERT_EQ(numBoundaries(), 2);
    ASSERT_TRUE(stitch());
    EXPECT_EQ(numBoundaries(), 1);
    EXPECT_NEAR(std::abs(area()), 2, 0.01);  // all wound alike
  }
}

TEST_F(MeshStitchTest, JoinsFourAtACorner) {
  addSheet(m_mesh, 2, 0, 0);
  addSheet(m_mesh, 3, 1.003, 0);
  addSheet(m_mesh, 4, 0, 1.003, true);
  addSheet(m_mesh, 6, 1.003, 1.003);
  ASSERT_TRUE(stitch());
  EXPECT_EQ(numBoundaries(), 1);
  EXPECT_NEAR(std::abs(area()), 4, 0.03);
}

// Three rows of rectangles, of which the middle one begins with one as wide as the shift. Ends that
// miss each other must not leave slits, and narrow pieces that fit must keep their own ends.
TEST_F(MeshStitchTest, JoinsPiecesWhoseCornersMissEachOther) {
  const struct { double shift, miss; } cases[] = {{1, 0.01}, {0.5, 0.01}, {0.03, 0}};
  std::mt19937 random(1);
  for (const auto& [shift, miss] : cases) {
    std::uniform_real_distribution<float> off(-miss, miss);
    for (int round = 0; round < 10; ++round) {
      std::vector<MeshVertex> vertices;
      std::vector<MeshTriangle> triangles;
      for (int row = 0; row < 3; ++row) {
        for (double x = 0, end; x < 3; x = end) {
          end = std::min(3., x == 0 && row == 1 ? shift : x + 1);
          const int a = int(vertices.size());
          for (const auto& [u, v] : {std::pair(x, 0), {end, 0}, {end, 1}, {x, 1}}) {
            vertices.push_back({float(u) + off(random), float(row + v) + off(random), 0});
          }
          triangles.insert(triangles.end(), {{a, a + 1, a + 2}, {a, a + 2, a + 3}});
        }
      }
      m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
      m_mesh.copyTriangles(int(triangles.size()), triangles.data());
      EXPECT_TRUE(stitch(0.05));
      EXPECT_NEAR(boundaryLength(), 12, 0.2) << "shifted by " << shift << ", round " << round;
    }
  }
}

// Three sheets around a point, where one of them has hardly a corner.
TEST_F(MeshStitchTest, LeavesNoSliversAtBluntCorners) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-0.01, 0.01);
  const float spokes[] = {0, 150, 255, 360};  // degrees
  for (int round = 0; round < 20; ++round) {
    std::vector<MeshVertex> vertices;
    for (int i = 0; i < 3; ++i) {
      const float x = off(random), y = off(random);
      vertices.push_back({x, y, 0});
      for (const float angle : {spokes[i], (spokes[i] + spokes[i + 1]) / 2, spokes[i + 1]}) {
        const float radians = angle * std::numbers::pi_v<float> / 180;
        vertices.push_back({x + std::cos(radians), y + std::sin(radians), 0});
      }
    }
    const MeshTriangle triangles[] = {{0, 1, 2}, {0, 2, 3},  {4, 5, 6},
                                      {4, 6, 7}, {8, 9, 10}, {8, 10, 11}};
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(6, triangles);
    EXPECT_TRUE(stitch(0.05));
    EXPECT_EQ(m_mesh.getNumVertices(), 7) << round;
  }
}

// The edges behind both ends of their seam turn away only slowly.
TEST_F(MeshStitchTest, LeavesNoSliversBetweenHexagons) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-0.01, 0.01);
  for (int round = 0; round < 20; ++round) {
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    for (const float x : {0.f, std::sqrt(3.f)}) {
      const int centre = int(vertices.size());
      vertices.push_back({x, 0, 0});
      for (int k = 0; k < 6; ++k) {
        const float angle = (k + 0.5f) * std::numbers::pi_v<float> / 3;
        vertices.push_back(
            {x + std::cos(angle) + off(random), std::sin(angle) + off(random), off(random)});
        triangles.push_back({centre, centre + 1 + k, centre + 1 + (k + 1) % 6});
      }
    }
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_TRUE(stitch(0.05));
    EXPECT_EQ(m_mesh.getNumVertices(), 12) << round;
  }
}

// Their sides have vertices of their own, and the corners miss each other by more than the gap
// beside them is wide.
TEST_F(MeshStitchTest, ClosesPyramidsThatLieBaseToBase) {
  std::mt19937 random(20);
  std::uniform_real_distribution<float> off(-1, 1);
  for (int round = 0; round < 250; ++round) {
    const int numCorners = 3 + round % 2;
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    for (const int top : {-1, 1}) {
      const MeshVertex miss{0.04f * off(random), 0.04f * off(random), 0.04f * off(random)};
      const int first = int(vertices.size()), apex = first + 2 * numCorners;
      for (int k = 0; k < 2 * numCorners; ++k) {
        const auto corner = [&](int i) {
          return std::polar(1.f, 2 * std::numbers::pi_v<float> * i / numCorners);
        };
        const float t = k % 2 ? 0.5f + 0.45f * off(random) : 0;
        const std::complex<float> p = (1 - t) * corner(k / 2) + t * corner(k / 2 + 1);
        vertices.push_back({p.real() + miss.x, p.imag() + miss.y, miss.z});
        const int a = first + k, b = first + (k + 1) % (2 * numCorners);
        triangles.push_back({top > 0 ? a : b, top > 0 ? b : a, apex});
      }
      vertices.push_back({0, 0, float(top)});
    }
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_TRUE(stitch(0.14));
    EXPECT_EQ(numBoundaries(), 0) << round;
  }
}

// Faces lie nearer to some on the other side of the wall than the tolerance, and run along them.
TEST_F(MeshStitchTest, KeepsWallsThinnerThanTheTolerance) {
  const struct {
    float low[3], high[3];
  } boxes[] = {{{0, 0, 0}, {1, 1, 1}},  // and its cavity
               {{.1f, .3f, .1f}, {.6f, .7f, .5f}}};
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-0.002, 0.002);
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  for (int face = 0; face < 12; ++face) {
    const bool isInner = face < 6, isFar = face % 6 < 3;
    const int axis = face % 3, a = int(vertices.size());
    for (int corner = 0; corner < 4; ++corner) {
      const bool isHigh[] = {isFar, corner == 1 || corner == 2, corner >= 2};
      float p[3];
      for (int i = 0; i < 3; ++i) {
        const int k = (axis + i) % 3;
        p[k] = isHigh[i] ? boxes[isInner].high[k] : boxes[isInner].low[k];
      }
      vertices.push_back({p[0], p[1], p[2]});
    }
    const MeshVertex miss{off(random), off(random), off(random)};
    for (MeshVertex& p : std::span(vertices).last(4)) {
      p = {p.x + miss.x, p.y + miss.y, p.z + miss.z};
    }
    const int b = isFar == isInner ? 3 : 1, d = 4 - b;
    triangles.insert(triangles.end(), {{a, a + b, a + 2}, {a, a + 2, a + d}});
  }
  m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(int(triangles.size()), triangles.data());
  EXPECT_TRUE(stitch(0.15));
  EXPECT_EQ(numBoundaries(), 0);
  EXPECT_EQ(m_mesh.getNumVertices(), 16);
}

// A sheet with a hole that another one fills.
TEST_F(MeshStitchTest, ClosesHoles) {
  addSheet(m_mesh, 4, 0, 0);
  Array<MeshTriangle> ring;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    if (t / 2 != 4) ring.append(m_mesh.getTriangles()[t]);
  }
  m_mesh.copyTriangles(ring.size(), ring.data());
  addSheet(m_mesh, 3, 0, 0);
  for (int v = 16; v < 25; ++v) {
    MeshVertex& p = m_mesh.getVertices()[v];
    p = {(p.x + 1) / 3, (p.y + 1) / 3, 0};
  }
  ASSERT_EQ(numBoundaries(), 3);
  ASSERT_TRUE(stitch());
  EXPECT_EQ(numBoundaries(), 1);
  EXPECT_NEAR(area(), 1, 1e-5);
}

TEST_F(MeshStitchTest, ClosesHolesThatTouch) {
  addSheet(m_mesh, 5, 0, 0);
  Array<MeshTriangle> rest;
  for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
    if (t / 2 != 5 && t / 2 != 10) rest.append(m_mesh.getTriangles()[t]);
  }
  m_mesh.copyTriangles(rest.size(), rest.data());
  addSheet(m_mesh, 3, 1, 1);
  addSheet(m_mesh, 3, 2, 2);
  for (MeshVertex& p : std::span(m_mesh.getVertices() + 25, 18)) p = {p.x / 4, p.y / 4, 0};
  ASSERT_TRUE(stitch());
  EXPECT_EQ(numBoundaries(), 1);
  EXPECT_NEAR(area(), 1, 1e-5);
}

// The upper two meet a little beside the lower two.
TEST_F(MeshStitchTest, ClosesSlitsWhereFourMeetBesideEachOther) {
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-0.01, 0.01);
  for (int round = 0; round < 100; ++round) {
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    for (const auto& [low, high, y] :
         {std::tuple(0.f, 1.f, 0), {1.f, 2.f, 0}, {0.f, 1.04f, 1}, {1.04f, 2.f, 1}}) {
      const MeshVertex miss{off(random), off(random), off(random)};
      const int a = int(vertices.size());
      for (const auto& [u, v] : {std::pair(low, y), {high, y}, {high, y + 1}, {low, y + 1}}) {
        vertices.push_back({u + miss.x, v + miss.y, miss.z});
      }
      triangles.insert(triangles.end(), {{a, a + 1, a + 2}, {a, a + 2, a + 3}});
    }
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_TRUE(stitch(0.05));
    EXPECT_NEAR(boundaryLength(), 8, 0.15) << round;
  }
}

// Of two halves of a bend, each with a sliver in the plane of the weld. These come to lie on each
// other.
TEST_F(MeshStitchTest, ClosesWeldsWithSliversAlongThem) {
  const MeshVertex vertices[] = {
      {0, 0, 0},         {0.65f, 4.07f, 0}, {1.83f, 9.26f, 0}, {4.15f, 17.1f, 0}, {0.56f, 3.57f, 0},
      {1.73f, 8.88f, 0}, {20, 0, -30},      {20, 8, -30},      {20, 0, 30},       {20, 8, 30}};
  const MeshTriangle triangles[] = {{{2, 0, 1}}, {{0, 2, 6}}, {{6, 2, 7}}, {{7, 2, 3}},
                                    {{5, 4, 0}}, {{5, 0, 8}}, {{5, 8, 9}}, {{5, 9, 3}}};
  m_mesh = CompactMesh(int(std::size(vertices)), vertices, nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(int(std::size(triangles)), triangles);
  EXPECT_TRUE(stitch(1.2, 0.1));
  EXPECT_EQ(numBoundaries(), 1);
  EXPECT_EQ(m_mesh.getNumTriangles(), 6);
}

// Like the flanges of a girder, of which any two can be the nearest. They come together in pairs,
// and so are wound alike, though all are wound the same way around the line.
TEST_F(MeshStitchTest, JoinsSheetsThatMeetAtALineInPairs) {
  std::mt19937 random(2);
  std::uniform_real_distribution<float> off(-0.002, 0.002);
  for (int round = 0; round < 90; ++round) {
    const int numSheets = 3 + round % 3;
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    for (int sheet = 0; sheet < numSheets; ++sheet) {
      const auto out = std::polar(1.f, 2 * std::numbers::pi_v<float> * sheet / numSheets);
      const MeshVertex miss{off(random), off(random), off(random)};
      const int a = int(vertices.size());
      for (const auto& [u, v] : {std::pair(0.f, 0.f), {1.f, 0.f}, {1.f, 1.f}, {0.f, 1.f}}) {
        vertices.push_back({u * out.real() + miss.x, u * out.imag() + miss.y, v + miss.z});
      }
      triangles.insert(triangles.end(), {{a, a + 1, a + 2}, {a, a + 2, a + 3}});
    }
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_TRUE(stitch(0.03)) << round;
    EXPECT_NEAR(boundaryLength(), 4 * numSheets - numSheets / 2 * 2, 0.05) << round;
  }
}

// Each side for itself, and some turned. More than two of them lie at the edges where cubes touch.
TEST_F(MeshStitchTest, ClosesCubesThatTouch) {
  std::vector<MeshVertex> block;
  for (int i = 0; i < 12; ++i) block.push_back({float(i / 4), float(i / 2 % 2), float(i % 2)});
  const struct {
    const char* name;
    std::vector<MeshVertex> corners;
  } cases[] = {
      {"at an edge", {{0, 0, 0}, {1, 1, 0}}},
      {"at a part of an edge", {{0, 0, 0}, {1, 1, 0.4f}}},
      {"at a side", {{0, 0, 0}, {1, 0, 0}}},
      {"at a part of a side", {{0, 0, 0}, {1, 0.3f, 0}}},
      {"at sides and edges", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}}},
      {"all around", block},
  };
  std::mt19937 random(1);
  for (const auto& [name, corners] : cases) {
    for (int round = 0; round < 80; ++round) {
      const float largest = round % 2 ? 1e-4f : 3e-3f;
      std::uniform_real_distribution<float> off(-largest, largest);
      const bool hasTurned = round % 4 < 2, areBent = round % 8 < 4;
      const bool hasSlivers = round >= 40;  // at one edge of each side
      const auto makeMiss = [&] { return MeshVertex{off(random), off(random), off(random)}; };
      std::vector<MeshVertex> vertices;
      std::vector<MeshTriangle> triangles;
      for (const MeshVertex& cube : corners) {
        for (int face = 0; face < 6; ++face) {
          const int axis = face % 3, a = int(vertices.size());
          MeshVertex miss = makeMiss();
          for (int corner = 0; corner < 4; ++corner) {
            if (areBent) miss = makeMiss();
            const bool isHigh[] = {face < 3, corner == 1 || corner == 2, corner >= 2};
            float p[3];
            for (int i = 0; i < 3; ++i) p[(axis + i) % 3] = isHigh[i];
            vertices.push_back(
                {p[0] + cube.x + miss.x, p[1] + cube.y + miss.y, p[2] + cube.z + miss.z});
          }
          const bool isTurned = hasTurned && random() % 4 == 0;
          const int b = a + ((face < 3) != isTurned ? 1 : 3), d = 2 * a + 4 - b;
          if (hasSlivers) {
            const MeshVertex &p = vertices[a], &q = vertices[b], off = makeMiss();
            vertices.push_back(
                {(p.x + q.x) / 2 + off.x, (p.y + q.y) / 2 + off.y, (p.z + q.z) / 2 + off.z});
            const int e = a + 4;
            triangles.insert(triangles.end(), {{a, b, e}, {b, a + 2, e}, {a + 2, d, e}, {d, a, e}});
          } else {
            triangles.insert(triangles.end(), {{a, b, a + 2}, {a, a + 2, d}});
          }
        }
      }
      m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
      m_mesh.copyTriangles(int(triangles.size()), triangles.data());
      EXPECT_TRUE(stitch(0.03));
      EXPECT_EQ(numBoundaries(), 0) << name << ", round " << round;
      const double enclosed = volume();
      EXPECT_NEAR(hasTurned ? std::abs(enclosed) : enclosed, double(corners.size()), 0.05)
          << name << ", round " << round;
    }
  }
}

// The lid of a box has a strip that is hardly wider than its parts miss each other.
TEST_F(MeshStitchTest, ClosesBoxesWithNarrowStrips) {
  const struct {
    float stripX, stripZ, lidX, lidZ;  // off their places
  } cases[] = {{-.003f, -.002f, -.003f, .003f},
               {-.003f, .001f, -.002f, -.001f},
               {.002f, .002f, -.003f, .002f},
               {.003f, -.002f, -.002f, -.001f},
               {.003f, 0, -.002f, -.001f}};
  for (const auto& c : cases) {
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    const auto add = [&](std::initializer_list<MeshVertex> corners, float x = 0, float z = 0) {
      const int a = int(vertices.size());
      for (const MeshVertex& p : corners) vertices.push_back({p.x + x, p.y, p.z + z});
      triangles.insert(triangles.end(), {{a, a + 1, a + 2}, {a, a + 2, a + 3}});
    };
    const float from = .5f, to = .504f;
    add({{0, 0, 1}, {from, 0, 1}, {from, 1, 1}, {0, 1, 1}});
    add({{from, 0, 1}, {to, 0, 1}, {to, 1, 1}, {from, 1, 1}}, c.stripX, c.stripZ);
    add({{to, 0, 1}, {1, 0, 1}, {1, 1, 1}, {to, 1, 1}}, c.lidX, c.lidZ);
    add({{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}});
    add({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}});
    add({{1, 0, 0}, {1, 1, 0}, {1, 1, 1}, {1, 0, 1}});
    add({{1, 1, 0}, {0, 1, 0}, {0, 1, 1}, {1, 1, 1}});
    add({{0, 1, 0}, {0, 0, 0}, {0, 0, 1}, {0, 1, 1}});
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_TRUE(stitch(0.03));
    EXPECT_EQ(numBoundaries(), 0) << c.stripX << ' ' << c.stripZ;
    EXPECT_NEAR(volume(), 1, 0.01);
  }
}

// A picture that jumps from one sheet to the next still does so when the gap is closed, also where
// the sheets meet exactly but for a few vertices.
TEST_F(MeshStitchTest, KeepsPicturesApart) {
  const struct {
    float jump;
    double x;
  } cases[] = {{0, 1.005}, {0.5f, 1.005}, {0, 1}, {0.5f, 1}};
  for (const auto& [jump, x] : cases) {
    m_mesh = {};
    addSheet(m_mesh, 3, 0, 0);
    addSheet(m_mesh, 5, x, 0);
    for (int v = 9; v < m_mesh.getNumVertices(); ++v) m_mesh.getUVs()[v].u += jump;
    ASSERT_TRUE(stitch());
    EXPECT_EQ(numBoundaries(), jump > 0 ? 2 : 1);
    const CompactMesh surface = meshJoinPlaces(m_mesh, MeshPlaces(m_mesh));
    EXPECT_EQ(SimpleMeshCache().getBoundaries(surface)->size(), 1);
    for (int t = 0; t < m_mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = m_mesh.getTriangles()[t].vertices;
      const MeshUV* uvs = m_mesh.getUVs();
      EXPECT_TRUE(uvs[a].u == uvs[b].u && uvs[b].u == uvs[c].u);
    }
    EXPECT_FALSE(stitch());
    m_mesh.deleteUVs();
    EXPECT_EQ(stitch(1e-9), jump > 0);
    EXPECT_EQ(numBoundaries(), 1);
  }
}

TEST_F(MeshStitchTest, LeavesOtherBoundariesOpen) {
  for (const int x : {0, 1, 2}) addSheet(m_mesh, 3 + x, 1.005 * x, 0);
  SimpleMeshCache cache;
  const kr::Reference<MeshBoundaries> boundaries = cache.getBoundaries(m_mesh);
  kr::vector<int> selected;
  for (int b = 0; b < boundaries->size(); ++b) {
    if (boundaries->getStart(b)[0] < 9 + 16) selected.append(b);
  }
  EXPECT_TRUE(meshStitch(m_mesh, cache.getAdjTris(m_mesh), boundaries, selected, 0.02, 0.01));
  EXPECT_EQ(numBoundaries(), 2);
}

TEST_F(MeshStitchTest, KeepsTheShape) {
  const struct {
    const char* name;
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    int numBoundaries;
  } cases[] = {
      {"a crack whose ends are shared",
       {{0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {1, 0, 0}, {1, -1, 0}},
       {{0, 1, 2}, {0, 4, 3}, {3, 4, 1}},
       1},
      {"a lid without a vertex to spare for the corner",
       {{0, 0, 0},
        {1, 0, 0},
        {0, 1, 0},
        {0, 0, 1},
        {.5, 0, 0},
        {1, 0, 0},
        {.5, .5, 0},
        {0, 1, 0},
        {0, .5, 0},
        {0, 0, 0}},
       {{0, 1, 3}, {1, 2, 3}, {2, 0, 3}, {4, 6, 5}, {6, 8, 7}, {8, 4, 9}, {4, 8, 6}},
       0},
      {"a tube after a lid that looks into it",
       {{0, 0, 0},
        {1, 0, 0},
        {0, 1, 0},
        {0, 0, 0},
        {1, 0, 0},
        {0, 1, 0},
        {0, 0, 1},
        {1, 0, 1},
        {0, 1, 1},
        {0, 0, 1},
        {1, 0, 1},
        {0, 1, 1}},
       {{0, 1, 2}, {3, 4, 7}, {3, 7, 6}, {4, 5, 8}, {4, 8, 7}, {5, 3, 6}, {5, 6, 8}, {9, 10, 11}},
       0},
      {"the sharp edge of a blade",
       {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 0, 0}, {1, 0, .2}, {1, 1, .2}, {0, 1, 0}},
       {{0, 1, 2}, {0, 2, 3}, {4, 6, 5}, {4, 7, 6}},
       1},
      {"two sides of a trough, and a sheet near its bottom",
       {{0, 0, 0},
        {1, 0, 0},
        {1, .2, 1},
        {0, .2, 1},
        {0, 0, 0},
        {1, 0, 0},
        {1, -.2, 1},
        {0, -.2, 1},
        {-1, 0, -.003},
        {2, 0, -.003},
        {2, 0, -1},
        {-1, 0, -1}},
       {{0, 1, 2}, {0, 2, 3}, {4, 6, 5}, {4, 7, 6}, {8, 10, 9}, {8, 11, 10}},
       2},
      {"a sheet whose hole is pinched in the middle, with a lid on either side",
       {{-2, -1, 0},
        {0, -1, 0},
        {2, -1, 0},
        {2, 1, 0},
        {0, 1, 0},
        {-2, 1, 0},
        {-1, -.5, 0},
        {0, 0, 0},
        {1, -.5, 0},
        {1, .5, 0},
        {0, 0, 0},
        {-1, .5, 0},
        {-1, -.5, 0},
        {0, 0, 0},
        {-1, .5, 0},
        {1, -.5, 0},
        {1, .5, 0},
        {0, 0, 0}},
       {{0, 1, 7},
        {0, 7, 6},
        {1, 2, 8},
        {1, 8, 7},
        {2, 3, 9},
        {2, 9, 8},
        {3, 4, 10},
        {3, 10, 9},
        {4, 5, 11},
        {4, 11, 10},
        {5, 0, 6},
        {5, 6, 11},
        {12, 13, 14},
        {15, 16, 17}},
       1},
      {"a tube that is cut open along its side, with two lids",
       {{0, 0, 0},
        {1, 0, 0},
        {0, 1, 0},
        {0, 0, 0},
        {0, 0, 1},
        {1, 0, 1},
        {0, 1, 1},
        {0, 0, 1},
        {0, 0, 0},
        {1, 0, 0},
        {0, 1, 0},
        {0, 0, 1},
        {1, 0, 1},
        {0, 1, 1}},
       {{0, 1, 5}, {0, 5, 4}, {1, 2, 6}, {1, 6, 5}, {2, 3, 7}, {2, 7, 6}, {8, 10, 9}, {11, 12, 13}},
       0},
      {"a long tube and a short one, both cut open",
       {{0, 0, 0},
        {1, 0, 0},
        {0, 1, 0},
        {0, 0, 0},
        {0, 0, 4},
        {1, 0, 4},
        {0, 1, 4},
        {0, 0, 4},
        {0, 0, 4},
        {1, 0, 4},
        {0, 1, 4},
        {0, 0, 4},
        {0, 0, 5},
        {1, 0, 5},
        {0, 1, 5},
        {0, 0, 5}},
       {{0, 1, 5},
        {0, 5, 4},
        {1, 2, 6},
        {1, 6, 5},
        {2, 3, 7},
        {2, 7, 6},
        {8, 9, 13},
        {8, 13, 12},
        {9, 10, 14},
        {9, 14, 13},
        {10, 11, 15},
        {10, 15, 14}},
       2},
  };
  for (const auto& c : cases) {
    m_mesh = CompactMesh(int(c.vertices.size()), c.vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(c.triangles.size()), c.triangles.data());
    const float before = meshArea(m_mesh, MeshChannel::kVertices);
    EXPECT_TRUE(stitch(0.01)) << c.name;
    EXPECT_NEAR(meshArea(m_mesh, MeshChannel::kVertices), before, 1e-5) << c.name;
    EXPECT_EQ(numBoundaries(), c.numBoundaries) << c.name;
  }
}

TEST_F(MeshStitchTest, ThinOverlapsStayASurface) {
  const MeshVertex vertices[] = {{0.025428f, 1.29752f, 1.44286f}, {0.018443f, 1.27664f, 1.34935f},
                                 {0.028576f, 1.29752f, 1.34935f}, {0.027913f, 1.29779f, 1.34994f},
                                 {0.043483f, 1.29809f, 1.4548f},  {0.020142f, 1.27668f, 1.34972f}};
  const MeshTriangle triangles[] = {{0, 1, 2}, {3, 4, 5}};
  m_mesh = CompactMesh(6, vertices, nullptr, nullptr, nullptr);
  m_mesh.copyTriangles(2, triangles);
  stitch(0.006);
  std::set<std::pair<int, int>> edges;
  for (const MeshTriangle& t : std::span(m_mesh.getTriangles(), m_mesh.getNumTriangles())) {
    for (int i = 0; i < 3; ++i) EXPECT_TRUE(edges.emplace(t[i], t[(i + 1) % 3]).second);
  }
}

// Adds n rectangles in a row: `place` gets 0 to n, and 0 or 1 across.
template <class Place>
void addStrip(CompactMesh& mesh, int n, const Place& place) {
  const int first = mesh.getNumVertices(), firstTriangle = mesh.getNumTriangles();
  mesh.resizeVertexArray(first + 2 * n + 2);
  mesh.resizeTriangleArray(firstTriangle + 2 * n);
  for (int i = 0; i <= n; ++i) {
    const int a = first + 2 * i;
    mesh.getVertices()[a] = place(float(i), 0.f);
    mesh.getVertices()[a + 1] = place(float(i), 1.f);
    if (i == n) break;
    mesh.getTriangles()[firstTriangle + 2 * i] = {{a, a + 2, a + 3}};
    mesh.getTriangles()[firstTriangle + 2 * i + 1] = {{a, a + 3, a + 1}};
  }
}

TEST_F(MeshStitchTest, TellsGapsFromStrips) {
  const auto ring = [](float radius, double part) {
    return [=](float i, float across) {
      const double angle = i * part * 2 * std::numbers::pi / 40;
      const double r = radius + 0.5 * across;
      return MeshVertex{float(r * std::cos(angle)), float(r * std::sin(angle)), 0};
    };
  };
  const auto makeBead = [](CompactMesh& mesh, double degrees) {
    mesh = test::makeSheet(9);
    for (MeshVertex& p : std::span(mesh.getVertices(), mesh.getNumVertices())) {
      const float angle = float(degrees * std::numbers::pi / 360) * (p.y / 4 - 1);
      p = {5 * p.x, std::sin(angle), std::cos(angle)};
    }
  };
  const auto lengthOfRing = [](double radius) {
    return 80 * radius * std::sin(std::numbers::pi / 40);
  };
  const struct {
    const char* name;
    std::function<void(CompactMesh&)> make;
    std::vector<double> tolerances;  // one after the other
    double boundaryLength, area;
  } cases[] = {
      {"a gap that widens, stitched on",
       [](CompactMesh& mesh) {
         addStrip(mesh, 10, [](float x, float y) { return MeshVertex{x, 2 * y - 2, 0}; });
         addStrip(mesh, 10, [](float x, float y) {
           return MeshVertex{x, 2 * y + (1 - y) * x / 100, 0};
         });
       },
       {0.04, 0.2},
       28,
       40},
      {"strips that fit at one side",
       [](CompactMesh& mesh) {
         addStrip(mesh, 7, [](float x, float y) { return MeshVertex{5 * x, .8f * y, 0}; });
         addStrip(mesh, 5, [](float x, float y) { return MeshVertex{7 * x, .8f * y + .8f, 0}; });
       },
       {1},
       73.2,
       56},
      {"teeth, moved apart along their sides",
       [](CompactMesh& mesh) {
         const auto side = [](float x) { return std::fmod(x, 3.f) == 1 ? 5.f : 1.f; };
         addStrip(mesh, 12, [&](float x, float y) { return MeshVertex{x, y * side(x), 0}; });
         addStrip(mesh, 12, [&](float x, float y) {
           return MeshVertex{x, y == 0 ? side(x) + 0.02f : 6, 0};
         });
       },
       {0.1},
       36,
       72},
      {"teeth, lifted off each other",
       [](CompactMesh& mesh) {
         const auto side = [](float x) { return 8 - 7 * std::abs(std::fmod(x, 2.f) - 1); };
         addStrip(mesh, 60, [&](float i, float y) {
           return MeshVertex{i / 10, y * side(i / 10), 0};
         });
         addStrip(mesh, 60, [&](float i, float y) {
           return MeshVertex{i / 10 + 0.02f, y == 0 ? side(i / 10) : 9, 0.1f};
         });
       },
       {0.2},
       30,
       54},
      {"long sides at a small tolerance",
       [](CompactMesh& mesh) {
         addStrip(mesh, 2, [](float x, float y) { return MeshVertex{2000 * x, y, 0}; });
         addStrip(mesh, 4000, [](float x, float y) { return MeshVertex{x, y + 1, 0}; });
       },
       {0.001},
       8004,
       8000},
      {"a strip alone",
       [](CompactMesh& mesh) {
         addStrip(mesh, 7, [](float x, float y) { return MeshVertex{5 * x, .8f * y, 0}; });
       },
       {1},
       71.6,
       28},
      {"a bead alone", [&](CompactMesh& mesh) { makeBead(mesh, 140); }, {2}, 84.9, 75.2},
      {"a bead that is nearly round",
       [&](CompactMesh& mesh) { makeBead(mesh, 240); },
       {2},
       88.3,
       69.3},
      {"a ring that is nearly closed",
       [&](CompactMesh& mesh) { addStrip(mesh, 40, ring(5, .999)); },
       {0.1, 1},
       lengthOfRing(5) + lengthOfRing(5.5),
       16.4},
  };
  for (const auto& c : cases) {
    m_mesh = {};
    c.make(m_mesh);
    for (const double tolerance : c.tolerances) stitch(tolerance);
    EXPECT_NEAR(boundaryLength(), c.boundaryLength, 0.01 * c.boundaryLength) << c.name;
    EXPECT_NEAR(std::abs(area()), c.area, 0.01 * c.area) << c.name;
  }
}

// The corners of two sheets miss each other by more than an edge beside them is long.
TEST_F(MeshStitchTest, PassesOverShortEdges) {
  const MeshVertex line[] = {{0, 0, 0}, {10, 0, 0}, {10.02f, 0.11f, 0}, {13.8f, 19.6f, 0}};
  const MeshVertex otherLine[] = {{-0.07f, -0.16f, 0}, {9.93f, -0.16f, 0}, {11.83f, 9.66f, 0}};
  addStrip(m_mesh, 3, [&](float i, float y) {
    return MeshVertex{line[int(i)].x + 8 * (1 - y), line[int(i)].y - 10 * (1 - y), 0};
  });
  addStrip(m_mesh, 2, [&](float i, float y) {
    return MeshVertex{otherLine[int(i)].x - 8 * y, otherLine[int(i)].y + 10 * y, 0};
  });
  EXPECT_TRUE(stitch(0.5));
  EXPECT_EQ(numBoundaries(), 1);
}

// Of two sheets on both sides of a line with corners, each with more vertices of its own.
TEST_F(MeshStitchTest, ClosesGapsAlongRoughLines) {
  constexpr int kNumCorners = 21;
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-1, 1);
  for (int round = 0; round < 350; ++round) {
    m_mesh = {};
    float line[kNumCorners];
    for (float& y : line) y = 0.3f * off(random);
    for (const bool isUpper : {false, true}) {
      const MeshVertex miss{0.04f * off(random), 0.04f * off(random), 0.04f * off(random)};
      float between[kNumCorners];
      for (float& t : between) t = 0.5f + 0.4f * off(random);
      addStrip(m_mesh, 2 * kNumCorners - 2, [&](float i, float across) {
        const int corner = int(i) / 2;
        const float t = int(i) % 2 ? between[corner] : 0;
        const float y = t > 0 ? std::lerp(line[corner], line[corner + 1], t) : line[corner];
        const float end = across == isUpper ? 2 * across - 1 : y;
        return MeshVertex{(corner + t) / 2 + miss.x, end + miss.y, miss.z};
      });
    }
    EXPECT_TRUE(stitch(0.14));
    EXPECT_EQ(numBoundaries(), 1) << round;
  }
}

// Of a sheet that was cut up along the edges of its triangles, so that there are corners all along.
// In the later rounds the gaps can be as wide as the triangles.
TEST_F(MeshStitchTest, ClosesGapsAlongStairs) {
  constexpr int kSize = 14;
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-1, 1);
  for (int round = 0; round < 130; ++round) {
    const float largest = round < 40 ? 0.01f : 0.3f;
    const float x = 5 + off(random), y = 5 + off(random), start = off(random);
    std::vector<MeshVertex> vertices;
    std::vector<MeshTriangle> triangles;
    for (int piece = 0; piece < 3; ++piece) {
      const MeshVertex miss{largest * off(random), largest * off(random), largest * off(random)};
      std::map<std::pair<int, int>, int> corners;
      const auto corner = [&](int i, int k) {
        const auto [at, isNew] = corners.insert({{i, k}, int(vertices.size())});
        if (isNew) vertices.push_back({i + miss.x, k + miss.y, miss.z});
        return at->second;
      };
      for (int i = 0; i < kSize; ++i) {
        for (int k = 0; k < kSize; ++k) {
          for (const bool isUpper : {false, true}) {
            const float u = i + (isUpper ? 1 : 2) / 3.f - x, v = k + (isUpper ? 2 : 1) / 3.f - y;
            const float turns = start + 2 + std::atan2(v, u) / (2 * std::numbers::pi_v<float>);
            if (int(3 * turns) % 3 != piece) continue;
            const int a = corner(i, k), b = corner(i + 1, k + 1);
            const int c = isUpper ? corner(i, k + 1) : corner(i + 1, k);
            triangles.push_back(isUpper ? MeshTriangle{a, b, c} : MeshTriangle{a, c, b});
          }
        }
      }
    }
    m_mesh = CompactMesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
    m_mesh.copyTriangles(int(triangles.size()), triangles.data());
    EXPECT_TRUE(stitch(round < 40 ? 0.3 : 1.05));
    EXPECT_EQ(numBoundaries(), 1) << round;
  }
}

// Of two half rings, one in the other.
TEST_F(MeshStitchTest, ClosesGapsWiderThanTheEdgesAreLong) {
  constexpr int kNumEdges = 150;
  std::mt19937 random(1);
  std::uniform_real_distribution<float> off(-1, 1);
  for (int round = 0; round < 60; ++round) {
    m_mesh = {};
    for (const float radius : {0.5f, 1.f}) {
      const MeshVertex miss{0.04f * off(random), 0.04f * off(random), 0.04f * off(random)};
      float angles[kNumEdges + 1];
      for (int i = 0; i <= kNumEdges; ++i) {
        const float step = i % kNumEdges == 0 ? 0 : 0.45f * off(random);
        angles[i] = std::numbers::pi_v<float> * (i + step) / kNumEdges;
      }
      addStrip(m_mesh, kNumEdges, [&](float i, float across) {
        const float angle = angles[int(i)], r = radius + across / 2;
        return MeshVertex{r * std::cos(angle) + miss.x, r * std::sin(angle) + miss.y, miss.z};
      });
    }
    EXPECT_TRUE(stitch(0.14));
    EXPECT_EQ(numBoundaries(), 1) << round;
  }
}

// It cannot be wound alike all around, so one gap stays.
TEST_F(MeshStitchTest, JoinsATwistedBandAsFarAsPossible) {
  for (int piece = 0; piece < 3; ++piece) {
    addStrip(m_mesh, 10, [&](float i, float across) {
      const double angle = (piece + i / 10.0) * 2 * std::numbers::pi / 3, side = across - 0.5;
      const double r = 5 + side * std::cos(angle / 2);
      return MeshVertex{float(r * std::cos(angle)), float(r * std::sin(angle)),
                        float(side * std::sin(angle / 2))};
    });
  }
  ASSERT_EQ(numBoundaries(), 3);
  EXPECT_TRUE(stitch());
  EXPECT_EQ(numBoundaries(), 1);
  SimpleMeshCache cache;
  EXPECT_EQ(cache.getBoundaries(m_mesh)->getLength(0), 62);
}

// Pieces that touch at vertices, edges of many triangles, mixed winding.
TEST_F(MeshStitchTest, EndsForAnyTriangles) {
  std::mt19937 random(1);
  for (int round = 0; round < 40; ++round) {
    m_mesh = test::makeSheet(4 + round % 5);
    const int numVertices = m_mesh.getNumVertices(), numTriangles = m_mesh.getNumTriangles();
    for (int i = 0; i < 5; ++i) {
      m_mesh.getTriangles()[random() % numTriangles][random() % 3] = random() % numVertices;
      MeshTriangle& turned = m_mesh.getTriangles()[random() % numTriangles];
      std::swap(turned[0], turned[1]);
    }
    stitch(0.4);
    for (int i = 0; i < 3 * m_mesh.getNumTriangles(); ++i) {
      ASSERT_LT(unsigned(m_mesh.getTrianglesRaw()[i]), unsigned(m_mesh.getNumVertices()));
    }
  }
}

TEST_F(MeshStitchTest, FindsNothingToDo) {
  EXPECT_FALSE(stitch());
  addSheet(m_mesh, 3, 0, 0);
  EXPECT_FALSE(stitch());  // a single boundary
  addSheet(m_mesh, 3, 5, 0);
  for (const double tolerance : {0.02, 0.0, -1.0, 1e-12, std::nan("")}) {
    EXPECT_FALSE(stitch(tolerance)) << tolerance;
  }
  EXPECT_EQ(m_mesh.getNumTriangles(), 16);
}

}  // namespace
}  // namespace krGeom
