/*
 * Holds interpolation, approximation, modification, reverse subdivision and knot spreading to
 * known curves: the open `wave` and the closed `saddleRing`. Interpolated curves have the point's
 * number as parameter, approximated ones the caller's parameters, mostly from fractions().
 * Nearness is judged by farthest(), exact conditions by evaluating at a parameter. The span counts
 * expected follow from the starting spans and the halving.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"

namespace krModeling::test {
namespace {

// Both ends are included: 3 gives 0, 0.5 and 1. The count must be at least 2, as 1 would divide
// zero by zero.
kr::vector<double> fractions(int count) {
  kr::vector<double> params;
  for (int i = 0; i < count; ++i) params.append(double(i) / (count - 1));
  return params;
}

// Measures to the nearest place on the curve, not to the point's own parameter, since fitting may
// shift the parameters.
double farthest(const nqCompactSpline& curve, const kr::vector<Point>& points) {
  const OwnedSpline spline(curve.toNQ());
  double largest = 0;
  for (const Point& point : points)
    largest = std::max(largest, distanceTo(spline, point.asVector()));
  return largest;
}

TEST(SplineFit, InterpolationMeetsThePointsAndStaysCalmBetweenThem) {
  // `between` bounds the error between the points. Degree 1 gets the widest bound, because its
  // chords cut the bends.
  const struct {
    int degree, closure;
    double between;
  } cases[] = {{3, 0, 2e-3}, {5, 0, 3e-3}, {1, 0, 0.1}, {3, 1, 0.02}, {3, 2, 1e-4}, {5, 2, 1e-6}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.degree << " " << c.closure);
    const CurveFunction f = c.closure ? saddleRing : wave;
    nqCompactSpline curve;
    ASSERT_TRUE(interpolatePoints(3, c.degree, c.closure, samplesOf(f, 61), curve));
    EXPECT_EQ(curve.form, c.closure);
    // For closed curves k = 60 is a check of its own: the last point is never required, it has to
    // follow from the first.
    for (int k = 0; k <= 60; ++k) EXPECT_LT(distance(pointOf(curve, k), f(k / 60.0)), 1e-9);
    EXPECT_LT(largestAlong([&](double t) { return distance(pointOf(curve, 60 * t), f(t)); }),
              c.between);
  }
}

TEST(SplineFit, InterpolationTakesEndTangentsAndFewPoints) {
  nqCompactSpline curve;
  // Three cubic spans have 6 control points. Four points leave two free, which go to the first and
  // the last tangent, so the nines must have no effect.
  ASSERT_TRUE(interpolatePoints(3, 3, 0, samplesOf(wave, 4),
                                {{1, 2, 3}, {9, 9, 9}, {9, 9, 9}, {0, 5, 0}}, curve));
  EXPECT_LT(distance(slopeOf(curve, 0), {1, 2, 3}), 1e-9);
  EXPECT_LT(distance(slopeOf(curve, 3), {0, 5, 0}), 1e-9);

  // One quintic span has 6 control points: two points and two slopes fix four, and wishUnchanged
  // settles the rest without moving the middle off the chord.
  ASSERT_TRUE(interpolatePoints(3, 5, 0, {{1, 1, 1}, {3, 1, 1}}, curve));
  EXPECT_LT(distance(pointOf(curve, 0.5), {2, 1, 1}), 1e-9);
  EXPECT_FALSE(interpolatePoints(3, 3, 0, {{1, 1, 1}}, curve));
  // NaN passes the count check, so the refusal has to come from the solver.
  EXPECT_FALSE(interpolatePoints(3, 3, 0, {{1, 1, 1}, {NAN, 0, 0}}, curve));
}

TEST(SplineFit, ApproximationRefinesUntilAllPointsAreNear) {
  for (int closure : {0, 1, 2})
    for (bool uniform : {true, false}) {
      SCOPED_TRACE(testing::Message() << closure << " " << uniform);
      const auto points = samplesOf(closure ? saddleRing : wave, 150);
      zsPointFitterSettings settings;
      settings.setFitUniform(uniform);
      nqCompactSpline curve;
      ASSERT_TRUE(fitSplineToPoints(curve, points, fractions(150), {}, closure, 3, settings));
      EXPECT_LE(farthest(curve, points), 0.01);
      // Uniform halving doubles the spans, from 2 when open or 4 when closed, so 32 allows four or
      // three rounds.
      EXPECT_LE(curve.n, 32);
      EXPECT_EQ(curve.form, closure);
      EXPECT_LT(distance(pointOf(curve, 1), points.back().asVector()), 1e-9);
    }
}

TEST(SplineFit, ApproximationRefinesWhereThePointsAreHoweverUnevenTheirParameters) {
  std::mt19937 random(1);
  // The gaps are 1 to 100, and for about one in four up to 500. The 1 added keeps the parameters
  // strictly rising.
  for (int round = 0; round < 40; ++round) {
    const auto points = samplesOf(wave, 95);
    kr::vector<double> params{0};
    while (params.size() < points.size())
      params.append(params.back() + 1 + random() % (random() % 4 ? 100 : 500));
    zsPointFitterSettings settings;
    settings.setFitUniform(false);
    settings.setFitDegree(5);
    nqCompactSpline curve;
    ASSERT_TRUE(fitSplineToPoints(curve, points, params, {}, 0, 3, settings));
    // Refinement may end in either way: with as many spans as points, or with all points near.
    EXPECT_TRUE(curve.n >= points.size() || farthest(curve, points) <= 0.01) << round;
  }
}

TEST(SplineFit, ApproximationFollowsTangentsAndEndsOnNoise) {
  std::mt19937 random(1);
  // Each y is off by 0, 1 or 2 at random, which no smooth curve follows within 0.01.
  const auto points = samplesOf([&](double t) { return wave(t) + Vector(0, random() % 3, 0); }, 40);
  zsPointFitterSettings settings;
  settings.setFitDerivatives(true);
  nqCompactSpline curve;
  // End tangents are asked for but none are given.
  EXPECT_FALSE(fitSplineToPoints(curve, points, fractions(40), {}, 2, 3, settings));
  const kr::vector<Vector> tangents(40, Vector(1, 0, 0));
  ASSERT_TRUE(fitSplineToPoints(curve, points, fractions(40), tangents, 2, 3, settings));
  // Periodic was asked for, but the first and last points differ, so the curve stays open.
  EXPECT_EQ(curve.form, 0);
  // The closure asked for still sets the start at 4 spans; doubling gives 8, 16, 32 and 64, the
  // first count not below 40.
  EXPECT_EQ(curve.n, 64);
  for (double t : {0, 1}) EXPECT_LT(cross(slopeOf(curve, t), tangents[0]).length(), 1e-8);
}

TEST(SplineFit, APeriodicCurveFollowsItsTangent) {
  const auto points = samplesOf(saddleRing, 40);
  // A difference taken across the seam. Its length doesn't matter, as only the direction is
  // required.
  const Vector tangent = saddleRing(0.001) - saddleRing(-0.001);
  zsPointFitterSettings settings;
  settings.setFitDerivatives(true);
  nqCompactSpline curve;
  ASSERT_TRUE(fitSplineToPoints(curve, points, fractions(40), kr::vector<Vector>(40, tangent), 2, 3,
                                settings));
  EXPECT_EQ(curve.form, 2);
  EXPECT_LE(farthest(curve, points), 0.01);
  EXPECT_LT(degreesBetween(slopeOf(curve, 0), tangent), 1e-6);
}

TEST(SplineFit, ModifyingKeepsTheKnotsAndReportsFailure) {
  nqCompactSpline curve(curveLike(wave, 3, 6));
  const kr::vector<Point> points{{0, 0, 0}, {50, 40, 0}, {100, 0, 0}};
  // With so little weight on the old shape the middle point wins, though only the ends are exact.
  ASSERT_TRUE(modifySplineToPoints(curve, points, fractions(3), {1, 1, 0}, {1, 0, 0}, 0, 1e-6));
  EXPECT_EQ(curve.n, 6);
  EXPECT_LT(farthest(curve, points), 1e-3);
  EXPECT_LT(degreesBetween(slopeOf(curve, 0), {1, 1, 0}), 1e-6);

  // The ends fix both control points along x, which contradicts the start tangent. The spline is
  // assigned only after a successful solve, hence the exact comparison.
  nqCompactSpline line(curveLike(wave, 1, 1));  // can't leave its chord
  EXPECT_FALSE(modifySplineToPoints(line, points, fractions(3), {1, 1, 0}, {1, 0, 0}, 0, 1));
  EXPECT_EQ(pointOf(line, 1), wave(1));
}

TEST(SplineFit, ReverseSubdivisionUndoesSubdivision) {
  const OwnedSpline coarse = curveLike(wave, 3, 6), fine(nq_bs_copy(coarse));
  // The knots make 24 spans and 27 control points. Filtering takes these to 15 and then to the 9
  // that the curve began with.
  for (int i = 1; i < 24; ++i) nq_bs_add_kn(i / 24.0, 1, fine);
  kr::vector<Point> row;
  for (const Vector& point : nqv::controlPoints(fine)) row.append(asPoint(point));
  const OwnedSpline back(reverseSubdivisionFit(row, 9)->toNQ());
  EXPECT_LT(shapes::distance(back.get(), coarse.get()), 1e-9);

  // Points given, target, points left. 100 goes through 51, 27 and 15 to 9. 10 is filtered once
  // although it is below its target, 40 stops at six, and 5 is too short for the filters and is
  // kept.
  const int counts[][3] = {{100, 10, 9}, {10, 50, 6}, {40, 0, 6}, {5, 4, 5}};
  for (const auto [given, target, left] : counts)
    EXPECT_EQ(reverseSubdivisionFit(samplesOf(wave, given), target)->getNumCVs(), left);
  EXPECT_FALSE(reverseSubdivisionFit(samplesOf(wave, 3), 10));
}

TEST(SplineFit, SpreadingTheEndKnotsKeepsTheCurve) {
  for (int degree : {2, 3, 5}) {
    const krNQ::NQSharedHandle<nq_spline> clamped(curveLike(wave, degree, 4).release());
    const OwnedSpline spread(convertUniformMekCubicSplineToNMek(clamped));
    EXPECT_LT(shapes::distance(spread.get(), clamped.get()), 1e-8);
    const krNQ::SplineBasis basis(spread);
    // The outer knots continue at the width of the end spans, 1 / 4: for degree 3 the first is -2
    // / 4.
    for (int i = 1 - degree; i < basis.count(); ++i) EXPECT_DOUBLE_EQ(basis.knot(i), i / 4.0);
  }
  EXPECT_FALSE(convertUniformMekCubicSplineToNMek({}));
}

}  // namespace
}  // namespace krModeling::test
