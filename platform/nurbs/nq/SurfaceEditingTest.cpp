#include "nq/TestShapes.h"

namespace {

using namespace shapes;

TEST(SurfaceEditing, DividedPartsMergeBack) {
  for (int rat : {0, 1})
    for (int dir : {0, 1}) {  // 1 cuts u, 0 cuts v
      SCOPED_TRACE(dir);
      Surface before = surface({3, 3, 1, rat, 0}, {2, 4, 1, 0, 0});
      Surface s(nq_copy<nq_surface>(before)), rest;
      double d[4];
      nq_domain(s, d);
      const double start = dir ? d[0] : d[1], end = dir ? d[2] : d[3];
      EXPECT_EQ(nq_srf_div(start, dir, s.address(), rest.address()), 0);
      EXPECT_FALSE(s) << "all of it lies above";
      std::swap(*s.address(), *rest.address());
      EXPECT_EQ(nq_srf_div(end, dir, s.address(), rest.address()), 0);
      EXPECT_FALSE(rest);
      EXPECT_EQ(nq_srf_div(2, dir, s.address(), rest.address()), 0);
      ASSERT_TRUE(rest);
      nq_domain(rest, d);
      EXPECT_EQ(dir ? d[0] : d[1], 2);
      if (dir == 0) nq_srf_trns(s), nq_srf_trns(rest);
      EXPECT_EQ(nq_srf_mrg_u(s.address(), rest.address()), 0);
      EXPECT_FALSE(rest);
      if (dir == 0) nq_srf_trns(s);
      EXPECT_LT(distance(s, before), 1e-11);
    }
}

TEST(SurfaceEditing, PartsAndContinuations) {
  Surface s = surface({3, 3, 1, 1, 0}, {2, 4, 1, 0, 0}),
          before = surface({3, 3, 1, 1, 0}, {2, 4, 1, 0, 0});
  const double lo[2] = {2.2, 9}, hi[2] = {1.2, 1.5};
  Surface part(nq_srf_sub_uvbox(lo, hi, s));
  double P[3], Q[3], d[4];
  nq_domain(part, d);
  EXPECT_EQ(d[0], 1.2);
  EXPECT_EQ(d[2], 2.2);
  EXPECT_EQ(d[1], 1.5);
  nq_eval2_0(2, 1.8, part, P);
  nq_eval2_0(2, 1.8, s, Q);
  EXPECT_LT(nq_v_dist(P, Q, 3), 1e-12);

  nq_domain(s, d);
  EXPECT_EQ(nq_srf_xtd_u_right(s, d[2] + 0.3), 0);
  EXPECT_EQ(nq_srf_xtd_u_left(s, d[0] - 0.1), 0);
  EXPECT_EQ(nq_srf_xtd_v_up(s, d[3] - 0.1), 0);
  EXPECT_EQ(nq_srf_xtd_v_up(s, 1), -1);
  double e[4];
  nq_domain(s, e);
  EXPECT_EQ(e[0], d[0] - 0.1);
  EXPECT_EQ(e[2], d[2] + 0.3);
  for (double u : {d[0], d[2]}) {
    nq_eval2_0(u, 1.8, s, P);
    nq_eval2_0(u, 1.8, before, Q);
    EXPECT_LT(nq_v_dist(P, Q, 3), 1e-12);
  }
}

TEST(SurfaceEditing, Compatibility) {
  Surface a = surface({3, 3, 1, 0, 0}, {1, 4, 1, 0, 0}),
          b = surface({2, 4, 1, 1, 0}, {3, 2, 1, 0, 0}, 8);
  Surface wasA(nq_copy<nq_surface>(a)), wasB(nq_copy<nq_surface>(b));
  EXPECT_EQ(nq_srf_compat(a.address(), b.address(), nullptr), 0);
  EXPECT_EQ(a->nsu, b->nsu);
  EXPECT_EQ(a->nsv, b->nsv);
  EXPECT_EQ(a->degv, 3);
  EXPECT_EQ(a->ratu, 1);
  EXPECT_LT(distance(a, wasA), 1e-11);
  EXPECT_LT(distance(b, wasB), 1e-11);
}

TEST(SurfaceEditing, Questions) {
  const double C[3] = {}, Z[3] = {0, 0, 1};
  Surface sphere(nq_srf_sph(C, 1, nullptr));
  double d[4];
  nq_domain(sphere, d);
  const double north[2] = {d[0], 1}, seam[2] = {1, d[3]};
  EXPECT_EQ(nq_q_srf_at_pole(north, sphere), 1);
  EXPECT_EQ(nq_q_srf_at_pole(seam, sphere), 0);
  int onU, onV;
  nq_q_seam_P(sphere, seam, &onU, &onV);
  EXPECT_EQ(onU, 0);
  EXPECT_EQ(onV, 1);
  EXPECT_EQ(nq_adjust_trim_srf_knot_down(2, 1, sphere), 0.5 * 3.14159265358979323846);
  EXPECT_EQ(nq_adjust_trim_srf_knot_up(2, 1, sphere), 3.14159265358979323846);
  const double knot = *sphere->first->nv->nv->kv;
  EXPECT_EQ(nq_adjust_trim_srf_knot_down(knot - 1e-12, 1, sphere), knot) << "rounding";
  EXPECT_EQ(nq_adjust_trim_srf_knot_up(knot + 1e-12, 1, sphere), knot) << "rounding";
  EXPECT_EQ(nq_adjust_trim_srf_knot_down(-2, 1, sphere), 0);
  EXPECT_EQ(nq_adjust_trim_srf_knot_up(99, 1, sphere), d[3]);
  EXPECT_EQ(nq_mlt_kn_srf(sphere->first->nv, 1), 2);

  const double above[3] = {0, 0, 1.001}, inside[3] = {5, 5, 0.999};
  EXPECT_EQ(nq_q_box_x_pln(nq_box(sphere), above, Z), 0);
  EXPECT_EQ(nq_q_box_x_pln(nq_box(sphere), inside, Z), 1);
  EXPECT_EQ(nq_q_vda_G2_deviation(1e-7, 0, 1e-6, 1e6, 1, nullptr), 0);
  EXPECT_NEAR(nq_q_vda_G2_deviation(1, 1.05, 1e-6, 1e6, 1, nullptr), 0.0488, 1e-4);

  Surface knotted(nq_srf_avoid_closed_single_span(sphere));
  EXPECT_FALSE(knotted);
}

TEST(SurfaceCurvature, SectionsOfACylinder) {
  const double C[3] = {}, Z[3] = {0, 0, 1}, X[3] = {1, 0, 0};
  Spline circle(nq_bs_carc_ang(C, Z, 2, X, 0, 6.283185307179586, 3));
  Surface s(nq_srf_extr_bs(circle, Z, 1, 0, 1));
  const double uv[2] = {0.3, 0.5};
  double P[3], N[3], along[3], k;
  nq_eval2_0normal(uv[0], uv[1], s, 1, P, N);
  int status = 1;
  EXPECT_EQ(nq_curva_srf_ns(uv, Z, 0, 0, s, &k, &status), 0);  // the plane z = 0.5
  EXPECT_NEAR(k, -0.5, 1e-12) << "bends away from the normal";
  EXPECT_EQ(status, 0);
  nq_V_AxB(Z, N, along);
  nq_curva_srf_ns(uv, along, 0, 0, s, &k, &status);
  EXPECT_NEAR(k, 0, 1e-12);

  double a, b, du, dv;
  EXPECT_EQ(nq_srf_dV_map_duv(s, Z, uv[0], uv[1], &a, &b), 1);
  EXPECT_NEAR(a, 0, 1e-15);
  EXPECT_NEAR(b, 1, 1e-15);
  EXPECT_EQ(nq_set_ssx_pdir(Z, X, X, &du, &dv), -1);

  nq_sp1 point;
  nq_srfdat data;
  double at[2] = {6, 0.5};
  nq_set_sp1(&point, at);
  nq_set_srfdat(&data, s, 1, &point);
  const double step[2] = {1, 1};
  nq_set_duv(&data, step);
  EXPECT_NEAR(at[0], 7 - 6.283185307179586, 1e-14) << "closed";
  EXPECT_EQ(at[1], 1) << "open";
}

}  // namespace
