/*
 * These tests drive the condition solver through its C interface. Most of them build a system on a
 * spline or surface, pose hard and soft conditions, solve in place and compare the shape with its
 * source or with known values. One status runs through the calls of a system, and a failure left
 * in it stops the later ones. The last two tests look at parts the conditions rest on: the
 * weighted samples of a curve and the choice of control points at a parameter.
 */
#include "nq/TestShapes.h"
#include "nq/nq_fit.h"

namespace {

using namespace shapes;

// A system that is deleted at the end; `status` is passed to every call.
struct System {
  // Declared before `system`, because members are initialised in the order of declaration and the
  // constructor already passes the address of `status`.
  int status = 0;
  nq_mvls* system;
  explicit System(nq_ob* ob) : system(nq_mvls_ob(ob, 0, &status)) {}
  ~System() { nq_mvls_db(&system); }
  operator nq_mvls*() const { return system; }
  // Returns the status and resets it to 0, so that a test can expect a failure and go on with the
  // same system.
  int take() { return std::exchange(status, 0); }
};

constexpr int kFirst = 1;

// Zeroes the `dim` coordinates of the nodes but leaves knots alone, and also the weight that a
// rational spline keeps behind its coordinates.
void clear(nq_spline* s) {
  for (nq_cnd* node = s->first; node; node = node->next) nq_V_zero(node->crd, s->dim);
}

// Conditions taken from a curve lead back to it, whatever its layout.
TEST(Conditions, SamplesRestoreTheShape) {
  for (const Layout& layout : layouts()) {
    SCOPED_TRACE(name(layout));
    Spline s = spline(layout), fitted = spline(layout);
    clear(fitted);
    System system(fitted);
    // A periodic layout has overlapping ends, which must be tied together before the sample
    // conditions are posed.
    if (layout.form == 2) nq_mvls_eq_per(system, 0, 0, &system.status);
    nq_mvls_fix(system, &system.status);
    double d[2], P[3], D[3];
    nq_domain(+s, d);
    nq_eval1_1(d[0], s, P, D);
    // Point and first derivative at the start are hard conditions. The 200 samples that follow are
    // soft and therefore begin at i = 1; the last one, i = 200, falls on the end of the domain.
    nq_mvls_at_pt_h(system, 0, d, P, &system.status);
    nq_mvls_hc_dp(system, 0, 1, d, &kFirst, D, &system.status);
    for (int i = 1; i <= 200; ++i) {
      const double t = d[0] + i / 200.0 * (d[1] - d[0]);
      nq_eval1_0(t, s, P);
      nq_mvls_at_pt_s(system, 0, &t, nullptr, P, 1, &system.status);
    }
    nq_mvls_solve(system, &system.status);
    EXPECT_EQ(system.status, 0);
    EXPECT_LT(distance<nq_ob>(s, fitted), 1e-7);
    EXPECT_EQ(fitted->form, layout.form);
  }
}

TEST(Conditions, InterpolationMeetsEveryPoint) {
  // Points at the knots and tangents at the ends take exactly what a cubic has to give.
  constexpr int kPoints = 300;
  // A cubic with 299 spans has 299 + 3 = 302 control points, thus 906 free coordinates. The 300
  // points use up 900 and the two end tangents the remaining 6, which is why the freedom drops to
  // exactly 0 below.
  Spline s(nq_bld_bs(3, nullptr, nullptr, 0, 3, kPoints - 1, 0));
  System system(s);
  EXPECT_EQ(nq_mvls_unused_hard_freedom(system, &system.status), 3 * (kPoints + 2));
  const auto at = [](double t, double* P) {
    // The offset of 1000 makes the bound of 1e-9 below a strict one, about 1e-12 of the size of
    // the values.
    P[0] = t, P[1] = 1000 + std::sin(t), P[2] = std::cos(0.3 * t);
  };
  double P[3];
  for (int i = 0; i < kPoints; ++i) {
    const double t = i;
    at(t, P);
    nq_mvls_at_pt_h(system, 0, &t, P, &system.status);
  }
  // T is the true derivative at t = 0, where it is (1, cos 0, 0). At t = 299 it is merely some
  // vector to be met; the checks compare positions at the 300 parameters, so this does no harm.
  const double T[] = {1, 1, 0}, ends[] = {0, kPoints - 1};
  for (const double& t : ends) nq_mvls_hc_dp(system, 0, 1, &t, &kFirst, T, &system.status);
  EXPECT_EQ(nq_mvls_unused_hard_freedom(system, &system.status), 0);
  nq_mvls_solve(system, &system.status);
  EXPECT_EQ(system.status, 0);
  for (int i = 0; i < kPoints; ++i) {
    double Q[3];
    at(i, P);
    nq_eval1_0(i, s, Q);
    EXPECT_LT(nq_v_dist(P, Q, 3), 1e-9) << i;
  }
}

// The codes seen here are 1 for an index outside, a NAN or a control point fixed too late, 2 for a
// condition on a held point and 3 for a contradiction to an earlier condition.
TEST(Conditions, HardConditionsAreRefusedWithAReason) {
  Spline s = spline({3, 4, 1, 0, 0});
  const double t = 2, P[] = {1, 2, 3}, Q[] = {1, 2, 4}, T[] = {0, 0, 2}, bad[] = {1, NAN, 3};
  System system(s);
  const int held[] = {0, 0}, outside[] = {7, 0};
  nq_mvls_con_mx(system, 0, outside, &system.status);
  EXPECT_EQ(system.take(), 1);
  nq_mvls_con_mx(system, 0, held, &system.status);
  nq_mvls_at_pt_h(system, 0, &t, P, &system.status);
  EXPECT_EQ(system.take(), 0);
  nq_mvls_at_pt_h(system, 0, &t, P, &system.status);
  EXPECT_EQ(system.take(), 0) << "says the same";
  nq_mvls_at_pt_h(system, 0, &t, Q, &system.status);
  // Read without a reset, so that the solve on the next line starts with the failure and has to
  // leave it as it is.
  EXPECT_EQ(system.status, 3);
  nq_mvls_solve(system, &system.status);
  EXPECT_EQ(system.take(), 3) << "nothing is done after a failure";
  nq_mvls_at_pt_h(system, 0, s->first->kn, P, &system.status);
  EXPECT_EQ(system.take(), 2) << "the point is held";
  nq_mvls_at_pt_h(system, 0, &t, bad, &system.status);
  EXPECT_EQ(system.take(), 1);
  nq_mvls_con_mx(system, 0, held, &system.status);
  EXPECT_EQ(system.take(), 1) << "too late";

  // The three conditions use four freedoms. Being parallel to T fixes two components of the
  // derivative in space, while the normal condition and the dot product take one each.
  const int free = nq_mvls_unused_hard_freedom(system, &system.status);
  nq_mvls_parallel_h(system, 0, &t, &kFirst, T, &system.status);
  nq_mvls_normal_h(system, 0, s->end->kn, &kFirst, T, &system.status);
  const int second = 2;
  // T is (0, 0, 2), so a dot product of 5 means that the z coordinate of the second derivative is
  // 2.5, as checked at the end.
  nq_mvls_dot_h(system, 0, s->end->kn, &second, T, 5, &system.status);
  EXPECT_EQ(nq_mvls_unused_hard_freedom(system, &system.status), free - 4);
  nq_mvls_solve(system, &system.status);
  EXPECT_EQ(system.status, 0);
  double R[3], D[3];
  nq_eval1_1(t, s, R, D);
  EXPECT_LT(nq_v_dist(P, R, 3), 1e-12);
  EXPECT_LT(std::hypot(D[0], D[1]), 1e-12);
  // R is passed for the point as well as for the second derivative; the checks read the latter.
  nq_eval1_2(*s->end->kn, s, R, D, R);
  EXPECT_LT(std::abs(D[2]), 1e-12);
  EXPECT_NEAR(R[2], 2.5, 1e-11);
}

// A few coordinates of a wider spline, solved in place, come out as those of a spline of their own.
TEST(Conditions, ViewsSolveLikeSplines) {
  Spline wide = spline({3, 5, 1, 0, 0}, 9), own = spline({3, 5, 1, 0, 0}, 3);
  const Spline before(nq_copy(+wide));
  nq_cnd* node = own->first;
  // Each node of the wide spline is moved on by three coordinates, so that with `dim` set to 3 the
  // system sees coordinates 3 to 5. The narrow spline gets copies of the same values.
  for (nq_cnd* from = wide->first; from; from = from->next, node = node->next) {
    nq_V_copy(from->crd + 3, node->crd, 3);
    from->crd += 3;
  }
  wide->dim = 3;
  for (nq_spline* s : {+wide, +own}) {
    System system(s);
    // `t + 1` below is the address of the second parameter, 3, and not a shifted parameter.
    const double t[] = {2, 3}, P[] = {5, 6, 7}, T[] = {1, 1, 1};
    nq_mvls_at_pt_h(system, 0, t, P, &system.status);
    nq_mvls_parallel_s(system, 0, t + 1, &kFirst, T, 2, &system.status);
    nq_haze_bs_smooth(system, 0, 0.01, &system.status);
    nq_mvls_haze_same(system, 0, 1, &system.status);
    nq_mvls_solve(system, &system.status);
    EXPECT_EQ(system.status, 0);
  }
  // The distance must be exactly 0: both splines start from the same numbers, and where the
  // coordinates lie in memory may not change the arithmetic.
  EXPECT_EQ(distance<nq_ob>(wide, own), 0);
  wide->dim = 9;
  // Undoes the shift of the view, so that index 0 is the first coordinate again when the
  // neighbours 0 to 2 and 6 to 8 are compared with the copy.
  for (nq_cnd* at = wide->first; at; at = at->next) at->crd -= 3;
  const nq_cnd* old = before->first;
  for (nq_cnd* at = wide->first; at; at = at->next, old = old->next) {
    EXPECT_EQ(nq_v_dist(at->crd, old->crd, 3), 0);
    EXPECT_EQ(nq_v_dist(at->crd + 6, old->crd + 6, 3), 0);
  }
}

// What no condition decides stays where it was; a fresh spline does not shrink to the origin.
TEST(Conditions, TheRestStaysNear) {
  Spline s = spline({3, 12, 1, 0, 0});
  const Spline before(nq_copy(+s));
  // At the first knot the curve passes through its first control point, so this condition concerns
  // that one point and the others have no reason to move.
  const double t = *s->first->kn, P[] = {50, 0, 0};
  {
    System system(s);
    nq_mvls_at_pt_h(system, 0, &t, P, &system.status);
    nq_mvls_solve(system, &system.status);
    EXPECT_EQ(system.status, 0);
  }
  EXPECT_EQ(s->first->crd[0], 50);
  const nq_cnd* old = before->first->next;
  for (nq_cnd* node = s->first->next; node; node = node->next, old = old->next)
    EXPECT_LT(nq_v_dist(node->crd, old->crd, 3), 1e-9);

  // With zeroed points the same condition must carry the whole spline along to x = 50, where the
  // first half of the test expects the other points to stay.
  clear(s);
  System system(s);
  nq_mvls_at_pt_h(system, 0, &t, P, &system.status);
  nq_mvls_solve(system, &system.status);
  EXPECT_EQ(system.status, 0);
  for (nq_cnd* node = s->first; node; node = node->next) EXPECT_NEAR(node->crd[0], 50, 1e-6);
}

// The direct solution has its vectors from the start. The other system is solved with numbered
// unknown vectors, and the resulting `mod` takes their values afterwards, when the system itself
// has already been deleted.
TEST(Conditions, SymbolicVectorsGiveTheSameAsSolvingAnew) {
  const double t[] = {2, 3.5}, P[2][3] = {{1, 2, 3}, {-4, 0, 9}}, T[] = {0, 3, 1};
  Spline direct = spline({3, 6, 1, 0, 0}), s = spline({3, 6, 1, 0, 0});
  {
    System system(direct);
    for (int i : {0, 1}) nq_mvls_at_pt_h(system, 0, t + i, P[i], &system.status);
    nq_mvls_hc_dp(system, 0, 1, t, &kFirst, T, &system.status);
    nq_mvls_haze_same(system, 0, 1, &system.status);
    nq_mvls_solve(system, &system.status);
  }
  nq_mvls_mod* mod = nullptr;
  int status = 0;
  {
    System system(s);
    nq_mvls_sym(system, &system.status);
    const struct {
      double t;
      // `order` is the derivative that is meant and `var` the number of the vector it shall equal.
      // The fourth entry asks for another vector where vector 0 is already demanded, so it is
      // refused with 3.
      int order, var;
    } equations[] = {{t[0], 0, 0}, {t[1], 0, 1}, {t[0], 1, 2}, {t[0], 0, 3}};
    for (const auto& e : equations) {
      nq_mvls_peq_dPi(system, 1, 0, &e.t, &e.order, 0, &system.status);
      nq_mvls_peq_sym(system, -1, e.var, &system.status);
      nq_mvls_submit_hc(system, &system.status);
      EXPECT_EQ(system.take(), e.var == 3 ? 3 : 0) << "a second vector at the same place";
    }
    nq_mvls_haze_same(system, 0, 1, &system.status);
    nq_mvls_solve_sym(system, &mod, &system.status);
    EXPECT_EQ(system.status, 0);
  }
  nq_mvls_mod_init(mod, 0, &status);
  // The first round sets points seven times too far out. The second must replace them entirely, or
  // the result would differ from the direct one.
  for (double far : {7.0, 1.0}) {  // the last values count
    double V[3];
    for (int i : {0, 1}) {
      nq_V_aA(far, P[i], V, 3);
      nq_mvls_mod_set(mod, i, V, &status);
    }
    nq_mvls_mod_set(mod, 2, T, &status);
  }
  EXPECT_EQ(status, 0);
  EXPECT_LT(distance<nq_ob>(direct, s), 1e-11);
  nq_mvls_mod_set(mod, 4, T, &status);
  EXPECT_EQ(status, 1);
  nq_mvls_mod_delete(&mod);
  EXPECT_EQ(mod, nullptr);
}

// A closed surface with a pole is pulled at one point: seam and pole stay shut, held rows stay.
TEST(Conditions, SurfacesKeepSeamAndPole) {
  const double C[] = {0, 0, 0};
  int status = 0;
  Surface s(nq_srf_sph(C, 2, &status));
  double d[4], P[3], Q[3];
  nq_domain(+s, d);
  System system(s);
  nq_mvls_eq_srf_form_pole(system, 0, &system.status);
  nq_mvls_con_srf_bnd_1(system, 0, 0, 1, 0, 0, &system.status);  // the far pole
  // The domain holds both lower limits first and then both upper ones, so this is the middle of
  // the first parameter at the start of the second. The point must also be reached at d[3], the
  // other side of the seam.
  const double seam[] = {0.5 * (d[0] + d[2]), d[1]}, target[] = {5, 1, 1};
  nq_mvls_at_pt_h(system, 0, seam, target, &system.status);
  nq_mvls_haze_same(system, 0, 1, &system.status);
  nq_mvls_solve(system, &system.status);
  EXPECT_EQ(system.status, 0);
  nq_eval2_0(seam[0], d[1], s, P);
  nq_eval2_0(seam[0], d[3], s, Q);
  EXPECT_LT(nq_v_dist(P, target, 3), 1e-12);
  EXPECT_LT(nq_v_dist(Q, target, 3), 1e-12);
  EXPECT_EQ(nq_q_srf_sing(s, 3), 1);
  EXPECT_EQ(nq_q_srf_sing(s, 1), 1);
  // The pole at the upper end of the first parameter was held, so it still lies at the radius, 2,
  // from the centre.
  nq_eval2_0(d[2], d[1], s, P);
  EXPECT_NEAR(std::abs(P[2]), 2, 1e-12);
  EXPECT_EQ(s->formv, 1);
}

TEST(Conditions, SamplesMeasureTheInterval) {
  Spline s = spline({3, 5, 3, 0, 0});
  nq_haze haze;
  double t, w, sum = 0, moment = 0, d[2];
  nq_domain(+s, d);
  // The weights act as an integration rule: added up they give the length of the domain, and with
  // t * t they give the integral (b^3 - a^3) / 3.
  for (nq_haze_bs_init(s, 3, 1, &haze); nq_haze_bs(&haze, &t, &w);) {
    sum += w;
    moment += w * t * t;
  }
  EXPECT_NEAR(sum, d[1] - d[0], 1e-12);
  EXPECT_NEAR(moment, (std::pow(d[1], 3) - std::pow(d[0], 3)) / 3, 1e-9);
}

TEST(Conditions, PointsThatMatterAtAParameter) {
  Spline s(nq_bld_bs(3, nullptr, nullptr, 0, 3, 4, 0));  // 7 points, knots 0 ... 4
  nq_mvs layout;
  ASSERT_EQ(nq_mvs_of_bs(s, &layout), 0);
  // At the simple knot 2 the points 2 to 4 have influence, and point 3 the most. At 2.5 the
  // strongest two of points 2 to 5 are 3 and 4. At 1.5 a cubic has just four points with
  // influence, so a count of 99 is cut to 1 ... 4.
  const struct {
    double t;
    int count, first, last, result;
  } cases[] = {{0, 1, 0, 0, 0},   {4, 1, 6, 6, 0},    {2, 1, 3, 3, 0},      {2.5, 2, 3, 4, 0},
               {1.5, 4, 1, 4, 0}, {1.5, 99, 1, 4, 0}, {4.1, 1, -1, -1, -1}, {NAN, 1, -1, -1, -1}};
  for (const auto& c : cases) {
    // Preset to -1, so that the refused parameters 4.1 and NAN show that the range is left
    // untouched.
    int range[] = {-1, -1}, status = 0;
    EXPECT_EQ(nq_mvs_cv_rank(&layout, &c.t, 0, c.count, range, 0, &status), c.result) << c.t;
    EXPECT_EQ(status, c.result);
    EXPECT_EQ(range[0], c.first) << c.t;
    EXPECT_EQ(range[1], c.last) << c.t;
  }
  EXPECT_EQ(nq_mvs_clean(&layout), 0);
}

}  // namespace
