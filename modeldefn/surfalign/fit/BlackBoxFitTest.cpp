/*
 * Checks the fit of a black box with surfaces as sources, so that what the fit reports can be
 * compared with distances and angles measured apart from it. A case holds the settings;
 * constructing a Fitted runs the fit and keeps all its outputs. The helpers then search the
 * closest point on the other surface and compare places or normals there. The tests go through
 * tolerances, span counts, reported deviations, templates, closed shapes and failing input.
 */
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"

namespace surfalign::test {
namespace {

// The tests rely on the order of these fields: {2, 3, 4, kFitInterior, 2} means degrees 2 and 3, 4
// spans in both directions and 2 passes, with the default tolerance and no template.
struct Case {
  int degreeU = 3, degreeV = 3, spans = 1, mode = kFitInterior, passes = 8;
  double tolerance = 0.01;
  const nq_surface* like = nullptr;
};

struct Fitted {
  Fitted(nq_surface* source, const Case& c, zs_black_box_eval_fn evaluator = evaluateSurface)
      : result(zs_fit_black_box_srf(source, evaluator, c.like, c.degreeU, c.degreeV, c.spans,
                                    c.spans, 6, c.mode, c.passes, c.tolerance, kTenthOfADegree,
                                    status, deviation, angle, surface.address())) {}

