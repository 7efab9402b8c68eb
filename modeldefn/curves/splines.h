#pragma once

#include <functional>
#include <span>

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krNQ/nqCompactSpline.h"

// Work on compact splines that several curves and fitters need.
namespace krModelDefn {

class dump_file;

// The polyline through the points, point i at parameter i; no spans for fewer than two.
void linear_interpolate(krNQ::nqCompactSpline& spline, const kr::vector<krLinear::Point>& points,
                        int dim);

// One spline of the pieces, which follow each other from the first one's parameters on. Gaps of any
// size are closed. No spans if there is no piece or one is empty.
krNQ::nqCompactSpline join_splines(std::span<const krNQ::nqCompactSpline> pieces);

// Makes the first and last control points the spline's ends; the shape stays.
void clamp_end_knots(krNQ::nqCompactSpline& spline);

// Sets the form from the geometry: open, closed or periodic. The claim is not trusted.
void verify_b_spline_closed(krNQ::nqCompactSpline& spline, bool claimedClosed);

// Lets a closed spline start at t, which must lie inside its domain, and run on for a period.
void rotateStartPointToParam(krNQ::nqCompactSpline& spline, double t, bool& rotated);

// 1 if the points lie in one plane, else 0; -1 if they span none, -2 for fewer than two.
int coplanar(const kr::vector<krLinear::Point>& points, double tolerance);

// Writes the lines that the `print` of a compact spline or surface hands to its callback.
void dump_kernel_text(dump_file& file, int level,
                      const std::function<void(void (*)(const char*))>& print);

}  // namespace krModelDefn
