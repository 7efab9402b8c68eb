#include <numbers>

#include "krNQ/nqCompactSurface.h"
#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

TEST(SurfaceEvaluation, PartialsAgreeWithDifferences) {
  const struct {
    Layout u, v;
  } cases[] = {{{3, 4, 1, 0, 0}, {3, 3, 1, 0, 0}},
               {{3, 4, 1, 1, 0}, {2, 3, 1, 0, 0}},
               {{5, 2, 1, 0, 0}, {1, 3, 1, 0, 0}}};
  for (const auto& c : cases) {
    Surface s = surface(c.u, c.v);
    const double u = 1.3, v = 1.2, h = 1e-4;
    double D[10][3], low[2][10][3], high[2][10][3];
    const auto eval = [&](double u, double v, double(*R)[3]) {
      EXPECT_EQ(nq_eval2_3(u, v, s, R[0], R[1], R[2], R[3], R[4], R[5], R[6], R[7], R[8], R[9]), 0);
    };
    eval(u, v, D);
    eval(u - h, v, low[0]);
    eval(u + h, v, high[0]);
    eval(u, v - h, low[1]);
    eval(u, v + h, high[1]);
    // Every partial but the first from the one before it, in u or in v.
    const int from[10][2] = {{},     {0, 0}, {0, 1}, {1, 0}, {1, 1},
                             {2, 1}, {3, 0}, {3, 1}, {5, 0}, {5, 1}};
    for (int i = 1; i < 10; ++i)
      for (int x = 0; x < 3; ++x) {
        const auto [f, dir] = from[i];
        EXPECT_NEAR(D[i][x], (high[dir][f][x] - low[dir][f][x]) / (2 * h),
                    1e-4 * (1 + std::abs(D[i][x])))
            << name(c.u) << ", partial " << i;
      }
    nq_D2 all;
    nq_eval_bisp(u, v, 3, 3, s, &all);
    for (int x = 0; x < 3; ++x)
      EXPECT_NEAR(all.d[2][1][x], D[7][x], 1e-9 * (1 + std::abs(D[7][x])));
  }
}

TEST(SurfaceEvaluation, UnitSeries) {
  Surface s = surface({5, 1, 1, 0, 0}, {5, 1, 1, 0, 0});
  nq_D2 A, U, shifted;
  const double h = 1e-5;
  nq_eval_bisp(1.3, 1.2, 3, 3, s, &A);
  ASSERT_EQ(nq_D2_unit(&A, &U), 0);
  nq_eval_bisp(1.3 + h, 1.2, 3, 3, s, &shifted);
  nq_D2_unit(&shifted, &shifted);
  for (int q = 0; q <= 3; ++q)
    for (int x = 0; x < 3; ++x)
      EXPECT_NEAR(U.d[1][q][x], (shifted.d[0][q][x] - U.d[0][q][x]) / h,
                  1e-3 * (1 + std::abs(U.d[2][q][x])));
}

// A sphere with its poles at the ends of v, as a half circle turned about z.
Surface sphere(double r) {
  const double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, down[3] = {0, 0, -1};
  Spline circle(nq_bs_ell(O, X, Y, 0, 2 * pi, 3, nullptr));
  Spline half(nq_bs_ell(O, X, down, -pi / 2, pi / 2, 3, nullptr));  // from the north pole
  nq_surface* s = nq_bld_srf_uv_bs(3, circle, half);
  nq_snd* row = s->first;
  for (const nq_cnd* c = circle->first; c; c = c->next, row = row->nu) {
    nq_snd* node = row;
    for (const nq_cnd* h = half->first; h; h = h->next, node = node->nv) {
      const double P[4] = {r * h->crd[0] * c->crd[0], r * h->crd[0] * c->crd[1], r * h->crd[2],
                           h->crd[3] * c->crd[3]};
      nq_V_copy(P, node->crd, 4);
    }
  }
  return s;
}

