#pragma once

#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/toponet/core/Records.h"
#include "nq/nq_curve.h"

// Between the compact geometry that a topology stores and the kernel's records. All results are
// new; null, or a curve without spans, gives null.
namespace krModeling::CNetTopo {

inline double* coordinates(krLinear::Point& p) { return &p.x; }
inline const double* coordinates(const krLinear::Point& p) { return &p.x; }
inline const double* coordinates(const krLinear::Point2& p) { return &p.x; }
inline const double* coordinates(const krLinear::Vector& v) { return &v.x; }

krNQ::OwnedSpline kernelSpline(const SplineRef& curve);
krNQ::OwnedCurve kernelCurve(const SplineRef& curve);
krNQ::OwnedSurface kernelSurface(const SurfaceRef& surface);
// One after the other; null when one is missing.
krNQ::OwnedCurve kernelCurve(const kr::vector<SplineRef>& pieces);

SplineRef compactSpline(nq_spline* spline);  // whose form it sets first
SplineRef compactSpline(const nq_curve* curve);
SurfaceRef compactSurface(const nq_surface* surface);

krLinear::Range1d domainOf(const krNQ::nqCompactSpline& curve);
krLinear::Range2d domainOf(const krNQ::nqCompactSurface& surface);
krLinear::Point pointAt(const krNQ::nqCompactSpline& curve, double t);
SplineRef trimmedCopy(const SplineRef& curve, double from,
                      double to);  // whole when nothing remains
SplineRef reversedCopy(const SplineRef& curve);

// The curve in space that follows a parameter curve within the tolerance.
SplineRef imageOnSurface(const SplineRef& paramCurve, const SurfaceRef& surface, double tolerance);

// Where the parameter curve's image on the surface comes closest to the point. Measuring in space
// keeps seams and poles out of the way.
double paramAtPoint(const krNQ::nqCompactSpline& paramCurve, const krNQ::nqCompactSurface& surface,
                    const krLinear::Point& point);

}  // namespace krModeling::CNetTopo
