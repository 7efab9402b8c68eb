#include "modeldefn/toponet/curves/KernelCurves.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "krLinear/operations.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling::CNetTopo {

using krLinear::Point, krLinear::Point2, krLinear::Vector;
using krNQ::nqCompactSpline, krNQ::nqCompactSurface;

krNQ::OwnedSpline kernelSpline(const SplineRef& curve) {
  return krNQ::OwnedSpline(curve ? curve->toNQ() : nullptr);
}

krNQ::OwnedCurve kernelCurve(const SplineRef& curve) {
  nq_spline* spline = kernelSpline(curve).release();
  return krNQ::OwnedCurve(spline ? nq_crv_bs(spline) : nullptr);
}

krNQ::OwnedSurface kernelSurface(const SurfaceRef& surface) {
  return krNQ::OwnedSurface(surface ? surface->toNQ() : nullptr);
}

krNQ::OwnedCurve kernelCurve(const kr::vector<SplineRef>& pieces) {
  krNQ::OwnedCurve joined;
  for (const SplineRef& piece : pieces) {
    nq_spline* spline = kernelSpline(piece).release();
    if (!spline) return {};
    if (joined)
      nq_crv_app_bs(joined, spline);
    else
      joined.reset(nq_crv_bs(spline));
  }
  return joined;
}

SplineRef compactSpline(nq_spline* spline) {
  if (!spline || !spline->first) return {};
  nq_set_form_bs(spline);
  return new nqCompactSpline(spline);
}

SplineRef compactSpline(const nq_curve* curve) {
  nq_spline* ring = nq_bs_crv(curve);
  if (!ring) return {};
  const krNQ::OwnedSpline one(ring->next == ring ? ring : nq_bs_from_bsl(ring));
  return compactSpline(one.get());
}

SurfaceRef compactSurface(const nq_surface* surface) {
  return surface && surface->first ? new nqCompactSurface(surface) : nullptr;
}

krLinear::Range1d domainOf(const nqCompactSpline& curve) {
  krLinear::Range1d domain;
  curve.getDomain(domain.min, domain.max);
  return domain;
}

krLinear::Range2d domainOf(const nqCompactSurface& surface) {
  krLinear::Range2d domain;
  surface.getUDomain(domain.min.x, domain.max.x);
  surface.getVDomain(domain.min.y, domain.max.y);
  return domain;
}

Point pointAt(const nqCompactSpline& curve, double t) {
  Point p;
  krNQ::evaluate(curve, t, p);
  return p;
}

Point pointAt(const nqCompactSurface& surface, const Point2& uv) {
  Point p;
  krNQ::evaluate(surface, uv.x, uv.y, p);
  return p;
}

Point2 uvAt(const nqCompactSpline& paramCurve, double t) {
  const Point p = pointAt(paramCurve, t);
  return {p.x, p.y};
}

Vector derivativeAt(const nqCompactSpline& curve, double t) {
  const krLinear::Range1d domain = domainOf(curve);
  const auto derivative = [&](double at) {
    Point p;
    Vector d1;
    krNQ::evaluate(curve, at, p, d1);
    return d1;
  };
  return derivative(nqv::besideStandstill({domain.min, domain.max}, t, derivative));
}

SplineRef trimmedCopy(const SplineRef& curve, double from, double to) {
  const SplineRef copy = curve ? new nqCompactSpline(*curve) : nullptr;
  if (copy) krNQ::trim(*copy, from, to);
  return copy;
}

SplineRef reversedCopy(const SplineRef& curve) {
  const SplineRef copy = curve ? new nqCompactSpline(*curve) : nullptr;
  if (copy) krNQ::reverse(*copy);
  return copy;
}

SplineRef transformedCopy(const SplineRef& curve, const krLinear::AffineMatrix& matrix) {
  const SplineRef copy = curve ? new nqCompactSpline(*curve) : nullptr;
  if (copy) krNQ::transform(*copy, matrix);
  return copy;
}

SplineRef translatedCopy(const SplineRef& curve, const Vector& by) {
  if (!curve) return {};
  const SplineRef copy = new nqCompactSpline(*curve);
  for (int i = 0; i < copy->getNumCVs(); ++i)
    for (int k = 0; k < std::min(copy->dim, 3); ++k) copy->cvs[i * copy->cvSize + k] += by[k];
  copy->modified();
  return copy;
}

SplineRef withEndsAt(const SplineRef& curve, const Point& start, const Point& end) {
  const krNQ::OwnedSpline spline = kernelSpline(curve);
  if (!spline) return {};
  nq_bs_mek(spline, 0);
  const int dim = std::min(spline->dim, 3);
  std::copy_n(coordinates(start), dim, spline->first->crd);
  std::copy_n(coordinates(end), dim, nq_cnd_bs_right(spline)->crd);
  return compactSpline(spline.get());
}

