/*
 * Builds curves through the library's constructors and compares what they evaluate to with
 * geometry known in advance: knot values, conic equations, angles, lengths and tolerances. The
 * larger tests are driven by tables or nested loops, so one body covers many shapes. Each passes a
 * new spline to expectSound before sampling it, and SCOPED_TRACE names the case when a check
 * fails. Samples are spread evenly over the domain, so errors between the end points show up too.
 */
#include <functional>
#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};

// Doubling t from 10 writes 10, 20, 40 and 80, one value for each boundary of the three spans,
// which is why the right end is expected to hold 80.
TEST(CurveBuilding, CallersWriteKnotsAndPoints) {
  Spline s(nq_bld_bs_kn(1, nullptr, nullptr, 7, 3, 3, 0, 0, 1));
  EXPECT_EQ(s->tag, 7);
  double t = 10;
  for (nq_cnd* node = s->first;; node = node->next, t += t) {
    *node->kn = t;
    if (node == s->end) break;
  }
  expectSound(s);
  // Knots are reached through pointers, and the nodes before the start share the storage of the
  // first knot. The single write of 10 must therefore be visible two nodes further back.
  EXPECT_EQ(*s->first->prev->prev->kn, 10);
  EXPECT_EQ(*nq_cnd_bs_right(s)->kn, 80);
  EXPECT_EQ(nq_set_bs_unif_kn(s, 0, 1), 0);
  // Three equal spans over 0 to 1 put the first inner knot at 1/3.
  EXPECT_EQ(*s->first->next->kn, 1 / 3.0);
  EXPECT_EQ(*nq_cnd_bs_right(s)->kn, 1);
  EXPECT_EQ(nq_bld_bs(0, nullptr, nullptr, 0, 3, 3, 0), nullptr);

  Spline around(nq_bld_bs_kn(1, nullptr, nullptr, 0, 3, 5, 0, 2, 0));
  nq_set_bs_unif_kn(around, 0, 10);
  expectSound(around);
  // The closed spline has five spans over 0 to 10, so its knots are 2 apart. They continue at that
  // spacing before the start instead of repeating it: two nodes back is 0 - 2 * 2 = -4.
  EXPECT_EQ(*around->first->prev->prev->kn, -4);
  EXPECT_EQ(nq_q_bsp(around, 1e-9, 1e-9), 2);
}

// Each case pairs a spline with a function that is zero on the exact conic, so a point can slide
// along the curve without failing but cannot leave it. The end points and the length of the domain
// then fix which piece is covered and how it is parameterised.
TEST(CurveBuilding, Conics) {
  const double P[3] = {3, 0, 0}, Q[3] = {0, 3, 0}, R[3] = {-3, 0, 0}, down[3] = {0, 0, -1};
  const double A[3] = {0, 2, 0}, B[3] = {0, 0, 1};
  // Points of a hyperbola (x/2)^2 - y^2 = 1 and of the parabola x = y^2 / 8.
  const double H0[3] = {2 * std::cosh(-0.3), std::sinh(-0.3), 0};
  const double H1[3] = {2 * std::cosh(1.1), std::sinh(1.1), 0};
  const double F0[3] = {1 / 8.0, -1, 0}, F1[3] = {9 / 8.0, 3, 0};
  // This is a true distance from the radius of 3, while the other conics below use the residual of
  // their implicit equation. The same 1e-14 limit applies to both.
  const auto circle = [](const double* P) { return std::hypot(P[0], P[1]) - 3; };
  const struct {
    const char* name;
    nq_spline* s;
    std::function<double(const double*)> equation;
    double start[3], end[3], length;  // of the interval
  } cases[] = {{"arc to Y",
                nq_bs_carc_radius(P, Q, O, down, 3, 3, nullptr),
                circle,
                {3, 0, 0},
                {0, 3, 0},
                pi / 2},
               {"arc the long way",
                nq_bs_carc_radius(P, Q, O, Z, 3, 3, nullptr),
                circle,
                {3, 0, 0},
                {0, 3, 0},
                1.5 * pi},
               {"from an angle",
                nq_bs_carc_ang(O, Z, 3, X, pi / 2, pi, 3),
                circle,
                {0, 3, 0},
                {-3, 0, 0},
                pi / 2},
               {"through points",
                nq_bs_crv(Curve(nq_crv_carc_3pt(P, Q, R, 3))),
                circle,
                {3, 0, 0},
                {-3, 0, 0},
                pi},
               {"full", nq_bs_cir_3pt(P, Q, R, 3, nullptr), circle, {3, 0, 0}, {3, 0, 0}, 2 * pi},
               {"ellipse",
                nq_bs_ell(O, A, B, 0, pi, 3, nullptr),
                [](const double* P) { return P[1] * P[1] / 4 + P[2] * P[2] - 1; },
                {0, 2, 0},
                {0, -2, 0},
                pi},
               {"hyperbola",
                nq_bs_hyper(O, Y, 1, X, 2, H0, H1, 3),
                [](const double* P) { return P[0] * P[0] / 4 - P[1] * P[1] - 1; },
                {H0[0], H0[1], 0},
                {H1[0], H1[1], 0},
                1},
               {"parabola",
                nq_bs_parab(O, Y, X, 2, F0, F1, 3),
                [](const double* P) { return P[1] * P[1] / 8 - P[0]; },
                {F0[0], F0[1], 0},
                {F1[0], F1[1], 0},
                1}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Spline s(c.s);
    ASSERT_NE(c.s, nullptr);
    expectSound(s);
    double d[2], P[3];
    nq_domain(s, d);
    // For the circular and elliptic cases the domain is as long as the angle swept, pi / 2 for the
    // quarter arc and 1.5 * pi with the opposite normal. The hyperbola and parabola are expected
    // to span 1.
    EXPECT_NEAR(d[1] - d[0], c.length, 1e-14);
    nq_eval1_0(d[0], s, P);
    EXPECT_LT(nq_v_dist(P, c.start, 3), 1e-15);
    nq_eval1_0(d[1], s, P);
    EXPECT_LT(nq_v_dist(P, c.end, 3), 1e-15);
    for (int i = 0; i <= 100; ++i) {
      nq_eval1_0(d[0] + i * (d[1] - d[0]) / 100, s, P);
      EXPECT_NEAR(c.equation(P), 0, 1e-14);
    }
  }

  int status = 0;
  // The three points (3, 0), (0, 0) and (-3, 0) lie on one line, so no circle passes through them.
  // The builder has to return null and report 1 through the status.
  EXPECT_EQ(nq_bs_cir_3pt(P, O, R, 3, &status), nullptr);
  EXPECT_EQ(status, 1);
}

