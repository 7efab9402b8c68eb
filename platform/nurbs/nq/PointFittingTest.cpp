#include "nq/TestShapes.h"
#include "nq/nq_fit.h"

namespace {

using namespace shapes;
using List = Owned<nq_cpl>;

constexpr double kPi = 3.14159265358979323846;

void helix(double t, double* P) { P[0] = 5 * cos(t), P[1] = 5 * sin(t), P[2] = t; }

// Samples of f at n parameters from t0 to t1.
template <class F>
List sample(F f, int n, double t0, double t1, int dim = 3) {
  List list(nq_bld_cpl(nullptr, nullptr, 0, dim));
  std::vector<double> P(dim);
  for (int i = 0; i < n; ++i) {
    const double t = t0 + i * (t1 - t0) / (n - 1);
    f(t, P.data());
    nq_cpl_app_pt(list, P.data());
    list->last->t = t;
  }
  return list;
}
List points(std::vector<std::vector<double>> all) {
  List list(nq_bld_cpl(nullptr, nullptr, 0, int(all[0].size())));
  for (const auto& P : all) nq_cpl_app_pt(list, P.data());
  return list;
}
// Largest distance of a listed point from the curve.
double miss(const nq_cpl* list, const nq_ob* c) {
  double worst = 0, t, Q[3];
  for (const nq_cpt* p = list->first; p; p = p->next) {
    rma_clspt_crv(c, p->crd, 0, &t);
    nq_eval1_0(t, c, Q);
    worst = std::max(worst, nq_v_dist(p->crd, Q, list->dim));
  }
  return worst;
}

TEST(PointFitting, CubicInterpolationIsOfFourthOrder) {
  const auto f = [](double t, double* P) { P[0] = sin(t); };
  const double start = cos(0.0), end = cos(3.0);
  double before = 0;
  for (int n : {11, 21, 41}) {
    const List list = sample(f, n, 0, 3, 1);
    int err = 7;
    Spline s(nq_bs_cub_intp_cpl(list, &start, 2, &end, 2, 3, &err));
    ASSERT_EQ(err, 0);
    expectSound(s);
    double worst = 0, y, D;
    for (const nq_cpt* p = list->first; p; p = p->next) {
      nq_eval1_0(p->t, s, &y);
      EXPECT_NEAR(y, p->crd[0], 1e-14);
    }
    for (double t = 0; t < 3; t += 0.01) {
      nq_eval1_0(t, s, &y);
      worst = std::max(worst, std::abs(y - sin(t)));
    }
    nq_eval1_1(3, s, &y, &D);
    EXPECT_NEAR(D, end, 1e-12);
    if (before > 0) {
      EXPECT_NEAR(before / worst, 16, 2) << n;
    }
    before = worst;
  }
}

TEST(PointFitting, PeriodicInterpolationHasNoSeam) {
  const auto circle = [](double t, double* P) { P[0] = cos(t), P[1] = sin(t); };
  int err;
  for (int n : {2, 3, 4, 33}) {
    const List list = sample(circle, n, 0, 2 * kPi, 2);
    Spline s(nq_bsp_cub_intp_cpl(list, 3, &err));
    ASSERT_EQ(err, 0) << n;
    expectSound(s);
    if (n > 2) {
      EXPECT_EQ(nq_q_bsp(s, NQ_tol_knot, 1e-12), 2) << n;
    }
    nq_bs_mek(s, 0);
    EXPECT_LT(miss(list, s), 1e-12) << n;
  }
  const List open = sample(circle, 9, 0, 3, 2);
  EXPECT_EQ(nq_bsp_cub_intp_cpl(open, 0, &err), nullptr);
  EXPECT_NE(err, 0);
}

TEST(PointFitting, FreeEndsFollowTheParabola) {
  const List list = points({{0, 0}, {1, 1}, {3, 9}});
  for (nq_cpt* p = list->first; p; p = p->next) p->t = p->crd[0];
  int err;
  Spline s(nq_bs_cub_intp_cpl(list, nullptr, 3, nullptr, 3, 3, &err));
  for (double t : {0.0, 0.5, 2.0, 3.0}) {
    double P[2];
    nq_eval1_0(t, s, P);
    EXPECT_NEAR(P[1], t * t, 1e-13);
  }
}

TEST(PointFitting, FewKnotsWithinTheTolerance) {
  const List list = sample(helix, 500, 0, 20);
  for (double tol : {1e-2, 1e-4, 1e-6}) {
    Curve c(nq_crv_cub_fit_cpl(list, tol, nullptr, 3, nullptr, 3, 0));
    EXPECT_LE(miss(list, c), tol);
    // A cubic turns by an angle a in a span with an error of 0.0013 r a^4.
    const double least = 20 / std::pow(tol / (0.0013 * 5), 0.25);
    EXPECT_LT(nq_n_sp_in_crv(c), 1.15 * least + 3) << tol;
  }
  // Given ends and parameters are kept.
  const double T0[] = {0, 5, 1};
  Curve c(nq_crv_cub_fit_cpl(list, 1e-3, T0, 2, nullptr, 3, 3));
  double P[3], D[3];
  nq_eval1_1(0, c, P, D);
  EXPECT_LT(nq_v_dist(D, T0, 3), 1e-9);
  for (const nq_cpt* p = list->first; p; p = p->next) {
    nq_eval1_0(p->t, c, P);
    EXPECT_LE(nq_v_dist(P, p->crd, 3), 1e-3);
  }
}

TEST(PointFitting, FewPointsDontMakeItSwing) {
  const auto ellipse = [](double t, double* P) { P[0] = 8 * cos(t), P[1] = sin(t), P[2] = 0; };
  constexpr double kLength = 32.74;
  Spline fewKnots = spline({3, 4, 1, 0, 0}), manyKnots = spline({3, 120, 1, 0, 0});
  for (const int n : {16, 20, 24, 32}) {
    const List list = sample(ellipse, n, 0, 2 * kPi);
    Curve c(nq_crv_cub_fit_cpl(list, 1e-3, nullptr, 3, nullptr, 3, 0));
    EXPECT_NEAR(nq_len_crv(c, 0), kLength, 0.3) << n;
    std::vector<double*> rows;
    for (nq_cpt* p = list->first; p; p = p->next) rows.push_back(p->crd);
    const auto expectFit = [&](int degree, nq_spline* like) {
      int status = 0;
      Spline s(nq_bs_fit_lsq_pts_dir(3, degree, n, rows.data(), nullptr, nullptr, 1e-3, 0, 0, like,
                                     &status));
      EXPECT_EQ(status, 0) << n << " " << degree;
      EXPECT_NEAR(nq_len_bs(s, 0, nullptr), kLength, 1) << n << " " << degree;
    };
    for (const int degree : {1, 2, 3, 4}) expectFit(degree, nullptr);
    expectFit(3, fewKnots);
    expectFit(3, manyKnots);
  }
}

// Within a wide tolerance the nearest points of the curve lie far from the samples' own.
TEST(PointFitting, RoughPointsDontMakeItSwing) {
  const std::vector<std::vector<double>> rough[] = {
      {{5, 3}, {8, 3}, {1, 7}, {5, 8}},
      {{9, 1}, {4, 4}, {2, 0}, {0, 5}},
      {{8, 5}, {0, 0}, {7, 7}, {0, 9}, {0, 7}},
  };
  for (std::vector<std::vector<double>> points : rough)
    for (const int degree : {1, 2, 3}) {
      std::vector<double*> rows;
      for (std::vector<double>& P : points) rows.push_back(P.data());
      int status = 0;
      Spline s(nq_bs_fit_lsq_pts_dir(2, degree, int(rows.size()), rows.data(), nullptr, nullptr,
                                     0.5, 0, 0, nullptr, &status));
      EXPECT_LT(nq_len_bs(s, 0, nullptr), 60) << rows.size() << " points, degree " << degree;
    }
}

TEST(PointFitting, FewerKnotsDontMakeItSwing) {
  const List list =
      sample([](double t, double* P) { P[0] = sinh(t), P[1] = cosh(t), P[2] = 0; }, 22, -3, 3);
  Curve c(nq_crv_cub_fit_cpl(list, 0.03, nullptr, 3, nullptr, 3, 0));
  double d[2], P[3];
  nq_domain(+c, d);
  for (int i = 0; i <= 200; ++i) {
    nq_eval1_0(std::lerp(d[0], d[1], i / 200.0), c, P);
    EXPECT_NEAR(P[1], std::hypot(1, P[0]), 0.1) << i;
  }
}

// The curve all but stands still where it turns, as it ends beside its start by rounding.
TEST(PointFitting, ThereAndBack) {
  double start[] = {1, 2, 0}, turn[] = {3, 1, 2}, end[] = {1, 2, 1e-16};
  double* rows[] = {start, turn, end};
  int status = 0;
  Spline s(nq_bs_fit_lsq_pts_dir(3, 2, 3, rows, nullptr, nullptr, 1e-3, 0, 0, nullptr, &status));
  EXPECT_EQ(status, 0);
}

TEST(PointFitting, OnlyACornerTakesManyKnots) {
  const List list = sample(
      [](double t, double* P) { P[0] = std::min(t, 1.0), P[1] = std::max(t, 1.0), P[2] = 0; }, 1000,
      0, 2);
  Curve c(nq_crv_cub_fit_cpl(list, 1e-4, nullptr, 3, nullptr, 3, 0));
  EXPECT_LE(miss(list, c), 1e-4);
  EXPECT_LT(nq_n_sp_in_crv(c), 100);
}

TEST(PointFitting, UnkindPoints) {
  const double far = 1e9;
  std::vector<std::vector<double>> noise;
  std::mt19937 random(1);
  for (int i = 0; i < 60; ++i) noise.push_back({double(random() % 100), double(random() % 100)});
  const struct {
    const char* name;
    std::vector<std::vector<double>> points;
    bool works;
  } cases[] = {
      {"one point", {{1, 2}}, false},
      {"a point twice", {{1, 2}, {1, 2}}, false},
      {"not a number", {{1, 2}, {NAN, 2}, {3, 3}}, false},
      {"two points", {{1, 2}, {4, 2}}, true},
      {"repeated points", {{0, 0}, {0, 0}, {1, 0}, {1, 0}, {1, 0}, {2, 1}, {2, 1}}, true},
      {"there and back", {{0, 0}, {1, 0}, {2, 0}, {1, 0}, {0, 0}}, true},
      {"a corner", {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {3, 1}, {3, 2}, {3, 3}}, true},
      {"uneven", {{0, 0}, {1e-6, 0}, {far, 0}, {far, 1e-3}, {far, far}}, true},
      {"noise", noise, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const List list = points(c.points);
    Curve fitted(nq_crv_cub_fit_cpl(list, 1e-3, nullptr, 3, nullptr, 3, 0));
    EXPECT_EQ(fitted != nullptr, c.works);
    if (fitted) {
      EXPECT_LE(miss(list, fitted), 1.1e-3);
    }
    std::vector<double*> rows;
    for (nq_cpt* p = list->first; p; p = p->next) rows.push_back(p->crd);
    int status = 0;
    Spline s(nq_bs_fit_lsq_pts_dir(2, 5, int(rows.size()), rows.data(), nullptr, nullptr, 1e-3, 0,
                                   3, nullptr, &status));
    EXPECT_EQ(s != nullptr, c.works);
    if (status == 0) {
      EXPECT_LE(miss(list, s), 1.1e-3);
    }
  }
}

TEST(PointFitting, KnotsAndTangentsThatAreGiven) {
  std::vector<double> P(3 * 100), T(3 * 100), t(100);
  std::vector<double*> points, tangents;
  for (int i = 0; i < 100; ++i) {
    t[i] = 0.1 * i;
    helix(t[i], &P[3 * i]);
    T[3 * i] = -5 * sin(t[i]), T[3 * i + 1] = 5 * cos(t[i]), T[3 * i + 2] = 1;
    points.push_back(&P[3 * i]);
    tangents.push_back(&T[3 * i]);
  }
  Spline like = spline({3, 4, 1, 0, 0});
  int status = 0;
  Spline s(nq_bs_fit_lsq_pts_dir(3, 5, 100, points.data(), t.data(), tangents.data(), 1e-3, 0, 0,
                                 like, &status));
  EXPECT_EQ(status, 0);
  EXPECT_EQ(s->deg, 3);
  nq_bs_chv_ln(s, *like->first->kn, *like->end->kn);
  for (const nq_cnd* node = like->first; node != like->end; node = node->next)
    EXPECT_EQ(nq_q_bs_at_knot(*node->kn, s), 1);
  nq_bs_chv_ln(s, 0, 9.9);
  for (int i = 0; i < 100; ++i) {
    double Q[3];
    nq_eval1_0(t[i], s, Q);
    EXPECT_LE(nq_v_dist(Q, points[i], 3), 1e-3);
  }
}

TEST(PointFitting, HermiteInterpolationMeetsEveryDerivative) {
  constexpr int kCount = 4;
  const double t[kCount] = {0, 1, 1.5, 4};
  for (int k : {0, 1, 2, 4}) {
    double*** a = nq_bld_sp_ary(k + 1, kCount);
    for (int i = 0; i < kCount; ++i)
      for (int r = 0; r <= k; ++r)  // (sin, cos, its square)
        for (int c = 0; c < 3; ++c)
          a[i][r][c] = c < 2 ? sin(t[i] + (r + c) * kPi / 2)
                             : std::pow(2, r) * 0.5 * cos(2 * t[i] + r * kPi / 2) + 0.5 * (r == 0);
    Spline s(nq_bs_hrm_intp(kCount, k, 3, t, a));
    expectSound(s);
    EXPECT_EQ(s->deg, 2 * k + 1);
    for (int i = 0; i < kCount; ++i)
      for (int side : {-1, 1}) {
        double P[5][3];
        double* D[] = {P[1], P[2], P[3], P[4]};
        nq_eval1_n(t[i], s, side, k, P[0], D);
        for (int r = 0; r <= k; ++r) EXPECT_LT(nq_v_dist(P[r], a[i][r], 3), 1e-9) << k << r;
      }
    nq_dal_mem(&a, 0);
  }
  const double still[] = {0, 0};
  double*** a = nq_bld_sp_ary(1, 2);
  EXPECT_EQ(nq_bs_hrm_intp(2, 0, 3, still, a), nullptr);
  nq_dal_mem(&a, 0);
}

TEST(PointFitting, RefitWithEndsAndTangents) {
  const List list = sample(helix, 50, 0, 2);
  std::vector<double*> rows;
  std::vector<double> t;
  for (nq_cpt* p = list->first; p; p = p->next) rows.push_back(p->crd), t.push_back(p->t);
  Spline s(nq_bld_bs(3, nullptr, nullptr, 0, 5, 3, 0));
  nq_bs_chv_ln(s, 0, 2);
  const double T0[] = {0, 5, 1}, T1[] = {-5 * sin(2), 5 * cos(2), 1};
  EXPECT_EQ(nq_bs_lsq_fit_1(s, 50, rows.data(), t.data(), rows[0], T0, rows[49], T1, 0, 0), 0);
  EXPECT_LT(miss(list, s), 5e-5);
  double P[3], D[3], N[3];
  const double* const T[] = {T0, T1};
  for (int end : {0, 1}) {
    nq_eval1_1(2 * end, s, P, D);
    EXPECT_EQ(nq_v_dist(P, rows[end * 49], 3), 0);
    nq_V_AxB(D, T[end], N);
    EXPECT_LT(nq_v_len(N, 3), 1e-9);
    EXPECT_GT(nq_v_dot(D, T[end], 3), 0);
  }
  EXPECT_NE(
      nq_bs_lsq_fit_1(nullptr, 50, rows.data(), t.data(), nullptr, nullptr, nullptr, nullptr, 0, 0),
      0);
}

TEST(PointFitting, RefitOfARingHoldsItsEnds) {
  Spline ring = spline({3, 8, 1, 0, 2}), s = spline({3, 8, 1, 0, 2});
  double d[2], T[3];
  nq_domain(+ring, d);
  std::vector<double> t(60), P(3 * 60);
  std::vector<double*> rows;
  for (int i = 0; i < 60; ++i) {
    t[i] = d[0] + i * (d[1] - d[0]) / 59;
    rows.push_back(&P[3 * i]);
    nq_eval1_1(t[i], ring, rows[i], T);
  }
  EXPECT_EQ(nq_bs_lsq_fit_1(s, 60, rows.data(), t.data(), rows[0], T, rows[59], T, 0, 0), 0);
  EXPECT_LT(distance<nq_ob>(ring, s), 1e-6);
}

// A chain with a corner in the middle goes into one spline that starts with a single span.
TEST(PointFitting, ChainOfSplines) {
  const double C[] = {0, 0, 0}, N[] = {0, 0, 1}, S[] = {1, 0, 0}, P0[] = {-1, 0, 0},
               P1[] = {-1, 4, 1};
  Spline arc(nq_bs_carc_ang(C, N, 1, S, 0, kPi, 3)), line(nq_bs_line_t2pt(0, kPi, P0, P1, 3));
  Spline target(nq_bld_bs(3, nullptr, nullptr, 0, 3, 1, 0));
  nq_bs_chv_ln(target, 2, 4);
  nq_spline* chain[] = {arc, line};
  ASSERT_EQ(nq_bs_cmp_lsq_fit_cmp_bs(2, chain, 1e-6, target.address()), 0);
  double d[2], P[3], Q[3], worst = 0;
  nq_domain(+target, d);
  EXPECT_EQ(d[0], 2);
  EXPECT_EQ(d[1], 4);
  for (int i = 0; i <= 100; ++i) {
    nq_eval1_0(2 + i / 50.0, target, P);
    i < 50 ? nq_eval1_0(i / 50.0 * kPi, arc, Q) : nq_eval1_0((i / 50.0 - 1) * kPi, line, Q);
    worst = std::max(worst, nq_v_dist(P, Q, 3));
  }
  EXPECT_LT(worst, 2e-6);
  EXPECT_LT(target->n, 80);
  Spline flat(nq_bld_bs(2, nullptr, nullptr, 0, 3, 1, 0));
  EXPECT_NE(nq_bs_cmp_lsq_fit_cmp_bs(2, chain, 1e-6, flat.address()), 0);
}

TEST(PointFitting, SurfaceThroughPoints) {
  Surface like = surface({3, 4, 1, 0, 0}, {2, 5, 1, 0, 0});
  double d[4];
  nq_domain(+like, d);
  const auto height = [](double u, double v) { return sin(0.5 * u) * cos(0.3 * v); };
  std::vector<double> P, uv;
  for (int i = 0; i <= 30; ++i)
    for (int j = 0; j <= 30; ++j) {
      const double u = d[0] + i / 30.0 * (d[2] - d[0]), v = d[1] + j / 30.0 * (d[3] - d[1]);
      uv.insert(uv.end(), {u, v});
      P.insert(P.end(), {100 + u, v, height(u, v)});
    }
  Owned<nq_ob> set(nq_bld_pnt_set(31 * 31, P.data(), nullptr, uv.data(), 1, 0, 0, 1));
  const int opt[] = {1, like->nsu, like->nsv, 0};
  nq_ob* sets[] = {set};
  Surface s;
  ASSERT_EQ(nq_srf_from_psets_uv(1, sets, like, opt, s.address()), 0);
  EXPECT_EQ(s->nsv, like->nsv);
  for (size_t i = 0; i < uv.size() / 2; ++i) {
    double Q[3];
    nq_eval2_0(uv[2 * i], uv[2 * i + 1], s, Q);
    EXPECT_LT(nq_v_dist(&P[3 * i], Q, 3), 0.02) << i;
  }
  nq_ob* wrong[] = {like};
  Surface none;
  EXPECT_NE(nq_srf_from_psets_uv(1, wrong, like, opt, none.address()), 0);
  EXPECT_FALSE(none);
}

}  // namespace
