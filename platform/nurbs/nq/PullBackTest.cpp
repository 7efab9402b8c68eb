#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double O[3] = {}, X[3] = {1, 0, 0}, Z[3] = {0, 0, 1};

// The largest distance between the curve's foot and the image of uv at equal parameters.
double deviation(const nq_surface* s, const nq_ob* c, const nq_spline* uv) {
  double d[2], box[4], worst = 0;
  nq_domain(c, d);
  nq_domain(s, box);
  for (int i = 0; i <= 200; ++i) {
    const double t = d[0] + i * (d[1] - d[0]) / 200;
    double P[3], Q[3], R[3], at[2], foot[2];
    nq_eval1_0(t, c, P);
    nq_eval1_0(t, uv, at);
    for (int dir : {0, 1}) {  // a curve through a seam runs beyond the domain
      const double range = box[2 + dir] - box[dir];
      if (at[dir] > box[2 + dir] + 1e-9) at[dir] -= range;
      if (at[dir] < box[dir] - 1e-9) at[dir] += range;
    }
    nq_eval2_0(at[0], at[1], s, Q);
    rma_clspt_srf(s, P, 0, foot);
    nq_eval2_0(foot[0], foot[1], s, R);
    worst = std::max(worst, nq_v_dist(Q, R, 3));
  }
  return worst;
}