TEST(CurveBuilding, ParameterOfTheEvenCircleIsTheAngle) {
  const double P[2] = {1, 0}, Q[2] = {0, 1}, R[2] = {-1, 0};
  Spline s(nq_bs_arclen_cir_3pt(P, Q, R, 2, nullptr));
  for (int i = 0; i < 500; ++i) {
    double C[2];
    nq_eval1_0(i * 2 * pi / 500, s, C);
    // atan2 jumps from pi to -pi halfway round, so the difference is folded by whole turns. At i =
    // 375 the angle is 1.5 * pi and atan2 gives -pi / 2; their difference of -2 * pi folds to 0.
    EXPECT_NEAR(std::remainder(std::atan2(C[1], C[0]) - i * 2 * pi / 500, 2 * pi), 0, 1e-4);
  }
}

TEST(CurveBuilding, PolynomialArcsHoldTheirTolerance) {
  nq_arc_place place;
  nq_arc_prec precision;
  NQI_setArcPlacement(&place, O, X, Y, 2);
  for (int deg : {2, 3, 5})
    for (double tol : {0.1, 1e-3, 1e-6})
      for (int mode : {0, 1, 2}) {
        SCOPED_TRACE("degree " + std::to_string(deg) + ", mode " + std::to_string(mode));
        // Mode 0 builds an open arc of 2 radians, and the other modes go all the way round.
        const double r = 5, end = mode ? 2 * pi : 2;
        NQI_setArcPrecisionByTolerance(&precision, tol);
        Spline s(NQI_createArc(&place, &precision, r, 0, end, deg, mode));
        ASSERT_TRUE(s);
        expectSound(s);
        EXPECT_EQ(s->deg, deg);
        EXPECT_EQ(nq_q_bsp(s, 1e-9, 1e-9), mode);
        double worst = 0;
        for (int i = 0; i <= 400; ++i) {
          double P[2];
          EXPECT_EQ(nq_eval1_0(i * end / 400, s, P), 0);
          worst = std::max(worst, std::abs(std::hypot(P[0], P[1]) - r));
        }
        EXPECT_LT(worst, 1.02 * tol);
        // The lower limit catches an arc that is far more accurate than asked. It applies only to
        // the finer tolerances, because at 0.1 even very few spans can be much better than
        // required.
        EXPECT_GT(worst, tol < 0.01 ? 0.05 * tol : 0) << "more spans than needed";
      }
}

// The differences 3 and 4 give a distance of 5, which becomes the end of the domain. Two equal
// points get the end 1 instead of 0, so the domain does not collapse.
TEST(CurveBuilding, LinesByDistance) {
  const double P[2] = {1, 1}, Q[2] = {4, 5};
  double d[2];
  Spline s(nq_bs_line_2pt(P, Q, 2)), point(nq_bs_line_2pt(P, P, 2));
  nq_domain(s, d);
  EXPECT_EQ(d[1], 5);
  nq_domain(point, d);
  EXPECT_EQ(d[1], 1);
}

}  // namespace
