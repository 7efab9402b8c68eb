#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};

TEST(CurveMeasuring, APointAwayFromTheOriginHasNoLength) {
  const double P[3] = {100.1, 0.3, 1.4};
  Spline s(nq_Bez_get(4, 0, 0, 3));
  for (nq_cnd* node = s->first; node; node = node->next) nq_V_copy(P, node->crd, 3);
  EXPECT_NEAR(nq_len_bs(s, 0, nullptr), 0, 1e-11);
}

TEST(CurveMeasuring, ACurveThroughInfinityIsMeasuredInFiniteTime) {
  Spline s(nq_Bez_get(1, 1, 0, 3));
  s->end->crd[0] = 1;
  s->end->crd[3] = -2;
  EXPECT_GT(std::abs(nq_len_bs(s, 0, nullptr)), 0);
}

TEST(CurveMeasuring, Circle) {
  Spline s(nq_bs_carc_ang(O, Z, 2, X, 0, 2 * pi, 3));
  int status = 0;
  EXPECT_NEAR(nq_len_bs(s, 1e-10, &status), 4 * pi, 1e-10);
  EXPECT_NEAR(nq_len_bs(s, 0, &status), 4 * pi, 4 * pi * 1e-9);
  double P[3], t, length, area;
  EXPECT_EQ(nq_crvp_fract_bs(s, 0.3, 1e-10, P, &t, &length), 0);
  EXPECT_NEAR(std::atan2(P[1], P[0]), 0.6 * pi, 1e-10);
  EXPECT_EQ(nq_crvp_fs_bs(s, 100, 1e-10, nullptr, &t), 0);
  EXPECT_EQ(t, *s->end->kn);

  Curve c(nq_crv_bs(s.release()));
  EXPECT_EQ(nq_signed_area_crv(c, 0, 1e-10, &area, &status), 0);
  EXPECT_NEAR(area, 4 * pi, 1e-10);
  nq_crv_rev_dir(c);
  nq_signed_area_crv(c, 0, 1e-10, &area, &status);
  EXPECT_NEAR(area, -4 * pi, 1e-10);
  EXPECT_EQ(nq_len_crv(nullptr, 0, &status), -1);
  EXPECT_EQ(status, 1);
}

TEST(CurveMeasuring, CuspsAndPoints) {
  // (t^2, t^3) on [-1, 1] has a cusp; its length is known.
  Spline s(nq_Bez_get(3, 0, 0, 2));
  const double P[4][2] = {{1, -1}, {-1 / 3.0, 1}, {-1 / 3.0, -1}, {1, 1}};
  int i = 0;
  for (nq_cnd* node = s->first; node; node = node->next) nq_V_copy(P[i++], node->crd, 2);
  EXPECT_NEAR(nq_len_bs(s, 1e-9, nullptr), 2 * (13 * std::sqrt(13) - 8) / 27, 1e-9);
  Spline point(nq_bs_line_2pt(P[0], P[0], 2));
  EXPECT_EQ(nq_len_bs(point, 0, nullptr), 0);
  double t;
  EXPECT_EQ(nq_crvp_fract_bs(point, 0.5, 0, nullptr, &t, nullptr), 0);
}

TEST(CurveMeasuring, ParameterByArcLength) {
  Spline s = spline({3, 3, 1, 0, 0}), before = spline({3, 3, 1, 0, 0});
  nq_bs_Bez_spans(s);
  double dev = 0, d[2];
  EXPECT_EQ(nq_bs_Bez_to_pc_al(nq_sub_str_get(s, 21), s, &dev), 0);
  expectSound(s);
  nq_domain(s, d);
  const double length = nq_len_bs(before, 1e-9, nullptr);
  EXPECT_NEAR(d[1] - d[0], length, 1e-6);
  for (int i = 1; i < 20; ++i) {
    double P[3], Q[3];
    nq_eval1_0(d[0] + i * length / 20, s, P);
    nq_crvp_fs_bs(before, i * length / 20, 1e-9, Q, nullptr);
    EXPECT_LT(nq_v_dist(P, Q, 3), 0.01 * length);
  }
}

TEST(CurveMeasuring, Projection) {
  Curve c(nq_crv_bs(spline({3, 3, 1, 1, 0}).release()));
  const double N[3] = {1, 0, 1};  // slanting onto the plane z = 0
  Curve flat(nq_crv_proj_pln(c, O, N, X, Y));
  double P[3], Q[2];
  nq_eval1_0(2, c, P);
  nq_eval1_0(2, flat, Q);
  EXPECT_NEAR(Q[0], P[0] - P[2], 1e-13);
  EXPECT_NEAR(Q[1], P[1], 1e-13);
}

