/*
 * Checks the search for crossings of two curves against answers that are known beforehand or
 * counted by brute force. The tests put two curves and a tolerance into a nq_ccxh, run
 * nq_x_crv_crv_eps on it, walk the hits from first through next and then release it. Only the
 * closed-form cases run the clean and improve steps in between; the other tests read the list as
 * the search leaves it.
 */
#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double Z[3] = {0, 0, 1}, X[3] = {100, 0, 0};

// S only gives the direction of angle zero, along +x, and lies one unit from the centre whatever r
// is. Angles are in radians.
Curve circle(double x, double y, double r, double from = 0, double to = 2 * pi, double z = 0) {
  const double C[3] = {x, y, z};
  const double S[3] = {x + 1, y, z};
  return nq_crv_carc_ang(C, Z, r, S, from, to, 3);
}
Curve line(double x0, double y0, double x1, double y1, double z = 0) {
  const double P[3] = {x0, y0, z}, Q[3] = {x1, y1, z};
  return nq_crv_line_2pt(P, Q, 3);
}

TEST(CurveIntersection, ClosedForms) {
  struct Case {
    const char* name;
    Curve a, b;
    double eps;
    std::vector<std::array<double, 2>> hits;  // x, y
  };
  const double h = std::sqrt(3);
  // Circles of radius 10 and 7 with centres 1e-6 closer than 17 cut at a half chord of about
  // sqrt(2 * 1e-6 * 10 * 7 / 17) = 0.00287. Curves that share a stretch have two hits, its ends: x
  // from 0 to 4 and from 6 to 1 give 1 and 4. The near misses are 5e-4 and 2e-3 apart in z, on
  // either side of eps = 1e-3.
  Case cases[] = {
      {"two circles", circle(0, 0, 2), circle(2, 0, 2), 1e-6, {{1, h}, {1, -h}}},
      {"circle and line", circle(0, 0, 5), line(3, -9, 3, 9), 1e-6, {{3, 4}, {3, -4}}},
      {"touching circles", circle(0, 0, 1), circle(3, 0, 2), 1e-6, {{1, 0}}},
      {"circles that overlap by eps",
       circle(0, 0, 10, 1, 1 + 2 * pi),
       circle(17 - 1e-6, 0, 7),
       1e-6,
       {{10, 0.00286972}, {10, -0.00286972}}},
      {"touching line, coarse", circle(0, 0, 1, 0.1, 3), line(-2, 1, 2, 1), 1e-3, {{0, 1}}},
      {"apart", circle(0, 0, 1), circle(3, 0, 1.99), 1e-6, {}},
      {"ends meet", line(0, 0, 1, 1), line(1, 1, 3, 0), 1e-6, {{1, 1}}},
      {"near miss within eps", line(-1, 0, 1, 0), line(0, -1, 0, 1, 5e-4), 1e-3, {{0, 0}}},
      {"near miss beyond", line(-1, 0, 1, 0), line(0, -1, 0, 1, 2e-3), 1e-3, {}},
      {"lines on each other", line(0, 0, 4, 0), line(6, 0, 1, 0), 1e-6, {{1, 0}, {4, 0}}},
      {"arcs on each other",
       circle(0, 0, 2, 0, 2),
       circle(0, 0, 2, 1, 3),
       1e-6,
       {{2 * std::cos(1), 2 * std::sin(1)}, {2 * std::cos(2), 2 * std::sin(2)}}},
      {"an end that stands still",
       nq_crv_bs(bezier(3, {{0, 0, 0}, {1, 3, 0}, {6, 4, 0}, {6, 4, 0}}).release()),
       line(5, -1, 5, 7),
       1e-3,
       {{5, 3.7363}}},
      {"a wide arc",
       nq_crv_bs(
           bezier(3, {{6, 0, 0, 1}, {5.999999, -10.392, 0, 0.5}, {-3, -5.196, 0, 1}}).release()),
       line(2.5, -11, 2.5, 11),
       1e-3,
       {{2.5, -5.4542}}},
      {"almost parallel", line(0, 0, 10, 0), line(0, -0.01, 10, 0.02), 1e-6, {{10 / 3.0, 0}}},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.name);
    nq_ccxh* h = nq_bld_ccxh_eps(c.a, c.b, c.eps, 0);
    ASSERT_EQ(nq_x_crv_crv_eps(h), 0);
    nq_clean_Hcc_eps1(h);
    nq_clean_Hcc_eps2(h);
    nq_improve_Hcc(h);
    EXPECT_EQ(h->n, nq_count(h));
    EXPECT_EQ(h->n, int(c.hits.size()));
    for (const auto& expected : c.hits) {
      // Without hits this stays infinite, so the check after the walk fails.
      double best = HUGE_VAL;
      const nq_ccx* hit = h->first;
      for (int i = 0; i < h->n; ++i, hit = hit->next) {
        best = std::min(best, std::hypot(hit->P[0] - expected[0], hit->P[1] - expected[1]));
        EXPECT_LE(hit->d, c.eps);
        EXPECT_TRUE(hit->ok1 && hit->ok2);
      }
      EXPECT_LT(best, 2 * c.eps) << expected[0] << ", " << expected[1];
    }
    nq_db_ccxh_eps(h);
  }
}

