#pragma once

#include <algorithm>
#include <cmath>
#include <memory>
#include <span>

#include "krLinear/Range.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"

namespace krTess {

struct ReturnEvalContext {
  void operator()(krNQ::nqCompactSplineEval* context) const { krNQ::returnSplineEvalCtx(context); }
  void operator()(krNQ::nqCompactSurfaceEval* context) const {
    krNQ::returnSurfaceEvalCtx(context);
  }
};

// Evaluation contexts of the kernel, which go back to it at the end of the scope.
using SplineContext = std::unique_ptr<krNQ::nqCompactSplineEval, ReturnEvalContext>;
using SurfaceContext = std::unique_ptr<krNQ::nqCompactSurfaceEval, ReturnEvalContext>;

inline SplineContext borrowContext(const krNQ::nqCompactSpline& spline) {
  return SplineContext(krNQ::getSplineEvalCtx(spline));
}
inline SurfaceContext borrowContext(const krNQ::nqCompactSurface& surface) {
  return SurfaceContext(krNQ::getSurfaceEvalCtx(surface));
}

inline krLinear::Range2d domainOf(const krNQ::nqCompactSurface& surface) {
  krLinear::Range2d domain;
  surface.getUDomain(domain.min.x, domain.max.x);
  surface.getVDomain(domain.min.y, domain.max.y);
  return domain;
}

inline krLinear::Point2 clampedTo(const krLinear::Range2d& domain, const krLinear::Point2& uv) {
  return {std::clamp(uv.x, domain.min.x, domain.max.x),
          std::clamp(uv.y, domain.min.y, domain.max.y)};
}

inline bool areFinite(std::span<const double> values) {
  return std::ranges::all_of(values, [](double value) { return std::isfinite(value); });
}

// Weights that differ by no more than this are evaluated as if there were none.
inline constexpr double kEqualWeightsTol = 1e-8;

}  // namespace krTess
