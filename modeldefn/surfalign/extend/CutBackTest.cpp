/*
 * Cuts planes, a quarter cylinder, a fan and a hill by known amounts and compares the results with
 * places worked out by hand or with the shape itself. Pieces runs the one-sided cut and owns what
 * it returns; the two-sided cut and the curve measure are called directly.
 */
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/extend/CutBack.h"

namespace surfalign::test {
namespace {

struct Pieces {
  Pieces(const nq_surface* surface, int mode, double a, double b, int curved = 0, int which = 2)
      : code(zs_srf_xtd_nonP_neg(surface, mode, a, b, curved, which, rest.address(),
                                 cutOff.address())) {}

  // Declared before `code`, since members are initialised in this order and the call that sets
  // `code` writes into both owners.
  OwnedSurface rest, cutOff;
  int code;
};

double offCylinder(const nq_surface* piece) {
  return largestOver([&](double u, double v) {
    const Vec point = at(piece, u, v);
    return std::abs(std::hypot(point.x, point.y) - 500);
  });
}

TEST(CutBack, EveryMeasureOfTheAmounts) {
  const OwnedSurface surface = surfaceLike(plane);
  setDomain(surface, {3, 9}, {-1, 4});
  // Each pair comes to 10 and 20 on a plane 100 long whose last span is 25: 0.4 * 25 = 10 and 0.8
  // * 25 = 20. The domain set above must make no difference.
  const struct {
    int mode;
    double a, b;
  } cases[] = {{kCutByLength, 10, 20},
               {kCutByFraction, 0.1, 0.2},
               {kCutByEndSpan, 0.4, 0.8},
               {kCutByParameter, 0.1, 0.2}};
  for (const auto& c : cases) {
    const Pieces p(surface, c.mode, c.a, c.b);
    ASSERT_EQ(p.code, 0);
    EXPECT_LT(distance(at(p.rest, 1, 0.5), {85, 40, 0}), 1e-5);
    EXPECT_LT(distance(at(p.cutOff, 0.5, 1), {90, 80, 0}), 1e-5);
    OwnedSurface middle;
    ASSERT_EQ(zs_srf_xtd_nonP_neg_2_sided(surface, c.mode, c.b, c.a, 0, c.b, 0, middle.address()),
              0);
    EXPECT_LT(distance(at(middle, 0, 0), {20, 0, 0}) + distance(at(middle, 1, 1), {80, 80, 0}),
              1e-5);
  }
}

TEST(CutBack, PiecesOfACylinderStayOnIt) {
  const OwnedSurface quarter = cylinder(500, kPi / 2, 300);
  const Pieces square(quarter, kCutByLength, 250, 250, true);
  EXPECT_LT(offCylinder(square.rest) + offCylinder(square.cutOff), 1e-9);
  EXPECT_NEAR(at(square.rest, 1, 0.3).x, 500 * std::sin(0.5), 1e-5);
  for (int curved : {0, 1}) {
    const Pieces oblique(quarter, kCutByLength, 0, 400, curved);
    ASSERT_EQ(oblique.code, 0);
    EXPECT_LT(std::max(offCylinder(oblique.rest), offCylinder(oblique.cutOff)), 0.01);
    const OwnedSpline seam(nq_bs_srf_u(1, oblique.cutOff, nullptr));
    EXPECT_LT(largestAlong([&](double v) { return distanceTo(seam, at(oblique.rest, 1, v)); }),
              0.02);
  }
}

TEST(CutBack, PiecesAreAsExactInMetres) {
  // The limit of 0.01 mm has to shrink with the units. Taken as 0.01 of a model unit, it would
  // allow 10 mm here.
  const msf::ScopedValue tolerance(NQ_tol_dist, 1e-3 * NQ_tol_dist);
  const OwnedSurface quarter = cylinder(500, kPi / 2, 300);
  nq_scale(quarter, nqv::Triple(), 1e-3);
  const Pieces oblique(quarter, kCutByLength, 0, 0.4);
  ASSERT_EQ(oblique.code, 0);
  nq_scale(oblique.rest, nqv::Triple(), 1e3);
  EXPECT_LT(offCylinder(oblique.rest), 0.01);
}

TEST(CutBack, PiecesOfAPlaneDoNotOverlap) {
  const OwnedSurface fan =
      surfaceLike([](double u, double v) { return plane(u * (1 + u * v), v); }, 2, 1, 1);
  const Pieces p(fan, kCutByFraction, 0.1, 0.4, true);
  ASSERT_EQ(p.code, 0);
  // An error within the plane leaves a piece on it, so the distance from the surface can't show an
  // overlap or a gap. The seam can.
  const OwnedSpline seam(nq_bs_srf_u(1, p.rest, nullptr));
  EXPECT_LT(largestAlong([&](double v) { return distanceTo(seam, at(p.cutOff, 1, v)); }), 0.02);
}

TEST(CutBack, NothingLeft) {
  const OwnedSurface surface = surfaceLike(hill);
  for (double a : {500.0, double(NAN)}) {
    const Pieces p(surface, kCutByLength, a, 10);
    EXPECT_EQ(p.code, -1);
    EXPECT_FALSE(p.rest || p.cutOff);
  }
  EXPECT_EQ(Pieces(surface, kCutByFraction, 1, 1, 0, 0).code, -1);
  OwnedSurface middle;
  // Along v = vmin 0.6 + 0.6 exceeds the range, so the cuts cross, although nothing is cut along v
  // = vmax.
  EXPECT_EQ(
      zs_srf_xtd_nonP_neg_2_sided(surface, kCutByFraction, 0.6, 0.6, 0, 0, 0, middle.address()),
      -1);
}

TEST(CutBack, DistancesBeyondACurveThatSlowsDown) {
  const shapes::Spline line = shapes::bezier(3, {{0, 0, 0}, {6, 0, 0}, {10, 0, 0}});  // 12 t - 2 t²
  // 16 lies beyond the end at 10 but before the stop at t = 3, where x = 18. From the end, 10 -
  // 4.5 = 5.5 is x at t = 0.5.
  EXPECT_NEAR(zs_bs_param_at_distance(line, 16, false), 2, 1e-6);
  EXPECT_NEAR(zs_bs_param_at_distance(line, 4.5, true), 0.5, 1e-6);
}

}  // namespace
}  // namespace surfalign::test
