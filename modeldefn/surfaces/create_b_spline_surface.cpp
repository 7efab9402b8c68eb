/*
 * Builds B-spline surfaces from flat lists of points, weights and knots. netOf checks the lists
 * and copies the points into a patch; its knots are then generated by type or expanded from
 * multiplicities, and finish checks them, settles the closure and wraps the patch. That order is
 * needed because the closure test evaluates the patch at its end knots. A misfit travels as a
 * patch without spans, which the callers turn into null.
 */
#include "modeldefn/surfaces/create_b_spline_surface.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/knots.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krNQ::nqCompactSurface;

namespace {

// A patch with all knots 0; without spans if the lists don't fit.
nqCompactSurface netOf(const control_points& points, const kr::vector<double>& weights, int uDegree,
                       int vDegree, int uCount, int vCount) {
  // Once these pass, both counts are at least 2, so points[0] exists below. The product is taken
  // in 64 bits because that of two ints could overflow.
  if (uDegree < 1 || vDegree < 1 || uCount <= uDegree || vCount <= vDegree ||
      int64_t(uCount) * vCount != points.size() || !are_control_points_valid(points, weights))
    return {};
  // The spans are the points less the degree: 7 points of degree 3 give 4.
  nqCompactSurface net(uCount - uDegree, vCount - vDegree, uDegree, vDegree, 0, 0, points[0]->dim(),
                       are_weights_rational(weights));
  for (int k = 0; k < points.size(); ++k) {
    // With vCount 4, point 6 goes to place 1 in u and 2 in v.
    double* cv = net.cvs + size_t(k / vCount) * net.strideU + size_t(k % vCount) * net.strideV;
    const Point p = points[k]->evalPoint();
    std::copy_n(&p.x, net.dim, cv);
    if (net.rational) cv[net.dim] = weights[k];
  }
  return net;
}

kr::Reference<b_spline_surface> finish(nqCompactSurface& net, knot_type type, logical uClosed,
                                       logical vClosed, logical selfIntersect) {
  if (!are_knots_valid(uKnotsOf(net), net.degU) || !are_knots_valid(vKnotsOf(net), net.degV))
    return nullptr;
  verify_b_spline_surface_closed(net, uClosed, vClosed);
  return new b_spline_surface(net, GeneralSurface, type, selfIntersect);
}

kr::Reference<b_spline_surface> withRegularKnots(nqCompactSurface net, knot_type type,
                                                 logical uClosed, logical vClosed,
                                                 logical selfIntersect) {
  if (!net.nU) return nullptr;
  // Bezier pieces share their end points, so the points less 1 must be a multiple of the degree.
  // nU is the points less the degree, so nU - 1 leaves the same remainder: for degree 3, 7 points
  // give 3 and pass, 6 give 2 and fail.
  if (type == PiecewiseBezierKnots &&
      ((net.nU - 1) % net.degU != 0 || (net.nV - 1) % net.degV != 0))
    return nullptr;
  create_knot_array(uKnotsOf(net), type, net.degU);
  create_knot_array(vKnotsOf(net), type, net.degV);
  return finish(net, type, uClosed, vClosed, selfIntersect);
}

}  // namespace

kr::Reference<b_spline_surface> create_uniform_b_spline_surface(
    const control_points& points, const kr::vector<double>& weights, int uDegree, int vDegree,
    int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect) {
  return withRegularKnots(netOf(points, weights, uDegree, vDegree, uCount, vCount), UniformKnots,
                          uClosed, vClosed, selfIntersect);
}

kr::Reference<b_spline_surface> create_quasi_uniform_b_spline_surface(
    const control_points& points, const kr::vector<double>& weights, int uDegree, int vDegree,
    int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect) {
  return withRegularKnots(netOf(points, weights, uDegree, vDegree, uCount, vCount),
                          QuasiUniformKnots, uClosed, vClosed, selfIntersect);
}

kr::Reference<b_spline_surface> create_bezier_b_spline_surface(
    const control_points& points, const kr::vector<double>& weights, int uDegree, int vDegree,
    int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect) {
  return withRegularKnots(netOf(points, weights, uDegree, vDegree, uCount, vCount),
                          PiecewiseBezierKnots, uClosed, vClosed, selfIntersect);
}

kr::Reference<b_spline_surface> create_b_spline_surface_with_knots(
    const control_points& points, const kr::vector<double>& weights,
    const kr::vector<int>& uMultiplicities, const kr::vector<double>& uKnots,
    const kr::vector<int>& vMultiplicities, const kr::vector<double>& vKnots, int uDegree,
    int vDegree, int uCount, int vCount, logical uClosed, logical vClosed, logical selfIntersect) {
  nqCompactSurface net = netOf(points, weights, uDegree, vDegree, uCount, vCount);
  // The spans are tested first, as an empty patch has no knots to match the lists against.
  if (!net.nU || !do_multiplicities_fit(uMultiplicities, uKnots, net.getNumUKnots()) ||
      !do_multiplicities_fit(vMultiplicities, vKnots, net.getNumVKnots()))
    return nullptr;
  create_knot_array(uMultiplicities, uKnots, uKnotsOf(net));
  create_knot_array(vMultiplicities, vKnots, vKnotsOf(net));
  return finish(net, UnspecifiedKnotType, uClosed, vClosed, selfIntersect);
}

void verify_b_spline_surface_closed(nqCompactSurface& patch, logical uClosed, logical vClosed) {
  // Only an unknown claim needs the converted copy, on which the library's closure queries run.
  if (uClosed.isUnknown() || vClosed.isUnknown()) {
    const krNQ::OwnedSurface copy(patch.toNQ());
    if (uClosed.isUnknown()) uClosed = nq_q_srf_clsd_u(copy) != 0;
    if (vClosed.isUnknown()) vClosed = nq_q_srf_clsd_v(copy) != 0;
  }
  // With both claims false the forms are cleared here. Further down a form is set only if its test
  // passes; otherwise it keeps the value the patch came with.
  if (!patch.nU || (uClosed.isFalse() && vClosed.isFalse())) {
    patch.formU = patch.formV = 0;
    return;
  }
  Point corners[2][2];
  // i picks the end in u and j that in v; knots 0 and nU bound the spans.
  for (int i : {0, 1})
    for (int j : {0, 1})
      krNQ::evaluate(patch, patch.knotsU[i * patch.nU], patch.knotsV[j * patch.nV], corners[i][j]);
  const auto meet = [](const Point& a, const Point& b) { return equivalent(a, b, NQ_tol_dist); };
  // Closing in u joins corners that differ in i alone, at both ends of v. Points between the
  // corners aren't compared, so along the edges a true claim is taken at its word.
  if (uClosed.isTrue() && meet(corners[0][0], corners[1][0]) && meet(corners[0][1], corners[1][1]))
    patch.formU = are_knots_periodic(patch.knotsU, patch.degU, patch.nU) ? 2 : 1;
  if (vClosed.isTrue() && meet(corners[0][0], corners[0][1]) && meet(corners[1][0], corners[1][1]))
    patch.formV = are_knots_periodic(patch.knotsV, patch.degV, patch.nV) ? 2 : 1;
}

}  // namespace krModelDefn
