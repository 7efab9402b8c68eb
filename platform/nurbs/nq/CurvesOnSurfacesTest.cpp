#include <numbers>

#include "nq/TestShapes.h"
#include "nq/nq_fit.h"

namespace {

using namespace shapes;
using std::numbers::pi;

TEST(ProceduralFit, HelixWithFewSpans) {
  // Callers hand back derivatives or unit vectors; some have no tangent at all.
  const struct {
    const char* name;
    int (*f)(double, void*, double*, double*);
  } cases[] = {{"derivative",
                [](double t, void* data, double* P, double* T) {
                  ++*static_cast<int*>(data);
                  P[0] = 5 * std::cos(t), P[1] = 5 * std::sin(t), P[2] = t;
                  if (T) T[0] = -P[1], T[1] = P[0], T[2] = 1;
                  return 0;
                }},
               {"unit",
                [](double t, void* data, double* P, double* T) {
                  ++*static_cast<int*>(data);
                  P[0] = 5 * std::cos(t), P[1] = 5 * std::sin(t), P[2] = t;
                  const double l = std::sqrt(26);
                  if (T) T[0] = -P[1] / l, T[1] = P[0] / l, T[2] = 1 / l;
                  return 0;
                }},
               {"none", [](double t, void* data, double* P, double* T) {
                  ++*static_cast<int*>(data);
                  P[0] = 5 * std::cos(t), P[1] = 5 * std::sin(t), P[2] = t;
                  if (T) T[0] = T[1] = T[2] = 0;
                  return 0;
                }}};
  for (const auto& c : cases)
    for (double tol : {1e-2, 1e-4, 1e-6}) {
      SCOPED_TRACE(c.name);
      int calls = 0, status = 0;
      Spline s(nq_bs_fit_pcrv(1, 1 + 4 * pi, c.f, &calls, tol, &status));
      ASSERT_TRUE(s);
      EXPECT_EQ(status, 0);
      expectSound(s);
      const int spans = nq_n_sp_in_bs(s), known = calls;
      // Error of a cubic span: 5 h^4 / 384.
      const double ideal = 4 * pi / std::pow(384 * tol / 5, 0.25);
      EXPECT_LE(spans, std::max(4.0, 2.3 * ideal));
      EXPECT_LE(known, 25 * spans);
      for (int i = 0; i <= 1000; ++i) {
        double P[3], Q[3];
        const double t = 1 + i * 4 * pi / 1000;
        nq_eval1_0(t, s, P);
        c.f(t, &calls, Q, nullptr);
        ASSERT_LT(nq_v_dist(P, Q, 3), tol);
      }
    }
}

TEST(ProceduralFit, PointsAndCorners) {
  int status = 0;
  const auto point = [](double, void*, double* P, double* T) {
    P[0] = P[1] = P[2] = 3;
    if (T) T[0] = T[1] = T[2] = 0;
    return 0;
  };
  EXPECT_EQ(nq_bs_fit_pcrv(0, 1, point, nullptr, 1e-5, &status), nullptr);
  EXPECT_EQ(status, 8);
  status = 0;
  const auto jump = [](double t, void*, double* P, double* T) {
    P[0] = t, P[1] = t > 0.3, P[2] = 0;
    if (T) T[0] = 1, T[1] = T[2] = 0;
    return 0;
  };
  Spline s(nq_bs_fit_pcrv(0, 1, jump, nullptr, 1e-5, &status));
  EXPECT_EQ(status, 1);
  EXPECT_TRUE(s) << "the best curve";
  status = 0;
  const auto broken = [](double, void*, double* P, double*) {
    P[0] = P[1] = P[2] = std::nan("");
    return 0;
  };
  EXPECT_EQ(nq_bs_fit_pcrv(0, 1, broken, nullptr, 1e-5, &status), nullptr);
  EXPECT_EQ(status, 1);
}

TEST(CurvesOnSurfaces, IsoCurvesAndEdges) {
  for (int rat : {0, 1}) {
    Surface s = surface({3, 4, 1, rat, 0}, {2, 3, 1, 0, 0});
    double d[4];
    nq_domain(s, d);
    Spline reuse(nq_bs_srf_u(1.7, s, nullptr));
    EXPECT_EQ(nq_bs_srf_v(1.4, s, reuse), reuse);
    expectSound(reuse);
    for (int i = 0; i <= 20; ++i) {
      const double u = d[0] + i * (d[2] - d[0]) / 20;
      double P[3], Q[3];
      nq_eval1_0(u, reuse, P);
      nq_eval2_0(u, 1.4, s, Q);
      EXPECT_LT(nq_v_dist(P, Q, 3), 1e-13);
    }
    double before[3], P[3], uv[2], range[2];
    nq_eval2_0(d[0], d[1], s, before);
    for (int edge = 0; edge < 4; ++edge) {
      Curve c(nq_crv_srf_e(s, edge)), plane(nq_crv_srf_uv_e(s, edge));
      nq_domain(c, range);
      EXPECT_EQ(range[0], edge < 2 ? d[edge] : -d[edge == 2 ? 2 : 3]);
      nq_eval1_0(range[0], c, P);
      EXPECT_EQ(nq_v_dist(P, before, 3), 0) << "they follow each other";
      nq_eval1_0(range[1], c, before);
      const double t = 0.3 * range[0] + 0.7 * range[1];
      nq_eval1_0(t, c, P);
      EXPECT_EQ(nq_eval1_0(t, plane, uv), 0);
      double Q[3];
      nq_eval2_0(uv[0], uv[1], s, Q);
      EXPECT_LT(nq_v_dist(P, Q, 3), 1e-12);
    }
  }
}

TEST(CurvesOnSurfaces, ImagesKeepTheParameter) {
  // A folded surface: the image has corners where the curve crosses the folds.
  Surface s = surface({1, 4, 1, 0, 0}, {3, 3, 1, 0, 0});
  double d[4];
  nq_domain(s, d);
  const double A[2] = {d[0], d[1]}, B[2] = {d[2], d[3]}, C[2] = {d[2], d[1] + 0.3},
               beside[2] = {d[0] - 2, d[1] + 0.3};
  const struct {
    const char* name;
    nq_spline* uv;
    int deg;
  } cases[] = {{"diagonal", nq_bs_line_t2pt(3, 4, A, B, 2), 3},
               {"backwards", nq_bs_line_t2pt(3, 4, B, A, 2), 3},
               {"from beside", nq_bs_line_t2pt(3, 4, beside, B, 2), 3},
               {"iso-line", nq_bs_line_t2pt(3, 4, B, C, 2), 3},
               {"iso-line of degree 1", nq_bs_line_t2pt(3, 4, C, B, 2), 3}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Spline uv(c.uv);
    int err = 0;
    Curve image(nq_crv_fit_bs_uv(uv, s, 1e-4, 0, &err));
    ASSERT_TRUE(image);
    EXPECT_EQ(err, 0);
    EXPECT_EQ(nq_count(image), 1);
    expectSound(image->first);
    for (int i = 0; i <= 500; ++i) {
      double P[3], Q[3], at[2];
      const double t = 3 + i / 500.0;
      nq_eval1_0(t, uv, at);
      nq_eval2_0(at[0], at[1], s, Q);
      EXPECT_EQ(nq_eval1_0(t, image, P), 0);
      ASSERT_LT(nq_v_dist(P, Q, 3), 1e-4);
    }
  }
}

TEST(CurvesOnSurfaces, ImagesKeepTheAngle) {
  for (unsigned seed = 1; seed <= 20; ++seed) {
    Surface s = surface({3, 5, 1, 0, 0}, {3, 2, 1, 0, 0}, seed);
    double d[4];
    nq_domain(s, d);
    Spline uv(nq_bs_line_t2pt(0, 1, d, d + 2, 2));
    int err = 0;
    Curve image(nq_crv_fit_bs_uv(uv, s, 0.01, 0.001, &err));
    ASSERT_TRUE(image);
    for (int i = 0; i <= 1000; ++i) {
      double at[2], along[2], P[3], Su[3], Sv[3], T[3], D[3];
      nq_eval1_1(i / 1000.0, uv, at, along);
      nq_eval2_1(at[0], at[1], s, P, Su, Sv);
      nq_V_aApbB(along[0], Su, along[1], Sv, T, 3);
      nq_eval1_1(i / 1000.0, image, P, D);
      ASSERT_TRUE(nq_V_unit(T, T, 3) && nq_V_unit(D, D, 3));
      ASSERT_LT(nq_v_dist(T, D, 3), 0.00105) << seed << ' ' << i;
    }
  }
}

// A line whose speed wavers so that it is on time at every multiple of 1/16.
TEST(ProceduralFit, EvenlySpacedZerosOfTheError) {
  const auto f = [](double t, void*, double* P, double* T) {
    P[0] = t + 5e-4 * std::sin(16 * std::numbers::pi * t), P[1] = P[2] = 0;
    if (T) T[0] = 1, T[1] = T[2] = 0;
    return 0;
  };
  int status = 0;
  const Spline fit(nq_bs_fit_pcrv(0, 1, f, nullptr, 1e-5, &status));
  EXPECT_EQ(status, 0);
  for (double t = 0; t < 1; t += 0.013) {
    double P[3], Q[3];
    f(t, nullptr, P, nullptr);
    nq_eval1_0(t, fit, Q);
    ASSERT_LT(nq_v_dist(P, Q, 3), 1.2e-5) << t;
  }
}

}  // namespace
