#include "modeldefn/toponet/curves/KernelCurves.h"

#include "krLinear/operations.h"

namespace krModeling::CNetTopo {

using krLinear::Point, krLinear::Vector;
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

SplineRef imageOnSurface(const SplineRef& paramCurve, const SurfaceRef& surface, double tolerance) {
  int error = 0;
  const krNQ::OwnedCurve image(
      nq_crv_fit_bs_uv(kernelSpline(paramCurve), kernelSurface(surface), tolerance, 0, &error));
  return error ? nullptr : compactSpline(image.get());
}

// Samples, then a golden-section search beside each that is nearer than its neighbours.
double paramAtPoint(const nqCompactSpline& paramCurve, const nqCompactSurface& surface,
                    const Point& point) {
  const auto gapAt = [&](double t) {
    const Point uv = pointAt(paramCurve, t);
    Point image;
    krNQ::evaluate(surface, uv.x, uv.y, image);
    return distance2(image, point);
  };
  const auto search = [&](double low, double high) {
    constexpr double kGolden = 0.6180339887498949;
    constexpr int kSteps = 70;  // down to the last digits of a double
    for (int step = 0; step < kSteps; ++step) {
      const double a = high - kGolden * (high - low), b = low + kGolden * (high - low);
      if (gapAt(a) < gapAt(b))
        high = b;
      else
        low = a;
    }
    return (low + high) / 2;
  };
  constexpr int kSamplesPerSpan = 4;
  const int n = kSamplesPerSpan * (paramCurve.getNumCVs() + surface.nU + surface.nV);
  const krLinear::Range1d domain = domainOf(paramCurve);
  const auto sample = [&](int i) { return std::lerp(domain.min, domain.max, double(i) / n); };
  std::vector<double> gaps;
  for (int i = 0; i <= n; ++i) gaps.push_back(gapAt(sample(i)));

  double best = domain.min;
  for (int i = 0; i <= n; ++i) {
    const int before = std::max(i - 1, 0), after = std::min(i + 1, n);
    if (gaps[i] > gaps[before] || gaps[i] > gaps[after]) continue;
    const double t = search(sample(before), sample(after));
    if (gapAt(t) < gapAt(best)) best = t;
  }
  return best;
}

}  // namespace krModeling::CNetTopo