TEST(PullBack, CurvesOnClosedForms) {
  int err = 0;
  const double P[3] = {0, 3, 0}, Q[3] = {0, 3, 4}, S[3] = {0, -1, 0}, high[3] = {0, 0, 2},
               E[3] = {2.5, 0, 0.5}, F[3] = {2.8, 1, 3}, M[3] = {0, 0, 1};
  double slanting[3] = {0.2, 0.1, 1};
  nq_V_unit(slanting, slanting, 3);
  Spline circle(nq_bs_carc_ang(O, Z, 3, P, 0, 2 * pi, 3));
  Surface cylinder(nq_srf_extr_bs(circle, Z, 4, 0, 4)), sphere(nq_srf_sph(O, 3, &err));
  Spline ellipse(nq_bs_copy(circle));
  for (nq_cnd* node = ellipse->first; node; node = node->next) node->crd[0] *= 4;
  Surface oval(nq_srf_extr_bs(ellipse, Z, 4, 0, 4));
  // With a slant of 16, half of it lies in a seventeenth of the parameters.
  const auto rimInOneSpan = [](double width, double slant = 1) {
    return bezier(3, {{0, 3, 4, 5},
                      {4 * width, 3, 4, slant},
                      {2 * width, -9, 4, std::pow(slant, 2)},
                      {-2 * width, -9, 4, std::pow(slant, 3)},
                      {-4 * width, 3, 4, std::pow(slant, 4)},
                      {0, 3, 4, 5 * std::pow(slant, 5)}});
  };
  Surface torus(nq_srf_tor(O, Z, 5, 2, &err));
  struct Case {
    const char* name;
    const nq_surface* s;
    Spline c;
    double tol;
    int deg;  // of the result, 0 any
  };
  Case cases[] = {
      {"ruling of a cylinder", cylinder, nq_bs_line_t2pt(2, 5, P, Q, 3), 1e-5, 1},
      {"circle through the seam", cylinder, nq_bs_carc_ang(high, Z, 3, S, -pi / 2, pi, 3), 1e-5, 0},
      {"the rim in one span", cylinder, rimInOneSpan(3), 1e-5, 0},
      {"an oval rim in one span", oval, rimInOneSpan(12), 1e-5, 0},
      {"the same with uneven parameters", oval, rimInOneSpan(12, 16), 1e-5, 0},
      {"beside the cylinder", cylinder, nq_bs_line_t2pt(0, 1, E, F, 3), 1e-5, 0},
      {"great circle through a pole", sphere, nq_bs_carc_ang(O, X, 3, P, 0, pi, 3), 1e-5, 0},
      {"circle beside the pole", sphere, nq_bs_carc_ang(O, slanting, 3, P, 0.3, 5, 3), 1e-4, 0},
      {"curve on a torus", torus, nq_bs_carc_ang(M, Z, 5 + std::sqrt(3), X, 0.1, 6, 3), 1e-5, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    double d[2], e[2];
    nq_domain(c.c, d);
    nq_spline* uv = nullptr;
    ASSERT_EQ(
        rma_pullback(c.s, +c.c, d[0], nullptr, nullptr, d[1], nullptr, nullptr, c.tol, 10, &uv), 0);
    nq_domain(uv, e);
    EXPECT_EQ(d[0], e[0]);
    EXPECT_EQ(d[1], e[1]);
    if (c.deg) {
      EXPECT_EQ(uv->deg, c.deg);
    }
    EXPECT_LT(deviation(c.s, c.c, uv), c.tol);
    EXPECT_LT(uv->n, 200);
    nq_delete(&uv);
  }
}

// Given ends decide on which side of the seam a curve along it lies, and stay exactly.
TEST(PullBack, GivenEnds) {
  const double P[3] = {0, 3, 0};
  Spline circle(nq_bs_carc_ang(O, Z, 3, P, 0, 2 * pi, 3));
  Surface cylinder(nq_srf_extr_bs(circle, Z, 4, 0, 4));
  double d[4];
  nq_domain(cylinder, d);
  const double from[3] = {0, 3, 1}, to[3] = {0, 3, 3};
  Spline seam(nq_bs_line_t2pt(0, 1, from, to, 3));
  for (double u : {d[0], d[2]}) {
    const double uv0[2] = {u, 1}, uv1[2] = {u, 3};
    nq_spline* uv = nullptr;
    int status = 0;
    nq_pullback data;
    rma_pullback_record_init(&data, cylinder);
    data.crv = +seam;
    ASSERT_EQ(rma_pullback_guts(&data, 0, uv0, nullptr, 1, uv1, nullptr, 6, &uv, 0, &status), 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(uv->deg, 1);
    double A[2], B[2];
    nq_eval1_0(0, uv, A);
    nq_eval1_0(1, uv, B);
    for (int c : {0, 1}) {
      EXPECT_EQ(A[c], uv0[c]);
      EXPECT_EQ(B[c], uv1[c]);
    }
    nq_delete(&uv);
  }
  // A circle's end lies on the side from which the curve comes.
  nq_pullback data;
  rma_pullback_record_init(&data, cylinder);
  data.crv = +circle;
  double e[2], uv[2] = {d[0], 0}, T[3] = {-1, 0, 0}, duv[2];
  nq_domain(circle, e);
  EXPECT_EQ(cwm_ensure_uv_on_proper_seam(&data, 0, e[0], e[1], uv), 0);
  EXPECT_EQ(uv[0], d[2]);
  EXPECT_EQ(cwm_ensure_uv_on_proper_seam(&data, 1, e[0], e[1], uv), 0);
  EXPECT_EQ(uv[0], d[0]);
  EXPECT_EQ(cwm_pullback_P_and_T(&data, from, T, e[0], e[1], 0, 0, uv, duv), 0);
  EXPECT_GT(duv[0], 0);
  EXPECT_NEAR(duv[1], 0, 1e-12);
}

// The callers' callbacks only propose: wrong answers change nothing.
TEST(PullBack, WrongProposals) {
  int err = 0;
  Surface sphere(nq_srf_sph(O, 3, &err));
  const double C[3] = {0, 0, 1}, S[3] = {0, 1, 1};
  Spline circle(nq_bs_carc_ang(C, Z, std::sqrt(8), S, 0.5, 2, 3));
  nq_pullback data;
  rma_pullback_record_init(&data, sphere);
  data.crv = +circle;
  const auto lie = [](const double*, double* uv, nq_pullback*) {
    uv[0] = 1e9, uv[1] = std::nan("");
    return 1;
  };
  double d[2];
  nq_domain(circle, d);
  for (int which : {0, 1, 2, 3}) {
    data.guess = which & 1 ? +lie : nullptr;
    data.refine = which & 2 ? +lie : nullptr;
    nq_spline* uv = nullptr;
    ASSERT_EQ(rma_pullback_guts(&data, d[0], nullptr, nullptr, d[1], nullptr, nullptr, 10, &uv, 0,
                                nullptr),
              0);
    EXPECT_LT(deviation(sphere, circle, uv), 1e-5) << which;
    nq_delete(&uv);
  }
}

TEST(PullBack, MeridianFromAPole) {
  int err = 0;
  const double axis[3] = {0.6, 0.8, 0};
  const Spline meridian(nq_bs_carc_ang(O, axis, 1, Z, 0, 1.3, 3));
  for (const Surface& s : {Surface(nq_srf_sph(O, 1, &err)), sphereWithNoisyPole()}) {
    nq_pullback data;
    rma_pullback_record_init(&data, s);
    data.crv = meridian;
    Spline uv;
    int status = 0;
    ASSERT_EQ(rma_pullback_guts(&data, *meridian->first->kn, nullptr, nullptr, *meridian->end->kn,
                                nullptr, nullptr, 10, uv.address(), 0, &status),
              0);
    EXPECT_EQ(status, 0);
    EXPECT_LT(deviation(s, meridian, uv), data.tol);
  }
}

// The edges of a fan that is wider than a right angle: from one the other lies behind the pole.
TEST(PullBack, EdgesOfAFanWhosePoleIsNoise) {
  for (unsigned seed = 0; seed < 20; ++seed) {
    std::mt19937 random(seed);
    const Surface fan(nq_get_bi_Bez(7, 7, 0, 0, 3));
    int i = 0;
    for (nq_snd* row = fan->first; row; row = row->nu)
      for (nq_snd* node = row; node; node = node->nv, ++i) {
        const double angle = 2.2 * (i / 8) / 7, r = i % 8 / 7.0;
        const double P[3] = {r * std::cos(angle), r * std::sin(angle), 0.4 * r * r};
        for (int c = 0; c < 3; ++c)  // far from the origin, where rounding is that coarse
          node->crd[c] = 1e6 + P[c] + (r == 0 ? 1e-9 * (int(random() % 3) - 1) : 0);
      }
    for (double u : {0, 1}) {
      const Spline edge(nq_bs_srf_u_v(0, u, fan, nullptr));
      Spline uv;
      ASSERT_EQ(
          rma_pullback(fan, edge, 0, nullptr, nullptr, 1, nullptr, nullptr, 1e-4, 10, uv.address()),
          0);
      EXPECT_LT(deviation(fan, edge, uv), 1e-4) << seed;
      double P[3], foot[2] = {1 - u, 0};
      nq_eval1_0(0.1, edge, P);
      rma_clspt_srf(fan, P, 40, foot);
      EXPECT_NEAR(foot[1], 0.1, 1e-5) << seed;
    }
  }
}

// From a sharp corner no way along one side leads nearer to the other, and a wall that a pen tool
// drew stands still there.
TEST(PullBack, LinesRoundTheCornerOfAWall) {
  for (double turn : {60, 90, 135})
    for (int degree : {1, 3}) {
      const double x = 10 + 6 * std::cos(turn * pi / 180), y = 6 * std::sin(turn * pi / 180);
      const auto lines = [&](double low, double high) {
        return linesAlong({{0, 0, low}, {10, 0, std::midpoint(low, high)}, {x, y, high}}, degree);
      };
      const Surface wall(nq_srf_extr_bs(lines(0, 0), Z, 4, 0, 1));
      for (double high : {1, 3})
        for (bool back : {false, true}) {
          SCOPED_TRACE(testing::Message() << turn << ' ' << degree << ' ' << high << ' ' << back);
          const Spline line = lines(1, high);
          if (back) nq_bs_rev_dir(line);
          nq_pullback data;
          rma_pullback_record_init(&data, wall);
          data.crv = line;
          double d[2], at[2], P[3], Q[3];
          nq_domain(line, d);
          Spline uv;
          int status = 0;
          ASSERT_EQ(rma_pullback_guts(&data, d[0], nullptr, nullptr, d[1], nullptr, nullptr, 10,
                                      uv.address(), 0, &status),
                    0);
          EXPECT_EQ(status, 0);
          for (int i = 0; i <= 100; ++i) {
            const double t = std::lerp(d[0], d[1], i / 100.0);
            nq_eval1_0(t, line, P);
            nq_eval1_0(t, uv, at);
            nq_eval2_0(at[0], at[1], wall, Q);
            ASSERT_LT(nq_v_dist(P, Q, 3), data.tol) << i;
          }
        }
    }
}

// The lines of a pen tool set out slowly, and a plane takes them as they are.
TEST(PullBack, PenLinesOnAPlane) {
  const double A[3] = {-9, -9, 0}, B[3] = {9, -9, 0}, C[3] = {-9, 9, 0};
  const Surface flat(nq_srf_pln(A, B, C));
  const Spline line = penLines({{0, 0, 0}, {7, 2, 0}, {3, 8, 0}, {-5, 1, 0}});
  nq_pullback data;
  rma_pullback_record_init(&data, flat);
  data.crv = line;
  Spline uv;
  int status = 0;
  ASSERT_EQ(rma_pullback_guts(&data, 0, nullptr, nullptr, 3, nullptr, nullptr, 10, uv.address(), 0,
                              &status),
            0);
  EXPECT_EQ(status, 0);
  EXPECT_LE(uv->n, line->n);
  EXPECT_LT(deviation(flat, line, uv), 1e-9);
}

// The feet come upon the edge with a kink, which no halving reaches.
TEST(PullBack, CurveThatLeavesOverAnEdgeRightBehindItsStart) {
  const double Y[3] = {0, 1, 0};
  const Surface square(nq_srf_pln(O, X, Y));
  const Spline curve = bezier(3, {{0, 1e-9, 0}, {0.2, -1e-3, 0}, {1, -1e-3, 0}});
  nq_pullback data;
  rma_pullback_record_init(&data, square);
  data.crv = curve;
  Spline uv;
  int status = 0;
  ASSERT_EQ(rma_pullback_guts(&data, 0, nullptr, nullptr, 1, nullptr, nullptr, 10, uv.address(), 0,
                              &status),
            0);
  EXPECT_EQ(status, 0);
  for (int i = 0; i <= 200; ++i) {
    double P[3], at[2];
    nq_eval1_0(i / 200.0, curve, P);
    nq_eval1_0(i / 200.0, uv, at);
    EXPECT_LT(std::hypot(at[0] - P[0], at[1]), data.tol);
  }
}

}  // namespace