  // `result` has to stay the last member. Members are initialised in the order of declaration, and
  // the call that initialises `result` writes into the others; declared earlier, it would have its
  // outputs reset by their own initialisers.
  OwnedSurface surface;
  int status[5] = {};
  double deviation[5], angle[4];
  int result;
};

// The foot on b of a's point. A fit has nearly the parameters of its source, so the search starts
// at the same ones; a wrong foot could only be farther off.
Vec footOf(const nq_surface* a, double u, double v, const nq_surface* b) {
  double P[3], uv[2] = {u, v};
  store(pointAt(a, u, v), P);
  // The search reads its start from `uv` and leaves the foot there.
  rma_clspt_srf(b, P, 10, uv);
  return {uv[0], uv[1], 0};
}

double strayAt(const nq_surface* a, double u, double v, const nq_surface* b) {
  const Vec foot = footOf(a, u, v, b);
  return distance(pointAt(a, u, v), pointAt(b, foot.x, foot.y));
}

// One-sided: points of a are measured to b, so parts of b that a doesn't reach go unnoticed.
// Swapping the arguments asks the other question.
double stray(const nq_surface* a, const nq_surface* b) {
  return largestOver([&](double u, double v) { return strayAt(a, u, v, b); });
}

// Largest sine between the normals along an edge of the fit and those of the source below them.
double angleAlong(int edge, const nq_surface* fitted, const nq_surface* source) {
  return largestAlong([&](double t) {
    // Edge 0 is v = 0, edge 1 is u = 1, edge 2 is v = 1 and edge 3 is u = 0, the numbering by
    // which the fit samples its edges.
    const double level = edge == 1 || edge == 2, u = edge % 2 ? level : t, v = edge % 2 ? t : level;
    const Vec foot = footOf(fitted, u, v, source);
    return sineOrUpright(normalAt(fitted, u, v), normalAt(source, foot.x, foot.y));
  });
}

TEST(BlackBoxFit, MeetsItsTolerancesAtEveryScale) {
  const double origin[3] = {};
  for (double scale : {0.01, 1.0, 30.0})
    for (int degree : {3, 5}) {
      SCOPED_TRACE(testing::Message() << scale << ", degree " << degree);
      const OwnedSurface source = surfaceLike(hill, 7, 2, 1);
      nq_scale(source, origin, scale);
      // The distance tolerance grows with the shape, from 1e-4 at scale 0.01 to 0.3 at scale 30.
      // The angle tolerance is a sine and has no scale.
      const Fitted fit(source, {.degreeU = degree, .degreeV = degree, .tolerance = 0.01 * scale});
      ASSERT_EQ(fit.result, 1);
      EXPECT_EQ(std::count(fit.status, fit.status + 5, 1), 5);
      EXPECT_LT(stray(fit.surface, source), 0.0101 * scale);
      for (int edge = 0; edge < 4; ++edge)
        EXPECT_LT(angleAlong(edge, fit.surface, source), 1.02 * kTenthOfADegree);
    }
}

TEST(BlackBoxFit, MeetsAFineToleranceBetweenItsFirstSamples) {
  const OwnedSurface source = copyOnUnitSquare(cylinder(100, 4, 50));
  const Fitted fit(source, {.mode = kBlendInterior, .passes = 12, .tolerance = 1e-5});
  // Only the four edges count here, because a blended inside isn't measured and its status says
  // nothing about the surface.
  EXPECT_EQ(std::count(fit.status, fit.status + 4, 1), 4);
  const auto offCircle = [&](double u) {
    const Vec point = pointAt(fit.surface, u, 0);
    return std::abs(std::hypot(point.x, point.y) - 100);
  };
  EXPECT_LT(largestAlong(offCircle), 1.1e-5);
}

// Smoothing that holds back the fit would show as spans that the shape doesn't need.
TEST(BlackBoxFit, MeetsAFineToleranceOnTheGivenSpans) {
  const OwnedSurface source = surfaceLike(hill, 9, 1, 1);
  const Fitted fit(source, {.degreeU = 5, .degreeV = 5, .spans = 12, .tolerance = 1e-6});
  EXPECT_EQ(std::count(fit.status, fit.status + 5, 1), 5);
  // Opposite edges are fitted on one working surface, so a span halved for either of them would
  // show in these counts.
  EXPECT_EQ(std::pair(fit.surface->nsu, fit.surface->nsv), std::pair(12, 12));
  EXPECT_LT(stray(fit.surface, source), 1e-6);
}

TEST(BlackBoxFit, ReportsWhatItsResultHas) {
  const OwnedSurface source = surfaceLike(hill, 7, 2, 1);
  // The cases take both ways of building the surface: the Boolean sum if both degrees are at least
  // 3 and nothing is pulled, else the Coons surface, whose edges are measured again after passes
  // or pulling.
  const Case cases[] = {{3, 3, 2, kFitInterior, 1}, {2, 3, 4, kFitInterior, 2},
                        {1, 1, 9, kFitInterior, 1}, {3, 3, 3, kPullInterior},
                        {2, 5, 3, kPullInterior},   {5, 2, 2, kBlendInterior, 2}};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.degreeU << " " << c.degreeV << " mode " << c.mode);
    const Fitted fit(source, c);
    ASSERT_EQ(fit.result, 1);
    EXPECT_EQ(std::pair(fit.surface->degu, fit.surface->degv), std::pair(c.degreeU, c.degreeV));
    for (int edge = 0; edge < 4; ++edge)
      EXPECT_NEAR(fit.angle[edge], angleAlong(edge, fit.surface, source), 0.2 * fit.angle[edge]);
    // A blended inside reports a deviation of 0 without being measured, so the largest reported
    // number needn't cover the whole surface.
    if (c.mode == kBlendInterior) continue;
    const double reported = *std::max_element(fit.deviation, fit.deviation + 5);
    EXPECT_NEAR(reported, stray(source, fit.surface), 0.3 * reported);
  }
}

TEST(BlackBoxFit, MeasuresBetweenItsSamples) {
  const auto ripple = [](double u, double v) {
    // The wave has the same length both ways: 18 / 100 and 14.4 / 80 are both 0.18 per unit of
    // length, or about 35 units per wave.
    return Vec(100 * u, 80 * v, std::sin(18 * u) * std::cos(14.4 * v));
  };
  const OwnedSurface source = surfaceLike(ripple, 3, 40, 40);
  const Fitted fit(source, {.spans = 8, .passes = 1});
  const double found = stray(source, fit.surface);
  // The report may err only upwards, by less than a tenth: a lower one would mean that a peak
  // between the samples was missed.
  EXPECT_GT(fit.deviation[4], found);
  EXPECT_LT(fit.deviation[4], 1.1 * found);
}

