/*
 * Checks the surface fit on sections whose exact shape is known. A ball of fixed radius is rolled
 * along a path on the floor, its quarter arcs are put into a header as sections, and the fitted
 * surface is then measured against the floor, the wall over the path and the ball's own radius.
 * The measuring doesn't use the deviations that the fit records in the header, so the two can be
 * compared. Further cases cover span limits, knots taken from a side, bad or disturbed sections, a
 * corner of radius zero, a closed tube and the curvature report.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/ArcSections.h"
#include "modeldefn/fillet/tube/TubeProfile.h"

namespace msf::test {
namespace {

constexpr double kPi = std::numbers::pi;

// The foot of a wall on the floor z = 0, for t from 0 to 1: its point and its direction.
using Path = std::function<RailPoint(double)>;

// The path turns through `turn` radians while t runs from 0 to 1. Its direction is written out and
// not derived from the points, so it still turns when the radius is 0 and the point stands still.
Path circle(double radius, double turn) {
  return [=](double t) {
    const double c = std::cos(turn * t), s = std::sin(turn * t);
    return RailPoint{radius * Vector(c, s, 0), {-s, c, 0}};
  };
}
// The direction is the derivative by x, not by t: the factor 200 would drop out in `unit` anyway.
RailPoint wave(double t) {
  const double x = 200 * t;
  return {{x, 10 * std::sin(x / 15) + 4 * std::sin(x / 7), 0},
          unit({1, std::cos(x / 15) * 10 / 15 + std::cos(x / 7) * 4 / 7, 0})};
}
RailPoint line(double t) { return {{100 * t, 0, 0}, {1, 0, 0}}; }

// Drops P onto the floor and walks t towards the foot of the perpendicular on the path. Each step
// covers half of the offset left along the tangent, which damps it on curved paths. `dP` has
// length one, so the speed per unit of t comes from a small difference. On entry t is the first
// guess, on return it is the foot. The path must move, because a speed of zero would be divided
// by.
double distanceToPath(const Path& path, Vector P, double& t) {
  P.z = 0;
  for (int step = 0; step < 100; ++step) {
    const double speed = distance(path(t + 1e-6).P, path(t).P) / 1e-6;
    t += (P - path(t).P) * path(t).dP / speed / 2;
  }
  return distance(P, path(t).P);
}

// The sections of a ball that rolls on the floor, to the right of the wall.
struct Ball {
  Path path;
  double r, uLength;
  // The header only borrows the floor. Members are destroyed in reverse order, so the floor has to
  // be declared before the header to outlive it.
  Surface floor = plane();
  OwnedHeader header = newHeader(kCentreRail);

  // Places `count` sections evenly on the path, at parameters from 0 to `length`. The count must
  // be at least 2, as it is divided by count - 1. A length of 0 gives all sections the same
  // parameter, which one test uses as bad input.
  Ball(Path foot, double radius, int count, double length = 1, int xsectType = 0)
      : path(foot), r(radius), uLength(length) {
    header->radius = r;
    header->xsectType = xsectType;
    zs_msf_add_srf_to_multiSrf(header.get(), floor, 0, kBorrowed, 0);
    zs_msf_multiSrf_srf* entry = header->multiSrf[0]->first;
    const int degree = zs_msf_deg_from_xsectType(header.get());
    for (int i = 0; i < count; ++i) {
      const double t = double(i) / (count - 1);
      const Vector out = cross(path(t).dP, Vector::zAxis);
      // On `line` with r = 5, `out` is (0, -1, 0) and the centre lies at (x, -5, 5). The arc then
      // starts straight below it, at (x, -5, 0) on the floor, and ends at (x, 0, 5) on the wall.
      const Triple centre(path(t).P + r * (out + Vector::zAxis));
      double ctl[24];
      zs_msf_bez_arc(header.get(), degree, centre, Triple({0, 0, -1}), Triple(-out), r, ctl,
                     kPi / 2);
      // The x and y of the first control point, the contact on the floor, serve as its parameters
      // there, since the plane's u runs along x.
      zs_msf_add_xsection(
          header.get(),
          zs_msf_new_xsection(t * length, r, degree, entry, entry, ctl, {}, centre, ctl), nullptr);
    }
  }

  // Surfaces left by an earlier fit have to go first, else `fitSurfaces` finds its work done and
  // returns 0.
  int fit(const FitOptions& options, int* flag = nullptr) {
    dropSurfaces(header.get());
    return fitSurfaces(header.get(), options, true, flag);
  }
  const nq_surface* surface() const { return header->filSrf->first->srf; }

  // Measured against floor and wall, also between the sections.
  struct Errors {
    double gap = 0, sine = 0, roundness = 0;
  };
  // Samples 701 places along the rail, each at the floor contact, the middle of the arc and the
  // wall contact. The first call of `distanceToPath` moves t to the foot of the wall contact, and
  // the wall's normal is then taken there, so a surface that runs at a slightly different pace
  // isn't punished for it.
  Errors errors() const {
    Errors worst;
    for (int i = 0; i <= 700; ++i) {
      double t = i / 700.0, P[3][3], N[3][3];
      for (int k = 0; k < 3; ++k) nq_eval2_0normal(t * uLength, k / 2.0, surface(), 1, P[k], N[k]);
      worst.gap = std::max({worst.gap, std::abs(P[0][2]), distanceToPath(path, Vector(P[2]), t)});
      worst.sine = std::max({worst.sine, sineBetween(Vector(N[0]), Vector::zAxis),
                             sineBetween(Vector(N[2]), cross(path(t).dP, Vector::zAxis))});
      // Distance of the arc's middle from the ball's centre. For r = 5 the exact middle is 1.464
      // from the wall and from the floor, and hypot(-3.536, -3.536) gives 5 again.
      const double fromAxis = std::hypot(distanceToPath(path, Vector(P[1]), t) - r, P[1][2] - r);
      worst.roundness = std::max(worst.roundness, std::abs(fromAxis - r));
    }
    return worst;
  }
};

TEST(SurfaceFit, MeetsFloorAndWall) {
  const struct {
    const char* name;
    Path path;
    double r;
    int sections;
    double uLength;
    int xsectType;
    FitOptions options;
    int mostSpans;
  } cases[] = {
      {"cylinder", line, 5, 20, 100, 0, {}, 1},
      {"quarter torus", circle(20, kPi / 2), 2, 41, 30, 0, {}, 8},
      {"closed torus", circle(20, 2 * kPi), 2, 161, 120, 25, {}, 32},
      {"large over a short interval", circle(3000, kPi), 2, 401, 0.1, 0, {}, 64},
      {"wave", wave, 2, 400, 250, 0, {}, 100},
      {"wave of degree 5", wave, 2, 400, 1, 0, {.u_degree = 5}, 64},
      {"degree 2", circle(20, kPi), 2, 161, 60, 0, {.u_degree = -1}, 40},
      {"seven spans", circle(20, 1), 2, 41, 20, 0, {kSplitEvenly, 7}, 7},
      {"by turning", circle(20, kPi), 2, 81, 60, 0, {.split_mode = 9}, 16},
      {"Bezier spans", circle(20, kPi), 2, 161, 60, 0, {.bez_spans = 1}, 16},
  };
  for (const auto& c : cases) {
    Ball ball(c.path, c.r, c.sections, c.uLength, c.xsectType);
    // Neither 0 nor 1, so a fit that leaves the flag untouched is noticed.
    int flag = 7;
    ASSERT_EQ(ball.fit(c.options, &flag), 1) << c.name;
    EXPECT_EQ(flag, 0) << c.name;
    const Ball::Errors errors = ball.errors();
    // Only the sections are checked by the fit; between them it may be a little further off.
    EXPECT_LT(errors.gap, 1.2 * ball.header->dist_tol) << c.name;
    EXPECT_LT(errors.sine, ball.header->angle_tol) << c.name;
    EXPECT_LT(errors.roundness, 0.005 * c.r) << c.name;  // the tolerance binds the contacts only
    // What the fit has recorded for both sides must agree with what was measured here
    // independently.
    EXPECT_NEAR(std::max(ball.header->max_dev[0], ball.header->max_dev[1]), errors.gap, 3e-4)
        << c.name;
    EXPECT_LE(nq_n_spu_in_srf(ball.surface()), c.mostSpans) << c.name;
    EXPECT_EQ(ball.surface()->degu, std::max(c.options.u_degree, 2)) << c.name;
  }
}

// Too few spans aren't a failure: the fit still returns 1 and uses all it may, but raises the flag
// and records the large deviation left at the wall.
TEST(SurfaceFit, TellsWhenTheSpansRunOut) {
  Ball ball(wave, 2, 200);
  for (int u_max : {1, 12}) {
    int flag = 0;
    ASSERT_EQ(ball.fit({.u_max = u_max}, &flag), 1);
    EXPECT_EQ(flag, 1);
    EXPECT_EQ(zs_msf_get_max_filSrf_nu_count(ball.header->filSrf), u_max);
    EXPECT_GT(ball.header->max_dev[kPositionDeviation + 1], 0.1);
  }
  // One pass at least, and no unmeasured single span in place of the polygon's.
  ASSERT_EQ(ball.fit({.pass_max = 0}), 1);
  EXPECT_LT(ball.errors().gap, 0.5);
}

TEST(SurfaceFit, TakesTheKnotsOfTheSide) {
  Ball ball(line, 5, 30, 50);
  // The floor's u is x, from 0 to 100 here, while the rail's parameter ends at 50. So 10, 30 and
  // 70 become 5, 15 and 35, and -20 lies outside and must not turn up.
  for (double knot : {-20, 10, 30, 70}) nq_srf_add_knu(knot, 1, ball.floor, NQ_tol_knot);
  ASSERT_EQ(ball.fit({kSplitAtSideKnots, 2}), 1);
  // The rail's parameter runs half as fast as the floor's.
  const std::vector<double> knots = distinctKnotsInU(ball.surface()), expected{0, 5, 15, 35, 50};
  ASSERT_EQ(knots.size(), expected.size());
  for (size_t i = 0; i < knots.size(); ++i) EXPECT_NEAR(knots[i], expected[i], 1e-9);
}

TEST(SurfaceFit, FewAndBadSections) {
  for (int count : {2, 3}) {
    Ball ball(line, 5, count);
    ASSERT_EQ(ball.fit({}), 1);
    // Two sections carry no more than degree 1 and three no more than degree 2.
    EXPECT_EQ(ball.surface()->degu, count - 1);
    EXPECT_LT(ball.errors().gap, 1e-6);
    // Called without dropping the surfaces, so there is nothing to do.
    EXPECT_EQ(fitSurfaces(ball.header.get(), {}, true, nullptr), 0);
    ball.header->xsections->first->ctl[4] = NAN;
    EXPECT_EQ(ball.fit({}), -1);
  }
  // In turn: sections that share one parameter, a split into no spans, and a header without
  // sections.
  EXPECT_EQ(Ball(line, 5, 9, 0).fit({}), -1);
  EXPECT_EQ(Ball(line, 5, 9).fit({kSplitEvenly, 0}), -1);
  EXPECT_EQ(fitSurfaces(newHeader().get(), {}, true, nullptr), -1);
}

TEST(SurfaceFit, LeavesOutASectionThatNoSmoothSurfaceHas) {
  Ball ball(line, 5, 30);
  zs_msf_xsection* x = ball.header->xsections->first;
  for (int i = 0; i < 15; ++i) x = x->next;
  x->centre[0] += 1;
  // Lifts the floor contact of the sixteenth section by 0.25. The fit must keep its single span
  // and report the lift as deviation, not bend towards it.
  x->ctl[2] += 0.25;
  ASSERT_EQ(ball.fit({}), 1);
  EXPECT_EQ(ball.surface()->nsu, 1);
  EXPECT_NEAR(ball.header->max_dev[kPositionDeviation], 0.25, 0.02);
}

// Round a corner the wall's contact stands still, and has no normal to be measured.
TEST(SurfaceFit, GoesRoundAVertex) {
  Ball ball(circle(0, kPi / 2), 5, 41);
  ASSERT_EQ(ball.fit({}), 1);
  EXPECT_LE(ball.surface()->nsu, 8);
  EXPECT_EQ(ball.surface()->polev, 2);
  for (int i = 0; i <= 100; ++i) {
    const double uv[] = {i / 100.0, 0.5};
    const Vector P = evalSurface(ball.surface(), uv, 0)->P;
    // The ball's centre runs on a circle of radius 5 at height 5, so each point must be 5 away
    // from that circle. The standing contact (0, 0, 5) fulfils this too: hypot(0 - 5, 0) = 5.
    EXPECT_NEAR(std::hypot(std::hypot(P.x, P.y) - 5, P.z - 5), 5, 1e-2);
  }
}

// The contact is a straight line whatever the radius, so only the far side shows the law.
TEST(SurfaceFit, TubeFollowsItsRadius) {
  const Surface floor = plane();
  const OwnedHeader header = newHeader();
  header->fillet_kind = kTube;
  zs_msf_add_srf_to_multiSrf(header.get(), floor, 0, kBorrowed, 0);
  ASSERT_EQ(zs_msf_update_tube_data(header.get(), -1, 0, 5, 3, 0, 360), 1);
  const auto radius = [](double x) { return 5 + 2 * std::sin(x / 5); };
  for (int x = 0; x <= 90; ++x) {
    double ctl[24];
    for (int k = 0; k < 8; ++k) {
      const double* xy = header->tube_data->tube_coef + 2 * k;
      // Scales the unit profile by the radius and hangs it below the floor: a profile point (-1,
      // 0) lands at z = 0 and (1, 0) at z = -2r.
      store({double(x), radius(x) * xy[1], -radius(x) * (1 + xy[0])}, ctl + 3 * k);
    }
    const double uv[] = {double(x), 0};
    zs_msf_add_xsection(
        header.get(),
        zs_msf_new_xsection(x, radius(x), 7, header->multiSrf[0]->first, {}, uv, {}, {}, ctl),
        nullptr);
  }
  ASSERT_EQ(fitSurfaces(header.get(), {}, true, nullptr), 1);
  const nq_surface* tube = header->filSrf->first->srf;
  EXPECT_EQ(tube->formv, 1);
  // A tube touches one side, and -1 stands for a side without a measurement.
  EXPECT_EQ(header->max_dev[kPositionDeviation + 1], -1);
  const Vector contact = curvePoint(header->tube_data->tube_crv, header->tube_data->tube_w);
  for (double x = 0.5; x < 90; x += 3) {
    EXPECT_LT(distanceTo(tube, {x, 0, -radius(x) * (1 + contact.x)}), 1e-3);
    EXPECT_LT(distanceTo(tube, {x, 0, -2 * radius(x)}), 0.12);
  }
}

TEST(SurfaceFit, ReportsTheCurvatureAtG2Sides) {
  Ball ball(line, 4, 9, 100, 4);  // arcs, although side 0 asks for the floor's curvature
  ASSERT_EQ(ball.fit({}), 1);
  // The floor has curvature 0 and an arc of radius 4 has 1/4, so the difference is 0.25.
  EXPECT_NEAR(ball.header->max_dev[kCurvatureDeviation], 0.25, 1e-9);
  EXPECT_EQ(ball.header->max_dev[kCurvatureDeviation + 1], -1);

  const shapes::Owned<nq_crvl> rails(zs_msf_get_filSrf_rail(1, ball.header->filSrf));
  double uv[2];
  nq_surface* found;
  // The point is the floor contact at x = 30. The nearest place on the wall's rail, which runs at
  // y = 0 and z = 4, is (30, 0, 4).
  zs_msf_clspt_to_filSrf_rail(1, nullptr, rails, ball.header->filSrf, Triple({30, -4, 0}), uv,
                              &found);
  EXPECT_TRUE(near(evalSurface(found, uv, 0)->P, {30, 0, 4}));
}

}  // namespace
}  // namespace msf::test
