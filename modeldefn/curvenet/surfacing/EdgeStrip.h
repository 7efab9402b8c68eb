#pragma once

#include "modeldefn/curvenet/surfacing/SplineTools.h"

// The first two rows of control points along a side of a surface, which decide its tangent planes
// there, as a ruled surface of their own: u runs along the side, which is v = 0.

namespace krModeling::surfacing {

OwnedSurface ExtractEdgeStrip(const nq_surface* surface, int side);  // at least cubic in u

// Bends the second row so that the normal at u = t is the given one, as far as the side's tangent
// allows. The corners keep their tangent planes and twists.
void AlignStripToNormal(nq_surface* strip, double t, const Vec& normal);

// The surface must be polynomial and at least cubic along the side.
void StoreEdgeStrip(nq_surface* surface, const nq_surface* strip, int side);

}  // namespace krModeling::surfacing
