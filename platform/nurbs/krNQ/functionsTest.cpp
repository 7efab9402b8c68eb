#include <numbers>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "nq/TestShapes.h"

namespace {

using namespace krNQ;
using krLinear::Normal;
using krLinear::Plane;
using krLinear::Point;
using krLinear::Vector;
using shapes::Owned;

nqCompactSpline polyline(const std::vector<Point>& points) {
  nqCompactSpline c(int(points.size()) - 1, 1, 0, 3, false);
  for (int i = -1; i <= c.n + 1; ++i) c.knots[i] = std::clamp(i, 0, c.n);
  for (size_t i = 0; i < points.size(); ++i) std::copy_n(&points[i].x, 3, c.cvs + 3 * i);
  return c;
}

TEST(NQSharedHandle, LastOneDeletesUnlessReleased) {
  NQSharedHandle<nq_spline> a(shapes::spline({3, 2, 1, 0, 0}).release()), b = a, none(nullptr);
  EXPECT_TRUE(a == b);
  EXPECT_FALSE(none);
  a = none;
  EXPECT_EQ(b->deg, 3);
  nq_spline* raw = b.release();
  EXPECT_FALSE(b);
  nqDelete(raw);
  EXPECT_EQ(raw, nullptr);
}

TEST(krNQ, EvaluateAndClosestPoint) {
  const double C[3] = {0, 0, 1}, N[3] = {0, 0, 1}, S[3] = {1, 0, 1};
  Owned<nq_spline> circle(nq_bs_carc_ang(C, N, 2, S, 0, 3, 3));
  const nqCompactSpline c(circle);
  Point P, Q;
  Vector T, K;
  krLinear::Range1d range;
  ASSERT_EQ(domain(c, range), 0);
  EXPECT_EQ(evaluate(c, range.mid(), P, T, K), 0);
  EXPECT_NEAR((P - Point(0, 0, 1)).length(), 2, 1e-14);
  EXPECT_NEAR(T * (P - Point(0, 0, 1)), 0, 1e-13);
  double t, raw;
  EXPECT_EQ(closestPoint(c, P + (P - Point(0, 0, 1)) * 3, t), 0);
  EXPECT_NEAR(t, range.mid(), 1e-8);
  EXPECT_EQ(closestPoint(circle.operator+(), P, raw), 0);
  EXPECT_EQ(evaluate(circle.operator+(), raw, Q), 0);
  EXPECT_LE((P - Q).length(), 1e-8);

  const Point before = P;
  EXPECT_EQ(evaluate(static_cast<const nq_spline*>(nullptr), 0, P), -1);
  EXPECT_EQ(evaluate(nqCompactSpline(), 0, P), -1);
  Normal normal;
  EXPECT_EQ(evaluate(static_cast<const nq_face*>(nullptr), 0, 0, P, normal), -1);
  EXPECT_EQ(P, before);
}

TEST(krNQ, TrimKeepsParameters) {
  const nqCompactSpline c(shapes::spline({3, 5, 1, 1, 0}));
  double t0, t1;
  c.getDomain(t0, t1);
  const struct {
    const char* name;
    double a, b;
    bool done, changed;
  } cases[] = {{"covers", t0 - 1, t1, true, false},
               {"inner", t0 + 0.5, t1 - 0.7, true, true},
               {"start", t0 - 1, t0 + 1, true, true},
               {"upside down", t1, t0, false, false},
               {"too short", t0 + 1, t0 + 1 + 1e-10, false, false},
               {"outside", t1 + 1, t1 + 2, false, false}};
  for (const auto& k : cases) {
    nqCompactSpline part = c;
    bool changed = !k.changed;
    EXPECT_EQ(trim(part, k.a, k.b, changed), k.done) << k.name;
    EXPECT_EQ(changed, k.changed) << k.name;
    double a, b;
    part.getDomain(a, b);
    EXPECT_EQ(a, k.changed ? std::max(t0, k.a) : t0) << k.name;
    EXPECT_EQ(b, k.changed ? std::min(t1, k.b) : t1) << k.name;
    Point P, Q;
    evaluate(c, 0.5 * (a + b), P);
    evaluate(part, 0.5 * (a + b), Q);
    EXPECT_LE((P - Q).length(), 1e-12) << k.name;
  }
}

TEST(krNQ, ChangesKeepTheShape) {
  for (const shapes::Layout& k : shapes::layouts()) {
    const nqCompactSpline c(shapes::spline(k));
    nqCompactSpline changed = c;
    reverse(changed);
    reparameterise(changed, 2, 5);
    raiseDegree(changed, k.deg + 2);
    raiseDegree(changed, 1);
    EXPECT_EQ(changed.deg, k.deg + 2);
    const krLinear::AffineMatrix m =
        krLinear::AffineMatrix().translate(1, 2, 3).rotate(1, Normal(1, 2, 2)).scale(2);
    transform(changed, m);
    double t0, t1;
    c.getDomain(t0, t1);
    for (int i = 0; i <= 20; ++i) {
      Point P, Q;
      evaluate(c, t0 + i * (t1 - t0) / 20, P);
      EXPECT_EQ(evaluate(changed, 5 - 3 * i / 20.0, Q), 0);
      EXPECT_LE((P * m - Q).length(), 1e-9) << shapes::name(k);
    }
  }
  const NQSharedHandle<nq_spline> s(shapes::spline({3, 3, 1, 1, 0}).release());
  const krLinear::AffineMatrix m = krLinear::AffineMatrix().translate(1, 2, 3).rotateX(1);
  const NQSharedHandle<nq_spline> moved = copySpline(s, m);
  Point P, Q;
  evaluate(s.get(), 1.5, P);
  evaluate(moved.get(), 1.5, Q);
  EXPECT_LE((P * m - Q).length(), 1e-13);
}

TEST(krNQ, PlanarStraightOrNeither) {
  const Vector n(1, 2, 2);
  const auto lift = [&](double x, double y, double z) {
    const Vector u(0, 1, -1), v = cross(n, u);
    return Point(3, 4, 5) + u * x + v * y + n * z;
  };
  const struct {
    std::vector<Point> points;
    int answer;
  } cases[] = {{{lift(0, 0, 0), lift(1, 1, 0), lift(2, 2, 0)}, 1},
               {{lift(0, 0, 0), lift(4, 0, 0), lift(2, 2, 0), lift(0, 1, 0)}, 2},
               {{lift(0, 0, 0), lift(4, 0, 0), lift(2, 2, 0), lift(0, 1, 1)}, 3},
               {{lift(0, 0, 0), lift(0, 0, 0)}, 0}};
  for (const auto& k : cases) {
    const nqCompactSpline c = polyline(k.points);
    Plane plane;
    krLinear::ParamLine line;
    EXPECT_EQ(isPlanar(NQSharedHandle<nq_spline>(c.toNQ()).get(), plane, 1e-6), k.answer);
    if (k.answer == 2) {
      EXPECT_NEAR(std::abs(plane.normal * n.normalized()), 1, 1e-12);
      EXPECT_NEAR(plane.eval(k.points[1]), 0, 1e-12);
    }
    EXPECT_EQ(isStraight(c, line), k.answer == 1);
    if (k.answer == 1) {
      EXPECT_NEAR(plane.normal * (k.points[2] - k.points[0]).normalized(), 1, 1e-12);
      EXPECT_LE((line.eval(1) - k.points[2]).length(), 1e-14);
    }
  }
}

TEST(krNQ, KnotsAndCoordinates) {
  const nqCompactSpline c = polyline({{0, 1, 5}, {1, 1, 4}, {2, 1, 4}, {3, 1, 6}});
  EXPECT_TRUE(isSplineISO(c, 1, 0));
  EXPECT_FALSE(isSplineISO(c, 0, 1e-6));
  EXPECT_EQ(isSplineMonotonic(c, 0), 1);
  EXPECT_EQ(isSplineMonotonic(c, 2), 0);
  EXPECT_TRUE(hasMultipleEndKnots(c));
  EXPECT_FALSE(hasMultipleEndKnots(nqCompactSpline(shapes::spline({3, 5, 1, 0, 2}))));
  kr::vector<double> values;
  kr::vector<int> mults;
  get_knot_mult_array(c.knots - 1, c.getNumKnots(), mults, values);
  EXPECT_EQ(values.size(), 4);
  EXPECT_EQ(mults[0], 2);
  EXPECT_EQ(mults[1], 1);
  getKnotMults(c, values, mults);
  EXPECT_EQ(mults[0], 1);
  EXPECT_EQ(numNonTrivialSpans(c), 3);
}

TEST(krNQ, SurfaceLengthsAndAlmostPoles) {
  const double O[3] = {}, X[3] = {2, 0, 0}, Y[3] = {0, 6, 0};
  nqCompactSurface s(Owned<nq_surface>(nq_srf_pln(O, X, Y)));
  reparameterise(s, 0, 4, 0, 1);
  double lu, lv;
  EXPECT_TRUE(findApproximateSurfaceUVLength(s, lu, lv));
  EXPECT_EQ(lu, 2);
  EXPECT_EQ(lv, 6);
  findGoodSurfaceUVParamScale(s, lu, lv);
  EXPECT_EQ(lu, 0.5);
  EXPECT_EQ(lv, 6);
  EXPECT_FALSE(findApproximateSurfaceUVLength(nqCompactSurface(), lu, lv));

  EXPECT_FALSE(adjustSrfEdgeAlmostPoles(s, 0.1));
  s.cvs[s.strideU] = 0.01;  // the edge v = 0 is short now
  EXPECT_TRUE(adjustSrfEdgeAlmostPoles(s, 0.1));
  EXPECT_FALSE(adjustSrfEdgeAlmostPoles(s, 0.1));
  EXPECT_TRUE(s.atPole(1, 0));
}

TEST(krNQ, ProjectorFindsClosestPointsOfATorus) {
  const double C[3] = {}, Z[3] = {0, 0, 1};
  int err = 0;
  const nqCompactSurface torus(Owned<nq_surface>(nq_srf_tor(C, Z, 3, 1, &err)));
  nqCompactSurfacePointProjector projector(torus), near(torus);
  near.setMaxDistance(0.5);
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    const auto coordinate = [&] { return random() / 4294967296.0 * 10 - 5; };
    const Point P(coordinate(), coordinate(), coordinate());
    const double distance = std::abs(std::hypot(std::hypot(P.x, P.y) - 3, P.z) - 1);
    krLinear::Point2 uv;
    Point Q;
    ASSERT_TRUE(projector.project(P, uv.x, uv.y));
    torus.eval(uv.x, uv.y, &Q.x);
    EXPECT_NEAR((P - Q).length(), distance, 1e-8);
    EXPECT_EQ(near.project(P, uv.x, uv.y), distance <= 0.5);

    double start[2] = {uv.x + 0.01, uv.y + 0.01};
    EXPECT_TRUE(newtonIterationSrfProjection(torus, nullptr, &P.x, start));
    torus.eval(start[0], start[1], &Q.x);
    EXPECT_NEAR((P - Q).length(), distance, 1e-8);
  }
}

TEST(krNQ, Roots) {
  struct Cubic : nqCompactSplineProjectEvaluator {
    double eval(double t) override { return ++calls, t * t * t - 1000; }
    int calls = 0;
  } cubic;
  double a = 0, b = 1;
  int status = 5;
  EXPECT_EQ(evalSplineProjectionBrents(cubic, a, b, 1e-16, status), b);
  EXPECT_EQ(status, 1);
  evalSplineProjectionDomain(cubic, a, b);
  EXPECT_NEAR(evalSplineProjectionBrents(cubic, a, b, 1e-16, status), 10, 1e-14);
  EXPECT_EQ(status, 0);
  EXPECT_LT(cubic.calls, 40);
}

}  // namespace
