#pragma once

#include <optional>

#include "modeldefn/surfalign/rows/EndFactors.h"

// A surface around one of its points, as an alignment needs it. Places and steps in the parameter
// plane are vectors (u, v, 0).

namespace surfalign {

struct MasterPoint : SurfacePoint {
  MasterPoint() = default;
  // With a negative sign the normal is opposite to Su x Sv.
  MasterPoint(const nq_surface* surface, const Vec& place, int sign = 1);

  Vec tangentFor(const Vec& step) const { return along(step.x, step.y); }
  // The second derivative of a path with these derivatives in the parameter plane.
  Vec accelerationFor(const Vec& step, const Vec& step2 = {}) const;
  // The step for V's part in the tangent plane; nothing where the partials span no plane.
  std::optional<Vec> stepFor(const Vec& V) const;
  double curvatureAlong(const Vec& V) const { return normalCurvature(V, N).value_or(0); }

  Vec uv, N;
};

const nq_surface* surfaceOf(const nq_ob* surfaceOrFace);  // null for anything else
std::optional<Vec> closestPlace(const nq_surface* surface, const Vec& point);
// The image of a path, which is given by its place and derivatives in the parameter plane.
Derivatives pathOn(const nq_surface* surface, const Derivatives& path);

inline Vec vectorOr0(const double* v) { return v ? Vec(v) : Vec(); }
inline Vec placeOr0(const double* uv) { return uv ? Vec(uv[0], uv[1], 0) : Vec(); }

}  // namespace surfalign
