/*
 * Checks where curve samples fall, how far their chords stray from the curve, and who owns the
 * resulting records. Some tests go through TesselateCurve, while others call the sampling
 * functions directly to get at points and parameters. The last test compares the derivatives of
 * four kinds of curves on surfaces with difference quotients.
 */
#include <gtest/gtest.h>

#include <climits>

#include "krLinear/operations.h"
#include "tessellation/TesselateCurve.h"
#include "tessellation/TestShells.h"
#include "tessellation/curve/SplineSampling.h"

namespace krTess {
namespace {

using namespace test;
using krNQ::nqCompactSpline;

TEST(TesselateCurve, PlacesSamplesAsAsked) {
  const nqCompactSpline line = spline(1, {0, 1}, {{0, 0}, {1, 0}});
  // The control points are uneven but on one line: parameter 0.5 falls at x = 2.25 and not at 4.5.
  // Such a shift along the chord must not count as deviation.
  const nqCompactSpline straight = spline(3, {0, 1}, {{0, 0}, {1, 0}, {2, 0}, {9, 0}});
  // At parameter 0.5 the curve is at y = 0, right on its chord, but at 0.25 it is at y = 0.28.
  // Looking at the middle alone would take it for straight.
  const nqCompactSpline wave = spline(3, {0, 1}, {{0, 0}, {1, 1}, {2, -1}, {3, 0}});
  const nqCompactSpline arch = spline(2, {0, 1}, {{0, 0}, {1, 1}, {2, 0}});
  // Smooth at 1, with a kink at 2.
  const nqCompactSpline kinked = spline(1, {0, 1, 2, 4}, {{0, 0}, {1, 0}, {2, 0}, {2, 2}}, 2);
  TessellationProperties shortChords = adaptive(-1), longChords = adaptive(1e-9);
  // The line is 1 long, so halving gives chords of 0.5, still above 0.3, and then of 0.25.
  shortChords.setMaxChordLength(0.3);
  // The two halves of the arch have chords of 1.12. Quarters would have 0.63 and 0.52, below this
  // minimum, so division ends at the halves in spite of the tiny deviation.
  longChords.setMinChordLength(0.9);
  TessellationProperties halved = adaptive(0.1), quartered = halved;
  halved.setMinSubdivisions(1);
  quartered.setMinSubdivisions(2);
  // The kinked curve has the spans 0 to 1, 1 to 2 and 2 to 4, but just two smooth pieces, 0 to 2
  // and 2 to 4. Five samples a piece thus make nine in all and three a span make seven, since
  // neighbours share their ends.
  const struct {
    const char* name;
    const nqCompactSpline& curve;
    TessellationProperties properties;
    std::vector<double> parameters;
  } cases[] = {
      {"straight", straight, adaptive(0.01, 1), {0, 1}},
      {"wave with its middle on the chord", wave, adaptive(0.1), {0, .25, .5, .75, 1}},
      {"wave that is halved at least once", wave, halved, {0, .25, .5, .75, 1}},
      {"straight, in at least four parts", straight, quartered, {0, .25, .5, .75, 1}},
      {"kink", kinked, adaptive(-1, 10), {0, 1, 2, 4}},
      {"maximum chord", line, shortChords, {0, .25, .5, .75, 1}},
      {"minimum chord", arch, longChords, {0, .5, 1}},
      {"domain", kinked, fixed(1, 3), {0, 2, 4}},
      {"too few for a line", line, fixed(1, 1), {0, 1}},
      {"smooth pieces", kinked, fixed(2, 5), {0, .5, 1, 1.5, 2, 2.5, 3, 3.5, 4}},
      {"spans", kinked, fixed(3, 3), {0, .5, 1, 1.5, 2, 3, 4}},
      {"knots", kinked, fixed(4, 9), {0, 1, 2, 4}},
  };
  for (const auto& c : cases) {
    TesselateCurve tessellator(c.curve, c.properties);
    ASSERT_TRUE(tessellator.compute()) << c.name;
    std::vector<double> parameters;
    for (const CurveVertex& vertex : *tessellator.getCurveData()[0])
      parameters.push_back(vertex.parameter);
    // Exact comparison works because the expected parameters are all binary fractions.
    EXPECT_EQ(parameters, c.parameters) << c.name;
  }
}

TEST(TesselateCurve, CircleKeepsTheDeviation) {
  const nqCompactSpline ring(krNQ::NQSharedHandle<nq_spline>(circle({0, 0}, 2, 3)).get());
  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters, knots;
  kr::vector<int> multiplicities;
  tesselate_spline_adaptive(ring, adaptive(1e-3), points, parameters, knots, multiplicities);
  EXPECT_LT(distance(points.front(), points.back()), 1e-12);
  for (int i = 1; i < points.size(); ++i) {
    // The circle has radius 2 around the origin, so what the middle of a chord lacks of that is
    // its sag.
    const double sag = 2 - combine(points[i - 1], points[i]).asVector().length();
    EXPECT_LT(sag, 1.01e-3);
    // Guards against needless division. Halving an arc about quarters its sag, so chords that are
    // just fine enough stay well above this.
    EXPECT_GT(sag, 1e-4);
  }
}

// Its middle is within the deviation, and so is that of each half.
TEST(TesselateCurve, OneThatTurnsFromSideToSideKeepsTheDeviation) {
  const nqCompactSpline wave = spline(3, {0, 1}, {{70, 0}, {40, 30}, {40, 60}, {30, 90}});
  const nqSplineWrapper curve(wave);
  for (double deviation : {0.1, 0.02, 0.01}) {
    kr::vector<krLinear::Point> points;
    kr::vector<double> parameters, knots;
    kr::vector<int> multiplicities;
    tesselate_spline_adaptive(wave, adaptive(deviation), points, parameters, knots, multiplicities);
    for (int i = 1; i < points.size(); ++i) {
      // The quarter points are measured too, since a curve that changes sides can cross its chord
      // near the middle.
      for (double share : {0.25, 0.5, 0.75}) {
        krLinear::Point p;
        curve.eval(std::lerp(parameters[i - 1], parameters[i], share), p);
        // Bounded to 0 and 1, the projection stays on the chord itself instead of running on along
        // its line.
        const krLinear::ParamLine chord(points[i - 1], points[i]);
        EXPECT_LT(distance(p, chord.projectBounded(p, 0, 1)), deviation);
      }
    }
  }
}

TEST(TesselateCurve, HugeCountsAndEmptyCurves) {
  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters;
  // The sampler has to limit the count by itself: on this short domain 11 points are expected, not
  // INT_MAX.
  sample_spline_fixed_domain(spline(1, {0, 3.1e-5}, {{0, 0}, {1, 0}}), INT_MAX, points, parameters);
  EXPECT_EQ(points.size(), 11);
  for (int type = 1; type <= 5; ++type) EXPECT_FALSE(TesselateCurve({}, fixed(type, 3)).compute());
  const TessellationProperties off(TessellationProperties::kTessellationOff);
  EXPECT_FALSE(TesselateCurve(spline(1, {0, 1}, {{0, 0}, {1, 0}}), off).compute());
}

TEST(TesselateCurve, DataOutlivesItAndMakesTheSameMesh) {
  std::unique_ptr<const CurveData> data;
  {
    TesselateCurve tessellator(spline(1, {0, 1}, {{0, 0}, {4, 2}}), fixed(1, 3));
    tessellator.compute();
    // A second run adds a second strip, so that the records hold more than one.
    tessellator.compute();
    data.reset(&tessellator.getCurveData());
    // Has to happen before the block ends, or the destructor would delete what the unique_ptr now
    // owns as well.
    tessellator.releaseCurveData();
  }
  const std::unique_ptr<CurveData> copy(data->clone());
  const kr::Reference<krGeom::CompactMesh> mesh = createMesh(copy.get());
  ASSERT_EQ(mesh->getNumLineStrips(), 2);
  // Each strip has three samples, so index 4 is the middle of the second one, halfway from (0, 0)
  // to (4, 2).
  EXPECT_EQ(mesh->getLineStripPoints()[4], 4);
  EXPECT_EQ(mesh->getVertices()[4].asPoint(), krLinear::Point(2, 1, 0));
  const CurveData empty;
  EXPECT_EQ(createMesh(&empty), nullptr);
}

TEST(splineWrapper, DerivativesOnSurfacesAreThoseOfTheCurve) {
  const krNQ::nqCompactSurface surface = compact(torus(1, 0.3));
  const nqCompactSpline path = spline(2, {0, 1}, {{0.1, 0.1}, {0.9, 0.2}, {0.4, 0.8}}, 2);
  const uvSplineWrapper onSurface(path, surface);
  const srfIsoSplineWrapper alongU(surface, 0, 0.4), alongV(surface, 1, 0.4);
  const srfDiagonalSplineWrapper diagonal(surface);
  for (const splineWrapper* curve :
       std::initializer_list<const splineWrapper*>{&onSurface, &alongU, &alongV, &diagonal}) {
    krLinear::Point point, next;
    krLinear::Vector derivative;
    curve->evalDerivative(0.3, true, point, derivative);
    // A forward difference with a step of 1e-7 stands in for the true derivative; its own error is
    // far below the 1e-4 allowed.
    curve->eval(0.3 + 1e-7, next);
    EXPECT_LT(((next - point) / 1e-7 - derivative).length(), 1e-4);
  }
}

}  // namespace
}  // namespace krTess
