#pragma once

#include "modeldefn/curves/create_b_spline_curve.h"
#include "modeldefn/surfaces/b_spline_surface.h"

// B-spline surfaces from lists, as files hold them; in those of points and weights v runs fastest.
// Each gives null for lists that don't fit together, by the rules of create_b_spline_curve.h.
namespace krModelDefn {

kr::Reference<b_spline_surface> create_uniform_b_spline_surface(
    const control_points& points, const kr::vector<double>& weights, int uDegree, int vDegree,
    int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect);
kr::Reference<b_spline_surface> create_quasi_uniform_b_spline_surface(
    const control_points& points, const kr::vector<double>& weights, int uDegree, int vDegree,
    int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect);
kr::Reference<b_spline_surface> create_bezier_b_spline_surface(
    const control_points& points, const kr::vector<double>& weights, int uDegree, int vDegree,
    int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect);
kr::Reference<b_spline_surface> create_b_spline_surface_with_knots(
    const control_points& points, const kr::vector<double>& weights,
    const kr::vector<int>& uMultiplicities, const kr::vector<double>& uKnots,
    const kr::vector<int>& vMultiplicities, const kr::vector<double>& vKnots, int uDegree,
    int vDegree, int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect);

inline kr::Reference<b_spline_surface> create_uniform_b_spline_surface(
    const control_points& points, int uDegree, int vDegree, int uCount, int vCount, logical uClosed,
    logical vClosed, logical selfIntersect) {
  return create_uniform_b_spline_surface(points, {}, uDegree, vDegree, uCount, vCount, uClosed,
                                         vClosed, selfIntersect);
}
inline kr::Reference<b_spline_surface> create_quasi_uniform_b_spline_surface(
    const control_points& points, int uDegree, int vDegree, int uCount, int vCount, logical uClosed,
    logical vClosed, logical selfIntersect) {
  return create_quasi_uniform_b_spline_surface(points, {}, uDegree, vDegree, uCount, vCount,
                                               uClosed, vClosed, selfIntersect);
}
inline kr::Reference<b_spline_surface> create_bezier_b_spline_surface(
    const control_points& points, int uDegree, int vDegree, int uCount, int vCount, logical uClosed,
    logical vClosed, logical selfIntersect) {
  return create_bezier_b_spline_surface(points, {}, uDegree, vDegree, uCount, vCount, uClosed,
                                        vClosed, selfIntersect);
}
inline kr::Reference<b_spline_surface> create_b_spline_surface_with_knots(
    const control_points& points, const kr::vector<int>& uMultiplicities,
    const kr::vector<double>& uKnots, const kr::vector<int>& vMultiplicities,
    const kr::vector<double>& vKnots, int uDegree, int vDegree, int uCount, int vCount,
    logical uClosed, logical vClosed, logical selfIntersect) {
  return create_b_spline_surface_with_knots(points, {}, uMultiplicities, uKnots, vMultiplicities,
                                            vKnots, uDegree, vDegree, uCount, vCount, uClosed,
                                            vClosed, selfIntersect);
}

// Sets the forms of a new patch. A direction is closed if that is claimed and its corners meet or,
// where the claim is unknown, if its edges do; it is periodic if its knots repeat as well.
void verify_b_spline_surface_closed(krNQ::nqCompactSurface& patch, logical uClosed,
                                    logical vClosed);

}  // namespace krModelDefn
