/*
 * Fits rows of coarse slaves to a finer hill, and a straight spline to a wave, then measures the
 * gaps that remain. The slaves start as planes, so the hill's shape can reach their rows only
 * through the fit. The tests also check what has to stay as it was, and when a spline is refused.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/curvefit/RowPull.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

namespace surfalign::test {
namespace {

TEST(RowPull, SlaveRowsFollowAFinerSurface) {
  const OwnedSurface fit = surfaceLike(hill, 3, 20, 3);
  const struct {
    int degree, spans, tangents;
    double within;
  } cases[] = {{3, 5, 0, 0.02}, {3, 5, 1, 0.02}, {2, 7, 1, 0.03}, {1, 12, 0, 0.1}};
  for (const auto& c : cases) {
    const OwnedSurface slave = surfaceLike(plane, c.degree, c.spans, 3);
    zs_align_slaveSrf_to_fitSrf(slave, fit, 1, c.tangents);
    EXPECT_EQ(std::pair(slave->degu, slave->nsu), std::pair(c.degree, c.spans));
    // Depth 1 moves rows 0 and 1, so a point of row 2 must keep the plane's height.
    EXPECT_EQ(ControlNet(slave).point(2, 2).z, 0);
    for (int depth : {0, 1}) {
      const OwnedSpline row(zs_get_CV_row_from_srf(slave, 0, depth));
      const OwnedSpline wanted(zs_get_CV_row_from_srf(fit, 0, depth));
      EXPECT_LT(gap(wanted, row), c.within) << c.degree;
      // The case of degree 2 asks for tangents too, but arms are turned from degree 3 on.
      if (c.tangents && c.degree == 3) {
        EXPECT_LT(distance(unit(evaluate(row, 1).derivative), unit(evaluate(wanted, 1).derivative)),
                  1e-12);
      }
    }
  }
}

TEST(RowPull, PullsASplineOntoACurve) {
  const OwnedSpline target = curveLike(wave, 5, 9);
  const OwnedSpline bs = curveLike([](double t) { return mix(wave(0), wave(1), t); }, 3, 12);
  const zs_crvEntity entity = entityOf(target);
  EXPECT_EQ(zs_align_pull_CVs_to_crvEntity(bs, &entity, 60, 1), 1);
  EXPECT_LT(gap(bs, target), 0.05);
  // Degree 2 with one span makes 2 + 1 = 3 control points, one fewer than the pull needs.
  EXPECT_EQ(zs_align_pull_CVs_to_crvEntity(uniformSpline(2, 1), &entity, 9, 1), 0);
}

}  // namespace
}  // namespace surfalign::test
