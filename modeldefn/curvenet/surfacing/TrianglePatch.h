#pragma once

#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling::surfacing {

// A side of a triangle on [0, 1], and the normal that the patch is to have at one point of it.
struct TriangleSide {
  const nq_spline* curve;
  double t;  // the fraction of its length up to that point, and the patch's parameter there
  Vec normal;
};

// A polynomial patch over a triangle, close to its sides and exact at those three points. The base
// is v = 0; left (u = 0) and right (u = 1) run from it to the apex, which is all of v = 1. Null on
// failure.
OwnedSurface trianglePatch(const TriangleSide& base, const TriangleSide& left,
                           const TriangleSide& right);

// The bicubically blended Coons patch of a polynomial patch's sides and cross derivatives.
OwnedSurface RebuildCoonsPatch(const nq_surface* patch);

}  // namespace krModeling::surfacing
