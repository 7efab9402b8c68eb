#pragma once

#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSurface.h"
#include "modeldefn/fit/procedural_fit.h"

// Splines in space for splines in the parameter plane of a surface, on the same interval.
namespace krModelDefn {

class surface;

procedural_surface function_of(const surface& basis);  // borrows it

// The image of the curve within the tolerance; empty if that can't be held or the image is a point.
krNQ::NQSharedHandle<nq_spline> fit_pcurve_spline(const krNQ::nqCompactSpline& uv,
                                                  const surface* basis, double tolerance);

// For a B-spline surface, given in both forms. Where only u or only v changes, and in one
// direction, the result is the exact curve of the surface and *isIso is set. If nothing of it lies
// within the domain, the result is empty and *isDegenerate is set. Both pointers may be null.
krNQ::NQSharedHandle<nq_spline> pcurve_to_3d_spline(const krNQ::nqCompactSpline& uv,
                                                    const krNQ::nqCompactSurface& patch,
                                                    const nq_surface* kernelPatch, double tolerance,
                                                    bool* isIso, bool* isDegenerate);

}  // namespace krModelDefn
