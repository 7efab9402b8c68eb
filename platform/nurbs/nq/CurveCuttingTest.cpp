#include "nq/TestShapes.h"

namespace {

using namespace shapes;

TEST(CurveCutting, PartsMergeBackIntoTheCurve) {
  for (const Layout& layout : layouts()) {
    SCOPED_TRACE(name(layout));
    Spline before = spline(layout), s = spline(layout);
    double d[2];
    nq_domain(s, d);
    EXPECT_EQ(nq_bs_div(d[0], s), nullptr);
    EXPECT_EQ(nq_bs_div(d[1], s), s);

    const double t = d[0] + 0.4 * (d[1] - d[0]);
    nq_spline* first = nq_bs_div(t, s);
    ASSERT_NE(first, nullptr);
    EXPECT_EQ(first->next, s) << "linked in front";
    EXPECT_EQ(s->next, first);
    expectSound(first);
    expectSound(s);
    EXPECT_EQ(*first->end->kn, t);
    EXPECT_EQ(*s->first->kn, t);
    nq_bs_unlink(first);
    EXPECT_EQ(nq_bs_merge(first, s.address()), 0);
    Spline merged(first);
    EXPECT_FALSE(s);
    expectSound(merged);
    EXPECT_LT(distance<nq_ob>(before, merged), 2e-11);
    EXPECT_EQ(merged->form == 0, layout.form == 0);
  }
}

TEST(CurveCutting, Trimming) {
  Spline s = spline({3, 5, 1, 1, 2});
  double d[2], P[3], Q[3];
  nq_domain(s, d);
  Spline whole(nq_bs_trim(d[0] - 1, d[1] + 1, s)), part(nq_bs_trim(1.5, 3, s));
  EXPECT_NE(whole, s);
  EXPECT_EQ(whole->form, 2);
  EXPECT_EQ(part->form, 0);
  expectSound(part);
  for (double t : {1.5, 2.2, 3.0}) {
    nq_eval1_0(t, s, P);
    EXPECT_EQ(nq_eval1_0(t, part, Q), 0);
    EXPECT_LT(nq_v_dist(P, Q, 3), 1e-12);
  }
  EXPECT_EQ(nq_bs_trim(2, 2, s), nullptr);
  EXPECT_EQ(nq_bs_trim(3, 1.5, s), nullptr);
}

TEST(CurveCutting, EndsGoOnAsPolynomials) {
  Spline s = spline({3, 3, 1, 0, 0});
  double d[2], D[3][3], E[3][3];
  nq_domain(s, d);
  nq_eval1_2(d[1], s, D[0], D[1], D[2]);
  const int n = s->n;
  const double knot = *s->end->prev->kn;
  EXPECT_EQ(nq_bs_xtd_right(s, d[1] + 2), 0);
  EXPECT_EQ(nq_bs_xtd_left(s, d[0] + 0.1), 0);
  EXPECT_EQ(s->n, n);
  expectSound(s);
  EXPECT_EQ(nq_eval1_2(d[1], s, E[0], E[1], E[2]), 0);
  for (int k = 0; k < 3; ++k) EXPECT_LT(nq_v_dist(D[k], E[k], 3), 1e-11);
  EXPECT_EQ(nq_bs_xtd_right(s, knot), -1);
  EXPECT_EQ(nq_domain(s, d), 0);
  EXPECT_EQ(d[0], 1.1);
}

// A square of four lines, each over its own length.
Curve square() {
  const double P[5][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}, {0, 0}};
  nq_curve* c = nq_bld_crv(2);
  for (int i = 0; i < 4; ++i) nq_crv_app_bs(c, nq_bs_line_2pt(P[i], P[i + 1], 2));
  return c;
}

TEST(CurveJoining, CurvesAndPieces) {
  Curve c = square();
  double d[2], P[2];
  EXPECT_EQ(nq_domain(c, d), 0);
  EXPECT_EQ(d[1], 4);
  EXPECT_EQ(nq_set_form_crv(c), 1);

  Curve before(nq_crv_div(1.5, c));
  EXPECT_EQ(nq_count(before), 2);
  EXPECT_EQ(nq_count(c), 3);
  EXPECT_EQ(c->form, 0);
  nq_eval1_0(1.5, c, P);
  EXPECT_EQ(P[1], 0.5);
  EXPECT_EQ(nq_crv_div(9, c), c);

  Curve all(nq_crv_combine(before, c));
  EXPECT_EQ(before->first, nullptr);
  EXPECT_EQ(nq_count(all), 5);
  EXPECT_EQ(all->form, 1);
  EXPECT_EQ(nq_crv_merge_bs_G1(all), 0);
  EXPECT_EQ(nq_count(all), 4) << "the corners stay";

  Spline one(nq_bs_crv(all));
  expectSound(one);
  EXPECT_EQ(one->n, 5);
  EXPECT_EQ(one->form, 1);
  Curve whole(nq_crv_bs(nq_copy<nq_spline>(one)));
  Owned<nq_crvl> parts(nq_crvl_crv(whole, 0, 1));
  EXPECT_EQ(nq_count(parts), 4) << "split at the corners again";
  Curve back(nq_crv_crvl(parts));
  EXPECT_LT(distance<nq_ob>(back, all), 1e-15);
}

TEST(CurveJoining, GapsLeaveSeveralSplines) {
  Curve c = square();
  nq_spline* third = c->first->next->next;
  nq_delete(&third);
  --c->n;
  EXPECT_EQ(nq_set_form_crv(c), -1);
  nq_spline* ring = nq_bs_crv(c);
  EXPECT_NE(ring->next, ring);
  EXPECT_EQ(ring->next->next, ring);
  nq_db_bs_loop(ring);
}

TEST(CurveJoining, DifferentDegreesAndWeights) {
  const double O[3] = {}, Z[3] = {0, 0, 1}, X[3] = {1, 0, 0}, far[3] = {0, 5, 0};
  Curve c(nq_crv_carc_ang(O, Z, 1, X, 0, 1.5707963267948966, 3));
  const double top[3] = {0, 1, 0};
  nq_crv_app_bs(c, nq_bs_line_2pt(top, far, 3));
  Spline s(nq_bs_crv(c));
  expectSound(s);
  EXPECT_EQ(s->deg, 2);
  EXPECT_LT(distance<nq_ob>(c, s), 1e-14);
  Curve wrapper(nq_crv_bs(s.release()));
  nq_spline* piece = wrapper->first;
  NQI_deleteCurveNotBs(wrapper.address());
  EXPECT_EQ(piece->next, piece);
  nq_db_bs(piece);

  // After the first joint a ring is one no more.
  c = Curve(nq_crv_bs(spline({1, 5, 1, 0, 2}).release()));
  for (const int degree : {1, 3}) {
    double from[3], to[3];
    nq_set_pt_soe_crv(c, 1, from);
    Spline next = spline({degree, 4, 1, 0, 0});
    nq_set_pt_soe_bs(next, 0, to);
    nq_V_AmB(from, to, to, 3);
    nq_translate(next, to);
    nq_crv_app_bs(c, next.release());
  }
  EXPECT_LT(distance<nq_ob>(c, Spline(nq_bs_crv(c))), 1e-12);
}

}  // namespace
