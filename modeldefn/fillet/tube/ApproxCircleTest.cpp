/*
 * Measures how far the approximate circles are from round, by sampling their distance from the
 * origin, and checks where they start and end and which arguments give null.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"

namespace msf::test {
namespace {

// The largest relative error in radius over 501 even samples, both ends included.
double radialError(const nq_spline* s, double radius) {
  double worst = 0;
  for (int i = 0; i <= 500; ++i)
    worst = std::max(worst, std::abs(curvePoint(s, i / 500.0).length() / radius - 1));
  return worst;
}

TEST(ApproxCircle, PeriodicOnesStartOnTheAxis) {
  for (int deg : {2, 3, 4}) {
    const Spline circle(zs_approx_circle_periodic(deg == 2 ? 2 : 3, deg, 12, 5));
    EXPECT_TRUE(near(curvePoint(circle, 0), {5, 0, 0}));
    // A quarter of 12 spans is 3 whole spans, so symmetry puts this point on the y axis.
    EXPECT_TRUE(near(curvePoint(circle, 0.25), {0, 5, 0}));
    EXPECT_TRUE(near(curvePoint(circle, 1), {5, 0, 0}));
    EXPECT_LT(radialError(circle, 5), 1e-3);
  }
  EXPECT_EQ(zs_approx_circle_periodic(4, 3, 12, 1), nullptr);
}

TEST(ApproxCircle, ArcsAreRound) {
  const struct {
    int deg, spans;
    double from, to, error;
  } cases[] = {{3, 1, 0, 90, 4e-4},    {3, 12, 0, 360, 3e-4}, {2, 2, 30, 150, 1e-2},
               {5, 3, 0, 360, 1e-3},   {7, 1, -90, 90, 1e-5}, {9, 7, 0, 270, 1e-6},
               {3, 12, 10, 10.5, 1e-9}};
  for (const auto& c : cases) {
    const Spline arc(zs_msf_approx_circle(2, c.deg, c.spans, c.from, c.to, 3));
    ASSERT_TRUE(+arc) << "case " << &c - cases;
    EXPECT_LT(radialError(arc, 3), c.error) << "case " << &c - cases;
    EXPECT_TRUE(near(curvePoint(arc, 1),
                     3 * Vector(std::cos(c.to * kDegree), std::sin(c.to * kDegree), 0)));
  }
  // Refused in turn: 9 + 8 is above 16, 2 + 1 is below 4, the angles run backwards, and one is not
  // a number.
  EXPECT_EQ(zs_msf_approx_circle(3, 9, 8, 0, 90, 1), nullptr);
  EXPECT_EQ(zs_msf_approx_circle(3, 2, 1, 0, 90, 1), nullptr);
  EXPECT_EQ(zs_msf_approx_circle(3, 3, 4, 90, 0, 1), nullptr);
  EXPECT_EQ(zs_msf_approx_circle(3, 3, 4, 0, NAN, 1), nullptr);
}

TEST(ApproxCircle, OneSpanGoesAllRound) {
  // Kept for both degrees, so the second round has to replace a spline of the wrong degree.
  Spline circle;
  for (int deg : {5, 7}) {
    zs_msf_bs_1span_full_circ(deg, Triple(), Triple({0, 1, 0}), Triple({0, 0, 1}), 2,
                              circle.address());
    EXPECT_LT(radialError(circle, 2), deg == 5 ? 5e-3 : 1e-3);
    // X is the y axis here, so half way round lies at -2 on it.
    EXPECT_TRUE(near(curvePoint(circle, 0.5), {0, -2, 0}, 0.01));
  }
}

}  // namespace
}  // namespace msf::test
