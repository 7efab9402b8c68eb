/*
 * Tests the sweep of ribs along one rail or two. The sweep helper returns the surface, or null on
 * failure, and the tests sample it against a formula or against the nearest points of the curves
 * it came from. The surface's first parameter runs along the rail and the second along the ribs,
 * so the side at d[1] follows the first rail and the side at d[3] is traced by the ribs' ends.
 * nq_domain fills d with both lower bounds, then both upper ones.
 */
#include <numbers>

#include "nq/TestShapes.h"
#include "nq/nq_topo.h"
#include "nqInternal/splines/SplineArrays.h"

namespace {

using namespace shapes;
constexpr double pi = std::numbers::pi;

// The status must be 0 with a shell and 1 without. It begins as -1, which matches neither, so a
// call that leaves it unset fails too. The surface is copied because its shell goes when the
// function returns.
Surface sweep(const nq_curve* r1, const nq_curve* r2, std::vector<nq_curve*> ribs) {
  int status = -1;
  Owned<nq_shell> shell(nq_sh_ribs_2rail(r1, r2, int(ribs.size()), ribs.data(), &status));
  EXPECT_EQ(status, shell == nullptr);
  return shell ? nq_copy(shell->face->srf) : nullptr;
}
Curve line(std::array<double, 3> a, std::array<double, 3> b) {
  return nq_crv_line_2pt(a.data(), b.data(), 3);
}
// S only gives the direction of angle 0: the torus test passes (5, 0, 0) for centre (2, 0, 0) and
// radius 1, and its arc begins at (3, 0, 0).
Curve arc(std::array<double, 3> C, std::array<double, 3> N, double r, std::array<double, 3> S,
          double a0, double a1) {
  return nq_crv_carc_ang(C.data(), N.data(), r, S.data(), a0, a1, 3);
}

// The largest distance of the surface's points from where f says that they lie.
template <class F>
double deviation(const nq_surface* s, F f) {
  double d[4], worst = 0;
  nq_domain(s, d);
  for (int i = 0; i <= 20; ++i)
    for (int j = 0; j <= 20; ++j) {
      double P[3];
      nq_eval2_0(d[0] + i * (d[2] - d[0]) / 20, d[1] + j * (d[3] - d[1]) / 20, s, P);
      worst = std::max(worst, std::abs(f(P)));
    }
  return worst;
}
// The edge that the curve belongs to.
void expectEdge(const nq_surface* s, int dir, const nq_curve* c) {
  // With dir 0 the walk follows the first rib's side, with dir 1 the rail's. Points are compared
  // with the nearest ones on the curve, so the two may run at different speeds or in opposite
  // directions.
  double d[4], P[3], t;
  nq_domain(s, d);
  for (int i = 0; i <= 10; ++i) {
    const double f = i / 10.0;
    nq_eval2_0(dir ? d[0] + f * (d[2] - d[0]) : d[0], dir ? d[1] : d[1] + f * (d[3] - d[1]), s, P);
    double Q[3];
    rma_clspt_crv(c, P, 0, &t);
    nq_eval1_0(t, c, Q);
    EXPECT_LE(nq_v_dist(P, Q, 3), 1e-4);
  }
}

TEST(RailSweep, StraightRailIsExact) {
  Curve rib = arc({0, 0, 0}, {0, 1, 0}, 1, {1, 0, 0}, 0, pi);
  const Curve rails[] = {line({1, 0, 0}, {1, 5, 0}), line({1, 5, 0}, {1, 0, 0})};
  // The rib stands at y = 0, where the second rail ends. It is still expected at the start of the
  // first parameter, so the surface has to begin at the rib whichever way the rail runs.
  for (const Curve& rail : rails) {  // the second one is turned round
    Surface s = sweep(rail, nullptr, {rib});
    ASSERT_NE(s, nullptr);
    EXPECT_EQ(s->degu, 1);
    EXPECT_LE(deviation(s, [](const double* P) { return std::hypot(P[0], P[2]) - 1; }), 1e-14);
    expectEdge(s, 0, rib);
    expectEdge(s, 1, rail);
  }
}

TEST(RailSweep, CircleAlongACircleIsATorus) {
  Curve rail = arc({0, 0, 0}, {0, 0, 1}, 3, {1, 0, 0}, 0, 4);
  Curve rib = arc({2, 0, 0}, {0, 1, 0}, 1, {5, 0, 0}, 0, 2 * pi);  // begins at (3, 0, 0)
  Surface s = sweep(rail, nullptr, {rib});
  ASSERT_NE(s, nullptr);
  // The rib's centre goes round at distance 2, so each point must lie 1 from that circle. The
  // rail, at 2 + 1 = 3, is the ring's outermost line.
  EXPECT_LE(
      deviation(s,
                [](const double* P) { return std::hypot(std::hypot(P[0], P[1]) - 2, P[2]) - 1; }),
      3e-4);
  expectEdge(s, 0, rib);
  expectEdge(s, 1, rail);
}

TEST(RailSweep, TwoRailsMakeACone) {
  // Half circles between two lines that move apart.
  Curve a = line({1, 0, 0}, {3, 0, 4}), b = line({-1, 0, 0}, {-3, 0, 4});
  // The rib starts on a and ends on b. The rails are 2 apart at z = 0 and 6 apart at z = 4, so the
  // half circle has to grow threefold.
  Curve rib = arc({0, 0, 0}, {0, 0, 1}, 1, {1, 0, 0}, 0, pi);
  Surface s = sweep(a, b, {rib});
  ASSERT_NE(s, nullptr);
  expectEdge(s, 0, rib);
  expectEdge(s, 1, a);
  double d[4];
  nq_domain(s, d);
  // expectEdge walks only the lower sides, so the side on the second rail, at d[3], is walked
  // here.
  for (int i = 0; i <= 10; ++i) {
    double P[3], t, Q[3];
    nq_eval2_0(d[0] + i * (d[2] - d[0]) / 10, d[3], s, P);
    rma_clspt_crv(b, P, 0, &t);
    nq_eval1_0(t, b, Q);
    EXPECT_LE(nq_v_dist(P, Q, 3), 1e-4);
  }
}

// How far the surface's first side leaves the rail.
double missOf(const nq_surface* s, const nq_curve* rail) {
  double d[4], worst = 0;
  nq_domain(s, d);
  // The steps are fine because a miss may be confined to a short stretch beside a corner.
  for (int i = 0; i <= 4999; ++i) {
    double P[3], Q[3], t;
    nq_eval2_0(std::lerp(d[0], d[2], i / 4999.0), d[1], s, P);
    rma_clspt_crv(rail, P, 0, &t);
    nq_eval1_0(t, rail, Q);
    worst = std::max(worst, nq_v_dist(P, Q, 3));
  }
  return worst;
}

// An upright rib only moves, a lying one runs on to the plane between the legs. Both keep to the
// rail.
TEST(RailSweep, AroundACorner) {
  // The rib runs from the origin to ribEnd, and its end must arrive at farEnd. The third case is
  // the second with a tenth of the parameter range: the shape must not depend on the rail's speed.
  const struct {
    std::array<double, 3> ribEnd, farEnd;
    double cornerAt;
  } cases[] = {{{0, 0, 5}, {100, -100, 5}, 1},
               {{0, 5, 0}, {105, -100, 0}, 1},
               {{0, 5, 0}, {105, -100, 0}, 0.1}};
  for (const auto& c : cases) {
    const std::vector<double> knots = {0, c.cornerAt, 2 * c.cornerAt};
    // A spline of n spans has n + 2 * deg - 1 knots, with no spare one at either end, and n + deg
    // points: here 3 of each.
    const nqi::SplineArrays legs{3, 1, 2, 0, 0, knots, {0, 0, 0, 100, 0, 0, 100, -100, 0}};
    Curve rail = nq_crv_bs(nqi::make(legs));
    Surface s = sweep(rail, nullptr, {line({0, 0, 0}, c.ribEnd)});
    ASSERT_NE(s, nullptr);
    EXPECT_LT(s->nsu, 40);
    EXPECT_LE(missOf(s, rail), 1e-4);
    double d[4], Q[3];
    nq_domain(s, d);
    for (int i = 0; i <= 999; ++i) {
      const double u = std::lerp(d[0], d[2], i / 999.0);
      nq_eval2_0(u, d[3], s, Q);
      // Distances are taken from the line of the leg that u is on: the x axis, then x = 100, z =
      // 0. The lying rib's end passes the corner at (105, 5, 0), which is 5 from both.
      EXPECT_NEAR(u < c.cornerAt ? std::hypot(Q[1], Q[2]) : std::hypot(Q[0] - 100, Q[2]), 5, 1e-4);
    }
    // Q still holds the loop's last sample, at d[2].
    EXPECT_LE(nq_v_dist(Q, c.farEnd.data(), 3), 1e-4);
  }
}

// An upright rib is turned over backwards where the rail goes straight up behind the bend.
TEST(RailSweep, TurnsAtTheEndOfABend) {
  // The arc reaches (10, 10, 0) heading along +y, and the line goes on along +z. The turn from y
  // to z takes the rib's +z to -y, so its end finishes at y = 10 - 5 = 5.
  Curve rail = arc({0, 10, 0}, {0, 0, 1}, 10, {0, 0, 0}, 0, pi / 2);
  const double corner[] = {10, 10, 0}, end[] = {10, 10, 50}, expected[] = {10, 5, 50};
  nq_crv_app_bs(rail, nq_bs_line_2pt(corner, end, 3));
  Surface s = sweep(rail, nullptr, {line({0, 0, 0}, {0, 0, 5})});
  ASSERT_NE(s, nullptr);
  double d[4], P[3];
  nq_domain(s, d);
  nq_eval2_0(d[2], d[3], s, P);
  EXPECT_LE(nq_v_dist(P, expected, 3), 1e-9);
}

// Half a turn from one long side to the other, in a plane that is at right angles to the rib.
TEST(RailSweep, StaysUprightRoundAThinStrip) {
  const std::vector<double> knots = {0, 1000, 1000.3, 2000.3};
  const std::vector<double> points = {0, 0, 0, 0, 1000, 0, 0.24, 1000, -0.18, 0.24, 0, -0.18};
  Curve rail = nq_crv_bs(nqi::make({3, 1, 3, 0, 0, knots, points}));
  Surface s = sweep(rail, nullptr, {line({0, 0, 0}, {3, 0, 4})});
  ASSERT_NE(s, nullptr);
  double d[4], P[3];
  nq_domain(s, d);
  // The rib is only moved: (3, 0, 4) is square to both the long sides and the short one, as 3 *
  // 0.24 - 4 * 0.18 = 0. Its end is therefore (0.24 + 3, 0, -0.18 + 4).
  nq_eval2_0(d[2], d[3], s, P);
  EXPECT_LE(nq_v_dist(P, std::array{3.24, 0.0, 3.82}.data(), 3), 1e-4);
}

// A short leg between two corners turns the rib like a long one.
TEST(RailSweep, TurnsAtBothEndsOfAShortLeg) {
  for (double leg : {0.1, 100.0}) {
    const std::vector<double> points = {0, 0, 0, 100, 0, 0, 100, leg, 0, 100, leg, 100};
    Curve rail = nq_crv_bs(nqi::make({3, 1, 3, 0, 0, {0, 100, 100 + leg, 200 + leg}, points}));
    Surface s = sweep(rail, nullptr, {line({0, 0, 0}, {0, 0, 5})});
    ASSERT_NE(s, nullptr);
    double d[4], P[3];
    nq_domain(s, d);
    // The first corner turns about z and leaves the upright rib alone. The second turns y to z and
    // so lays the rib along -y, which gives leg - 5.
    nq_eval2_0(d[2], d[3], s, P);
    EXPECT_LE(nq_v_dist(P, std::array{100.0, leg - 5, 100.0}.data(), 3), 1e-4);
  }
}

// Two places on the rail that differ only by rounding have no direction from one to the other.
TEST(RailSweep, FarFromTheOrigin) {
  for (double radius : {200, 300, 1000})
    for (double angle : {5.7, 5.9, 2 * pi}) {
      // Near 1e4 neighbouring doubles are about 2e-12 apart, so points that should coincide can
      // differ by that much.
      const std::array centre = {1e4, 2e4, 3e4}, start = {1e4 + radius, 2e4, 3e4};
      Curve rail = arc(centre, {0, 0.6, 0.8}, radius, start, 0, angle);
      Surface s = sweep(rail, nullptr, {line(start, {start[0] + 1, start[1], start[2]})});
      ASSERT_NE(s, nullptr);
      EXPECT_LE(s->nsu, 1024);
      double d[4], P[3];
      nq_domain(s, d);
      for (int i = 0; i <= 999; ++i) {
        nq_eval2_0(std::lerp(d[0], d[2], i / 999.0), d[3], s, P);
        EXPECT_NEAR(nq_v_dist(P, centre.data(), 3), radius + 1, 1e-4);
      }
    }
}

TEST(RailSweep, PassesARibRightBeforeACorner) {
  const nqi::SplineArrays legs{3, 1, 2, 0, 0, {0, 1, 2}, {0, 0, 0, 100, 0, 0, 100, -100, 0}};
  Curve rail = nq_crv_bs(nqi::make(legs));
  Curve first = line({0, 0, 0}, {0, 5, 0}), second = line({99.95, 0, 0}, {99.95, 5, 2});
  Surface s = sweep(rail, nullptr, {first, second});
  ASSERT_NE(s, nullptr);
  double d[4], P[3];
  nq_domain(s, d);
  // The first leg covers 100 units in one unit of the parameter, so the second rib, at x = 99.95,
  // belongs to 0.9995. That leaves 0.05 units to the corner.
  nq_eval2_0(0.9995, d[3], s, P);
  EXPECT_LE(nq_v_dist(P, std::array{99.95, 5.0, 2.0}.data(), 3), 1e-4);
  EXPECT_LE(missOf(s, rail), 1e-4);
}

// Sweeps the sides of a polygon across z one by one, each along the far side of the one before it.
// The last one ends where the first began.
void expectClosed(const nqi::SplineArrays& b, int sides, double radius, int most, double miss) {
  const auto corner = [&](int i) {
    const double angle = 2 * pi * i / sides;
    return std::array{radius * std::cos(angle), radius * std::sin(angle), 0.0};
  };
  // The first rail is kept apart, because rail is replaced after each side by that side's far
  // edge. The next side starts at the same polygon corner, so after the last one rail should be
  // back on given, at equal parameters.
  Curve given = nq_crv_bs(nqi::make(b)), rail = nq_copy(+given);
  for (int i = 0; i < sides; ++i) {
    Surface s = sweep(rail, nullptr, {line(corner(i), corner(i + 1))});
    ASSERT_NE(s, nullptr);
    EXPECT_LT(s->nsu, most);
    double d[4];
    nq_domain(s, d);
    rail = nq_crv_bs(nq_bs_srf_v(d[3], s, nullptr));
  }
  for (double share : {0.0, 0.25, 0.49, 0.51, 0.75, 1.0}) {
    double P[3], Q[3];
    const double t = std::lerp(b.start(), b.end(), share);
    nq_eval1_0(t, given, P);
    nq_eval1_0(t, rail, Q);
    EXPECT_LE(nq_v_dist(P, Q, 3), miss) << b.n << " legs at " << share;
  }
}

// Each corner of the outline keeps its distance from every leg.
TEST(RailSweep, AnOutlineIsMitredBetweenTheLegs) {
  nqi::SplineArrays chords{3, 1, 60, 0, 0, {}, {}};
  for (int i = 0; i <= 60; ++i) {
    const double angle = 0.05 * i - 0.025;  // the first one goes straight up
    chords.t.push_back(i);
    chords.P.insert(chords.P.end(), {100 * std::cos(angle) - 95, 0, 100 * std::sin(angle)});
  }
  const nqi::SplineArrays legs{3, 1, 2, 0, 0, {0, 1, 2}, {5, 0, 0, 5, 0, 100, 105, 0, 100}};
  for (const nqi::SplineArrays& b : {legs, chords}) {
    nqi::SplineArrays outline{3, 1, 16, 0, 0, {}, {}};
    for (int k = 0; k <= 16; ++k) {
      // The remainder makes the last point repeat the first exactly, which closes the outline.
      const double angle = pi * (k % 16) / 8;
      outline.t.push_back(k);
      outline.P.insert(outline.P.end(),
                       {b.P[0] + 5 * std::cos(angle) - 5, 5 * std::sin(angle), b.P[2]});
    }
    Curve rail = nq_crv_bs(nqi::make(b)), rib = nq_crv_bs(nqi::make(outline));
    Surface s = sweep(rail, nullptr, {rib});
    ASSERT_NE(s, nullptr);
    // This equals one span for each leg and two more for each corner between legs: 4 for two legs,
    // 178 for sixty.
    EXPECT_EQ(s->nsu, 3 * b.n - 2);
    for (int leg = 0; leg < b.n; ++leg)
      for (int k = 0; k <= 16; ++k)
        for (double share : {0.0, 0.5, 1.0}) {
          double T[3], P[3];
          nq_V_AmB(b.point(leg + 1), b.point(leg), T, 3);
          nq_V_unit(T, T, 3);
          // A corner is tested twice, as share 1 of one leg and share 0 of the next, and has to
          // satisfy both. Whole parameters are knots in both directions.
          nq_eval2_0(leg + share, k, s, P);
          nq_V_AmB(P, b.point(leg), P, 3);
          // Taking away the part along the leg leaves the distance from the leg's line. The
          // outline is square to the first leg, so its points' distances from the rail's start are
          // the ones to keep.
          nq_V_peq(-nq_v_dot(P, T, 3), T, P, 3);
          EXPECT_NEAR(nq_v_len(P, 3), nq_v_dist(outline.point(k), b.point(0), 3), 1e-4)
              << b.n << " legs, on " << leg;
        }
  }
}

// Where a far side ends a little askew, the next wide side leaves its place by far more.
TEST(RailSweep, WideSidesAlongACircle) {
  Curve circle = arc({-750, 0, 0}, {0, -1, 0}, 1000, {250, 0, 0}, 0, 6);
  expectClosed(nqi::load(Spline(nq_bs_crv(circle))), 4, 250, 1025, 1e-3);
}

TEST(RailSweep, KeepsToOddRails) {
  struct Case {
    const char* name;
    int deg;
    std::vector<double> knots, points;
  };
  // Each wave crosses the x axis at both ends and halfway, so evenly spaced stations can all lie
  // on the axis and make the rail look straight.
  Case waves{"waves that eight stations pass over", 3, {0, 0, 0}, {0, 0, 0}};
  for (int i = 1; i <= 16; ++i) {
    const double x = 3 * i;
    waves.knots.insert(waves.knots.end(), 3, i);
    waves.points.insert(waves.points.end(), {x - 2, 3, 0, x - 1, -3, 0, x, 0, 0});
  }
  Case bends{"tight bends", 3, {0, 0, 0}, {0, 0, 0, 1, 0, 0}};
  for (int i = 1; i <= 100; ++i) {
    bends.knots.push_back(bends.knots.back() + (i % 3 == 0 ? 1 : 0.05));
    bends.points.insert(bends.points.end(), {2.0 * i, i % 2 * 20.0, 0});
  }
  bends.knots.insert(bends.knots.end(), 2, bends.knots.back());
  bends.points.insert(bends.points.end(), {201, 0, 0});
  Case curls{"corners between many short S curves", 3, {0, 0, 0}, {0, 0, 0}};
  for (int i = 0; i < 1100; ++i) {
    // The curls lie by turns in the xz and the xy plane. One arrives along (0.3, 0, 0.3) and the
    // next leaves along (0.3, 0.3, 0), a corner of 60 degrees.
    const double x = i, y = 0.3 * (i % 2), z = 0.3 - y;
    curls.knots.insert(curls.knots.end(), 3, i + 1);
    curls.points.insert(curls.points.end(), {x + 0.3, y, z, x + 0.7, -y, -z, x + 1, 0, 0});
  }
  // In the last case the direction (250, 100) goes on through the join, but the span after it is
  // three times as long in the parameter, so the speed drops to a third.
  const Case cases[] = {
      waves,
      bends,
      curls,
      {"a small bend", 1, {0, 1, 2}, {0, 0, 0, 500, 0, 0, 1000, 40, 0}},
      {"a corner between arcs",
       2,
       {0, 0, 1, 1, 2, 2},
       {0, 0, 0, 250, 300, 0, 500, 0, 0, 750, 300, 0, 1000, 0, 0}},
      {"a jump of the speed",
       2,
       {0, 0, 1, 1, 4, 4},
       {0, 0, 0, 250, 0, 0, 500, 100, 0, 750, 200, 0, 900, 500, 0}},
  };
  for (const Case& c : cases) {
    // The knot count solved for the spans, empty ones included: the waves have 51 knots, so 51 + 1
    // - 6 = 46 spans, of which 16 have length.
    const int spans = int(c.knots.size()) + 1 - 2 * c.deg;
    Curve rail = nq_crv_bs(nqi::make({3, c.deg, spans, 0, 0, c.knots, c.points}));
    Surface s = sweep(rail, nullptr, {line({0, 0, 0}, {0, 5, 0})});
    ASSERT_NE(s, nullptr) << c.name;
    EXPECT_LE(missOf(s, rail), 1e-4) << c.name;
  }
}

TEST(RailSweep, RibsMayHaveKnotsOfTheirOwn) {
  Curve rail = line({0, 0, 0}, {0, 0, 2});
  std::vector<Curve> ribs;
  std::vector<nq_curve*> given;
  for (int i = 0; i < 3; ++i) {
    const double z = i, inner = 0.3 + 0.2 * i;
    const std::vector<double> points = {0, 0, z, 1, z, z, 2, 1, z, 3, 0, z};
    ribs.push_back(nq_crv_bs(nqi::make({3, 2, 2, 0, 0, {0, 0, inner, 1, 1}, points})));
    given.push_back(ribs.back());
  }
  Surface s = sweep(rail, nullptr, given);
  ASSERT_NE(s, nullptr);
  double d[4];
  nq_domain(s, d);
  for (int i = 0; i < 3; ++i)
    for (double t : {0.2, 0.4, 0.6, 0.9}) {
      double P[3], Q[3];
      // The surface must keep the ribs' own parameter t although their inner knots differ: 0.3,
      // 0.5 and 0.7.
      nq_eval2_0(std::lerp(d[0], d[2], i / 2.0), t, s, P);
      nq_eval1_0(t, ribs[i], Q);
      EXPECT_LE(nq_v_dist(P, Q, 3), 1e-4);
    }
}

// The rails reach the middle rib at different shares of their parameters.
TEST(RailSweep, PassesArcsOfDifferentBends) {
  Curve keel = nq_crv_bs(nqi::make({3, 2, 1, 0, 0, {0, 0, 1, 1}, {0, 0, 0, 5, 0, -2, 30, 0, 0}}));
  Curve sheer = line({0, 10, 0}, {30, 10, 0});
  std::vector<Curve> ribs;
  std::vector<nq_curve*> given;
  // At t = 0.6 the keel is at x = 0.48 * 5 + 0.36 * 30 = 13.2, which is a share of only 0.44 on
  // the sheer line.
  for (double t : {0.0, 0.6, 1.0}) {
    double start[3];
    nq_eval1_0(t, keel, start);
    const double middle[] = {start[0], 5, -2 - 3 * t}, end[] = {start[0], 10, 0};
    ribs.push_back(nq_crv_carc_3pt(start, middle, end, 3));
    given.push_back(ribs.back());
  }
  for (const nq_curve* second : {+sheer, static_cast<nq_curve*>(nullptr)}) {
    Surface s = sweep(keel, second, given);
    ASSERT_NE(s, nullptr);
    for (const Curve& rib : ribs)
      for (double share : {0.1, 0.5, 0.8, 1.0}) {
        double d[2], P[3], Q[3], uv[2];
        nq_domain(rib, d);
        nq_eval1_0(std::lerp(d[0], d[1], share), rib, P);
        // The rib's place in the surface's parameters isn't known beforehand, so the nearest point
        // is searched for.
        rma_clspt_srf(s, P, 0, uv);
        nq_eval2_0(uv[0], uv[1], s, Q);
        EXPECT_LE(nq_v_dist(P, Q, 3), 1e-9);
      }
  }
}

// Although an inner rib stands at another share of each rail.
TEST(RailSweep, JoinsTheCornersOfBothRails) {
  Curve inner = nq_crv_bs(nqi::make({3, 1, 2, 0, 0, {0, 1, 2}, {0, 0, 0, 10, 0, 0, 10, 10, 0}}));
  Curve outer = nq_crv_bs(nqi::make({3, 1, 2, 0, 0, {0, 1, 2}, {0, -1, 0, 11, -1, 0, 11, 10, 0}}));
  Curve ribs[] = {line({0, 0, 0}, {0, -1, 0}), line({4, 0, 0}, {4, -1, 0}),
                  line({10, 10, 0}, {11, 10, 0})};
  Surface s = sweep(inner, outer, {ribs[0], ribs[1], ribs[2]});
  ASSERT_NE(s, nullptr);
  double d[4], P[3];
  nq_domain(s, d);
  // Both rails have their corner at 1, but the middle rib stands at 0.4 on the inner rail and at 4
  // / 11 on the outer. Matching the rails by the ribs alone would miss the outer corner.
  nq_eval2_0(1, d[3], s, P);
  EXPECT_LE(nq_v_dist(P, std::array{11.0, -1.0, 0.0}.data(), 3), 1e-9);
}

TEST(RailSweep, ClosesRoundARing) {
  Curve ring = arc({0, 0, 0}, {0, 0, 1}, 5, {5, 0, 0}, 0, 2 * pi);
  for (double from : {0.0, 0.5}) {  // with a rib at the seam and without one
    std::vector<Curve> ribs;
    std::vector<nq_curve*> given;
    // The ribs' ends rise with the angle, so the far side has to come back to its starting height
    // by itself between the last rib and the first.
    for (double angle : {from, from + 2, from + 4}) {
      const double x = std::cos(angle), y = std::sin(angle);
      ribs.push_back(line({5 * x, 5 * y, 0}, {6 * x, 6 * y, 1 + angle}));
      given.push_back(ribs.back());
    }
    Surface s = sweep(ring, nullptr, given);
    ASSERT_NE(s, nullptr);
    double d[4], P[3], Q[3];
    nq_domain(s, d);
    nq_eval2_0(d[0], d[3], s, P);
    nq_eval2_0(d[2], d[3], s, Q);
    EXPECT_LE(nq_v_dist(P, Q, 3), 1e-9);
    if (from == 0) {
      EXPECT_LE(nq_v_dist(P, std::array{6.0, 0.0, 1.0}.data(), 3), 1e-9);
    }
  }
}

TEST(RailSweep, SeveralRibsAndFailures) {
  Curve rail = line({0, 0, 0}, {0, 0, 2});
  Curve first = line({0, 0, 0}, {1, 0, 0}), last = line({0, 0, 2}, {3, 0, 2});
  Surface s = sweep(rail, nullptr, {first, last});
  ASSERT_NE(s, nullptr);
  EXPECT_LE(deviation(s, [](const double* P) { return P[1]; }), 1e-12);
  double d[4], P[3];
  nq_domain(s, d);
  // The ribs are 1 and 3 long, so halfway the length is 2.
  nq_eval2_0(0.5 * (d[0] + d[2]), d[3], s, P);
  EXPECT_NEAR(P[0], 2, 1e-4);
  // No rail, no ribs, and a list holding one null rib. The helper also checks the status of each.
  EXPECT_EQ(sweep(nullptr, nullptr, {first}), nullptr);
  EXPECT_EQ(sweep(rail, nullptr, {}), nullptr);
  EXPECT_EQ(sweep(rail, nullptr, {nullptr}), nullptr);
}

}  // namespace
