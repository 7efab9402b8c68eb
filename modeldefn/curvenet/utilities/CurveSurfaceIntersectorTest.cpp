/*
 * Tries the search on rays and a cylinder, whose crossings are known, and also pins down where t
 * and uv are left after a failure. The cylinder has both kinds of bounded parameter: u wraps at
 * the seam, v stops at the rims.
 */
#include "krLinear/operations.h"
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/CurveSurfaceIntersector.h"

namespace krModeling::test {
namespace {

using krLinear::Point2;

struct Cylinder : zsSurfaceEvaluator {  // radius and height 1
  Cylinder() : zsSurfaceEvaluator(0) {}
  void evaluate(const Point2& uv, Point& p, Vector& du, Vector& dv, Vector& n) const override {
    n = {std::cos(uv.x), std::sin(uv.x), 0};
    p = {n.x, n.y, uv.y}, du = {-n.y, n.x, 0}, dv = {0, 0, 1};
  }
  bool isBoundedU() const override { return true; }
  bool isBoundedV() const override { return true; }
  void getDomain(krLinear::Range2d& domain) const override { domain.set({0, 0}, {2 * kPi, 1}); }
  bool isPeriodicU() const override { return true; }
  bool isPeriodicV() const override { return false; }
};

struct Ray : zsCurveEvaluator, krLinear::ParamLine {
  Ray(const Point& from, const Vector& along) : zsCurveEvaluator(0), ParamLine(from, along) {}
  void evaluate(double t, Point& p, Vector& d) const override { p = eval(t), d = vector; }
  bool isBounded() const override { return true; }
  // The upper end is far enough out not to cut the step to t = 1e11 in the last test.
  void getDomain(double& t0, double& t1) const override { t0 = 0, t1 = 1e15; }
};

TEST(CurveSurfaceIntersector, FindsTheCrossingOrTellsWhereItStopped) {
  const Vector behindSeam{std::cos(0.2), -std::sin(0.2), 0};
  const struct {
    const char* name;
    Ray ray;
    int steps;
    bool found;
    double t;
    Point2 uv;
  } cases[] = {
      {"across the seam", {{0, 0, 0.25}, 2 * behindSeam}, 9, true, 0.5, {2 * kPi - 0.2, 0.25}},
      {"above the rim", {{0, 0, 2}, {1, 0, 0}}, 9, false, 1, {0, 1}},
      {"along the surface", {{2, 0, 0}, {0, 0, 1}}, 9, false, 0, {0, 0.5}},
      {"no steps", {{0, 0, 0}, {1, 0, 0}}, 0, false, 0, {0, 0.5}},
      {"there already", {{1, 0, 0.5}, {0, 0, 1}}, 1, true, 0, {0, 0.5}}};
  const Cylinder cylinder;
  for (const auto& c : cases) {
    double t = 0;
    Point2 uv{0, 0.5};
    EXPECT_EQ(zsCurveSurfaceIntersector(cylinder, 1e-10, c.steps).intersect(c.ray, t, uv), c.found);
    EXPECT_NEAR(t, c.t, 1e-9) << c.name;
    EXPECT_TRUE(equivalent(uv, c.uv, 1e-9)) << c.name;
  }
}

TEST(CurveSurfaceIntersector, AHugeStepComesBackAtOnce) {
  const Cylinder cylinder;
  double t = 0;
  Point2 uv;
  // From u = 0 the tangent plane x = 1 is met at t = 1 / 1e-11 = 1e11, which sends u to about
  // 1e20. Doubles are 16384 apart there, so taking off whole periods can miss the range and the
  // clamp has to hold it.
  zsCurveSurfaceIntersector(cylinder, 1e-10, 1).intersect(Ray({0, 0, 0}, {1e-11, 1e9, 0}), t, uv);
  EXPECT_TRUE(uv.x >= 0 && uv.x <= 2 * kPi);
}

}  // namespace
}  // namespace krModeling::test