TEST(SurfaceEvaluation, NormalOfASphereAlsoAtItsPoles) {
  Surface s = sphere(2);
  nq_set_poleuv(s);
  nq_set_formuv(s);
  EXPECT_EQ(s->poleu, 0);
  EXPECT_EQ(s->polev, 3);
  EXPECT_EQ(s->formu, 1);
  EXPECT_EQ(s->formv, 0);
  nq_srf_chv_lnu(s, 0, 360);  // degrees must not matter
  double inward = 0;
  for (double v : {-pi / 2, -pi / 2 + 1e-13, -1.0, 0.0, 0.3, pi / 2 - 1e-13, pi / 2})
    for (double u : {0.0, 17.0, 90.0, 271.0, 360.0}) {
      double P[3], N[3], Su[3], Sv[3];
      ASSERT_EQ(nq_eval2_1normal(u, v, s, 1, P, Su, Sv, N), 0) << u << " " << v;
      EXPECT_NEAR(nq_v_len(P, 3), 2, 1e-14);
      const double out = nq_v_dot(P, N, 3) / 2;
      if (inward == 0) inward = out;
      EXPECT_NEAR(out, inward, 1e-9) << u << " " << v;
    }
  EXPECT_NEAR(std::abs(inward), 1, 1e-9);

  // The other orientation, with the poles at the ends of u.
  nq_srf_trns(s);
  double P[3], N[3];
  EXPECT_EQ(s->poleu, 3);
  for (double u : {-pi / 2, 0.5, pi / 2}) {
    EXPECT_EQ(nq_eval2_0normal(u, 33, s, 1, P, N), 0);
    EXPECT_NEAR(nq_v_dot(P, N, 3) / 2, -inward, 1e-9) << u;
  }
}

TEST(SurfaceEvaluation, OffsetOfASphereIsASphere) {
  Surface s = sphere(2);
  Owned<nq_osrf> offset(nq_srf_prc_off(s, 0.5));
  double N[3], P[3], Su[3], Sv[3], low[3], high[3];
  nq_eval2_0normal(1, 0.3, s, 1, P, N);
  const double r = 2 + 0.5 * nq_v_dot(P, N, 3) / 2;
  EXPECT_EQ(nq_eval2_1(1, 0.3, offset, P, Su, Sv), 0);
  EXPECT_NEAR(nq_v_len(P, 3), r, 1e-14);
  nq_eval2_0(1, 0.3 - 1e-5, offset, low);
  nq_eval2_0(1, 0.3 + 1e-5, offset, high);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(Sv[i], (high[i] - low[i]) / 2e-5, 1e-8);
}

TEST(SurfaceEvaluation, SidesOfAFold) {
  // A ridge along v: up with u, then down.
  Spline profile(nq_bld_bs(3, nullptr, nullptr, 0, 1, 2, 0));
  const double P[3][3] = {{0, 0, 0}, {1, 0, 1}, {2, 0, 0}}, D[3] = {0, 1, 0};
  int i = 0;
  for (nq_cnd* node = profile->first; node; node = node->next) nq_V_copy(P[i++], node->crd, 3);
  Surface s(nq_srf_extr_bs(profile, D, 3, 0, 1));
  for (int quadrant = 1; quadrant <= 4; ++quadrant) {
    double N[3];
    EXPECT_EQ(nq_eval2_normal(1, 0.5, s, quadrant, N), 0);
    EXPECT_NEAR(N[0], quadrant == 1 || quadrant == 4 ? std::sqrt(0.5) : -std::sqrt(0.5), 1e-15);
    EXPECT_NEAR(N[2], std::sqrt(0.5), 1e-15);
  }
  double Q[3];
  EXPECT_EQ(nq_eval2_0(5, 0.5, s, Q), -1);
  EXPECT_EQ(Q[0], 2);
}

TEST(SurfaceEvaluation, NormalAtANoisyPole) {
  const Surface s = sphereWithNoisyPole();
  const krNQ::nqCompactSurface compact(s);
  for (double u : {0.0, 1e-10, 1e-7, 1e-5})
    for (double v : {0.0, 0.4, 2.0}) {
      double P[3], N[3];
      EXPECT_EQ(nq_eval2_0normal(u, v, s, 1, P, N), 0);
      EXPECT_LT(nq_v_dist(P, N, 3), 1e-5) << u << ", " << v;
      EXPECT_EQ(compact.evalNormal(u, v, P, N), 0);
      EXPECT_LT(nq_v_dist(P, N, 3), 1e-5) << u << ", " << v;
    }
}

