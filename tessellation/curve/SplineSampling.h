#pragma once

#include <functional>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "tessellation/curve/splineWrapper.h"

// Points of a curve with their parameters, from its start to its end. All samplers replace what
// their outputs hold, and fail only for a spline without spans or with more than 3 dimensions.
namespace krTess {

// What an adaptive subdivision makes of a piece.
enum class SplitVerdict {
  Refine,  // a tolerance is violated: split, and keep the middle
  Accept,  // final
  Probe,   // split to look closer; the middle is kept only if something is found
};

// How often a span may be halved. Splits at knots don't count: however many spans there are, each
// of them is looked at.
inline constexpr int kMaxSpanHalvings = 14;

// As many points as the tolerances need. Also gives the curve's breaks.
bool tesselate_spline_adaptive(const splineWrapper& curve, const TessellationProperties& properties,
                               kr::vector<krLinear::Point>& points, kr::vector<double>& parameters,
                               kr::vector<double>& knots, kr::vector<int>& multiplicities);
bool tesselate_spline_adaptive(const krNQ::nqCompactSpline& curve,
                               const TessellationProperties& properties,
                               kr::vector<krLinear::Point>& points, kr::vector<double>& parameters,
                               kr::vector<double>& knots, kr::vector<int>& multiplicities);

// `count` points, ends included, over the whole domain, on each span, or between each two kinks.
bool sample_spline_fixed_domain(const splineWrapper& curve, int count,
                                kr::vector<krLinear::Point>& points,
                                kr::vector<double>& parameters);
bool sample_spline_fixed_domain(const krNQ::nqCompactSpline& curve, int count,
                                kr::vector<krLinear::Point>& points,
                                kr::vector<double>& parameters);
bool sample_spline_fixed_span(const splineWrapper& curve, int count,
                              kr::vector<krLinear::Point>& points, kr::vector<double>& parameters);
bool sample_spline_fixed_span(const krNQ::nqCompactSpline& curve, int count,
                              kr::vector<krLinear::Point>& points, kr::vector<double>& parameters);
bool sample_spline_G1_breaks(const krNQ::nqCompactSpline& curve, int count,
                             kr::vector<krLinear::Point>& points, kr::vector<double>& parameters);

// Adds the points as one more line strip, with (parameter, 0) as uvs.
bool appendCurveStrip(krGeom::CompactMesh& mesh, const kr::vector<krLinear::Point>& points,
                      const kr::vector<double>& parameters);

// ---- Shared with the fixed sampling of surfaces

// Counts come from model files: they are lowered until a curve or a grid has no more samples.
inline constexpr int kMaxFixedSamples = 4'000'000;

// At least 2, and 4 for a single interval that may be curved.
int minimumSampleCount(int degree, bool rational, const kr::vector<double>& breaks, int count);
// The breaks with count - 2 evenly spaced values between each two, fewer in tiny intervals.
kr::vector<double> fixedParameters(const kr::vector<double>& breaks, int count);
// Do the tangents from both sides of t agree within one degree?
bool isTangentContinuous(const splineWrapper& curve, double t);
// The ends of the curve and those knots of full multiplicity that are not smooth.
kr::vector<double> tangentBreaks(const splineWrapper& curve,
                                 const std::function<bool(double)>& isSmoothAt);

}  // namespace krTess
