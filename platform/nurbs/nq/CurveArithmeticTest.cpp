/*
 * Checks curve operations against evaluation: results are compared with the same calculation on
 * points of the inputs, or with a copy taken before a spline was changed in place. The first tests
 * cover arithmetic and derivatives, the next ones the removal of knots and the change of degree,
 * the last ones common layouts and dimensions. `expectSound` is called on many results, and
 * deviations are measured with `distance`.
 */
#include "nq/TestShapes.h"

namespace {

using namespace shapes;

TEST(CurveArithmetic, PointByPoint) {
  // With 3 the cubic has inner knots of full multiplicity, so sums and products must cope with
  // corners as well.
  for (int corners : {1, 3}) {
    Spline a = spline({3, 4, corners, 0, 0}), b = spline({2, 3, 1, 0, 0}, 3, 5);
    Spline f = spline({2, 2, 1, 0, 0}, 1, 9);
    double da[2];
    nq_domain(a, da);
    // Both partners get the domain of `a`, because the comparison below evaluates inputs and
    // results at the same t.
    nq_bs_chv_ln(b, da[0], da[1]);
    nq_bs_chv_ln(f, da[0], da[1]);
    Spline sum(nq_bs_plus_bs(a, b)), difference(nq_bs_minus_bs(a, b)), twice(nq_bs_times_c(a, 2));
    Spline dot(nq_bs_dot_bs(a, b)), cross(nq_bs_mult_bs(a, b, 3)), scaled(nq_bs_mult_bs(f, b, 1));
    for (const nq_spline* s : {+sum, +difference, +dot, +cross, +scaled}) expectSound(s);
    // Degrees add up in a product: 3 + 2.
    EXPECT_EQ(dot->deg, 5);
    for (int i = 0; i <= 40; ++i) {
      const double t = da[0] + i * (da[1] - da[0]) / 40;
      double A[3], B[3], F, E[3], R[3];
      nq_eval1_0(t, a, A);
      nq_eval1_0(t, b, B);
      nq_eval1_0(t, f, &F);
      // Compares the first n coordinates with E, which has to be filled anew before each call.
      const auto expect = [&](const nq_spline* s, int n, const char* what) {
        EXPECT_EQ(nq_eval1_0(t, s, R), 0);
        EXPECT_LT(nq_v_dist(R, E, n), 1e-10) << what;
      };
      nq_V_ApB(A, B, E, 3);
      expect(sum, 3, "sum");
      nq_V_AmB(A, B, E, 3);
      expect(difference, 3, "difference");
      nq_V_aA(2, A, E, 3);
      expect(twice, 3, "multiple");
      E[0] = nq_v_dot(A, B, 3);
      expect(dot, 1, "dot");
      nq_V_AxB(A, B, E);
      expect(cross, 3, "cross");
      nq_V_aA(F, B, E, 3);
      expect(scaled, 3, "scaled");
    }
  }
  Spline a = spline({3, 2, 1, 0, 0}), rational = spline({3, 2, 1, 1, 0});
  EXPECT_EQ(nq_bs_plus_bs(a, rational), nullptr);
}

TEST(CurveArithmetic, Derivative) {
  // The layout of degree 1 has a single span, as the derivative of a line with several spans is
  // only approximated at its knots.
  for (const Layout& layout : {Layout{3, 4, 1, 0, 0}, Layout{2, 1, 1, 0, 0}, Layout{4, 5, 4, 0, 0},
                               Layout{1, 1, 1, 0, 0}, Layout{3, 5, 1, 0, 2}}) {
    SCOPED_TRACE(name(layout));
    Spline s = spline(layout);
    // Full knots are inserted into a smooth spline instead of using the corners of the layout. At
    // a true corner the derivative takes the mean of both sides and could not agree with the
    // evaluation nearby.
    if (layout.mult > 1) {  // corners that are none
      s = spline({layout.deg, layout.spans, 1, 0, 0});
      nq_bs_Bez_spans(s);
    }
    Spline d(nq_bs_der(s));
    expectSound(d);
    EXPECT_EQ(d->deg, std::max(layout.deg - 1, 1));
    double range[2];
    nq_domain(s, range);
    for (int i = 0; i <= 40; ++i) {
      double D[3], E[3];
      const double t = range[0] + i * (range[1] - range[0]) / 40;
      nq_eval1_1(t, s, nullptr, D);
      nq_eval1_0(t, d, E);
      EXPECT_LT(nq_v_dist(D, E, 3), 1e-10);
    }
  }
  Spline point = spline({3, 2, 1, 0, 0});  // without length
  // Moves all knots to 1, which leaves a domain of length 0; the derivative must then be 0 and not
  // the result of a division by zero.
  for (nq_cnd* node = point->first; node; node = node->next) *node->kn = 1;
  Spline d(nq_bs_der(point));
  EXPECT_EQ(d->first->crd[0], 0);
}

TEST(CurveReduction, SuperfluousKnotsGo) {
  for (int rat : {0, 1}) {
    Spline s = spline({3, 4, 1, rat, 0}), more(nq_copy<nq_spline>(s));
    // Raises the three inner knots from simple to triple, which adds 2 * 3 knots. With the double
    // knot at 1.2 that makes the 8 which must be removable again without changing the curve.
    nq_bs_Bez_spans(more);
    nq_bs_add_kn(1.2, 2, more);
    const nq_cnd* inner = more->first->next;
    EXPECT_EQ(nq_mono_poly_multi_internal_knot(inner, more), 1);
    while (*inner->kn < 1.3) inner = inner->next;
    EXPECT_EQ(nq_mono_poly_multi_internal_knot(inner, more), 0) << "a knot of the curve";
    EXPECT_EQ(nq_bs_rem_kn_red(more, 1e-9), 2 * 3 + 2);
    EXPECT_EQ(more->n, s->n);
    expectSound(more);
    EXPECT_LT(distance<nq_ob>(s, more), 1e-9);
  }
}

TEST(CurveReduction, ToleranceHolds) {
  // A finely cut sine curve: few knots remain, and it stays where it was.
  Spline s(nq_bld_bs(2, nullptr, nullptr, 0, 3, 100, 0));
  int i = 0;
  for (nq_cnd* node = s->first; node; node = node->next, ++i) {
    node->crd[0] = i * 0.1;
    node->crd[1] = std::sin(i * 0.1);
  }
  Spline before(nq_copy<nq_spline>(s));
  EXPECT_GT(nq_bs_rem_kn_red(s, 1e-3), 60);
  expectSound(s);
  EXPECT_LT(distance<nq_ob>(s, before), 1e-3);

  // Starts at 1, so that a 0 afterwards proves that the call has set it.
  int err = 1;
  Spline quartic(nq_bs_refit_simple_kn(before, 4, 1e-4, &err));
  EXPECT_EQ(err, 0);
  EXPECT_EQ(quartic->deg, 4);
  EXPECT_LT(distance<nq_ob>(quartic, before), 1.1e-4);
  Spline low = spline({5, 1, 1, 0, 0});
  Spline source(nq_copy<nq_spline>(low));
  // Works in place, hence the copy in `source` for the comparison.
  EXPECT_EQ(nq_set_deg_bs(low, 3), 0);
  EXPECT_EQ(low->deg, 3);
  EXPECT_LT(distance<nq_ob>(low, source), 2e-5);
  EXPECT_EQ(nq_bs_refit_simple_kn(source, 1, 1e-9, &err), nullptr) << "200 spans do not do";
  EXPECT_EQ(err, -1);
}

TEST(CurveCompatibility, SameLayout) {
  // The two differ in degree, spans, multiplicity, weights and form, so that each of these has to
  // be adjusted. Both are changed in place and must keep their shape.
  Spline a = spline({3, 3, 2, 0, 0}), b = spline({2, 5, 1, 1, 2}, 3, 4);
  Spline wasA(nq_copy<nq_spline>(a)), wasB(nq_copy<nq_spline>(b));
  EXPECT_EQ(nq_bs_compat(a, b), 0);
  expectSound(a);
  expectSound(b);
  EXPECT_EQ(a->n, b->n);
  EXPECT_EQ(a->deg, b->deg);
  EXPECT_EQ(a->rat, b->rat);
  for (const nq_cnd *x = a->first, *y = b->first; x; x = x->next, y = y->next)
    EXPECT_EQ(*x->kn, *y->kn);
  EXPECT_LT(distance<nq_ob>(a, wasA), 1e-11);
  EXPECT_LT(distance<nq_ob>(b, wasB), 1e-11);
  Spline flat = spline({3, 3, 1, 0, 0}, 2);
  EXPECT_NE(nq_bs_compat(a, flat), 0);

  // An inner knot nearer to the end than a coarse tolerance does not become the end.
  Spline x = spline({3, 1, 1, 0, 0}), y(nq_copy<nq_spline>(x));
  // The new knot lies 1e-4 before the end, within the tolerance of 1e-3. Were it merged with the
  // end, the spline would have one span instead of the two expected.
  nq_bs_add_kn(*y->end->kn - 1e-4, 1, y);
  EXPECT_EQ(nq_bs_compat_eps(x, y, 1e-3, 1e-3), 0);
  EXPECT_EQ(x->n, 2);
  EXPECT_EQ(nq_n_sp_in_bs(x), 2);
}

TEST(CurveCompatibility, Dimensions) {
  Spline s = spline({3, 3, 1, 1, 0});
  double P[4], Q[4];
  nq_eval1_0(1.5, s, P);
  // The added coordinate must evaluate to 7 itself, although the spline is rational and its points
  // are stored multiplied by the weight.
  nq_bs_dim_up(s, 7);
  nq_eval1_0(1.5, s, Q);
  EXPECT_NEAR(Q[3], 7, 1e-14);
  nq_bs_dim_down(s, 2);
  EXPECT_EQ(s->rat, 1);
  nq_eval1_0(1.5, s, Q);
  EXPECT_LT(nq_v_dist(P, Q, 2), 1e-14);
  // The dimension is 2 already, so this call can change nothing but the weights. They differ here
  // and must remain; those given to `plain` below are superfluous and must disappear.
  nq_bs_dim_down(s, 2);
  EXPECT_EQ(s->rat, 1) << "weights that matter stay";
  Spline plain = spline({3, 3, 1, 0, 0});
  nq_bs_make_rat(plain);
  nq_bs_dim_down(plain, 3);
  EXPECT_EQ(plain->rat, 0);
}

}  // namespace