TEST(SurfaceEvaluation, NormalWhereAProfileStandsStill) {
  const double O[3] = {}, Z[3] = {0, 0, 1};
  const Spline upright = penLines({{2, 0, 0}, {2, 0, 3}});
  const Surface turned(nq_srf_rev_seg_fit(upright, O, Z, 0, 2 * pi, 0, 0, nullptr));
  const Surface far(nq_srf_copy(turned));
  const double away[3] = {1e5, -1e5, 0};
  nq_translate(far, away);
  const Surface sheet(nq_get_bi_Bez(3, 3, 0, 0, 3));  // stands still in both directions
  int i = 0;
  for (nq_snd* row = sheet->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv, ++i)
      node->crd[0] = i / 8, node->crd[1] = i % 4 / 2;
  for (const nq_surface* s : {+turned, +far, +sheet}) {
    const krNQ::nqCompactSurface compact(s);
    double d[4], first = 0;
    nq_domain(s, d);
    for (double f : {0.0, 1e-12, 1e-7, 0.3, 1.0})
      for (double g : {0.0, 1e-9, 0.6, 1.0}) {
        const double u = std::lerp(d[0], d[2], f), v = std::lerp(d[1], d[3], g);
        double P[3], N[2][3];
        ASSERT_EQ(nq_eval2_0normal(u, v, s, 1, P, N[0]), 0) << f << ", " << g;
        ASSERT_EQ(compact.evalNormal(u, v, P, N[1]), 0) << f << ", " << g;
        if (s == far) nq_V_AmB(P, away, P, 3);
        for (const double* n : N) {
          const double out = s == sheet ? n[2] : (P[0] * n[0] + P[1] * n[1]) / 2;
          if (first == 0) first = out;
          EXPECT_NEAR(std::abs(out), 1, 1e-9) << f << ", " << g;
          EXPECT_GT(out * first, 0) << f << ", " << g;
        }
      }
  }
  // At a corner each side has its own.
  const Surface corner(nq_srf_extr_bs(penLines({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}}), Z, 1, 0, 1));
  double N[3];
  EXPECT_EQ(nq_eval2_normal(1, 0.5, corner, 2, N), 0);
  EXPECT_NEAR(N[1], -1, 1e-9);
  EXPECT_EQ(nq_eval2_normal(1, 0.5, corner, 1, N), 0);
  EXPECT_NEAR(N[0], 1, 1e-9);
  // There is none where it does so on the axis, and rounding makes none.
  const Surface cone(
      nq_srf_rev_seg_fit(penLines({{0, 0, 2}, {1, 0, 0}}), O, Z, 0, 2 * pi, 0, 0, nullptr));
  for (double v : {0.0, 1.0}) EXPECT_EQ(nq_eval2_0normal(0, v, cone, 1, nullptr, N), -1);
}

TEST(SurfaceEvaluation, NormalOfAStripFarThinnerThanTheTolerance) {
  const double A[3] = {}, B[3] = {10, 0, 0}, C[3] = {0, 1e-7, 0};
  double N[3];
  EXPECT_EQ(nq_eval2_0normal(0.3, 0.4, Surface(nq_srf_pln(A, B, C)), 1, nullptr, N), 0);
  EXPECT_NEAR(std::abs(N[2]), 1, 1e-9);
}

// Where two sides of a disc meet, they run on into each other.
TEST(SurfaceEvaluation, NormalInTheCornersOfADisc) {
  const double O[3] = {}, Z[3] = {0, 0, 1};
  Spline sides[4];
  for (int i = 0; i < 4; ++i) {  // two from the start, two to the end
    const double a = std::array{0.0, 0.5, 1.5, 1.0}[i] * pi, E[3] = {std::cos(a), std::sin(a), 0};
    sides[i] = Spline(nq_bs_carc_ang(O, Z, 1, E, 0, pi / 2, 3));
    if (i > 1) nq_bs_rev_dir(sides[i]);
  }
  nq_surface* made = nullptr;
  ASSERT_EQ(NQI_createBoundarySurface(sides[0], sides[1], sides[3], sides[2], 0, 0, &made), 0);
  const Surface disc(made);
  const krNQ::nqCompactSurface compact(disc);
  const Owned<nq_osrf> offset(nq_srf_prc_off(disc, 1));
  double d[4], P[3], N[3];
  nq_domain(disc, d);
  for (double u : {d[0], d[2]})
    for (double v : {d[1], d[3]}) {
      EXPECT_EQ(nq_eval2_0normal(u, v, disc, 1, P, N), 0);
      EXPECT_NEAR(N[2], 1, 1e-9) << u << ", " << v;
      EXPECT_EQ(compact.evalNormal(u, v, P, N), 0);
      EXPECT_NEAR(N[2], 1, 1e-9) << u << ", " << v;
      double Su[3], Sv[3], offsetSu[3], offsetSv[3];
      nq_eval2_1(u, v, disc, P, Su, Sv);
      EXPECT_EQ(nq_eval2_1(u, v, offset, P, offsetSu, offsetSv), 0);
      EXPECT_LT(nq_v_dist(offsetSu, Su, 3) + nq_v_dist(offsetSv, Sv, 3), 1e-9);
    }
}

}  // namespace
