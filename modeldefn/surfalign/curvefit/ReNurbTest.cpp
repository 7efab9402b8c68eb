/*
 * Rebuilds circles, waves and lines on other knots, and checks the shape, the reported deviation,
 * the exact results and the refusals. Rebuilt makes the call while it is constructed, so that a
 * test can look at the code, the spline and both deviations together. The last test evens out the
 * speed of a curve in place instead.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/ArcLength.h"
#include "modeldefn/surfalign/curvefit/ReNurb.h"

namespace surfalign::test {
namespace {

struct Rebuilt {
  Rebuilt(const nq_spline* bs, int match, int start, int degree, int spans, const nq_spline* ref,
          int passes, double tolerance = 1e-3)
      : code(zs_bs_reNURB(bs, match, start, degree, spans, ref, passes, tolerance, 0.01,
                          spline.address(), &maxDist, &maxAngle)) {}

  // The order matters: members are initialised as declared, and the call that initialises code
  // writes into the spline, which must exist by then. It starts out empty, so no start spline is
  // offered in *result.
  OwnedSpline spline;
  double maxDist, maxAngle;
  int code;
};

// A line from 0 to 1 whose points crowd at its start.
OwnedSpline crowdedLine() {
  // The speed rises from 0.3 to 1.7, and x is also the share of the length covered: 0.153 at t =
  // 0.3.
  return curveLike([](double t) { return Vec(0.3 * t + 0.7 * t * t, 0, 0); }, 3, 5);
}

TEST(ReNurb, CirclesInEveryModeAndAtEveryScale) {
  const OwnedSpline reference = crowdedLine();
  for (double radius : {0.05, 50.0, 5000.0})
    for (int match : {kMatchParameter, kMatchLength, kMatchReferenceLength})
      for (int start : {kLikeReference, kEqualSpans, kSpacedLikeReference, kSpacedLikeCurve}) {
        SCOPED_TRACE(testing::Message() << radius << " " << match << " " << start);
        const OwnedSpline circle = arc(radius, 2 * kPi);
        // The tolerance grows with the radius, so every scale is asked for the same relative
        // accuracy; the limit on the angle is the same for all.
        const Rebuilt r(circle, match, start, 3, 4, reference, 10, 2e-5 * radius);
        ASSERT_EQ(r.code, 0);
        EXPECT_EQ(domainOf(r.spline).t1, domainOf(circle).t1);
        const double error =
            largestAlong([&](double f) { return std::abs(at(r.spline, f).length() - radius); });
        EXPECT_LT(error, 2.1e-5 * radius);
        EXPECT_NEAR(r.maxDist, error, 0.2 * error);
        // Equal lengths on a circle are equal angles: matching by length gives 0.3 of the turn,
        // matching by the reference's length 0.153 of it.
        const double angle = 2 * kPi * (match == kMatchLength ? 0.3 : at(reference, 0.3).x);
        const Vec expected = match == kMatchParameter
                                 ? at(circle, 0.3)
                                 : radius * Vec(std::cos(angle), std::sin(angle), 0);
        EXPECT_LT(distance(at(r.spline, 0.3), expected), 1e-3 * radius);
      }
}

TEST(ReNurb, IsExactWhenTheKnotsAllowIt) {
  const OwnedSpline curve = curveLike(wave, 3, 2);
  nq_bs_add_knot(0.1, 1, curve, NQ_tol_knot);
  // With 0 passes no fit is made, so only the exact way can give the curve. Six spans over its
  // three segments halve each of them.
  const Rebuilt finer(curve, kMatchParameter, kSpacedLikeCurve, 3, 6, nullptr, 0);
  EXPECT_EQ(breaksOf(finer.spline), (std::vector{0.0, 0.05, 0.1, 0.3, 0.5, 0.75, 1.0}));
  EXPECT_LT(shapes::distance(curve.get(), finer.spline.get()), 1e-12);
  const Rebuilt higher(curve, kMatchParameter, kSpacedLikeCurve, 5, 3, nullptr, 1);
  // A single pass splits nothing, so the three spans asked for remain.
  EXPECT_EQ(higher.spline->n, 3);  // simple knots of degree 5 are too smooth for it
  EXPECT_GT(higher.maxDist, 1e-3);
}

TEST(ReNurb, FindsWhatItMissedBetweenItsSamples) {
  const OwnedSpline curve = curveLike([](double t) { return Vec(100 * t, 0, 0); }, 2, 40);
  std::vector<Vec> points = controlPoints(curve);
  points[15].y = 0.017;  // a bump of 0.013, and of 0.0085 at the nearest samples
  setControlPoints(curve, points);
  // The tolerance of 0.01 lies between the two heights, so a check of the samples alone would
  // accept a curve that misses the bump.
  const Rebuilt r(curve, kMatchParameter, kEqualSpans, 3, 4, nullptr, 10, 0.01);
  EXPECT_LT(r.maxDist, 0.01);
  EXPECT_LT(gap(curve, r.spline), 0.0101);
}

TEST(ReNurb, LinesWeightsAndRefusals) {
  const OwnedSpline curve = curveLike(wave, 3, 4), circle = arc(5, 4);
  const Rebuilt chord(curve, kMatchLength, kEqualSpans, 1, 1, nullptr, 5);
  EXPECT_EQ(controlPoints(chord.spline), (std::vector{wave(0), wave(1)}));
  // This match takes its layout from the reference, so the start, degree and spans of 0 have no
  // effect.
  const Rebuilt same(circle, kMatchFromReference, 0, 0, 0, circle, 1);
  EXPECT_LT(shapes::distance(circle.get(), same.spline.get()), 1e-9);
  EXPECT_EQ(Rebuilt(curve, kMatchReferenceLength, kEqualSpans, 3, 4, nullptr, 1).code, -1);
  // 9 names no start, so the layout would have to come from *result, which is empty.
  EXPECT_EQ(Rebuilt(curve, kMatchParameter, 9, 3, 4, nullptr, 1).code, -1);
  EXPECT_EQ(Rebuilt(nullptr, kMatchParameter, kEqualSpans, 3, 4, nullptr, 1).code, -1);
}

TEST(ArcLength, EvensOutTheSpeedOfALongCurve) {
  const auto crowded = [](double t) { return wave(0.3 * t + 0.7 * t * t); };
  // Two equal curves, because the first is changed in place and the second is kept to compare
  // with.
  const OwnedSpline curve = curveLike(crowded, 3, 30), before = curveLike(crowded, 3, 30);
  zs_bs_adjust_CVs_to_arclen(curve, 60);
  const double length = nq_len_bs(before, 0, nullptr);
  // Over a domain of length 1 a constant speed equals the length of the curve, so the ratio should
  // be 1 throughout.
  EXPECT_LT(largestAlong([&](double t) {
              return std::abs(evaluate(curve, t).derivative.length() / length - 1);
            }),
            1e-3);
  EXPECT_LT(gap(curve, before), 2e-3);
}

}  // namespace
}  // namespace surfalign::test