TEST(CurveClosest, NeverFartherThanSamples) {
  std::mt19937 random(3);
  for (const Layout& layout :
       {Layout{5, 4, 1, 0, 0}, Layout{3, 6, 3, 1, 0}, Layout{1, 5, 1, 0, 0}}) {
    Spline s = spline(layout);
    double d[2];
    nq_domain(s, d);
    for (int k = 0; k < 20; ++k) {
      double P[3], C[3], t;
      for (double& x : P) x = random() % 2000 * 0.01 - 10;
      ASSERT_EQ(nq_cls_pt_bs(s, P, &t, nullptr), 1);
      nq_eval1_0(t, s, C);
      const double found = nq_v_dist(P, C, 3);
      double best = HUGE_VAL;
      for (int i = 0; i <= 2000; ++i) {
        nq_eval1_0(d[0] + i * (d[1] - d[0]) / 2000, s, C);
        best = std::min(best, nq_v_dist(P, C, 3));
      }
      EXPECT_LE(found, best + 1e-12) << name(layout);
      EXPECT_GT(found, best - 0.2) << name(layout);

      double near = t + 0.01;
      EXPECT_EQ(rma_clspt_crv(s, P, 40, &near), 0);
      nq_eval1_0(near, s, C);
      EXPECT_NEAR(nq_v_dist(P, C, 3), found, 1e-9);
    }
  }
}

TEST(CurveClosest, EllipseFromItsEvolute) {
  const double A[3] = {3, 0, 0}, B[3] = {0, 2, 0};
  Curve c(nq_crv_bs(nq_bs_ell(O, A, B, 0, 2 * pi, 3, nullptr)));
  for (int i = 0; i <= 32; ++i) {
    // Centres of curvature: two or three feet fall together there.
    const double a = i * pi / 16, x = 5 / 3.0 * std::pow(std::cos(a), 3);
    const double P[3] = {x, -5 / 2.0 * std::pow(std::sin(a), 3), 0};
    double best = HUGE_VAL, t, C[3];
    for (int k = 0; k < 20000; ++k) {
      const double b = k * pi / 10000;
      best = std::min(best, std::hypot(3 * std::cos(b) - P[0], 2 * std::sin(b) - P[1]));
    }
    ASSERT_EQ(nq_cls_pt_crv(c, P, &t), 1);
    nq_eval1_0(t, c, C);
    EXPECT_NEAR(nq_v_dist(P, C, 3), best, 2e-6);
  }
  double t;
  EXPECT_EQ(nq_cls_pt_crv(c, O, &t), 1);
  EXPECT_EQ(nq_cls_pt_crv(nullptr, O, &t), 0);
}

TEST(CurveCrossings, ExtremesPlanesAndLines) {
  const double C[3] = {5, 1, 0}, D[3] = {0, 1, 0};
  Spline s(nq_bs_carc_ang(C, Z, 2, X, -1, 6, 3));  // more than a turn is cut to 7 radians
  nq_bs_pt* list;
  int err;
  EXPECT_EQ(nq_ext_dir_bs(D, s, &list, &err), 0);
  int n = 0;
  for (const nq_bs_pt* p = list; p; p = p->next, ++n) EXPECT_NEAR(std::abs(p->P[1] - 1), 2, 1e-12);
  EXPECT_EQ(n, 2);
  nq_db_bs_pt(list);

  double t, v, P[3];
  EXPECT_EQ(nq_x_ebs_pln_it(s, 0.3, C, D, 1e-10, &t), 0);
  nq_eval1_0(t, s, P);
  EXPECT_NEAR(P[1], 1, 1e-10);

  Spline line(nq_bs_line_t2pt(0, 1, O, X, 3));
  const double beyond[3] = {4, 0, 0};
  EXPECT_EQ(nq_x_ebs_pln_it(line, 0.5, beyond, X, 1e-10, &t), 0) << "the line goes on";
  EXPECT_NEAR(t, 4, 1e-9);
  EXPECT_EQ(nq_x_ebs_pln_it(line, 0.5, beyond, Y, 1e-10, &t), 0) << "lies in the plane";
  EXPECT_NE(nq_x_ebs_pln_it(line, 0.5, C, Y, 1e-10, &t), 0);

  nq_bs_dim_down(s, 2);
  EXPECT_EQ(nq_x_bs_rayu_v(5, s, &v, &t), 1);
  EXPECT_NEAR(std::abs(v - 1), 2, 1e-12);
  EXPECT_EQ(nq_x_bs_rayu_v(8, s, &v, &t), 0);
}

}  // namespace
