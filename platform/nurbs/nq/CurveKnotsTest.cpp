#include "nq/TestShapes.h"

namespace {

using namespace shapes;

constexpr double kSame = 2e-11;  // of coordinates up to 10

// What changes only the description of a curve, applied to every layout.
TEST(CurveKnots, ShapeStays) {
  const struct {
    const char* name;
    void (*change)(Spline&);
  } cases[] = {
      {"insert", [](Spline& s) { nq_bs_add_kn(1.3, 1, s); }},
      {"insert fully", [](Spline& s) { nq_bs_add_kn(2, 9, s); }},
      {"elevate", [](Spline& s) { s = Spline(nq_bs_deg_up(s)); }},
      {"elevate by three", [](Spline& s) { nq_set_deg_bs(s, s->deg + 3); }},
      {"clamp", [](Spline& s) { nq_bs_mek(s, 0); }},
      {"clamp the end", [](Spline& s) { nq_bs_mek(s, 2); }},
      {"Bezier spans", [](Spline& s) { nq_bs_Bez_spans(s); }},
      {"map", [](Spline& s) { nq_bs_chv_ln(s, -3, 0.5); }},
      {"copy", [](Spline& s) { s = Spline(nq_copy<nq_spline>(s)); }},
      {"reverse twice",
       [](Spline& s) {
         nq_bs_rev_dir(s);
         EXPECT_EQ(*s->end->kn, -1);
         nq_bs_rev_dir(s);
       }},
      {"rational", [](Spline& s) { nq_bs_make_rat(s); }},
  };
  for (const Layout& layout : layouts())
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(c.name) + ", " + name(layout));
      Spline before = spline(layout), after = spline(layout);
      expectSound(before);
      c.change(after);
      EXPECT_LT(distance<nq_ob>(before, after), kSame);
      expectSound(after);
    }
}

TEST(CurveKnots, InsertionKeepsNodesAndCounts) {
  for (const Layout& layout : {Layout{3, 4, 1, 0, 0}, Layout{3, 4, 1, 1, 2}}) {
    Spline s = spline(layout);
    std::vector<nq_cnd*> nodes;
    for (nq_cnd* node = s->first; node; node = node->next) nodes.push_back(node);
    const double inner = *s->first->next->kn, t = inner + 0.1;

    EXPECT_EQ(nq_bs_add_kn(t, 2, s), 2);
    EXPECT_EQ(*s->cur->kn, t);
    EXPECT_EQ(nq_bs_add_kn(t + 0.5 * NQ_tol_knot, 3, s), 1) << "the knot nearby counts";
    EXPECT_EQ(nq_bs_add_kn(inner, 1, s), 0) << "already there";
    EXPECT_EQ(s->cur, nodes[1]);
    EXPECT_EQ(nq_bs_add_kn(*s->first->kn, 3, s), 0) << "an end";
    EXPECT_EQ(s->cur, s->first);
    expectSound(s);
    EXPECT_EQ(nq_q_bsp(s, NQ_tol_knot, 1e-9), layout.form);

    size_t found = 0;
    for (nq_cnd* node = s->first; node; node = node->next)
      if (found < nodes.size() && node == nodes[found]) ++found;
    EXPECT_EQ(found, nodes.size());
  }
}

// Reversed, a ring with double knots begins with the first copy of its seam, not the last.
TEST(CurveKnots, ARingKeepsItsShapeWhereverItGetsAKnot) {
  for (const int degree : {2, 3, 5}) {
    Spline ring(nq_bs_deg_up(spline({degree, 8, 1, 0, 2})));
    nq_bs_rev_dir(ring);
    double d[2];
    nq_domain(+ring, d);
    for (int i = 1; i < 40; ++i) {
      Spline s(nq_copy<nq_spline>(ring));
      nq_bs_add_kn(d[0] + i * (d[1] - d[0]) / 40, 2, s);
      EXPECT_LT(distance<nq_ob>(ring, s), kSame) << degree << " " << i;
      EXPECT_EQ(nq_q_bsp(s, NQ_tol_knot, 1e-9), 2);
    }
  }
}

TEST(CurveKnots, PeriodicSplineTurns) {
  Spline before = spline({3, 5, 1, 1, 2}), s = spline({3, 5, 1, 1, 2});
  double d[2];
  nq_domain(s, d);
  const double period = d[1] - d[0];
  for (int i = 0; i < s->n; ++i) {
    EXPECT_EQ(nq_bsp_loop_right(s), 0);
    expectSound(s);
    double P[3], Q[3];
    nq_eval1_0(d[1], s, P);  // one period on from where it was
    nq_eval1_0(d[0], before, Q);
    EXPECT_LT(nq_v_dist(P, Q, 3), 1e-11);
  }
  EXPECT_NEAR(*s->first->kn, d[0] + period, 1e-12);
  EXPECT_LT(distance<nq_ob>(before, s), kSame);
  s->form = 0;
  EXPECT_EQ(nq_bsp_loop_right(s), -1);
}

TEST(CurveKnots, PeriodicWithFewSpansStaysPeriodic) {
  Spline s(nq_bld_bs_kn(1, nullptr, nullptr, 0, 4, 2, 0, 2, 0));  // to and fro
  int i = 0;
  for (nq_cnd* node = s->first; node; node = node->next) node->crd[0] = i++ % 2;
  EXPECT_EQ(nq_set_form_bs(s), 2);
  EXPECT_EQ(nq_bs_add_kn(0.5, 1, s), 1);
  EXPECT_EQ(nq_set_form_bs(s), 2);
  EXPECT_EQ(nq_set_deg_bs(s, 6), 0);
  EXPECT_EQ(nq_set_form_bs(s), 2);
}

TEST(CurveKnots, InsertionBesideAShortSpan) {
  for (int deg : {5, 7, 11}) {
    std::vector<std::vector<double>> points;
    for (int i = 0; i <= deg; ++i) points.push_back({100 + double(i) / deg, 0});
    const Spline before = bezier(2, points), after = bezier(2, points);
    for (double t : {1e-6, 0.9, 0.5, 1 - 1e-5, 0.2}) nq_bs_add_kn(t, 1, after);
    EXPECT_LT(distance<nq_ob>(before, after), 1e-12) << deg;
    nq_bs_Bez_spans(after);
    nq_set_deg_bs(after, deg + 1);
    EXPECT_LT(distance<nq_ob>(before, after), 1e-12) << deg;
  }
}

// The first span is too short to have a say in least squares.
TEST(CurveKnots, RefitBesideAShortSpan) {
  const Spline s = spline({5, 1, 1, 1, 0}), reference = spline({5, 1, 1, 1, 0});
  nq_bs_add_kn(1 + 4e-8, 5, s);
  const Spline fit(nq_bs_refit_simple_kn(s, 3, 1e-4, nullptr));
  ASSERT_TRUE(fit);
  EXPECT_LT(distance<nq_ob>(reference, fit), 1.1e-4);
}

}  // namespace