// Every crossing of two wavy curves, found by walking along both.
TEST(CurveIntersection, WavyCurves) {
  // 30 spans of degree 3 have 33 poles, so x runs from 0 to 10. The turned wave swaps the axes and
  // runs through y = -5..5 within x = 3..7, so it passes right through the other.
  const auto wave = [](bool turned) {
    nq_spline* s = nq_bld_bs(2, nullptr, nullptr, 0, 3, 30, 0);
    int i = 0;
    for (nq_cnd* node = s->first; node; node = node->next, ++i) {
      const double x = i / 32.0 * 10, y = i % 2 ? 2 : -2;
      node->crd[0] = turned ? y + 5 : x;
      node->crd[1] = turned ? x - 5 : y;
    }
    return Curve(nq_crv_bs(s));
  };
  Curve a = wave(false), b = wave(true);
  int expected = 0;
  const int n = 3000;
  std::vector<std::array<double, 2>> P(n + 1), Q(n + 1);
  for (int i = 0; i <= n; ++i) {
    nq_eval1_0(i * 30.0 / n, a, P[i].data());
    nq_eval1_0(i * 30.0 / n, b, Q[i].data());
  }
  const auto side = [](auto& A, auto& B, auto& C) {
    return (B[0] - A[0]) * (C[1] - A[1]) - (B[1] - A[1]) * (C[0] - A[0]) > 0;
  };
  // Two chords cross if each has the ends of the other on different sides. Trying all 9 million
  // pairs, at 100 chords per span, gives a count that does not depend on the search.
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j)
      expected += side(P[i], P[i + 1], Q[j]) != side(P[i], P[i + 1], Q[j + 1]) &&
                  side(Q[j], Q[j + 1], P[i]) != side(Q[j], Q[j + 1], P[i + 1]);
  nq_ccxh* h = nq_bld_ccxh_eps(a, b, 1e-6, 0);
  EXPECT_EQ(nq_x_crv_crv_eps(h), 0);
  EXPECT_GT(expected, 15);
  EXPECT_EQ(h->n, expected);
  // Parameters start at 0, so a hit there would still pass. The strict comparison below demands
  // hits in order along a, none of them twice.
  double last = -1;
  const nq_ccx* hit = h->first;
  for (int i = 0; i < h->n; ++i, hit = hit->next) {
    EXPECT_GT(hit->t1, last);
    EXPECT_LT(hit->d, 1e-9);
    last = hit->t1;
  }
  nq_db_ccxh_eps(h);
}

// Nearly all pairs of their spans are far from each other.
TEST(CurveIntersection, VeryLongCurves) {
  constexpr int kSpans = 5000;
  // At degree 1 the curve runs through its poles. With opposite first values, span i of both
  // curves goes from y = i to i + 1 in opposite directions, so they meet at (0.5, i + 0.5): one
  // hit per span.
  const auto zigzag = [](int first) {
    nq_spline* s = nq_bld_bs(2, nullptr, nullptr, 0, 1, kSpans, 0);
    int i = 0;
    for (nq_cnd* node = s->first; node; node = node->next, ++i)
      node->crd[0] = (i + first) % 2, node->crd[1] = i;
    return Curve(nq_crv_bs(s));
  };
  Curve a = zigzag(0), b = zigzag(1);
  nq_ccxh* h = nq_bld_ccxh_eps(a, b, 1e-6, 0);
  EXPECT_EQ(nq_x_crv_crv_eps(h), 0);
  EXPECT_EQ(h->n, kSpans);
  nq_db_ccxh_eps(h);
}