SplineRef startedAt(const SplineRef& curve, double t) {
  const auto [first, last] = domainOf(*curve);
  if (!(first + NQ_tol_knot < t && t < last - NQ_tol_knot)) return curve;
  if (const krNQ::OwnedSpline spline = kernelSpline(curve); spline && spline->form == kPeriodic) {
    nq_bs_add_knot(t, 1, spline, NQ_tol_knot);
    while (*spline->first->kn < t - NQ_tol_knot || spline->first->kn == spline->first->next->kn)
      nq_bsp_loop_right(spline);
    return compactSpline(spline.get());
  }
  const Vector period = pointAt(*curve, last) - pointAt(*curve, first);
  const SplineRef head = translatedCopy(trimmedCopy(curve, first, t), period);
  return compactSpline(kernelCurve({trimmedCopy(curve, t, last), head}).get());
}

SplineRef bezierCurve(std::initializer_list<Point> points) {
  const int degree = int(points.size()) - 1;
  const SplineRef curve = new nqCompactSpline(1, degree, kOpen, 3, false);
  std::fill_n(curve->knots + 1, degree + 1, 1.0);
  double* cv = curve->cvs;
  for (const Point& point : points) cv = std::copy_n(coordinates(point), 3, cv);
  curve->modified();
  return curve;
}

SplineRef lineCurve(const Point& from, const Point& to) {
  return compactSpline(
      krNQ::OwnedSpline(nq_bs_line_2pt(coordinates(from), coordinates(to), 3)).get());
}

SplineRef paramLine(const Point2& from, const Point2& to) {
  return compactSpline(
      krNQ::OwnedSpline(nq_bs_line_2pt(coordinates(from), coordinates(to), 2)).get());
}

SplineRef isoCurve(const SurfaceRef& surface, int constant, double value) {
  return compactSpline(
      krNQ::OwnedSpline(nq_bs_srf_u_v(constant, value, kernelSurface(surface), nullptr)).get());
}

SplineRef imageOnSurface(const SplineRef& paramCurve, const SurfaceRef& surface, double tolerance) {
  int error = 0;
  const krNQ::OwnedCurve image(
      nq_crv_fit_bs_uv(kernelSpline(paramCurve), kernelSurface(surface), tolerance, 0, &error));
  return error ? nullptr : compactSpline(image.get());
}

namespace {

// Measures a parameter in spans, or in the pieces between knots of at least that multiplicity.
class SpanScale {
 public:
  SpanScale(const double* knots, int n, int multiplicity = 1) {
    for (int i = 0, next = 0; i <= n; i = next) {
      while (next <= n && knots[next] <= knots[i] + NQ_tol_knot) ++next;
      if (i == 0 || next > n || next - i >= multiplicity) m_knots.push_back(knots[i]);
    }
  }
  double operator()(double t) const {
    const auto next = std::upper_bound(m_knots.begin(), m_knots.end(), t);
    if (next == m_knots.begin()) return 0;
    if (next == m_knots.end()) return double(m_knots.size() - 1);
    return next - m_knots.begin() - 1 + (t - next[-1]) / (next[0] - next[-1]);
  }

