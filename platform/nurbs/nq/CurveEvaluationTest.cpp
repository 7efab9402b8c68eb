#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

TEST(CurveEvaluation, GrevillePointsGiveTheIdentity) {
  for (Layout layout : layouts()) {
    SCOPED_TRACE(name(layout));
    layout.rat = 0;
    if (layout.form == 2) continue;
    Spline s = spline(layout, 1);
    for (nq_cnd* node = s->first; node; node = node->next) {
      double sum = 0;
      const nq_cnd* at = node;
      for (int i = 0; i < s->deg; ++i, at = at->prev) sum += *at->kn;
      node->crd[0] = sum / s->deg;
    }
    double d[2];
    nq_domain(s, d);
    for (int i = 0; i <= 50; ++i) {
      const double t = i == 50 ? d[1] : d[0] + i * (d[1] - d[0]) / 50;
      double P, D1, D2;
      EXPECT_EQ(nq_eval1_2(t, s, &P, &D1, &D2), 0);
      EXPECT_NEAR(P, t, 1e-13);
      EXPECT_NEAR(D1, 1, 1e-12);
      EXPECT_NEAR(D2, 0, 1e-10);
    }
  }
}

TEST(CurveEvaluation, DerivativesAgreeWithDifferences) {
  for (const Layout& layout :
       {Layout{4, 3, 1, 0, 0}, Layout{3, 3, 1, 1, 0}, Layout{3, 5, 1, 1, 2}}) {
    Spline s = spline(layout);
    const double t = 1.31, h = 1e-4;
    double D[4][3], low[3][3], high[3][3];
    double* const orders[] = {D[1], D[2], D[3]};
    nq_eval1_n(t, s, 1, 3, D[0], orders);
    nq_eval1_2(t - h, s, low[0], low[1], low[2]);
    nq_eval1_2(t + h, s, high[0], high[1], high[2]);
    for (int k = 0; k < 3; ++k)
      for (int c = 0; c < 3; ++c)
        EXPECT_NEAR(D[k + 1][c], (high[k][c] - low[k][c]) / (2 * h),
                    1e-4 * (1 + std::abs(D[k + 1][c])))
            << name(layout) << ", order " << k + 1;
  }
}

TEST(CurveEvaluation, SidesOfACornerAndEnds) {
  // Along x to (1, 0), then up to (1, 2).
  Spline s(nq_bld_bs(2, nullptr, nullptr, 0, 1, 2, 0));
  s->first->next->crd[0] = s->end->crd[0] = 1;
  s->end->crd[1] = 2;
  const struct {
    double t;
    int side, status;
    double x, y, dx, dy;
  } cases[] = {
      {1, 1, 0, 1, 0, 0, 2},  {1, -1, 0, 1, 0, 1, 0},  {1 - 1e-10, 1, 0, 1, 0, 0, 2},
      {0, -1, 0, 0, 0, 1, 0}, {2, 1, 0, 1, 2, 0, 2},   {2 + 1e-10, 1, 0, 1, 2, 0, 2},
      {3, 1, -1, 1, 2, 0, 2}, {-1, 1, -1, 0, 0, 1, 0}, {std::nan(""), 1, -1, 0, 0, 1, 0},
  };
  for (const auto& c : cases) {
    double P[2], D[2];
    double* const orders[] = {D};
    EXPECT_EQ(nq_eval1_n(c.t, s, c.side, 1, P, orders), c.status) << c.t;
    EXPECT_EQ(P[0], c.x) << c.t;
    EXPECT_EQ(P[1], c.y) << c.t;
    EXPECT_EQ(D[0], c.dx) << c.t;
    EXPECT_EQ(D[1], c.dy) << c.t;
  }
  EXPECT_EQ(nq_eval1_0(0, nullptr, nullptr), -1);

  const double O[3] = {}, X[3] = {1, 0, 0};
  Spline circle(nq_bs_carc_ang(O, nullptr, 2, X, 0, 1, 2));
  double K[2];
  EXPECT_EQ(nq_eval1_0tk(-1, circle, nullptr, nullptr, K), -1);
  EXPECT_NEAR(K[0], -0.5, 1e-12) << "that of the nearest end";
}

TEST(CurveEvaluation, PiecesAndGaps) {
  const double P[4][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  Curve c(nq_crv_line_t2pt(0, 1, P[0], P[1], 2));
  nq_crv_app_bs(c, nq_bs_line_t2pt(5, 6, P[1], P[2], 2));  // shifted to 1 ... 2
  double Q[2], D[2];
  EXPECT_EQ(nq_eval1_1(1, c, Q, D), 0);
  EXPECT_EQ(D[1], 1) << "the following piece counts";
  EXPECT_EQ(nq_eval1_0(1.5, c, Q), 0);
  EXPECT_EQ(Q[1], 0.5);
  EXPECT_EQ(nq_get_form_crv(c), 0);

  nq_bs_re_par(c->first->next, 3);
  EXPECT_EQ(nq_eval1_0(1.5, c, Q), -1);
  EXPECT_EQ(Q[1], 0);
  EXPECT_EQ(nq_eval1_0(2.9, c, Q), -1);
  EXPECT_EQ(nq_eval1_0(3.25, c, Q), 0);
  EXPECT_EQ(Q[1], 0.25);
}

// Callers look at part of the coordinates by moving the pointers for a while.
TEST(CurveEvaluation, ViewOfSomeCoordinates) {
  Spline s = spline({3, 3, 1, 0, 0}, 5);
  double all[5], part[2];
  nq_eval1_0(2.2, s, all);
  s->dim = 2;
  for (nq_cnd* node = s->first; node; node = node->next) node->crd += 3;
  nq_eval1_0(2.2, s, part);
  Spline copy(nq_copy<nq_spline>(s));
  for (nq_cnd* node = s->first; node; node = node->next) node->crd -= 3;
  s->dim = 5;
  EXPECT_EQ(part[0], all[3]);
  EXPECT_EQ(part[1], all[4]);
  nq_eval1_0(2.2, copy, part);
  EXPECT_EQ(part[1], all[4]);
}

TEST(CurveEvaluation, CirclesStayCircles) {
  const double C[3] = {1, -2, 3}, N[3] = {1, 2, 2}, S[3] = {10, 0, 0}, r = 2.5;
  const struct {
    const char* name;
    void (*change)(nq_spline*);
  } cases[] = {{"as built", [](nq_spline*) {}},
               {"insert", [](nq_spline* s) { nq_bs_add_kn(1, 2, s); }},
               {"elevate", [](nq_spline* s) { nq_bs_Bez_up_deg(s); }},
               {"reverse", [](nq_spline* s) { nq_bs_rev_dir(s); }}};
  for (const auto& c : cases) {
    Spline s(nq_bs_carc_ang(C, N, r, S, 0, 2 * pi, 3));
    c.change(s);
    EXPECT_EQ(nq_get_form_bs(s), 1) << c.name;
    double d[2];
    nq_domain(s, d);
    for (int i = 0; i <= 1000; ++i) {
      double P[3], T[3], K[3];
      ASSERT_EQ(nq_eval1_0tk(d[0] + i * (d[1] - d[0]) / 1000, s, P, T, K), 0);
      ASSERT_NEAR(nq_v_dist(P, C, 3), r, 1e-13) << c.name;
      ASSERT_NEAR(nq_v_difdot(P, C, N, 3), 0, 1e-13) << c.name;
      ASSERT_NEAR(nq_v_len(K, 3), 1 / r, 1e-11) << c.name;
    }
  }
}

}  // namespace
