/*
 * Checks a least squares spline fit in three ways: against the kernel's own solver, by which
 * control points it leaves alone, and by how repeated fits with corrected parameters approach the
 * sampled wave. The fixture owns samples and parameters, and the tests reach the fit through one
 * helper that passes the first and last rows as end points.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/rows/PointFit.h"
#include "nq/nq_fit.h"

namespace surfalign::test {
namespace {

// Samples of the wave in the second half of rows of six.
class PointFit : public testing::Test {
 protected:
  static constexpr int kCount = 40;

  PointFit() {
    zs_alloc_lsq_pt_array(6, kCount, &rows, &block);
    // The coordinates go into places 3 to 5 of a row, which is why the kernel's solver is later
    // given rows[i] + 3.
    for (int i = 0; i < kCount; ++i) store(wave(params[i]), rows[i] + 3);
  }
  ~PointFit() override { zs_dealloc_lsq_pt_array(6, kCount, &rows, &block); }

  int fit(nq_spline* bs, int hold, double w1 = 0, double w2 = 0, const double* tangent = nullptr,
          int correction = kKeepParameters) {
    // The ends are whole rows here, without the + 3 that the kernel's solver needs for the same
    // points.
    return zs_bs_lsq_fit_to_pts(bs, kCount, 3, 3, rows, nullptr, params.data(), hold, rows[0],
                                tangent, rows[kCount - 1], nullptr, w1, w2, correction);
  }

  // 39 steps give 40 parameters, one for each sample. The initialiser runs before the
  // constructor's body, which already reads them.
  std::vector<double> params = Interval{}.divide(kCount - 1);
  double **rows, *block;
};

TEST_F(PointFit, AgreesWithTheKernelsGeneralSolver) {
  std::vector<double*> points;
  for (int i = 0; i < kCount; ++i) points.push_back(rows[i] + 3);
  for (int degree : {1, 2, 3, 5})
    for (int spans : {4, 60})  // more than the samples decide
      for (double weight : {0.0, 50.0}) {
        const OwnedSpline ours = uniformSpline(degree, spans), other = uniformSpline(degree, spans);
        ASSERT_EQ(fit(ours, kHoldGivenEnds, weight, 2 * weight), 0);
        nq_bs_lsq_fit_1(other, kCount, points.data(), params.data(), points.front(), nullptr,
                        points.back(), nullptr, weight, 2 * weight);
        EXPECT_LT(shapes::distance(ours.get(), other.get()), 1e-8) << degree << " " << spans;
      }
}

TEST_F(PointFit, HoldsWhatItIsTold) {
  for (int hold : {0, 1, 2, 3}) {
    const OwnedSpline bs = uniformSpline(3, 3);
    ASSERT_EQ(fit(bs, hold), 0);
    const std::vector<Vec> P = controlPoints(bs);
    // Degree 3 with 3 spans has 6 control points, which start at the origin, so one still there
    // was held. An odd `hold` keeps the second, 2 or more the last but one; 3 keeps both.
    const bool held[6] = {true, hold % 2 == 1, false, false, hold >= 2, true};
    for (int i = 0; i < 6; ++i) EXPECT_EQ(P[i] == Vec(), held[i]) << hold << " " << i;
  }
  const OwnedSpline bs = uniformSpline(3, 5);
  // Laid out like a row: the direction (1, 1, 0) is in the second half.
  const double tangent[6] = {0, 0, 0, 1, 1, 0};
  ASSERT_EQ(fit(bs, kHoldGivenEnds, 0, 0, tangent), 0);
  EXPECT_LT(distance(unit(evaluate(bs, 0).derivative), unit({1, 1, 0})), 1e-9);
}

TEST_F(PointFit, CorrectedParametersFitBetterAndBadNumbersFail) {
  const OwnedSpline bs = uniformSpline(3, 2);
  // Measured from the wave to the nearest point of the curve, so the result does not depend on the
  // parameters being corrected.
  const auto error = [&] {
    return largestAlong([&](double t) { return distanceTo(bs, wave(t)); });
  };
  fit(bs, kHoldGivenEnds);
  const double before = error();
  for (int i = 0; i < 30; ++i) fit(bs, kHoldGivenEnds, 0, 0, nullptr, kCorrectParameters);
  EXPECT_LT(error(), 0.9 * before);
  // This spoils the y coordinate of one sample. The fit has to report it and still leave a sound
  // spline.
  rows[7][4] = NAN;
  EXPECT_EQ(fit(bs, kHoldGivenEnds), 1);
  EXPECT_TRUE(isSound(bs));
}

}  // namespace
}  // namespace surfalign::test
