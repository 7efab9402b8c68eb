/*
 * Checks the pulling of control points on shapes with known points: the error falls with more
 * passes, a failing evaluator leaves the surface as it was, and a fit to modal points passes
 * through them within the tolerance.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/fit/PointPulling.h"
#include "modeldefn/surfalign/rows/BasisModes.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

namespace surfalign::test {
namespace {

TEST(PointPulling, MorePassesComeNearerAlsoWithWeights) {
  for (const OwnedSurface& source : {surfaceLike(hill, 5), copyOnUnitSquare(cylinder(50, 3, 20))}) {
    double before = HUGE_VAL;
    // No pass at all, one pull, and a pull followed by the exact solve; only the last has to
    // reproduce the source to 1e-9.
    for (int passes : {-1, 0, 1}) {
      const OwnedSurface surface(nq_srf_copy(source));
      // The old control points must not matter, since pulling starts from the targets.
      zs_srf_zero_CVs(surface);
      ASSERT_EQ(zs_fit_black_box_srf_by_pulling_CVs(source, evaluateSurface, surface, passes, 0),
                0);
      const double error = shapes::distance(source.get(), surface.get());
      EXPECT_LT(error, passes == 1 ? 1e-9 : before);
      before = error;
    }
  }
}

TEST(PointPulling, AFailingEvaluatorChangesNothing) {
  const OwnedSurface surface = surfaceLike(hill);
  // Any evaluation that returns nonzero counts as a failure.
  const auto failing = [](void*, double, double, double*, double*, double*, double*) { return 1; };
  EXPECT_EQ(zs_fit_black_box_srf_by_pulling_CVs(nullptr, failing, surface, 9, 1e-3), -1);
  EXPECT_EQ(nq_compare(surface, surfaceLike(hill)), 0);
}

TEST(PointPulling, PassesThroughModalPoints) {
  const OwnedSurface like = surfaceLike(plane, 5, 3, 2);
  // Degree 5 with 3 and 2 spans gives 8 and 7 control points, and as many modes. `values` is only
  // scratch space, long enough for both directions.
  std::vector<double> u(8), v(7), values(8);
  zs_get_srf_u_basis_fn_modes(like, u.data(), values.data());
  zs_get_srf_v_basis_fn_modes(like, v.data(), values.data());
  std::vector<Vec> targets;
  for (double s : u)
    for (double t : v) targets.push_back(hill(s, t));
  for (double tolerance : {0.5, 1e-7}) {
    OwnedSurface result;
    ASSERT_EQ(
        zs_fit_srf_to_modal_pts(like, u.data(), nullptr, v.data(), nullptr, flatten(targets).data(),
                                nullptr, tolerance, result.address()),
        1);
    for (double s : u)
      for (double t : v) EXPECT_LT(distance(pointAt(result, s, t), hill(s, t)), tolerance);
  }
}

}  // namespace
}  // namespace surfalign::test
