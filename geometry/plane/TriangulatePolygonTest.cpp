/*
 * Fills rings of 2 to 20000 points and checks the triangles. Small rings are compared index by
 * index. For larger ones, where the exact choice doesn't matter, the tests count triangles and
 * look at their areas along a fixed direction: when all are positive and add up to the area of the
 * ring, it is covered once, without folds or gaps. The helper triangulate() also expects success,
 * as it passes no progress that could be cancelled.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>
#include <vector>

#include "geometry/plane/TriangulatePolygon.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Normal;
using krLinear::Point;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Ring = kr::vector<Point>;

// Each entry of `forbidden` is a bit a * n + b. An empty list becomes a null pointer rather than a
// set without bits.
kr::vector<int> triangulate(const Ring& ring, std::initializer_list<int> forbidden = {}) {
  BitVector bits(ring.size() * ring.size());
  for (const int bit : forbidden) bits.setBit(bit);
  kr::vector<int> triangles;
  EXPECT_TRUE(triangulatePolygon(ring, triangles, forbidden.size() ? &bits : nullptr, nullptr));
  return triangles;
}

TEST(TriangulatePolygon, SmallRings) {
  const Ring l{{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}};
  const Ring reversed{{0, 2, 0}, {1, 2, 0}, {1, 1, 0}, {2, 1, 0}, {2, 0, 0}, {0, 0, 0}};
  const Ring square{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  EXPECT_THAT(triangulate({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}), ElementsAre(0, 1, 2));
  EXPECT_THAT(triangulate({{0, 0, 0}, {1, 0, 0}}), ElementsAre());
  EXPECT_THAT(triangulate(square), ElementsAre(0, 1, 3, 1, 2, 3));
  EXPECT_THAT(triangulate(l), ElementsAre(0, 1, 3, 1, 2, 3, 0, 3, 5, 3, 4, 5));
  EXPECT_THAT(triangulate(reversed), ElementsAre(0, 1, 5, 1, 2, 5, 2, 3, 5, 3, 4, 5));
  // Bit 18 is the edge from 3 to 0, by which triangle 0, 1, 3 closes in the plain result above.
  // Without it the corner at 3 is joined to 1 and 5 instead.
  EXPECT_THAT(triangulate(l, {3 * 6 + 0}), ElementsAre(0, 1, 5, 1, 2, 3, 1, 3, 5, 3, 4, 5));
  // Bit 27 is the edge from 4 to 3. Triangles wound like the ring run along this side from 3 to 4,
  // so nothing changes.
  EXPECT_THAT(triangulate(l, {4 * 6 + 3}), ElementsAreArray(triangulate(l)));
  // With nothing allowed there are triangles all the same.
  EXPECT_THAT(triangulate(square, {1, 6, 11, 12}), ElementsAre(0, 1, 3, 1, 2, 3));
}

TEST(TriangulatePolygon, CombsAreFilledWithoutFolds) {
  for (const double scale : {1e-7, 1.0, 1e4}) {
    Ring comb{{0, -scale, 0}, {20 * scale, -scale, 0}};
    // Right to left along the top, so that the ring is counterclockwise and good triangles have a
    // positive z. Even i are tips at height 5, odd ones notches at 0.
    for (int i = 20; i >= 0; --i) comb.append({i * scale, i % 2 ? 0 : 5 * scale, 0});
    const kr::vector<int> triangles = triangulate(comb);
    ASSERT_EQ(triangles.size(), 3 * (comb.size() - 2));
    for (int i = 0; i < triangles.size(); i += 3) {
      const Point &a = comb[triangles[i]], &b = comb[triangles[i + 1]], &c = comb[triangles[i + 2]];
      EXPECT_GT(cross(b - a, c - a).z, 0) << scale;
    }
  }
}

// A rectangle with more points on its sides. In any unit, triangles along these have no area.
TEST(TriangulatePolygon, PointsOnSidesGetNoFlatTriangles) {
  for (const double scale : {1e-3, 1.0, 1e3, 1e6}) {
    for (double angle = 0; angle < 3; angle += 0.1) {
      const krLinear::Vector x(3 * std::cos(angle), 3 * std::sin(angle), 0.1);
      const krLinear::Vector y(-std::sin(angle), std::cos(angle), 0);
      Ring ring;
      for (const double t : {0.0, 0.17, 0.4, 1.0}) ring.append(Point() + x * t * scale);
      for (const double t : {1.0, 0.6, 0.3, 0.0}) ring.append(Point() + (x * t + y) * scale);
      const kr::vector<int> triangles = triangulate(ring);
      for (int i = 0; i < triangles.size(); i += 3) {
        const Point& a = ring[triangles[i]];
        // Twice the area. The shortest piece of a side is 0.17 * 3, about 0.51 long, and the
        // rectangle is 1 high, so a triangle across it gets at least about 0.51. One along a side
        // gets zero but for rounding, and 0.1 tells them apart.
        const double area = cross(ring[triangles[i + 1]] - a, ring[triangles[i + 2]] - a).length();
        EXPECT_GT(area, 0.1 * scale * scale) << scale << ' ' << angle;
      }
    }
  }
}

// A star with many points on an oblique plane, but for a ripple.
TEST(TriangulatePolygon, LargeFlatRings) {
  const krLinear::Vector x(0.6, 0.8, 0), y(0, 0, 1), normal = cross(x, y);
  const Point middle(1e3, -1e3, 5e3);
  // One length from the range where the quick way is taken only if it gives no folds, and one far
  // above it.
  for (const int n : {250, 20000}) {
    Ring ring;
    double area = 0;
    for (int i = 0; i < n; ++i) {
      const double angle = 2 * M_PI * i / n, radius = 2 + std::sin(25 * angle);
      ring.append(middle + x * (radius * std::cos(angle)) + y * (radius * std::sin(angle)) +
                  normal * (1e-5 * std::cos(40 * angle)));
      // Fans out from the middle. The ring turns from x to y, counterclockwise about the normal,
      // so these parts are positive. The one from the last point to the first follows after the
      // loop.
      if (i > 0) area += cross(ring[i - 1] - middle, ring[i] - middle) * normal / 2;
    }
    area += cross(ring[n - 1] - middle, ring[0] - middle) * normal / 2;

    kr::vector<int> triangles = triangulate(ring);
    if (n == 250) {  // without a diagonal that was used
      const int i = triangles[0], j = triangles[2];
      // A triangle i, k, j returns from j to i, which is bit j * n + i. The new triangles replace
      // the old ones, so the checks below apply to them.
      triangles = triangulate(ring, {j * n + i});
      for (int k = 0; k < triangles.size(); k += 3) {
        EXPECT_FALSE(triangles[k] == i && triangles[k + 2] == j);
      }
    }
    ASSERT_EQ(triangles.size(), 3 * (n - 2));
    double covered = 0;
    for (int i = 0; i < triangles.size(); i += 3) {
      const Point& a = ring[triangles[i]];
      const double part =
          cross(ring[triangles[i + 1]] - a, ring[triangles[i + 2]] - a) * normal / 2;
      EXPECT_GT(part, 0);
      covered += part;
    }
    EXPECT_NEAR(covered, area, 1e-6);
  }
}

// A wavy star, which takes hours to fill in the best way of all.
TEST(TriangulatePolygon, LongBentRings) {
  constexpr int kLength = 20000;
  Ring ring;
  double area = 0;
  for (int i = 0; i < kLength; ++i) {
    const double angle = 2 * M_PI * i / kLength, radius = 1 + 0.3 * std::sin(7 * angle);
    ring.append({radius * std::cos(angle), radius * std::sin(angle), 0.1 * std::cos(5 * angle)});
    // A sector of angle 2 * pi / n has the area pi / n * radius * radius. The sum is that of the
    // smooth curve, not quite of the polygon, but at 20000 points the difference is far below the
    // tolerance. Heights don't count, as the triangles are measured along z too.
    area += M_PI / kLength * radius * radius;
  }
  const kr::vector<int> triangles = triangulate(ring);
  ASSERT_EQ(triangles.size(), 3 * (kLength - 2));
  double covered = 0;
  for (int i = 0; i < triangles.size(); i += 3) {
    const Point& a = ring[triangles[i]];
    const double part = cross(ring[triangles[i + 1]] - a, ring[triangles[i + 2]] - a).z / 2;
    EXPECT_GT(part, 0);
    covered += part;
  }
  EXPECT_NEAR(covered, area, 1e-5);
}

// Noise as long as the sides leaves hardly a way without folds.
TEST(TriangulatePolygon, LongRoughRings) {
  constexpr int kLength = 1500;
  std::mt19937 random(1);
  std::uniform_real_distribution<> noise(-0.003, 0.003);
  Ring ring;
  for (int i = 0; i < kLength; ++i) {
    const double angle = 2 * M_PI * i / kLength, radius = 1 + 0.3 * std::sin(7 * angle);
    ring.append({radius * std::cos(angle) + noise(random), radius * std::sin(angle) + noise(random),
                 0.1 * std::cos(5 * angle) + noise(random)});
  }
  const kr::vector<int> triangles = triangulate(ring);
  ASSERT_EQ(triangles.size(), 3 * (kLength - 2));
  std::map<std::pair<int, int>, krLinear::Vector> areas;
  int numFolds = 0;
  for (int i = 0; i < triangles.size(); i += 3) {
    const int* corners = &triangles[i];
    const krLinear::Vector area =
        cross(ring[corners[1]] - ring[corners[0]], ring[corners[2]] - ring[corners[0]]);
    for (int k = 0; k < 3; ++k) {
      // The key is the same in both directions of a side. The first triangle there stores its area
      // vector; the second finds it and counts a fold if the two point more than 90 degrees apart.
      // Sides of the ring have one triangle and are not compared.
      const auto [side, isNew] = areas.emplace(std::minmax(corners[k], corners[(k + 1) % 3]), area);
      numFolds += !isNew && side->second * area < 0;
    }
  }
  // Fewer than 30 folds at the 1497 diagonals.
  EXPECT_LT(numFolds, kLength / 50);
}

TEST(TriangulatePolygon, CanBeCancelled) {
  Ring ring;
  for (int i = 0; i < 40; ++i) ring.append({double(i), double(i) * i, 0});
  krUtil::Progress progress;
  kr::vector<int> triangles;
  EXPECT_TRUE(triangulatePolygon(ring, triangles, nullptr, &progress));
  EXPECT_GT(progress.get(), 0.8);
  progress.cancel();
  // The triangles of the first call are still in the vector, so finding it empty afterwards shows
  // that a cancelled call clears it.
  EXPECT_FALSE(triangulatePolygon(ring, triangles, nullptr, &progress));
  EXPECT_TRUE(triangles.isEmpty());
}

TEST(TriangulatePolygon, NormalsOfDegenerateTriangles) {
  const Point p(0, 0, 0), q(1, 1, 1), r(2, 2, 2);
  EXPECT_FALSE(triNormal(p, q, r, false).isValid());
  EXPECT_EQ(triNormal(p, q, r, true), Normal::zAxis);
}

}  // namespace
}  // namespace krGeom
