// Adaptive sampling is recursive bisection: at the middle knot while a piece has several spans,
// then at the middle parameter. Each middle is evaluated once, so the time is linear in the knots
// and the points.
#include "tessellation/curve/SplineSampling.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "krLinear/solve.h"

namespace krTess {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// Fixed samples are never closer in parameter; boundary samples that are would count as one.
constexpr double kShortestStep = 3e-6;

// Without a normal tolerance only the point is evaluated and both tangents keep their default.
// They can differ only at a knot that was evaluated from both sides.
struct SplineSample {
  double t = 0;
  Point point;
  Normal tangentBelow, tangentAbove;
  // Whether the point goes into the output. Once set it is never cleared; a sample taken by a
  // probe that finds nothing stays false and is dropped.
  bool keep = false;
};

// A piece of the curve. Its end samples are shared with its neighbours.
struct AdaptiveSpan {
  // Not owned: they point at the two samples in run or at the `middle` of an enclosing piece,
  // which lives in a caller's stack frame until the recursion returns. A piece must therefore not
  // outlive subdivide.
  SplineSample *start, *end;
  int firstKnot, lastKnot;
  int depth = 0;
  int spanLevel = 0;  // halvings of one knot interval, that of this piece included
  std::optional<SplineSample> middle = std::nullopt;  // unless it is too short for one
  // Where this piece should pass at a quarter and at three quarters of its parameter range, as
  // predicted by its parent without evaluating the curve there.
  std::optional<std::array<Point, 2>> quarters = std::nullopt;