// A curve crosses both legs of a corner, ever closer to it.
TEST(CurveIntersection, BesideACorner) {
  nq_spline* legs = nq_bld_bs(3, nullptr, nullptr, 0, 1, 2, 0);
  int i = 0;
  for (nq_cnd* node = legs->first; node; node = node->next, ++i)
    node->crd[0] = i, node->crd[1] = i % 2;
  Curve corner(nq_crv_bs(legs));
  for (double below : {0.1, 1e-2, 1e-3, 1e-4}) {
    // The top of the arc is at (1, 1 - below), just under the corner at parameter 1. The legs have
    // y = t and then 2 - t, so the hits lie near 1 - below and 1 + below.
    Curve arc = circle(1, -9, 10 - below, 1, 2);
    nq_ccxh* h = nq_bld_ccxh_eps(corner, arc, 1e-6, 0);
    ASSERT_EQ(nq_x_crv_crv_eps(h), 0);
    ASSERT_EQ(h->n, 2) << below;
    EXPECT_NEAR(h->first->t1, 1 - below, 0.1 * below);
    EXPECT_NEAR(h->first->next->t1, 1 + below, 0.1 * below);
    nq_db_ccxh_eps(h);
  }
}

// The way to the crossing at their ends takes no more steps the closer the curves are.
TEST(CurveIntersection, CloselyBesideEachOther) {
  for (double gap : {1e-2, 1e-4, 1e-6})
    for (bool against : {false, true}) {
      // The last of the 43 poles acts on the last span alone. Up to parameter 39, b therefore runs
      // gap above a, which is 100 times eps and no hit; then a ends at y = 1 and b at 0, so they
      // must cross.
      const auto wave = [](double up, double end) {
        nq_spline* s = nq_bld_bs(2, nullptr, nullptr, 0, 3, 40, 0);
        int i = 0;
        for (nq_cnd* node = s->first; node; node = node->next, ++i) {
          node->crd[0] = 0.5 * i;
          node->crd[1] = i < 42 ? std::sin(i) + up : end;
        }
        return Curve(nq_crv_bs(s));
      };
      Curve a = wave(0, 1), b = wave(gap, 0);
      if (against) nq_crv_rev_dir(b);
      nq_ccxh* h = nq_bld_ccxh_eps(a, b, 0.01 * gap, 0);
      EXPECT_EQ(nq_x_crv_crv_eps(h), 0);
      ASSERT_EQ(h->n, 1) << gap << against;
      EXPECT_GT(h->first->t1, 39);
      nq_db_ccxh_eps(h);
    }
}

// All that is near the crossing belongs to it, also where hardly a number lies between the knots.
TEST(CurveIntersection, CrossingAtATinyAngle) {
  for (double angle : {1e-4, 1e-5})
    for (double start : {0.0, 1e16}) {
      const auto parabola = [start](double turn) {
        Curve c(nq_crv_bs(bezier(3, {{-5000 - 750 * turn, 750 - 5000 * turn, 0},
                                     {750 * turn, -750, 0},
                                     {5000 - 750 * turn, 750 + 5000 * turn, 0}})
                              .release()));
        // Near 1e16 doubles are 2 apart, so this domain holds just 17 values, about 625 units of x
        // from one to the next. The crossing at the origin is in its middle.
        nq_crv_chv_ln(c, start, start + 32);
        return c;
      };
      Curve a = parabola(0), b = parabola(angle);
      // At angle 1e-5 the curves stay within eps for about one unit on both sides of the origin,
      // yet this must be one hit.
      nq_ccxh* h = nq_bld_ccxh_eps(a, b, 1e-5, 0);
      EXPECT_EQ(nq_x_crv_crv_eps(h), 0);
      ASSERT_EQ(h->n, 1) << angle;
      EXPECT_LT(std::abs(h->first->P[0]), 1e-3);
      nq_db_ccxh_eps(h);
    }
}

}  // namespace
