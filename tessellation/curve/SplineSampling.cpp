// Adaptive sampling is recursive bisection: at the middle knot while a piece has several spans,
// then at the middle parameter. Each middle is evaluated once, so the time is linear in the knots
// and the points.
#include "tessellation/curve/SplineSampling.h"

#include <algorithm>
#include <cmath>

#include "krLinear/solve.h"

namespace krTess {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// Fixed samples are never closer in parameter; boundary samples that are would count as one.
constexpr double kShortestStep = 3e-6;

struct SplineSample {
  double t = 0;
  Point point;
  Normal tangentBelow, tangentAbove;
  bool keep = false;
};

// A piece of the curve. Its end samples are shared with its neighbours.
struct AdaptiveSpan {
  SplineSample *start, *end;
  int firstKnot, lastKnot;
  int depth = 0;
  int spanLevel = 0;  // halvings of one knot interval on the way here
};

class AdaptiveSampler {
 public:
  AdaptiveSampler(const splineWrapper& curve, const TessellationProperties& properties,
                  const kr::vector<double>& knots, const kr::vector<int>& multiplicities)
      : m_curve(curve),
        m_properties(properties),
        m_knots(knots),
        m_multiplicities(multiplicities),
        m_degree(curve.degree()),
        m_useTangents(properties.getNormalTolerance() > 0) {}

  void run(kr::vector<Point>& points, kr::vector<double>& parameters) {
    m_points = &points, m_parameters = &parameters;
    SplineSample start = evaluate(m_knots.front(), false), end = evaluate(m_knots.back(), false);
    start.keep = end.keep = true;
    subdivide({&start, &end, 0, m_knots.size() - 1});
    while (points.size() > 1 && isDuplicate(end)) {
      points.eraseBack();
      parameters.eraseBack();
    }
    emit(end);
  }

 private:
  SplineSample evaluate(double t, bool twoSided) const {
    SplineSample sample;
    sample.t = t;
    if (!m_useTangents) {
      m_curve.eval(t, sample.point);
      return sample;
    }
    Vector derivative;
    m_curve.evalDerivative(t, true, sample.point, derivative);
    sample.tangentBelow = sample.tangentAbove = Normal(derivative);
    if (twoSided) {
      m_curve.evalDerivative(t, false, sample.point, derivative);
      sample.tangentBelow = derivative;
    }
    return sample;
  }

  void subdivide(AdaptiveSpan span) {
    AdaptiveSpan left = span, right = span;
    SplineSample mid;
    if (span.lastKnot - span.firstKnot > 1) {
      const int middle = span.firstKnot + (span.lastKnot - span.firstKnot) / 2;
      left.lastKnot = right.firstKnot = middle;
      mid = evaluate(m_knots[middle], m_degree <= m_multiplicities[middle]);
    } else {
      const double t = (span.start->t + span.end->t) / 2;
      if (!(t - span.start->t >= 10 * NQ_tol_knot)) return accept(span);
      left.spanLevel = right.spanLevel = ++span.spanLevel;
      mid = evaluate(t, false);
    }
    const SplitVerdict verdict = judge(span, mid);
    if (verdict == SplitVerdict::Accept) return accept(span);
    if (verdict == SplitVerdict::Refine) span.start->keep = mid.keep = span.end->keep = true;
    left.depth = right.depth = span.depth + 1;
    left.end = right.start = &mid;
    subdivide(left);
    subdivide(right);
  }

