/*
 * Tests the section fit and the estimates, solver and span check beneath it on curves whose
 * answers can be worked out by hand. Where sections are needed, a Band samples a curve at whole
 * parameters, so that a section's index is its `u`.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/fit/EndTangents.h"
#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/fit/SectionFit.h"
#include "modeldefn/fillet/fit/SectionSolve.h"

namespace msf::test {
namespace {

// Straight sections from a curve up to 1 above it, at u = 0, 1, 2 ...
struct Band {
  OwnedHeader header = newHeader(kFreeRails, 11);
  zs_msf_multiSrf_srf nowhere;
  FitSections sections;

  // Each section is six coordinates: the point on the curve, then the one above it. They are
  // gathered only when all are in the header.
  Band(int count, const std::function<Vector(double)>& curve) {
    for (int i = 0; i < count; ++i) {
      double ctl[6];
      store(curve(i), ctl);
      store(curve(i) + Vector::zAxis, ctl + 3);
      zs_msf_add_xsection(
          header.get(), zs_msf_new_xsection(i, 1, 1, &nowhere, &nowhere, {}, {}, {}, ctl), nullptr);
    }
    sections = gatherSections(header.get(), false);
  }
};

// Its derivatives are (1, 3t²/50, 0) and (0, 6t/50, 0), which gives the numbers expected below.
Vector cubic(double t) { return {t, t * t * t / 50, 0}; }

TEST(SectionFit, EndDerivativesOfACubicAreExact) {
  const Band band(9, cubic);
  double D1[6], D2[6];
  const auto estimate = [&](int i, int dir, int step) {
    return zs_msf_fit_end_deriv(6, 0, 9, i, dir, step, band.sections.vectors.data(),
                                band.sections.u.data(), D1, D2);
  };
  // Sections 2, 4, 6 and 8 are used; at t = 2 both 3 * 4 / 50 and 6 * 2 / 50 make 12 / 50.
  ASSERT_EQ(estimate(2, 1, 2), 0);
  EXPECT_TRUE(near(Vector(D1 + 3), {1, 12.0 / 50, 0}));
  EXPECT_TRUE(near(Vector(D2), {0, 12.0 / 50, 0}));
  ASSERT_EQ(estimate(0, 0, 1), 0);  // stands for the other end
  EXPECT_TRUE(near(Vector(D1), {1, 3 * 64.0 / 50, 0}));
  // The fourth section would be number 9, past the last.
  EXPECT_EQ(estimate(3, 1, 2), -1);
  EXPECT_EQ(estimate(3, 1, 0), -2);
  EXPECT_EQ(zs_msf_verify_xses_for_deriv_est(band.header.get(), 0, 1, 2, 3), 0);  // turns by 13
  // The chords at this end turn by only about 5 and 7 degrees.
  EXPECT_EQ(zs_msf_verify_xses_for_deriv_est(band.header.get(), 8, 7, 6, 5), 1);
  EXPECT_EQ(zs_msf_verify_xses_for_deriv_est(band.header.get(), 6, 7, 8, 9), 0);
}

TEST(SectionFit, EndDerivativesKnowNoUnit) {
  for (double unit : {1.0, 1e-3, 1e-6}) {
    double a[3], b[3];
    const auto weights = [&](double t1, double t2, double t3) {
      return zs_msf_cubic_deriv_coeffs(0, t1 * unit, t2 * unit, t3 * unit, &a[0], &a[1], &a[2],
                                       &b[0], &b[1], &b[2]);
    };
    EXPECT_EQ(weights(1, 1, 2), -1);
    ASSERT_EQ(weights(1, 2, 3), 0) << unit;
    // The weight of the first of the three points is 3 for unit steps and grows as the steps
    // shrink: 3e6 at 1e-6.
    EXPECT_NEAR(a[0] * unit, 3, 1e-9);
  }
}

TEST(SectionFit, SmallCreasesBetweenPiecesAreTakenOut) {
  const double X[] = {0, 0, 0, 0, 0, 1};
  // About 0.6 and 5.7 degrees, on either side of the limit of 1.
  for (double slope : {0.01, 0.1}) {
    double previous[] = {1, 0, 0, 1, 0, 0}, current[] = {1, slope, 0, 1, -slope / 2, 0};
    zs_msf_fit_match_prev_tan(6, 1, X, previous, current, 1, 0.01);
    EXPECT_NEAR(current[1], slope < 0.05 ? 0 : slope, 1e-12);
    EXPECT_NEAR(current[4], slope < 0.05 ? 0 : -slope / 2, 1e-12);
  }
}

TEST(SectionFit, HeldSidesStay) {
  Band band(9, cubic);
  for (const SolveRequest& request :
       {SolveRequest{.last = 8, .given = true}, SolveRequest{.last = 8, .held = {true, false}}}) {
    const Spline S(nq_bld_bs(6, nullptr, nullptr, 0, 3, 2, 0));
    nq_bs_chv_ln(S, 0, 8);
    ASSERT_EQ(zs_msf_fit_solve(request, band.sections, S), 0);
    double X[6];
    nq_eval1_0(3.3, S, X);
    // Only coordinates 3 to 5 are solved in both requests, so the first point is still at the
    // origin.
    EXPECT_TRUE(near(Vector(X), {}));
    EXPECT_TRUE(near(Vector(X + 3), cubic(3.3) + Vector::zAxis));
  }
}

TEST(SectionFit, EachPieceHasItsOwnSpanLimit) {
  Band band(101, [](double t) { return Vector(t, std::sin(t / 3), 0); });
  FitRequest request;
  request.last = 100;
  request.dist_tol = 1e-4;
  request.spans = 2;
  request.knots = {30};
  request.u_max = 3;
  // The knot at 30 makes two pieces of at most 3 spans. The sine is too wavy for that at this
  // tolerance, so both fill up: 6 spans, with 30 at the fourth node.
  request.piece_cap = true;
  const FitResult fit = zs_msf_fit_xses_bs(band.header.get(), band.sections, request);
  ASSERT_EQ(fit.status, FitResult::kDone);
  EXPECT_TRUE(fit.at_u_max);
  EXPECT_EQ(fit.spline->n, 6);
  EXPECT_EQ(*fit.spline->first->next->next->next->kn, 30);
}

TEST(SectionFit, BezierSpansSplitAtCorners) {
  // A corner at 16 is split there, one at 2 gives 10 instead, and 99 lies past the last section,
  // which leaves a straight band to halve at 20.
  for (const auto& [corner, split] : {std::pair{16, 16}, {2, 10}, {99, 20}}) {
    const Band band(41, [at = corner](double t) { return Vector(t, std::max(t - at, 0.0), 0); });
    const auto splitOf = [&](double t1) {
      return zs_msf_fit_split_xse(0, t1, 0, 40, band.sections.u.data(), 6,
                                  band.sections.vectors.data(), 3);
    };
    EXPECT_EQ(splitOf(40), split);
    EXPECT_EQ(splitOf(5), -1);
    EXPECT_EQ(zs_msf_fit_nearest_xse(2.5, 0, 40, band.sections.u.data()), 2);
  }
}

TEST(SectionFit, EarlyChecksRefuseNetsThatWindOrFold) {
  Band band(13, [](double t) { return Vector(t, 0, 0); });
  band.sections.nd = 9;
  // Tolerances this wide let the deviations pass, so only the shape test can tell the cases apart.
  SpanCheck check(band.sections, 0, 12, 10, 1);
  const struct {
    double swing, height;  // of the second section: its contact sideways, its second point
    bool good;
  } cases[] = {{0.1, 1, true}, {2, 1, false}, {0, -0.1, false}};
  for (const auto& c : cases) {
    const Spline S = shapes::bezier(9, {{0, 0, 0, 0, 0, 0.1, 0, 0, 2},
                                        {4, c.swing, 0, 4, 0, 0.1 * c.height, 4, 0, 2},
                                        {8, 0, 0, 8, 0, 0.1, 8, 0, 2},
                                        {12, 0, 0, 12, 0, 0.1, 12, 0, 2}});
    nq_bs_chv_ln(S, 0, 12);
    check.load(S);
    EXPECT_TRUE(check.zs_msf_fit_span_check(0, false).good);
    EXPECT_EQ(check.zs_msf_fit_span_check(0, true).good, c.good);
  }
}

}  // namespace
}  // namespace msf::test
