#include <gtest/gtest.h>

#include <cmath>

#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshStitch.h"
#include "geometry/mesh/TestMeshes.h"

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
  bool stitch(double tolerance = 0.02) {
    SimpleMeshCache cache;
    return meshStitch(m_mesh, cache.getAdjTris(m_mesh), cache.getBoundaries(m_mesh), tolerance,
                      0.01);
  }
  int numBoundaries() {
    SimpleMeshCache cache;
    return cache.getBoundaries(m_mesh)->size();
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

  CompactMesh m_mesh;
};

TEST_F(MeshStitchTest, JoinsNeighbours) {
  for (const bool isReversed : {false, true}) {
    m_mesh = {};
    addSheet(m_mesh, 3, 0, 0);
    addSheet(m_mesh, 5, 1.005, 0, isReversed);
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