  SplitVerdict judge(const AdaptiveSpan& span, const SplineSample& mid) const {
    using enum SplitVerdict;
    const TessellationProperties& p = m_properties;
    const SplineSample &start = *span.start, &end = *span.end;
    const auto needsExtraSplit = [&] { return m_curve.needsExtraSplit(p, start.t, mid.t, end.t); };

    if (span.spanLevel > kMaxSpanHalvings || p.testMaxSpanSubdivision(span.spanLevel))
      return Accept;
    if (p.testMaxChord(start.point, end.point)) return Refine;
    if (span.depth > 0 && !p.testMinChord(start.point, mid.point) &&
        !p.testMinChord(mid.point, end.point))
      return Accept;
    if (m_degree == 1 && span.spanLevel > 0) return needsExtraSplit() ? Refine : Accept;
    double deviation = 0, cosine = 1;
    if (p.testChordDev(start.point, mid.point, end.point, 1, deviation) ||
        p.testNormalDev(start.tangentAbove, mid.tangentBelow, cosine) ||
        p.testNormalDev(mid.tangentBelow, mid.tangentAbove, cosine) ||
        p.testNormalDev(mid.tangentAbove, end.tangentBelow, cosine))
      return Refine;
    if (p.getMinSubdivisions() >= 1 && span.depth >= p.getMinSubdivisions()) return Accept;
    return needsExtraSplit() ? Refine : probeOrAccept(m_degree, span.spanLevel);
  }

  void accept(const AdaptiveSpan& span) {
    if (span.start->keep && !isDuplicate(*span.start)) emit(*span.start);
  }
  bool isDuplicate(const SplineSample& sample) const {
    return m_curve.filterDuplicates() && !m_parameters->isEmpty() &&
           m_curve.isDuplicateSample(m_parameters->back(), sample.t);
  }
  void emit(const SplineSample& sample) {
    m_points->append(sample.point);
    m_parameters->append(sample.t);
  }

  const splineWrapper& m_curve;
  const TessellationProperties& m_properties;
  const kr::vector<double>& m_knots;
  const kr::vector<int>& m_multiplicities;
  const int m_degree;
  const bool m_useTangents;
  kr::vector<Point>* m_points = nullptr;
  kr::vector<double>* m_parameters = nullptr;
};

bool canBeSampled(const krNQ::nqCompactSpline& curve) { return curve.n > 0 && curve.dim <= 3; }

void appendInteriorParameters(double a, double b, int count, kr::vector<double>& parameters) {
  if (!(b - a >= kShortestStep)) return;
  if ((b - a) / (count - 1) < kShortestStep) count = int((b - a) / kShortestStep) + 1;
  const double step = (b - a) / (count - 1);
  for (int i = 1; i < count - 1; ++i) parameters.append(a + i * step);
}

bool sampleBetween(const splineWrapper& curve, const kr::vector<double>& breaks, int count,
                   kr::vector<Point>& points, kr::vector<double>& parameters) {
  count = minimumSampleCount(curve.degree(), curve.isRational(), breaks, count);
  count = std::min(count, kMaxFixedSamples / std::max(1, breaks.size() - 1));
  parameters = fixedParameters(breaks, count);
  points.setSize(parameters.size());
  for (int i = 0; i < points.size(); ++i) curve.eval(parameters[i], points[i]);
  return !points.isEmpty();
}

}  // namespace

SplitVerdict probeOrAccept(int degree, int spanLevel) {
  const int levelsNeeded = degree <= 2 ? 1 : degree <= 5 ? 2 : 4;
  return spanLevel < levelsNeeded ? SplitVerdict::Probe : SplitVerdict::Accept;
}

bool tesselate_spline_adaptive(const splineWrapper& curve, const TessellationProperties& properties,
                               kr::vector<Point>& points, kr::vector<double>& parameters,
                               kr::vector<double>& knots, kr::vector<int>& multiplicities) {
  points.clear();
  parameters.clear();
  curve.getBreaks(knots, multiplicities);
  if (knots.isEmpty()) return false;
  AdaptiveSampler(curve, properties, knots, multiplicities).run(points, parameters);
  return true;
}

bool tesselate_spline_adaptive(const krNQ::nqCompactSpline& curve,
                               const TessellationProperties& properties, kr::vector<Point>& points,
                               kr::vector<double>& parameters, kr::vector<double>& knots,
                               kr::vector<int>& multiplicities) {
  return curve.dim <= 3 && tesselate_spline_adaptive(nqSplineWrapper(curve), properties, points,
                                                     parameters, knots, multiplicities);
}

