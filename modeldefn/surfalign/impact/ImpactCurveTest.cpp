/*
 * Wraps a tape over a cylinder and over two steps, whose end points follow from simple geometry,
 * and compares the line, the smallest distance and the return code. The fixture keeps the last two
 * results for the checks after each call to wrap.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/impact/ImpactCurve.h"
#include "nq/nq_topo.h"

namespace surfalign::test {
namespace {

// x is ahead, y is up, and the ground lies at y = -300.
class ImpactCurve : public testing::Test {
 protected:
  int wrap(std::vector<const nq_ob*> objects, double length, const nq_crvl* references = nullptr,
           int intervals = 6) {
    // The planes lie around z = 200: six intervals put them at -100, 0, 100 and so on up to 500.
    const double A[3] = {1, 0, 0}, B[3] = {0, 1, 0}, base[3] = {0, -300, 200};
    krNQ::Owned<nq_crvl> result;
    const int code =
        zs_pedestrian_impact_curve(int(objects.size()), objects.data(), A, base, B, length, 300,
                                   intervals, references, 0.01, result.address(), &smallest);
    points = result ? controlPoints(result->first->crv->first) : std::vector<Vec>();
    return code;
  }

  OwnedSurface bonnet = cylinder(500, 2, 400);  // two planes hold its edges, two miss it
  std::vector<Vec> points;
  double smallest;
};

TEST_F(ImpactCurve, WrapsRoundSurfacesAndFaces) {
  const krNQ::Owned face(nq_face_srf(nq_srf_copy(bonnet)));
  const OwnedSpline other = arc(1, 1);
  // The curve and the null among the objects must not disturb the result.
  for (const nq_ob* object : {static_cast<nq_ob*>(bonnet), static_cast<nq_ob*>(face)})
    for (double angle : {1.0, 1.9}) {
      // The tape spends 300 rising to the foremost point at x = 500 and the rest on the arc.
      // Beyond a quarter turn its end has a negative x, behind the origin, so the code is 0.
      ASSERT_EQ(wrap({other, object, nullptr}, 300 + 500 * angle), angle < kPi / 2);
      ASSERT_EQ(points.size(), 5u);
      for (int i = 0; i < 5; ++i)
        EXPECT_LT(distance(points[i], {500 * std::cos(angle), 500 * std::sin(angle), 100.0 * i}),
                  0.05);
      EXPECT_NEAR(smallest, 500 * std::cos(angle), 0.05);
    }
}

TEST_F(ImpactCurve, TheTapeBridgesAHollow) {
  const auto step = [](double x, double y) {
    return surfaceLike([=](double u, double v) { return Vec(x - 400 * u, y, 400 * v); }, 1, 1, 1);
  };
  const OwnedSurface bumper = step(0, 0), top = step(-400, 300);
  // 300 up to the bumper, 500 straight across the hollow (400 back and 300 up), and 70 along the
  // top, which ends at x = -470.
  ASSERT_EQ(wrap({bumper, top}, 300 + 500 + 70), 0);
  EXPECT_LT(distance(points[2], {-470, 300, 200}), 1e-4);
  ASSERT_EQ(wrap({bumper, top}, 300 + 100), 0);  // too short to reach the step
  // Here the tape lies on the bumper instead of slanting towards the step.
  EXPECT_LT(distance(points[2], {-100, 0, 200}), 1e-4);
}

TEST_F(ImpactCurve, ComparesWithReferenceCurves) {
  // The reference has x = z + 50 and crosses only the planes at z = 100, 200 and 300. The last is
  // the worst: about 270 against 350.
  const double start[3] = {100, 0, 50}, end[3] = {400, 0, 350};
  const krNQ::Owned references(nq_bld_crvl(nq_crv_line_2pt(start, end, 3)));
  EXPECT_EQ(wrap({bonnet}, 800, references), 0);
  EXPECT_EQ(points.size(), 3u);
  EXPECT_NEAR(smallest, 500 * std::cos(1) - 350, 0.05);
}

TEST_F(ImpactCurve, NoCurve) {
  // Too short for the rise of 300, longer than the arc of 2 radians allows, and not a number.
  for (double length : {250.0, 300 + 500 * 2.1, double(NAN)}) EXPECT_EQ(wrap({bonnet}, length), -1);
  EXPECT_EQ(wrap({bonnet}, 800, nullptr, 0), -1);
  // The planes are at z = -100, 200 and 500.
  EXPECT_EQ(wrap({bonnet}, 800, nullptr, 2), -1);  // one plane meets it
  // Set by the single point found, although that is too few for a curve.
  EXPECT_GT(smallest, 0);
}

}  // namespace
}  // namespace surfalign::test