 private:
  std::vector<double> m_knots;
};

struct Sample {
  double t;
  Point2 uv;
};

// Even steps, but none of more than a quarter of a span: where a curve or a surface was joined from
// pieces over a length, an angle and [0, 1], an even step of one may pass over others.
std::vector<Sample> stepsAlong(const nqCompactSpline& paramCurve, const nqCompactSurface& surface) {
  constexpr int kSamplesPerSpan = 4;
  const SpanScale along(paramCurve.knots, paramCurve.n), inU(surface.knotsU, surface.nU),
      inV(surface.knotsV, surface.nV);
  const auto sampleAt = [&](double t) { return Sample{t, uvAt(paramCurve, t)}; };
  const auto spansAt = [&](const Sample& sample) {
    return Point(along(sample.t), inU(sample.uv.x), inV(sample.uv.y));
  };
  const krLinear::Range1d domain = domainOf(paramCurve);
  const int n = kSamplesPerSpan * (paramCurve.getNumCVs() + surface.nU + surface.nV);
  const double shortest = 1e-9 * domain.size() / n;  // at a jump
  std::vector<Sample> samples{sampleAt(domain.min)};
  Point from = spansAt(samples[0]), to;
  for (int i = 1; i <= n; ++i)
    for (const double end = std::lerp(domain.min, domain.max, double(i) / n);
         samples.back().t < end; from = to) {
      Sample next = sampleAt(end);
      while (distance(from, to = spansAt(next)) > 1.0 / kSamplesPerSpan &&
             next.t - samples.back().t > shortest)
        next = sampleAt(std::midpoint(samples.back().t, next.t));
      samples.push_back(next);
    }
  return samples;
}

// The steps of stepsAlong(), and where the curve's image may have a corner: at one of the curve,
// and where that crosses a crease of the surface.
std::vector<Sample> samplesAlong(const nqCompactSpline& paramCurve,
                                 const nqCompactSurface& surface) {
  const SpanScale along(paramCurve.knots, paramCurve.n, paramCurve.deg),
      inU(surface.knotsU, surface.nU, surface.degU), inV(surface.knotsV, surface.nV, surface.degV);
  const auto pieceAt = [&](const Sample& sample) {
    return std::array{int(along(sample.t)), int(inU(sample.uv.x)), int(inV(sample.uv.y))};
  };
  const std::vector<Sample> steps = stepsAlong(paramCurve, surface);
  std::vector<Sample> samples{steps[0]};
  auto piece = pieceAt(steps[0]);
  for (size_t i = 1; i < steps.size(); ++i) {
    const auto next = pieceAt(steps[i]);
    if (next != piece) {
      Sample high = steps[i];
      for (double low = steps[i - 1].t, t; (t = std::midpoint(low, high.t)) > low && t < high.t;)
        if (const Sample middle{t, uvAt(paramCurve, t)}; pieceAt(middle) == piece)
          low = t;
        else
          high = middle;
      samples.push_back(high);
    }
    samples.push_back(steps[i]);
    piece = next;
  }
  return samples;
}

// On the curve's image, and how far from the point that is searched for.
struct Place {
  double t;
  Point image;
  double gap = 0;
};

// Golden-section searches between each two places where the curve can come nearer than what is
// known. At a corner, or the tip of a narrow slot, that is so on both sides. Elsewhere the likelier
// side comes first, and the other one is soon given up.
template <class PlaceAt>
Place nearestAmong(const std::vector<Place>& places, const PlaceAt& placeAt) {
  const auto nearest = std::ranges::min_element(places, {}, &Place::gap);
  Place best = *nearest;
  const auto search = [&](Place low, Place high) {
    constexpr double kGolden = 0.6180339887498949;
    constexpr int kSteps = 70;  // down to the last digits of a double
    const auto mayComeNearer = [&] {
      return std::min(low.gap, high.gap) - distance(low.image, high.image) <= best.gap;
    };
    const auto lower = [&] { return placeAt(high.t - kGolden * (high.t - low.t)); };
    const auto upper = [&] { return placeAt(low.t + kGolden * (high.t - low.t)); };
    if (!mayComeNearer()) return;
    Place a = lower(), b = upper();
    for (int step = 0; step < kSteps && mayComeNearer(); ++step)
      if (a.gap < b.gap)
        high = b, b = a, a = lower();
      else
        low = a, a = b, b = upper();
    for (const Place& place : {a, b})
      if (place.gap < best.gap) best = place;
  };
  const size_t last = places.size() - 1, at = nearest - places.begin();
  const size_t likeliest = at == 0 || (at < last && nearest[1].gap < nearest[-1].gap) ? at + 1 : at;
  if (likeliest <= last) search(places[likeliest - 1], places[likeliest]);  // else it's a point
  for (size_t i = 1; i <= last; ++i)
    if (i != likeliest) search(places[i - 1], places[i]);
  return best;
}

}  // namespace

std::vector<double> paramsAtPoints(const nqCompactSpline& paramCurve,
                                   const nqCompactSurface& surface, std::span<const Point> points) {
  std::vector<double> params;
  if (points.empty()) return params;
  std::vector<Place> places;
  for (const auto& [t, uv] : samplesAlong(paramCurve, surface))
    places.push_back({t, pointAt(surface, uv)});
  for (const Point& point : points) {
    for (Place& place : places) place.gap = distance(place.image, point);
    const auto placeAt = [&](double t) {
      const Point image = pointAt(surface, uvAt(paramCurve, t));
      return Place{t, image, distance(image, point)};
    };
    params.push_back(nearestAmong(places, placeAt).t);
  }
  return params;
}

double paramAtPoint(const nqCompactSpline& paramCurve, const nqCompactSurface& surface,
                    const Point& point) {
  return paramsAtPoints(paramCurve, surface, {&point, 1})[0];
}

}  // namespace krModeling::CNetTopo
