#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;

constexpr double O[3] = {}, Z[3] = {0, 0, 1};

double distanceAt(const nq_surface* s, const double* uv, const double* P) {
  double Q[3];
  nq_eval2_0(uv[0], uv[1], s, Q);
  return nq_v_dist(P, Q, 3);
}

TEST(SurfaceClosest, ClosedForms) {
  int err = 0;
  Surface torus(nq_srf_tor(O, Z, 5, 2, &err)), sphere(nq_srf_sph(O, 3, &err));
  std::mt19937 random(1);
  const auto uniform = [&] { return random() / 4294967296.0 * 20 - 10; };
  for (int i = 0; i < 2000; ++i) {
    const double P[3] = {uniform(), uniform(), uniform()};
    double uv[2];
    ASSERT_EQ(rma_clspt_srf(torus, P, 0, uv), 0);
    const double r = std::hypot(P[0], P[1]) - 5;
    ASSERT_NEAR(distanceAt(torus, uv, P), std::abs(std::hypot(r, P[2]) - 2), 1e-9) << i;
    ASSERT_EQ(rma_clspt_srf(sphere, P, 0, uv), 0);
    ASSERT_NEAR(distanceAt(sphere, uv, P), std::abs(nq_v_len(P, 3) - 3), 1e-9) << i;
  }
  // Points whose feet are poles, seams or not single.
  const struct {
    double P[3], d;
  } cases[] = {{{0, 0, 7}, 4},  {{0, 0, -1}, 2},   {{0, 0, 0}, 3}, {{5, 0, 0}, 2},
               {{-5, 0, 0}, 2}, {{1e-9, 0, 7}, 4}, {{0, 0, 3}, 0}};
  for (const auto& c : cases) {
    double uv[2];
    ASSERT_EQ(rma_clspt_srf(sphere, c.P, 0, uv), 0);
    EXPECT_NEAR(distanceAt(sphere, uv, c.P), c.d, 1e-9) << c.P[0] << ' ' << c.P[2];
  }
  double uv[2];
  ASSERT_EQ(rma_clspt_srf(torus, O, 0, uv), 0);
  EXPECT_NEAR(distanceAt(torus, uv, O), 3, 1e-9);
}

// No sample is nearer than the point found, on surfaces with creases neither.
TEST(SurfaceClosest, WildSurfaces) {
  std::mt19937 random(2);
  const Layout layouts[] = {{3, 5, 1, 0, 0}, {2, 4, 2, 1, 0}, {1, 5, 1, 0, 0},
                            {3, 6, 1, 0, 2}, {5, 2, 1, 1, 0}, {2, 3, 2, 0, 0}};
  for (const Layout& u : layouts)
    for (const Layout& v : layouts) {
      Surface s = surface(u, {v.deg, v.spans, v.mult, u.rat, v.form}, random());
      nq_set_formuv(s);  // no longer periodic
      double d[4];
      nq_domain(s, d);
      std::vector<std::array<double, 3>> samples;
      const int n = 60;
      for (int i = 0; i <= n; ++i)
        for (int j = 0; j <= n; ++j)
          nq_eval2_0(d[0] + i * (d[2] - d[0]) / n, d[1] + j * (d[3] - d[1]) / n, s,
                     samples.emplace_back().data());
      for (int k = 0; k < 40; ++k) {
        double P[3], uv[2], best = HUGE_VAL;
        for (double& x : P) x = random() / 4294967296.0 * 30 - 15;
        for (const auto& Q : samples) best = std::min(best, nq_v_dist(P, Q.data(), 3));
        ASSERT_EQ(rma_clspt_srf(s, P, 0, uv), 0);
        ASSERT_LE(distanceAt(s, uv, P), best + 1e-9) << name(u) << " x " << name(v);
      }
    }
}

// Where a profile stands still, neither its end nor a repeated point is a pole.
TEST(SurfaceClosest, ProfilesThatStandStill) {
  const Spline profiles[] = {bezier(3, {{0, 0, 0}, {4, 6, 0}, {10, 5, 0}, {10, 5, 0}}),
                             penLines({{0, 0, 0}, {9, 0, 0}, {9, 0, 0}, {5, 8, 0}})};
  std::mt19937 random(3);
  for (const Spline& profile : profiles) {
    const Surface wall(nq_srf_extr_bs(profile, Z, 5, 0, 1));
    double d[2];
    nq_domain(profile, d);
    for (int k = 0; k < 300; ++k) {
      double P[3], Q[3], uv[2], best = HUGE_VAL;
      for (double& x : P) x = random() / 4294967296.0 * 20 - 5;
      for (int i = 0; i <= 300; ++i) {
        nq_eval1_0(std::lerp(d[0], d[1], i / 300.0), profile, Q);
        Q[2] = std::clamp(P[2], 0.0, 5.0);
        best = std::min(best, nq_v_dist(P, Q, 3));
      }
      ASSERT_EQ(rma_clspt_srf(wall, P, 0, uv), 0);
      EXPECT_LE(distanceAt(wall, uv, P), best + 1e-9) << k;
    }
  }
}

