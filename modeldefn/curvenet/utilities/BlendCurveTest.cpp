#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/BlendCurve.h"

namespace krModeling::test {
namespace {

using nqv::evaluate;
using nqv::pointAt;
using nqv::store;

void place(Blend_Geom_Curve& blend, const std::vector<Vector>& positions) {
  blend.allocPoints(int(positions.size()));
  for (int i = 0; i < blend.numPoints; ++i) store(positions[i], blend.points[i].position);
}

// The power of the step with which the start of the curve leaves a shape: order + 1 for a contact
// of that order.
template <class Shape>
double leavingPower(const nq_spline* curve, const Shape* shape, double step) {
  return std::log2(distanceTo(shape, pointAt(curve, 2 * step)) /
                   distanceTo(shape, pointAt(curve, step)));
}

TEST(BlendCurve, TwoTangentVectorsGiveOneSpan) {
  for (int degree : {3, 5}) {
    Blend_Geom_Curve blend;
    blend.degree = degree;
    place(blend, {{0, 0, 0}, {3, 4, 0}});
    const Vector tangents[] = {{1, 0, 0}, {0, 0, 2}};
    for (int i : {0, 1}) {
      blend.points[i].tangentMode = BlendPoint::kTangentVector;
      store(tangents[i], blend.points[i].tangent);
    }
    const OwnedSpline curve(blend.calculate());
    ASSERT_TRUE(curve);
    EXPECT_EQ(curve->n, 1);
    for (int i : {0, 1}) EXPECT_LT(distance(evaluate(curve, 5 * i).derivative, tangents[i]), 1e-9);
  }
}

TEST(BlendCurve, ADirectionAcrossTheChordBendsTheCurve) {
  for (int uniform : {0, 1})
    for (double along : {0.0, 0.02}) {
      Blend_Geom_Curve blend;
      blend.uniformParams = uniform;
      place(blend, {{0, 0, 0}, {10, 0, 0}});
      for (int i : {0, 1}) {
        blend.points[i].tangentMode = BlendPoint::kTangentDirection;
        store({along, i ? -1.0 : 1.0, 0}, blend.points[i].tangent);
      }
      const OwnedSpline curve(blend.calculate());
      ASSERT_TRUE(curve);
      EXPECT_GT(at(curve, 0.5).y, 2);
      EXPECT_LT(degreesBetween(evaluate(curve, 0).derivative, {along, 1, 0}), 1e-6);
    }
}

// At any size, though the weights of the fairness favour loops where the points are near. Curves of
// the third degree have no handles here.
TEST(BlendCurve, LeadsOnFromTheEndsOfItsCurvesWithoutALoop) {
  for (const auto& [size, degree] : {std::pair(0.01, 1), {1.0, 1}, {100.0, 1}, {1.0, 3}})
    for (int order : {1, 2, 3})
      for (const auto& [first, last] :
           {std::pair(0.9, 0.6), {1.6, -1.44}, {2.4, 0.7}, {2.9, 2.8}}) {
        SCOPED_TRACE(testing::Message() << size << " " << order << " " << first);
        const Vector out[] = {{std::cos(first), std::sin(first), 0},
                              {std::cos(last), std::sin(last), 0}};
        const OwnedSpline lines[] = {
            curveLike([&](double t) { return size * (std::round(t) - 1) * out[0]; }, degree, 1),
            curveLike([&](double t) { return size * (Vector(1, 0, 0) + std::round(t) * out[1]); },
                      degree, 1)};
        Blend_Geom_Curve blend;
        place(blend, {{0, 0, 0}, {size, 0, 0}});
        for (int i : {0, 1}) {
          BlendPoint& end = blend.points[i];
          end.kind = BlendPoint::kAttached;
          end.order = order;
          end.curve = lines[i];
          end.curveParam = 1 - i;
        }
        const OwnedSpline curve(blend.calculate());
        ASSERT_TRUE(curve);
        EXPECT_LT(nq_len_bs(curve, 0, nullptr), 3 * size);
        const double ends[] = {*curve->first->kn, *curve->end->kn};
        for (int i : {0, 1})
          EXPECT_LT(distance(nqv::unit(evaluate(curve, ends[i]).derivative), out[i]), 1e-6);
      }
}

TEST(BlendCurve, KnotsFollowPointsAndSettings) {
  const struct {
    int divisions, uniform, spans;
    double param;
  } cases[] = {{1, 0, 3, 3}, {10, 0, 18, 3}, {1, 1, 3, 1.5}};
  for (const auto& c : cases) {
    Blend_Geom_Curve blend;
    blend.spanDivisions = c.divisions;
    blend.uniformParams = c.uniform;
    place(blend, {{0, 0, 0}, {3, 0, 0}, {3, 6, 0}});
    BlendPoint& middle = blend.points[1];
    middle.tangentMode = BlendPoint::kTangentDirection;
    store({1, 1, 0}, middle.tangent);
    const OwnedSpline curve(blend.calculate());
    ASSERT_TRUE(curve);
    EXPECT_EQ(curve->n, c.spans);
    EXPECT_EQ(middle.param, c.param);
    if (c.spans == 3 && !c.uniform) {
      EXPECT_EQ(nqv::breaksOf(curve), (std::vector<double>{0, 2, 5, 9}));
    }
    EXPECT_LT(distance(pointAt(curve, middle.param), {3, 0, 0}), 1e-9);
    EXPECT_LT(degreesBetween(evaluate(curve, middle.param).derivative, {1, 1, 0}), 1e-6);
  }
}

TEST(BlendCurve, NearPointsAreMovedApartAndBadChainsRefused) {
  Blend_Geom_Curve blend;
  place(blend, {{0, 0, 0}, {10, 0, 0}, {10.005, 0, 0}, {20, 0, 0}});
  EXPECT_TRUE(OwnedSpline(blend.calculate()));
  EXPECT_EQ(blend.points[1].param, 10);
  EXPECT_NEAR(blend.points[3].param, 20 + 0.02 / 3, 1e-12);
  blend.points[2].tangentMode = 4;
  EXPECT_FALSE(blend.calculate());
  for (int count : {0, 1, 3}) {
    blend.allocPoints(count);
    EXPECT_FALSE(blend.calculate());
  }
}

TEST(BlendCurve, LeavesACurveWithTheOrderAskedFor) {
  const OwnedSpline target = curveLike(wave, 7, 1);
  for (int order = 1; order <= 5; ++order) {
    Blend_Geom_Curve blend;
    blend.degree = 7;
    place(blend, {pointAt(target, 0.2), {90, 40, 30}});
    BlendPoint& start = blend.points[0];
    start.kind = BlendPoint::kAttached;
    start.order = order;
    start.curve = target;
    start.curveParam = 0.2;
    start.adjust[3] = 1e-5, start.adjust[4] = 1e-6;
    const OwnedSpline curve(blend.calculate());
    ASSERT_TRUE(curve) << order;
    EXPECT_NEAR(leavingPower(curve, target.get(), 0.3), order + 1, 0.3);
  }
}

TEST(BlendCurve, LeavesASurfaceInEveryMode) {
  const OwnedSurface surface = surfaceLike(hill, 5, 1, 1);
  const shapes::Spline uvCurve = shapes::bezier(2, {{0.3, 0.4}, {0.6, 0.5}, {0.7, 0.9}});
  const Vector along = evaluate(surface, 0.3, 0.4, 1).Su, aside = cross(along, Vector(0, 0.2, 1));
  const struct {
    int surfaceMode, tangentMode;
    nq_spline* uvCurve;
  } cases[] = {{1, 1, uvCurve}, {1, 2, nullptr}, {2, 2, nullptr}, {3, 2, nullptr}, {2, 1, nullptr}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Blend_Geom_Curve blend;
    place(blend, {pointAt(surface, 0.3, 0.4), {90, 50, 40}});
    BlendPoint& start = blend.points[0];
    start.kind = BlendPoint::kAttached;
    start.order = 3;
    start.surface = surface, start.u = 0.3, start.v = 0.4;
    start.surfaceMode = c.surfaceMode, start.tangentMode = c.tangentMode, start.uvCurve = c.uvCurve;
    store(along, start.tangent);
    store(1e6 * aside, start.planeNormal);
    const OwnedSpline curve(blend.calculate());
    ASSERT_TRUE(curve);
    EXPECT_EQ(start.order, 3);
    EXPECT_NEAR(leavingPower(curve, surface.get(), 0.3), 4, 0.3);
    const Vector bend(start.targetDerivs[2]);
    if (c.surfaceMode == BlendPoint::kGeodesic) {
      EXPECT_LT(cross(bend, Vector(start.surfaceNormal)).length(), 1e-12);
    } else if (c.surfaceMode == BlendPoint::kPlaneSection) {
      EXPECT_NEAR(bend * aside, 0, 1e-12);
      store(along + aside, start.planeNormal);
      EXPECT_TRUE(OwnedSpline(blend.calculate()));
      EXPECT_EQ(start.order, 0);
    }
  }
}

}  // namespace
}  // namespace krModeling::test
