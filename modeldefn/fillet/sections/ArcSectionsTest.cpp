/*
 * Measures how far Bezier arcs stray from a circle of radius 3, by sampling them and holding the
 * worst error against a bound. The first test builds each arc directly. The second takes one cubic
 * quarter circle and alternates raising its degree with fitting, so each step works on the control
 * points that the last one left in x.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/sections/ArcSections.h"
#include "modeldefn/fillet/sections/BezierTools.h"

namespace msf::test {
namespace {

const Vector kCentre(10, -20, 5), kStart(0, 0.6, 0.8), kTangent(1, 0, 0);
constexpr double kRadius = 3;

double radialError(int n, const double* cvs) {
  double worst = 0;
  for (int i = 0; i <= 200; ++i) {
    const double error = std::abs(distance(bezierAt(n, cvs, i / 200.0), kCentre) / kRadius - 1);
    if (!(error <= worst)) worst = error;
  }
  return worst;
}

TEST(ArcSections, FollowTheCircle) {
  const OwnedHeader header = newHeader();
  // Degree 7 takes all eight points from the end derivatives and gets no middle fit, so at 90 and
  // 180 degrees its bounds are wider than those of degree 6.
  const struct {
    double degrees, errors[5];  // for the degrees 3 to 7
  } cases[] = {{0.001, {1e-12, 1e-12, 1e-12, 1e-12, 1e-12}},
               {0.3, {1e-12, 1e-12, 1e-12, 1e-12, 1e-12}},
               {90, {3e-4, 2e-4, 3e-5, 3e-6, 5e-6}},
               {180, {2e-2, 1e-2, 2e-3, 3e-4, 1e-3}}};
  double cvs[24];
  for (const auto& c : cases)
    for (int n = 3; n <= 7; ++n) {
      const double phi = c.degrees * kDegree;
      zs_msf_bez_arc(header.get(), n, Triple(kCentre), Triple(kStart), Triple(kTangent), kRadius,
                     cvs, phi);
      EXPECT_LT(radialError(n, cvs), c.errors[n - 3]) << c.degrees << " degree " << n;
      EXPECT_TRUE(near(unit(bezierAt(n, cvs, 1, 1)),
                       std::cos(phi) * kTangent - std::sin(phi) * kStart, 1e-8));
    }
  zs_msf_bez_half_circle_7(Triple(kCentre), Triple(kStart), Triple(kTangent), kRadius, cvs);
  EXPECT_LT(radialError(7, cvs), 1e-4);
}

// As the rolling sections do it: raise the degree, fit, and again.
TEST(ArcSections, EachDegreeComesNearer) {
  const OwnedHeader header = newHeader();
  zs_msf_xsection x;
  x.r = kRadius;
  x.deg = 3;
  store(kCentre, x.centre);
  zs_msf_bez_arc(header.get(), 3, x.centre, Triple(kStart), Triple(kTangent), kRadius, x.ctl,
                 90 * kDegree);
  // Raising the degree does not change the curve, so the error returned is that of the step
  // before: the cubic's, then the quartic's, then the quintic's.
  const auto raise = [&] {
    const Spline raised(nq_bs_Bez_up_deg(zs_msf_bs_from_xse(header.get(), &x)));
    // Must follow the conversion above, which reads the old degree; counting up from -1 ends at
    // the new one.
    x.deg = -1;
    for (const nq_cnd* node = raised->first; node; node = node->next)
      nq_V_copy(node->crd, x.ctl + 3 * ++x.deg, 3);
    return radialError(x.deg, x.ctl);
  };
  const Triple T0(kTangent), T1(kStart), N0(-kStart), N1(-kTangent);
  const double c = std::sqrt(0.5), cubicError = raise();
  EXPECT_EQ(zs_msf_xse_fit_circle_deg4(1, 0, 1, &x, T0, T1, N0, N1, c), 0);
  EXPECT_EQ(zs_msf_xse_fit_circle_deg4(1, 0, 0, &x, T0, T1, N0, N1, c), 1);
  EXPECT_LT(raise(), cubicError / 10);
  double K0, K1;
  // With no mode in force the curvatures are measured on the fitted curve and a is ignored; the
  // degree 6 call below reports a^2 / r = 4 / 3 instead.
  zs_msf_xse_fit_circle_deg5(1, 0, 0, &x, T0, T1, N0, N1, c, &K0, &K1, 0, 2);
  EXPECT_NEAR(K0, 1 / kRadius, 1e-9);
  EXPECT_NEAR(K1, 1 / kRadius, 1e-9);
  EXPECT_LT(raise(), cubicError / 50);
  zs_msf_xse_fit_circle_deg6(1, 0, 0, &x, T0, T1, N0, N1, c, &K0, &K1, 1, 2);
  EXPECT_EQ(K1, 4 / kRadius);
  EXPECT_LT(radialError(6, x.ctl), cubicError / 500);
}

}  // namespace
}  // namespace msf::test
