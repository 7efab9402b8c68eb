/*
 * Checks curveStretch() on the rigid turn about one source, on the smooth displacement through
 * several targets, and on input that it has to refuse without touching the curve.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/editing/CurveStretch.h"

namespace krModeling::test {
namespace {

TEST(CurveStretch, TwoPointsTurnTheCurveAboutTheOneThatMovesLess) {
  // The second source is only 0.5 from its target, so it is the pivot and stays at (1, 0, 0). The
  // line between the points turns from x to y and grows from 2 to 4, which takes the middle of the
  // curve from (2, 0, 1) to (1, 2, 2), or to (1, 1, 1) without scaling.
  const double sources[][3] = {{3, 0, 0}, {1, 0, 0}}, targets[][3] = {{1.5, 4, 0}, {1.5, 0, 0}};
  for (bool noScale : {false, true}) {
    const shapes::Spline curve = shapes::bezier(3, {{3, 0, 0}, {2, 0, 2}, {1, 0, 0}});
    ASSERT_TRUE(curveStretch(curve, 2, sources, targets, nullptr, true, noScale));
    const double size = noScale ? 1 : 2;
    EXPECT_LT(distance(at(curve, 0.5), {1, size, size}), 1e-12);
    EXPECT_LT(distance(at(curve, 1), {1, 0, 0}), 1e-12);
  }
}

TEST(CurveStretch, SourcesGoToTheirTargets) {
  const struct {
    shapes::Layout layout;
    int points;
  } cases[] = {{{3, 5, 3, 0, 0}, 3}, {{3, 2, 1, 0, 0}, 6}, {{3, 5, 1, 1, 0}, 2},
               {{3, 5, 1, 0, 2}, 1}, {{3, 5, 1, 0, 2}, 2}, {{5, 7, 1, 0, 2}, 4}};
  for (const auto& c : cases) {
    SCOPED_TRACE(name(c.layout));
    const shapes::Spline curve = shapes::spline(c.layout);
    double sources[6][3], targets[6][3], t[6];
    for (int k = 0; k < c.points; ++k) {
      t[k] = nqv::domainOf(curve).at(k, c.points);
      nq_eval1_0(t[k], curve, sources[k]);
      // The shifts differ, (1, 0, 0), (1, 0.1, 0.1), (1, 0.2, 0) and so on, so with several points
      // a mere translation would not pass.
      nqv::store(Vector(sources[k]) + Vector(1, 0.1 * k, 0.1 * (k % 2)), targets[k]);
    }
    ASSERT_TRUE(curveStretch(curve, c.points, sources, targets, t, false, false));
    shapes::expectSound(curve);
    EXPECT_EQ(nq_set_form_bs(curve), c.layout.form);
    for (int k = 0; k < c.points; ++k)
      EXPECT_LT(distance(nqv::pointAt(curve, t[k]), Vector(targets[k])), 1e-9);
  }
}

TEST(CurveStretch, PointsAtOnePlaceChangeNothing) {
  const OwnedSpline curve = curveLike(wave, 3, 3);
  const double sources[2][3] = {}, targets[2][3] = {{1, 0, 0}, {1, 0, 0}}, t[] = {0.5, 0.5};
  // For n = 2 the rigid case has no direction between two equal sources, and the other has the
  // parameter 0.5 twice.
  for (int n : {0, 1, 2})
    for (bool rigid : {false, true})
      EXPECT_FALSE(curveStretch(curve, n, sources, targets, t, rigid, false));
  EXPECT_EQ(nq_compare(curve, curveLike(wave, 3, 3)), 0);
}

}  // namespace
}  // namespace krModeling::test
