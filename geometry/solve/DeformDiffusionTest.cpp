/*
 * Tests the deformation on a flat sheet with one loose vertex and on a tube with a seam. The
 * expected shapes follow from the Laplace equation: moves fall off linearly between two sides, and
 * equal moves of the handles carry the whole sheet along. The tests also cover repeated calls,
 * having no handles, a handle without triangles and several handles at one place.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/solve/DeformDiffusion.h"

namespace krGeom {
namespace {

class DeformDiffusionTest : public testing::Test {
 protected:
  DeformDiffusionTest() : m_mesh(test::makeSheet(9)) {
    // Must come before the adjacency is built, which has to cover the loose vertex too.
    m_mesh.resizeVertexArray(82);  // the last one belongs to no triangle
    m_mesh.getVertices()[81] = {9, 9, 9};
    meshAdjTris(m_mesh, m_tris);
    meshAdjVertices(m_mesh, m_tris, m_vertices);
  }
  static Array<int> indices(std::initializer_list<int> list) {
    Array<int> array;
    array.assign(list.begin(), int(list.size()));
    return array;
  }

  CompactMesh m_mesh;
  MeshAdjTris m_tris;
  MeshAdjVertices m_vertices;
};

TEST_F(DeformDiffusionTest, MovesFadeAway) {
  DeformDiffusion deform(m_mesh, m_tris, m_vertices, false);
  Array<int> fixed;
  for (int v = 0; v < 9; ++v) fixed.append(v);    // one side stays
  for (int v = 72; v < 81; ++v) fixed.append(v);  // the other moves
  Array<krLinear::Vector> displacements(18);
  for (int i = 9; i < 18; ++i) displacements[i] = {0, 0.5, 8};
  EXPECT_TRUE(deform.initialize(fixed));
  test::MeshListener listener(m_mesh);
  for (int times = 0; times < 2; ++times) {  // always from the beginning
    ASSERT_TRUE(deform.deform(displacements));
    for (int v = 0; v < 81; ++v) {
      const int row = v / 9;
      EXPECT_NEAR(m_mesh.getVertices()[v].x, v % 9, 1e-6);
      // The moves grow linearly from row 0 to row 8, so y gains 0.5 * row / 8 and z gains 8 * row
      // / 8. Row 4 ends at y = 4.25 and z = 4.
      EXPECT_NEAR(m_mesh.getVertices()[v].y, row + row / 16.0, 1e-6);
      EXPECT_NEAR(m_mesh.getVertices()[v].z, row, 1e-6);
    }
  }
  EXPECT_EQ(m_mesh.getVertices()[81], (MeshVertex{9, 9, 9}));
  // One notice for each call of deform.
  EXPECT_EQ(listener.count, 2);
  EXPECT_EQ(listener.type, MeshModification::kVerticesMoved);
}

TEST_F(DeformDiffusionTest, FixedVerticesAnywhere) {
  DeformDiffusion deform(m_mesh, m_tris, m_vertices, true);
  const MeshVertex rest = m_mesh.getVertices()[40];
  Array<krLinear::Vector> up(3);
  for (krLinear::Vector& d : up) d = {0, 0, 1};
  EXPECT_TRUE(deform.initialize(indices({10, 43, 70})));
  EXPECT_TRUE(deform.deform(up));
  for (int v = 0; v < 81; ++v) EXPECT_NEAR(m_mesh.getVertices()[v].z, 1, 1e-6);

  // With no handles nothing is free to move, and the sheet raised above returns to its rest shape.
  EXPECT_TRUE(deform.initialize({}));
  EXPECT_TRUE(deform.deform({}));
  EXPECT_EQ(m_mesh.getVertices()[40], rest);
  // The loose vertex is linked to nothing, so it rises alone from 9 to 10 and the sheet stays.
  EXPECT_TRUE(deform.initialize(indices({81})));
  up.resize(1);
  EXPECT_TRUE(deform.deform(up));
  EXPECT_EQ(m_mesh.getVertices()[81].z, 10);
  EXPECT_EQ(m_mesh.getVertices()[40], rest);
}

// A tube whose picture goes once round, pressed in beside the seam and on it.
TEST(DeformDiffusion, SeamsStayClosed) {
  constexpr int n = 17;
  CompactMesh tube = test::makeSheet(n);
  tube.allocUVArray();
  for (int v = 0; v < n * n; ++v) {
    // The second remainder turns column 16 into 0, so both sides of the seam get exactly the same
    // angle and position.
    const double angle = 2 * M_PI * (v % n % (n - 1)) / (n - 1);
    tube.getVertices()[v].set(5 * std::cos(angle), 5 * std::sin(angle), v / n);
    tube.getUVs()[v] = {float(v % n), float(v / n)};
  }
  MeshAdjTris tris;
  MeshAdjVertices neighbours;
  meshAdjTris(tube, tris);
  meshAdjVertices(tube, tris, neighbours);
  const CompactMesh before = tube;
  DeformDiffusion deform(tube, tris, neighbours, false);
  // The first vertex of row 8, which is 136 and lies on the seam; 152 is its twin at the other end
  // of the row.
  const int middle = n / 2 * n;
  const std::vector<int> pressed[] = {{middle + 1}, {middle}, {middle + n - 1, middle}};
  for (const std::vector<int>& handles : pressed) {
    Array<int> fixed;
    Array<krLinear::Vector> displacements;
    for (const int v : handles) fixed.append(v), displacements.append({-2, 0, 0});
    for (int i = 0; i < n; ++i) {  // both ends stay
      // The ends name their seam place twice as well, with the same displacement both times.
      for (const int v : {i, n * n - 1 - i}) fixed.append(v), displacements.append({0, 0, 0});
    }
    EXPECT_TRUE(deform.initialize(fixed));
    ASSERT_TRUE(deform.deform(displacements));
    // Measured from the shape before, since each round starts from the rest positions. Of the two
    // handles at one place the first is checked.
    EXPECT_NEAR(tube.getVertices()[handles[0]].x, before.getVertices()[handles[0]].x - 2, 1e-5);
    for (int row = 0; row < n; ++row) {
      // Exact equality holds because both vertices add the same move to the same rest position.
      EXPECT_EQ(tube.getVertices()[row * n], tube.getVertices()[row * n + n - 1]);
    }
  }
}

}  // namespace
}  // namespace krGeom