bool sample_spline_fixed_domain(const splineWrapper& curve, int count, kr::vector<Point>& points,
                                kr::vector<double>& parameters) {
  kr::vector<double> ends(2);
  curve.getDomain(ends[0], ends[1]);
  return sampleBetween(curve, ends, count, points, parameters);
}

bool sample_spline_fixed_domain(const krNQ::nqCompactSpline& curve, int count,
                                kr::vector<Point>& points, kr::vector<double>& parameters) {
  return canBeSampled(curve) &&
         sample_spline_fixed_domain(nqSplineWrapper(curve), count, points, parameters);
}

bool sample_spline_fixed_span(const splineWrapper& curve, int count, kr::vector<Point>& points,
                              kr::vector<double>& parameters) {
  kr::vector<double> knots;
  kr::vector<int> multiplicities;
  curve.getBreaks(knots, multiplicities);
  return sampleBetween(curve, knots, count, points, parameters);
}

bool sample_spline_fixed_span(const krNQ::nqCompactSpline& curve, int count,
                              kr::vector<Point>& points, kr::vector<double>& parameters) {
  return canBeSampled(curve) &&
         sample_spline_fixed_span(nqSplineWrapper(curve), count, points, parameters);
}

bool sample_spline_G1_breaks(const krNQ::nqCompactSpline& curve, int count,
                             kr::vector<Point>& points, kr::vector<double>& parameters) {
  if (!canBeSampled(curve)) return false;
  const nqSplineWrapper wrapper(curve);
  const auto isSmoothAt = [&wrapper](double t) { return isTangentContinuous(wrapper, t); };
  return sampleBetween(wrapper, tangentBreaks(wrapper, isSmoothAt), count, points, parameters);
}

bool appendCurveStrip(krGeom::CompactMesh& mesh, const kr::vector<Point>& points,
                      const kr::vector<double>& parameters) {
  const int n = points.size(), firstVertex = mesh.getNumVertices();
  const int firstIndex = mesh.getNumLineStripPoints(), strip = mesh.getNumLineStrips();
  mesh.resizeVertexArray(firstVertex + n);
  mesh.allocUVArray();
  mesh.resizeLineStripArrays(firstIndex + n, strip + 1);
  mesh.getLineStripLengths()[strip] = n;
  for (int i = 0; i < n; ++i) {
    mesh.getVertices()[firstVertex + i].set(&points[i].x);
    mesh.getUVs()[firstVertex + i].set(parameters[i], 0.0);
    mesh.getLineStripPoints()[firstIndex + i] = firstVertex + i;
  }
  return true;
}

int minimumSampleCount(int degree, bool rational, const kr::vector<double>& breaks, int count) {
  return std::max(count, breaks.size() <= 2 && (rational || degree >= 2) ? 4 : 2);
}

kr::vector<double> fixedParameters(const kr::vector<double>& breaks, int count) {
  kr::vector<double> parameters;
  for (int i = 0; i < breaks.size(); ++i) {
    if (i > 0 && count > 2) appendInteriorParameters(breaks[i - 1], breaks[i], count, parameters);
    parameters.append(breaks[i]);
  }
  return parameters;
}

bool isTangentContinuous(const splineWrapper& curve, double t) {
  static const double kOneDegreeCosine = std::cos(krLinear::toRadians(1));
  Point point;
  Vector above, below;
  curve.evalDerivative(t, true, point, above);
  curve.evalDerivative(t, false, point, below);
  return Normal(above) * Normal(below) >= kOneDegreeCosine;  // invalid normals are zero
}

kr::vector<double> tangentBreaks(const splineWrapper& curve,
                                 const std::function<bool(double)>& isSmoothAt) {
  kr::vector<double> knots, breaks;
  kr::vector<int> multiplicities;
  curve.getBreaks(knots, multiplicities);
  for (int i = 0; i < knots.size(); ++i) {
    const bool isEnd = i == 0 || i == knots.size() - 1;
    if (isEnd || (multiplicities[i] >= curve.degree() && !isSmoothAt(knots[i])))
      breaks.append(knots[i]);
  }
  return breaks;
}

}  // namespace krTess