// A corner where a large wall stands still is a minimum, too.
TEST(SurfaceClosest, FromAStartToACornerThatStandsStill) {
  const Spline profile = penLines({{0, 0, 0}, {6000, 0, 0}, {6000, 4000, 0}});
  const Surface wall(nq_srf_extr_bs(profile, Z, 8000, 0, 8));
  for (int k = 1; k < 40; ++k) {
    const double P[3] = {6000.0 + 70 * k, -30.0 * k, 1000};
    double uv[2] = {1 + 0.02 * std::sin(k), 1.1};
    EXPECT_EQ(rma_clspt_srf(wall, P, 50, uv), 0) << k;
    EXPECT_NEAR(distanceAt(wall, uv, P), std::hypot(70 * k, 30 * k), 1e-6) << k;
  }
}

// A cone that a pen tool drew stands still at its tip, in all directions.
TEST(SurfaceClosest, FromTheTipOfACone) {
  const Surface cone(nq_srf_rev_seg_fit(penLines({{0, 0, 8}, {6, 0, 0}}), O, Z, 0,
                                        2 * std::numbers::pi, 0, 0, nullptr));
  for (int k = 0; k < 40; ++k) {  // 1 off the side, 5 down from the tip
    const double P[3] = {3.8 * std::cos(k), 3.8 * std::sin(k), 4.6};
    double uv[2] = {0, 1};
    EXPECT_EQ(rma_clspt_srf(cone, P, 50, uv), 0) << k;
    EXPECT_NEAR(distanceAt(cone, uv, P), 1, 1e-9) << k;
  }
}

// Seen from the upright side of its corner, a turned flange gets no nearer to a point on the flat
// one.
TEST(SurfaceClosest, PointsBesideARightAngledCorner) {
  const Spline profile = linesAlong({{2, 0, 0}, {8, 0, 0}, {8, 0, 3}}, 1);
  const Surface flange(nq_srf_rev_seg_fit(profile, O, Z, 0, 2 * std::numbers::pi, 0, 0, nullptr));
  for (double r : {3.0, 5.0, 7.0, 7.5, 7.9})
    for (int k = 0; k < 40; ++k) {
      const double P[3] = {r * std::cos(k), r * std::sin(k), 0};
      double uv[2];
      ASSERT_EQ(rma_clspt_srf(flange, P, 0, uv), 0);
      EXPECT_LT(distanceAt(flange, uv, P), 1e-9) << r << ", " << k;
    }
}

// From a start the search follows the surface, around the seam and along edges.
TEST(SurfaceClosest, FromAStart) {
  int err = 0;
  Surface torus(nq_srf_tor(O, Z, 5, 2, &err));
  double uv[2] = {0, 0}, P[3], d[4];
  nq_domain(torus, d);
  for (int i = 0; i <= 200; ++i) {
    const double a = i * 0.1, b = i * 0.07, r = 5 + 3 * std::cos(b);
    const double Q[3] = {r * std::cos(a), r * std::sin(a), 3 * std::sin(b)};
    ASSERT_EQ(rma_clspt_srf(torus, Q, i == 0 ? 0 : 10, uv), 0) << i;
    ASSERT_NEAR(distanceAt(torus, uv, Q), 1, 1e-9) << i;
  }
  const double A[3] = {}, B[3] = {1, 0, 0}, C[3] = {0, 1, 0};
  Surface plane(nq_srf_pln(A, B, C));
  const double beyond[3] = {2, 0.25, 1};
  uv[0] = uv[1] = 0.5;
  EXPECT_EQ(rma_clspt_srf(plane, beyond, 3, uv), 0);
  EXPECT_EQ(uv[0], 1);
  EXPECT_NEAR(uv[1], 0.25, 1e-12);
  nq_eval2_0(uv[0], uv[1], plane, P);
  // Too few steps are told.
  uv[0] = d[0], uv[1] = d[1];
  const double far[3] = {-7, 0.1, 0.3};
  EXPECT_EQ(rma_clspt_srf(torus, far, 1, uv), -1);
}

}  // namespace
