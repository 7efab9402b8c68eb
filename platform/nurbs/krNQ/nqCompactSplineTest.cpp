#include "krNQ/nqCompactSpline.h"
#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using krNQ::nqCompactSpline;

TEST(CompactSpline, ComesBackExactly) {
  for (const Layout& k : layouts()) {
    Spline s = spline(k);
    const nqCompactSpline compact(s), copy = compact;
    EXPECT_EQ(compact.getNumCVs(), s->n + s->deg);
    EXPECT_EQ(compact.getNumKnots(), s->n + 2 * s->deg + 1);
    Spline back(copy.toNQ());
    ASSERT_NE(back, nullptr) << name(k);
    expectSound(back);
    EXPECT_EQ(back->form, s->form);
    nq_cnd* node = back->first;
    for (nq_cnd* at = s->first; at; at = at->next, node = node->next) {
      EXPECT_EQ(*at->kn, *node->kn);
      for (int c = 0; c < 3 + k.rat; ++c) EXPECT_EQ(at->crd[c], node->crd[c]) << name(k);
    }
  }
}

TEST(CompactSpline, EvaluatesLikeTheKernel) {
  for (const Layout& k : layouts()) {
    Spline s = spline(k);
    const nqCompactSpline compact(s);
    krNQ::nqCompactSplineEval* context = krNQ::getSplineEvalCtx(compact);
    double d[2], P[2][3][3];
    nq_domain(s, d);
    for (int i = 0; i <= 40; ++i) {
      const double t = d[0] + i * (d[1] - d[0]) / 40;
      nq_eval1_2(t, s, P[0][0], P[0][1], P[0][2]);
      EXPECT_EQ(compact.eval(context, t, P[1][0], P[1][1], P[1][2]), 0);
      for (int r = 0; r < 3; ++r)
        EXPECT_LE(nq_v_dist(P[0][r], P[1][r], 3), 1e-11 * (1 + nq_v_len(P[0][r], 3))) << name(k);
    }
    double below[3], above[3], expected[3];
    for (const nq_cnd* node = s->first->next; node != s->end && k.spans > 1; node = node->next) {
      if (*node->kn == d[0] || *node->kn == d[1]) continue;
      compact.eval_n(context, *node->kn, false, 1, nullptr, below);
      compact.eval_n(context, *node->kn, true, 1, nullptr, above);
      double* const D[] = {expected};
      nq_eval1_n(*node->kn, s, -1, 1, nullptr, D);
      EXPECT_LE(nq_v_dist(below, expected, 3), 1e-10 * (1 + nq_v_len(expected, 3)));
      nq_eval1_n(*node->kn, s, 1, 1, nullptr, D);
      EXPECT_LE(nq_v_dist(above, expected, 3), 1e-10 * (1 + nq_v_len(expected, 3)));
    }
    krNQ::returnSplineEvalCtx(context);
  }
}

TEST(CompactSpline, OutsideTheDomain) {
  Spline s = spline({3, 5, 1, 0, 2});
  const nqCompactSpline closed(s);
  nqCompactSpline open = closed;
  open.form = 0;
  double t0, t1, P[3], Q[3];
  closed.getDomain(t0, t1);
  EXPECT_EQ(closed.eval(t0 + 0.3 + 2 * (t1 - t0), P), 0);
  closed.eval(t0 + 0.3, Q);
  EXPECT_LE(nq_v_dist(P, Q, 3), 1e-12);
  EXPECT_EQ(open.eval(t0 - 1, P), -1);
  open.eval(t0, Q);
  EXPECT_EQ(nq_v_dist(P, Q, 3), 0);
  EXPECT_EQ(closed.eval(NAN, P), -1);
  EXPECT_EQ(nqCompactSpline().eval(0, P), -1);
}

TEST(CompactSpline, SurplusKnotsAndBadOnes) {
  // Two lines as a quadratic with the corner's knot three times: one more than the record can hold.
  nqCompactSpline s(5, 2, 0, 2, false);
  const double knots[] = {0, 0, 0, 1, 1, 1, 2, 2, 2, 2}, x[] = {0, 1, 2, 2, 3, 4, 4};
  std::copy_n(knots, 10, s.knots - 2);
  for (int i = 0; i < 7; ++i) s.cvs[2 * i] = x[i], s.cvs[2 * i + 1] = i < 3 ? 0 : x[i] - 2;
  Spline back(s.toNQ());
  ASSERT_NE(back, nullptr);
  expectSound(back);
  for (double t : {0.0, 0.3, 1.0, 1.6, 2.0}) {
    double P[2];
    nq_eval1_0(t, back, P);
    EXPECT_NEAR(P[0], 2 * t, 1e-14);
    EXPECT_NEAR(P[1], std::max(0.0, 2 * t - 2), 1e-14);
  }
  s.knots[2] = 0.5;
  EXPECT_EQ(s.toNQ(), nullptr) << "falling";
  s.knots[2] = NAN;
  EXPECT_EQ(s.toNQ(), nullptr);
  double P[2];
  for (double t : {-1.0, 0.5, 1.0, 9.0}) s.eval(t, P);  // to no harm
}

}  // namespace
