#pragma once

#include <span>
#include <vector>

#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/toponet/core/Records.h"
#include "nq/nq_curve.h"

// Between the compact geometry that a topology stores and the kernel's records. All results are
// new; null, or a curve without spans, gives null.
namespace krModeling::CNetTopo {

enum CurveForm : int { kOpen, kClosed, kPeriodic };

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
krLinear::Point pointAt(const krNQ::nqCompactSurface& surface, const krLinear::Point2& uv);
krLinear::Point2 uvAt(const krNQ::nqCompactSpline& paramCurve, double t);
// For its direction: where the curve stands still, that of a place beside t.
krLinear::Vector derivativeAt(const krNQ::nqCompactSpline& curve, double t);
SplineRef trimmedCopy(const SplineRef& curve, double from,
                      double to);  // whole when nothing remains
SplineRef reversedCopy(const SplineRef& curve);
SplineRef transformedCopy(const SplineRef& curve, const krLinear::AffineMatrix& matrix);
SplineRef translatedCopy(const SplineRef& curve, const krLinear::Vector& by);  // also in (u, v)
// A copy with its first and last control point at these points, which should be near or the curve a
// line.
SplineRef withEndsAt(const SplineRef& curve, const krLinear::Point& start,
                     const krLinear::Point& end);
// A closed curve once round from t on; the curve itself when t is at an end. A periodic one stays
// periodic. A parameter curve around a closed surface goes on into the next period.
SplineRef startedAt(const SplineRef& curve, double t);

SplineRef bezierCurve(std::initializer_list<krLinear::Point> points);         // over [0, 1]
SplineRef lineCurve(const krLinear::Point& from, const krLinear::Point& to);  // over its length
SplineRef paramLine(const krLinear::Point2& from, const krLinear::Point2& to);
// Where u (constant 0) or v (1) has the value.
SplineRef isoCurve(const SurfaceRef& surface, int constant, double value);

// The curve in space that follows a parameter curve within the tolerance.
SplineRef imageOnSurface(const SplineRef& paramCurve, const SurfaceRef& surface, double tolerance);

// Where the parameter curve's image on the surface comes closest to the point. Measuring in space
// keeps seams and poles out of the way.
double paramAtPoint(const krNQ::nqCompactSpline& paramCurve, const krNQ::nqCompactSurface& surface,
                    const krLinear::Point& point);
std::vector<double> paramsAtPoints(const krNQ::nqCompactSpline& paramCurve,
                                   const krNQ::nqCompactSurface& surface,
                                   std::span<const krLinear::Point> points);

}  // namespace krModeling::CNetTopo