  bool isWithinSpan() const { return lastKnot - firstKnot <= 1; }
};

// run places the middle of the whole curve; subdivide then asks judge about each piece and either
// ends it in accept or splits it and recurses, left half first, so points come out by ascending
// parameter. An accepted piece emits only its start, because its end is the start of the next one.
// run adds the last point itself.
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
    AdaptiveSpan whole{&start, &end, 0, m_knots.size() - 1};
    // subdivide expects the middle to be in place. The halves get theirs from the parent, but the
    // whole curve has none.
    placeMiddle(whole);
    subdivide(whole);
    // The end of the curve is always emitted, so points that count as its duplicates give way. The
    // first point stays, which leaves at least the start and the end.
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
    // tangentAbove already holds the limit from above; the second evaluation replaces only the
    // lower one.
    if (twoSided) {
      m_curve.evalDerivative(t, false, sample.point, derivative);
      sample.tangentBelow = derivative;
    }
    return sample;
  }

  void placeMiddle(AdaptiveSpan& span) const {
    if (!span.isWithinSpan()) {
      const int middle = middleKnot(span);
      // A spline of degree d has d - m continuous derivatives at a knot of multiplicity m. For
      // degree 3 a double knot still has one tangent, while a triple one may be a kink and needs
      // both sides.
      span.middle = evaluate(m_knots[middle], m_degree <= m_multiplicities[middle]);
      return;
    }
    const double t = (span.start->t + span.end->t) / 2;
    const double least = 10 * NQ_tol_knot;  // neighbouring numbers may be farther apart
    // Negated so that NaN is turned away too. If t is rounded onto an end, one distance is 0; the
    // piece then stays without a middle, which makes it final.
    if (!(std::min(t - span.start->t, span.end->t - t) >= least)) return;
    ++span.spanLevel;
    span.middle = evaluate(t, false);
  }
  // Needs at least two intervals, so that the result lies strictly inside. Knots 0 to 5 are split
  // at 2, into 0 to 2 and 2 to 5.
  static int middleKnot(const AdaptiveSpan& span) {
    return span.firstKnot + (span.lastKnot - span.firstKnot) / 2;
  }

  void subdivide(AdaptiveSpan& span) {
    const SplitVerdict verdict = span.middle ? judge(span) : SplitVerdict::Accept;
    if (verdict == SplitVerdict::Accept) return accept(span);
    // Both halves inherit spanLevel, which already counts the halving of the parent. Inside one
    // knot interval they also keep its two knots; only a split at a knot divides the range.
    AdaptiveSpan left{span.start,    &*span.middle,  span.firstKnot,
                      span.lastKnot, span.depth + 1, span.spanLevel};
    AdaptiveSpan right = left;
    right.start = left.end, right.end = span.end;
    if (!span.isWithinSpan()) left.lastKnot = right.firstKnot = middleKnot(span);
    // Both middles are placed before either recursion: the quarters and the search for a bend need
    // the two together, and the keep marks must be set before subdivide(left) can emit span.start.
    placeMiddle(left);
    placeMiddle(right);
    const bool hasQuarters = left.middle && right.middle;
    // The prediction takes the five points as samples of one polynomial, which doesn't hold across
    // a knot.
    if (hasQuarters && span.isWithinSpan()) placeQuarters(left, right);
    // The middles of the halves are measured against the chord of the whole piece. An S-shaped
    // cubic can cross its chord at the middle and still be far off at its quarters.
    const bool foundBend =
        hasQuarters && (isFarOff(span, left.middle->point) || isFarOff(span, right.middle->point));
    if (verdict == SplitVerdict::Refine || foundBend)
      span.start->keep = span.middle->keep = span.end->keep = true;
    subdivide(left);
    subdivide(right);
  }

  // Five points fix a curve of degree 4, and so tell where the quarters of both halves must lie.
  static void placeQuarters(AdaptiveSpan& left, AdaptiveSpan& right) {
    const Point points[] = {left.start->point, left.middle->point, left.end->point,
                            right.middle->point, right.end->point};
    // Weights of the polynomial through five evenly spaced points, taken at 1/8, 3/8, 5/8 and 7/8
    // of the parent. Each row adds up to 128, as 35 + 140 - 70 + 28 - 5 does, so working with
    // offsets from the middle gives the same point, with less rounding far from the origin.
    const auto combined = [&](std::array<double, 5> weights) {  // relative to the middle
      Point sum = points[2];
      for (int i = 0; i < 5; ++i) sum += (points[i] - points[2]) * (weights[i] / 128);
      return sum;
    };
    left.quarters = {combined({35, 140, -70, 28, -5}), combined({-5, 60, 90, -20, 3})};
    right.quarters = {combined({3, -20, 90, 60, -5}), combined({-5, 28, -70, 140, 35})};
  }

  // The order counts: the limits on halving come first, so that no tolerance can split for ever,
  // then the chord lengths, then the shape.
  SplitVerdict judge(const AdaptiveSpan& span) const {
    using enum SplitVerdict;
    const TessellationProperties& p = m_properties;
    const SplineSample &start = *span.start, &mid = *span.middle, &end = *span.end;
    const auto needsExtraSplit = [&] { return m_curve.needsExtraSplit(p, start.t, mid.t, end.t); };

    // The first halving of a knot interval has level 1 and pieces of level 15 are final, so one
    // interval gives at most 2^14 = 16384 pieces.
    if (span.spanLevel > kMaxSpanHalvings || p.testMaxSpanSubdivision(span.spanLevel))
      return Accept;
    if (p.testMaxChord(start.point, end.point)) return Refine;
    // The whole curve, at depth 0, can't end here and goes on to the tests below.
    if (span.depth > 0 && !p.testMinChord(start.point, mid.point) &&
        !p.testMinChord(mid.point, end.point))
      return Accept;
    if (m_degree == 1 && span.spanLevel > 0) return needsExtraSplit() ? Refine : Accept;
    double cosine = 1;
    const auto isOff = [&](const Point& point) { return isFarOff(span, point); };
    // The second normal test compares the two sides of the middle itself and so finds a kink at a
    // knot. They are equal for a middle that was evaluated from one side.
    if (isOff(mid.point) || (span.quarters && std::ranges::any_of(*span.quarters, isOff)) ||
        p.testNormalDev(start.tangentAbove, mid.tangentBelow, cosine) ||
        p.testNormalDev(mid.tangentBelow, mid.tangentAbove, cosine) ||
        p.testNormalDev(mid.tangentAbove, end.tangentBelow, cosine))
      return Refine;
    // Depth starts at 0, so a minimum of 2 forces splits at depths 0 and 1 unless a test above has
    // accepted the piece. What passes everything is still probed at low levels: 0 and 1 for degree
    // 3, also 2 for degree 5.
    if (span.depth < p.getMinSubdivisions() || needsExtraSplit()) return Refine;
    // The quarters are known on the second level, and hide a bend only in curves of high degree.
    return span.spanLevel < (m_degree <= 1 ? 1 : m_degree <= 4 ? 2 : 3) ? Probe : Accept;
  }

  bool isFarOff(const AdaptiveSpan& span, const Point& point) const {
    double deviation = 0;
    return m_properties.testChordDev(span.start->point, point, span.end->point, 1, deviation);
  }

  void accept(const AdaptiveSpan& span) {
    if (span.start->keep && !isDuplicate(*span.start)) emit(*span.start);
  }
  // Compares with the last emitted parameter, so samples that were dropped in between don't
  // matter.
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
  // Outputs owned by the caller, null until run sets them; isDuplicate and emit rely on them.
  kr::vector<Point>* m_points = nullptr;
  kr::vector<double>* m_parameters = nullptr;
};