TEST(BlackBoxFit, ReproducesItsTemplate) {
  const OwnedSurface source = surfaceLike(hill, 5, 3, 2);
  nq_srf_add_knu(0.4, 3, source, NQ_tol_knot);
  for (int mode : {kFitInterior, kPullInterior}) {
    // The template overrides the default degree 3 and single span, and the 6 samples per span take
    // effect only with it.
    const Fitted fit(source, {.mode = mode, .like = source});
    // Three spans and three added knots make 6 in u, as repeated knots count as spans of no
    // length; v keeps its 2.
    EXPECT_EQ(std::pair(fit.surface->nsu, fit.surface->nsv), std::pair(6, 2));
    EXPECT_LT(shapes::distance(source.get(), fit.surface.get()),
              mode == kFitInterior ? 1e-3 : 1e-9);
  }
}

TEST(BlackBoxFit, TemplateOfBezierPieces) {
  const OwnedSurface source = surfaceLike(hill, 8, 1, 1);
  // The repeated knot puts spans without length into the layout, which the sampling and the fit
  // have to get past.
  nq_srf_add_knu(0.4, 7, source, NQ_tol_knot);
  const Fitted fit(source, {.like = source});
  EXPECT_LT(shapes::distance(source.get(), fit.surface.get()), 1e-3);
}

TEST(BlackBoxFit, ClosedSurfacesAndPoles) {
  const double centre[3] = {}, axis[3] = {0, 0, 1};
  for (nq_surface* shape :
       {nq_srf_sph(centre, 10, nullptr), nq_srf_tor(centre, axis, 10, 3, nullptr)}) {
    const OwnedSurface source = copyOnUnitSquare(OwnedSurface(shape));
    for (int mode : {kFitInterior, kPullInterior}) {
      const Fitted fit(source, {.spans = 24, .mode = mode, .passes = 1});
      // Both directions are needed: a fit that covered half the sphere would lie close to it
      // everywhere and fail only the second check.
      EXPECT_LT(stray(fit.surface, source), 0.01);
      EXPECT_LT(stray(source, fit.surface), 0.01);
      EXPECT_EQ(nq_q_srf_clsd_v(fit.surface), 1);
    }
  }
}

TEST(BlackBoxFit, WithoutPassesOrWithAFailingEvaluator) {
  const OwnedSurface source = surfaceLike(hill, 3, 1, 1);
  const Fitted patch(source, {.mode = kBlendInterior, .passes = 0});
  // One bicubic span has 16 control points, and the point, two slopes and twist at each of four
  // corners fix them all. The starting patch therefore is the source, even without a pass.
  EXPECT_LT(shapes::distance(source.get(), patch.surface.get()), 1e-12);
  EXPECT_EQ(patch.deviation[2], -1);
  EXPECT_EQ(patch.status[2], 0);

  const auto holed = [](void* data, double u, double v, double* P, double* Pu, double* Pv,
                        double* Puv) {
    // The hole has radius 0.2 about the middle, so no edge sample falls into it and only the
    // inside meets failures.
    return std::hypot(u - 0.5, v - 0.5) < 0.2 ? -1 : evaluateSurface(data, u, v, P, Pu, Pv, Puv);
  };
  const Fitted failed(source, {.spans = 3}, holed);
  EXPECT_EQ(failed.result, 0);
  // One failed call is remembered for the whole box, so even the edges, which were sampled without
  // trouble, get status 0.
  EXPECT_EQ(std::count(failed.status, failed.status + 5, 1), 0);
  EXPECT_EQ(Fitted(source, {}, nullptr).result, 0);
}

}  // namespace
}  // namespace surfalign::test
