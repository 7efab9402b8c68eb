/*
 * Checks the plane predicates on small figures with known answers, and the sweep of
 * SelfIntersection.h against a trial of all pairs. The pairwise trial uses lineSegmentIntersection
 * through kindOf, so the table of segment cases is also the ground on which the sweep test stands.
 * Random input has a fixed seed, so a failing round can be repeated.
 */
#include <gtest/gtest.h>

#include <random>

#include "tessellation/plane/Predicates.h"
#include "tessellation/plane/SelfIntersection.h"

namespace krTess {
namespace {

using krLinear::Point2;

segmentIntersectionType kindOf(Point2 p0, Point2 p1, Point2 q0, Point2 q1) {
  Point2 i0, i1;
  double t[2], s[2];
  segmentIntersectionType kind;
  // The tolerance must equal kMeetTol of the sweep, or the two sides of the comparison could judge
  // a close pair differently.
  lineSegmentIntersection(p0, p1, q0, q1, i0, i1, t, s, kind, 1e-6);
  return kind;
}

TEST(Predicates, SegmentAgainstSegment) {
  const struct {
    Point2 q0, q1;  // against (0, 0) to (4, 4)
    segmentIntersectionType kind;
    Point2 i0;
    double t, s;
  } cases[] = {
      {{0, 2}, {4, -2}, kSegmentsCross, {1, 1}, 0.25, 0.25},
      {{9, 0}, {4, 4 + 1e-7}, kSegmentsCross, {4, 4}, 1, 1},
      {{0, 4}, {1, 3}, kLinesCrossOutside, {2, 2}, 0.5, 2},
      {{6, 6}, {2, 2}, kSegmentsOverlap, {2, 2}, 0.5, 1},
      {{4, 4}, {5, 5}, kSegmentsTouchInLine, {4, 4}, 1, 0},
      {{0, 1}, {3, 4}, kSegmentsApart, {}, 0, 0},
      {{5, 0}, {6, 9}, kSegmentsApart, {}, 0, 0},
      {{1, 1}, {1, 1}, kSegmentDegenerate, {}, 0, 0},
  };
  for (const auto& c : cases) {
    Point2 i0, i1;
    // Zeros are set beforehand because pairs that are apart or degenerate leave the results
    // untouched, and the table expects zeros for them.
    double t[2] = {}, s[2] = {};
    segmentIntersectionType kind;
    lineSegmentIntersection({0, 0}, {4, 4}, c.q0, c.q1, i0, i1, t, s, kind, 1e-6);
    EXPECT_EQ(std::tuple(kind, i0, t[0], s[0]), std::tuple(c.kind, c.i0, c.t, c.s)) << &c - cases;
  }
}

TEST(Predicates, PointsAndRectangles) {
  const Point2 a(0, 0), b(4, 0), c(0, 2);
  EXPECT_EQ(pointInRelationToDirectedEdge(c, a, b), kLeftOfLine);
  EXPECT_EQ(pointInRelationToDirectedEdge(c, b, a), kRightOfLine);
  EXPECT_EQ(pointInRelationToDirectedEdge({0, 9}, a, c), kOnLine);
  EXPECT_TRUE(isReflexive(a, b, c, true));
  // The point lies well past b: collinearity asks about the endless line, 0.05 away.
  EXPECT_TRUE(isCollinear(a, b, Point2(9, 0.05), 0.1));
  EXPECT_TRUE(pointOnLineSegment({0.05, 1}, a, c, 0.1));
  // y = 1.95 is within 0.1 of the end at 2, so it does not count as on the segment.
  EXPECT_FALSE(pointOnLineSegment({0, 1.95}, a, c, 0.1));

  Point2 snapped;
  EXPECT_TRUE(snapPointOntoEdge({1, 0.05}, a, b, snapped, 0.1) && snapped == Point2(1, 0));
  EXPECT_TRUE(snapPointOntoEdge({3.95, 0}, a, b, snapped, 0.1) && snapped == b);
  double wa, wb, wc;
  EXPECT_TRUE(barycentric2d(a, b, c, {1, 1}, wa, wb, wc) && wb == 0.25 && wc == 0.5);
  EXPECT_FALSE(barycentric2d(a, b, {8, 0}, c, wa, wb, wc));

  const krLinear::Range2d square({0, 0}, {1, 1});
  // At x = 0 this segment is at height 0.9 and enters; the next one is at 1.5 there and passes the
  // corner, although its bounding box overlaps the square.
  EXPECT_TRUE(isIntersection(square, {-1, 0.5}, {0.5, 1.1}, 0));
  EXPECT_FALSE(isIntersection(square, {-1, 0.5}, {0.5, 2}, 0));

  kr::vector<double> values = {0, 1e-9, 0.5, 0.5 + 1e-9, 1 - 1e-9, 1};
  // 1e-9 yields to the first value, 0.5 to its successor and 1 - 1e-9 to the last value.
  removeCloseParameters(values, 1e-6);
  EXPECT_EQ(values, (kr::vector<double>{0, 0.5 + 1e-9, 1}));
}

// Small whole numbers give many vertical, touching and overlapping segments.
TEST(SelfIntersection, AgreesWithTryingAllPairs) {
  std::mt19937 random(1);
  for (int round = 0; round < 4000; ++round) {
    const bool polyline = round % 2;
    const int step = polyline ? 1 : 2, n = 3 + round % 3;
    kr::vector<Point2> p(step * n);
    for (Point2& point : p) point.set(random() % 7, random() % 7);
    // A polyline of n segments needs n + 1 points. Every other polyline is closed on purpose; a
    // random last point may close one too.
    if (polyline) p.append(round % 4 == 1 ? p[0] : Point2(random() % 7, random() % 7));
    const bool closed = p.front() == p.back();
    const auto meet = [&](int i, int j) {
      // Even rounds take the points in pairs, so segment i starts at 2 * i; in a polyline it
      // starts at i.
      const auto kind = kindOf(p[step * i], p[step * i + 1], p[step * j], p[step * j + 1]);
      const bool neighbours =
          polyline && (std::abs(i - j) == 1 || (closed && std::abs(i - j) == n - 1));
      return kind == kSegmentsOverlap ||
             (!neighbours && (kind == kSegmentsCross || kind == kSegmentsTouchInLine));
    };
    bool anyPair = false, anyPoint = false, degenerate;
    for (int i = 0; i < n; ++i) {
      anyPoint |= p[step * i] == p[step * i + 1];
      for (int j = 0; j < i; ++j) anyPair |= meet(i, j);
    }
    int first, second;
    const bool found = isIntersection(p, polyline, first, second, degenerate);
    ASSERT_EQ(degenerate, anyPoint);
    ASSERT_EQ(found, anyPair && !anyPoint) << round;
    // The sweep may report another pair than the first one in index order, so it is only required
    // that its pair does meet.
    ASSERT_TRUE(!found || meet(first, second));
  }
}

}  // namespace
}  // namespace krTess
