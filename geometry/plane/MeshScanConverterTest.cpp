/*
 * Checks which samples a triangle reports and that their weights lead back to the right place. The
 * fixture's scan stores the corners, clears the samples and registers both callbacks with itself
 * as user; take then records each sample and rebuilds its position from the stored corners. Blocks
 * are not cleared, so they add up over the scans of one test.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "geometry/plane/MeshScanConverter.h"

namespace krGeom {
namespace {

using testing::ElementsAre;
using testing::Pair;

class MeshScanConverterTest : public testing::Test {
 protected:
  int scan(MeshScanConverter& converter, MeshVertex a, MeshVertex b, MeshVertex c) {
    // Stored before scanning, because take reads them during the callbacks.
    m_corners[0] = a, m_corners[1] = b, m_corners[2] = c;
    m_samples.clear();
    converter.setPointSampleCB(
        [](void* user, int x, int y, float w1, float w2) {
          static_cast<MeshScanConverterTest*>(user)->take(x, y, w1, w2);
        },
        this);
    converter.setTriangleCB(
        [](void* user, int columns, int rows) {
          static_cast<MeshScanConverterTest*>(user)->m_blocks.emplace_back(columns, rows);
        },
        this);
    return converter.scanTriangle(a, b, c);
  }
  void take(int x, int y, float w1, float w2) {
    m_samples.emplace_back(x, y);
    const auto& [a, b, c] = m_corners;
    m_place = {a.x + w1 * (b.x - a.x) + w2 * (c.x - a.x),
               a.y + w1 * (b.y - a.y) + w2 * (c.y - a.y)};
  }

  MeshVertex m_corners[3];
  std::vector<std::pair<int, int>> m_samples, m_blocks;
  std::pair<float, float> m_place;  // of the last sample, from its weights
};

TEST_F(MeshScanConverterTest, SamplesOnEdgesBelongToTheTriangle) {
  MeshScanConverter converter(3, 3, 0);
  // Samples are 0.5 apart, so the rows hold 3, 2 and 1 of them; (1, 1) lies at (0.5, 0.5), right
  // on the slanted edge.
  EXPECT_EQ(scan(converter, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}), 6);
  EXPECT_THAT(m_samples,
              ElementsAre(Pair(0, 0), Pair(1, 0), Pair(2, 0), Pair(0, 1), Pair(1, 1), Pair(0, 2)));
  EXPECT_THAT(m_blocks, ElementsAre(Pair(3, 3)));
  EXPECT_EQ(scan(converter, {0, 1, 0}, {1, 0, 0}, {0, 0, 0}), 6);
  // The last sample reported is (0, 2), at the place (0, 1), whatever the order of the corners.
  EXPECT_THAT(m_place, Pair(0, 1));
}

TEST_F(MeshScanConverterTest, CentresOfCells) {
  MeshScanConverter converter(4, 4, 0.5f), row(4, 1, 0.5f);
  // Centres lie at 0.125, 0.375 and so on, so only the first falls between 0.1 and 0.2.
  EXPECT_EQ(scan(converter, {.1f, .1f, 0}, {.2f, .1f, 0}, {.1f, .2f, 0}), 1);
  EXPECT_FLOAT_EQ(m_place.first, .125f);
  // The corners reach beyond the unit square, yet the four centres at y = 0.5 are inside and the
  // columns are cut to the grid.
  EXPECT_EQ(scan(row, {0, 0, 0}, {2, 0, 0}, {0, 2, 0}), 4);
}

TEST_F(MeshScanConverterTest, NothingToFind) {
  MeshScanConverter converter(4, 4, 0);
  EXPECT_EQ(scan(converter, {0, 1.1f, 0}, {1, 2, 0}, {0, 3, 0}), 0);
  EXPECT_EQ(scan(converter, {0, NAN, 0}, {1, 1, 0}, {0, 1, 0}), 0);
  EXPECT_EQ(scan(converter, {HUGE_VALF, 0, 0}, {1, 1, 0}, {0, 1, 0}), 0);
  EXPECT_TRUE(m_blocks.empty());
  // Comes after the check for no blocks, since a triangle without area still reports its block
  // before it is dropped.
  EXPECT_EQ(scan(converter, {0, 0, 0}, {1, 1, 0}, {.5f, .5f, 0}), 0);
}

// Fine triangles that tile the square cover every sample.
TEST_F(MeshScanConverterTest, NoGapsBetweenTriangles) {
  constexpr int n = 60, kSamples = 97;
  std::mt19937 random(1);
  // At most 0.4 of the spacing, so neighbours in a row or column keep at least 0.2 of it between
  // them.
  std::uniform_real_distribution<float> shift(-.4f / n, .4f / n);
  std::vector<MeshVertex> v;
  for (int i = 0; i < (n + 1) * (n + 1); ++i) {
    const int x = i % (n + 1), y = i / (n + 1);
    // Vertices on the outline stay put, otherwise samples on the square's edges could be left
    // uncovered.
    const bool inner = x % n && y % n;
    v.push_back({x / float(n) + inner * shift(random), y / float(n) + inner * shift(random), 0});
  }
  for (const float border : {0.f, 0.5f, 4.f}) {
    MeshScanConverter converter(kSamples, kSamples, border);
    std::vector<bool> covered(kSamples * kSamples);
    for (int i = 0; i < n * n; ++i) {
      // The lower left vertex of cell i. Rows have n + 1 vertices, so cell 60, the first of the
      // second row, starts at vertex 61.
      const int k = i % n + i / n * (n + 1);
      for (const int other : {1, n + 1}) {
        // Both triangles of a cell share the diagonal from k to k + n + 2; the third corner is the
        // right or the upper neighbour of k.
        scan(converter, v[k], v[k + other], v[k + n + 2]);
        for (const auto& [x, y] : m_samples) covered[x + kSamples * y] = true;
      }
    }
    EXPECT_EQ(std::count(covered.begin(), covered.end(), false), 0) << border;
  }
}

}  // namespace
}  // namespace krGeom