bool canBeSampled(const krNQ::nqCompactSpline& curve) { return curve.n > 0 && curve.dim <= 3; }

// Leaves out a and b, which fixedParameters adds itself. `count` includes them and must be above
// 1, since count - 1 divides.
void appendInteriorParameters(double a, double b, int count, kr::vector<double>& parameters) {
  if (!(b - a >= kShortestStep)) return;
  // For an interval of 1e-5 and a count of 11 the step would be 1e-6; the count drops to int(3.33)
  // + 1 = 4, which makes the step 3.3e-6.
  if ((b - a) / (count - 1) < kShortestStep) count = int((b - a) / kShortestStep) + 1;
  const double step = (b - a) / (count - 1);
  for (int i = 1; i < count - 1; ++i) parameters.append(a + i * step);
}

bool sampleBetween(const splineWrapper& curve, const kr::vector<double>& breaks, int count,
                   kr::vector<Point>& points, kr::vector<double>& parameters) {
  count = minimumSampleCount(curve.degree(), curve.isRational(), breaks, count);
  // Applied after the minimum, so the limit wins: 1000 intervals get at most 4000 samples each.
  // The max avoids a division by zero for fewer than two breaks.
  count = std::min(count, kMaxFixedSamples / std::max(1, breaks.size() - 1));
  parameters = fixedParameters(breaks, count);
  points.setSize(parameters.size());
  for (int i = 0; i < points.size(); ++i) curve.eval(parameters[i], points[i]);
  return !points.isEmpty();
}

}  // namespace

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
  // The dimension is checked before the wrapper exists; a spline without knots is refused by the
  // other overload.
  return curve.dim <= 3 && tesselate_spline_adaptive(nqSplineWrapper(curve), properties, points,
                                                     parameters, knots, multiplicities);
}

bool sample_spline_fixed_domain(const splineWrapper& curve, int count, kr::vector<Point>& points,
                                kr::vector<double>& parameters) {
  // The two ends form a single interval, so knots inside are not hit on purpose.
  kr::vector<double> ends(2);
  curve.getDomain(ends[0], ends[1]);
  return sampleBetween(curve, ends, count, points, parameters);
}

bool sample_spline_fixed_domain(const krNQ::nqCompactSpline& curve, int count,
                                kr::vector<Point>& points, kr::vector<double>& parameters) {
  return canBeSampled(curve) &&
         sample_spline_fixed_domain(nqSplineWrapper(curve), count, points, parameters);
}

// The count holds for each knot interval, and neighbours share their knot: 5 knots with a count of
// 3 give 5 + 4 = 9 points.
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
  // The old sizes are read before the arrays grow, as they are the offsets at which the new strip
  // starts.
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
  // Two samples of a closed curve would fall together, and a third in the middle can lie on the
  // chord of an S-shaped one. With three or more breaks the inner ones already show some of the
  // shape.
  return std::max(count, breaks.size() <= 2 && (rational || degree >= 2) ? 4 : 2);
}

kr::vector<double> fixedParameters(const kr::vector<double>& breaks, int count) {
  kr::vector<double> parameters;
  for (int i = 0; i < breaks.size(); ++i) {
    // Breaks 0, 1, 3 with a count of 3 give 0, 0.5, 1, 2, 3. Each break is appended once, after
    // the values that lead up to it.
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
  // A vanishing derivative gives a product of 0, below the cosine, so such a place counts as a
  // kink.
  return Normal(above) * Normal(below) >= kOneDegreeCosine;  // invalid normals are zero
}

kr::vector<double> tangentBreaks(const splineWrapper& curve,
                                 const std::function<bool(double)>& isSmoothAt) {
  kr::vector<double> knots, breaks;
  kr::vector<int> multiplicities;
  curve.getBreaks(knots, multiplicities);
  for (int i = 0; i < knots.size(); ++i) {
    const bool isEnd = i == 0 || i == knots.size() - 1;
    // isSmoothAt is asked only about inner knots whose multiplicity reaches the degree; a lower
    // one leaves the first derivative continuous.
    if (isEnd || (multiplicities[i] >= curve.degree() && !isSmoothAt(knots[i])))
      breaks.append(knots[i]);
  }
  return breaks;
}

}  // namespace krTess
