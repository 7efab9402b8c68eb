/*
 * Finds where a point of a face's segment lies on the surface across it, and evaluates that
 * surface there with its second derivatives. The neighbour's parameters need not match the
 * segment's, so apart from corners each place is found by a closest-point search through footOn.
 * The final and contact surface versions start that search at the caller's `foot` and write the
 * new place back, so calls should follow the segment in order. The Coons patch supplies the face's
 * own normal, against which a contact surface is oriented.
 */
#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"

namespace krModeling::surfacing {

using namespace nqv;

namespace {

// Whether a point is one of the edge's ends: within 0.1, or 1 % of a short edge.
bool isAtEndOf(const CNetEdge& edge, const Vec& point) {
  const Vec start = edge.Eval(CNetEnd::kStart).point, end = edge.Eval(CNetEnd::kEnd).point;
  // The length is the straight distance between the ends: 4 gives a reach of 0.04, and from 10
  // upwards it stays 0.1.
  const double reach = std::min(0.1, 0.01 * (end - start).length());
  return std::min((point - start).length(), (point - end).length()) <= reach;
}

Vec coonsNormalAt(const CNetNetworkSegment& segment, double t) {
  const CNetFace& face = *segment.Owner()->Owner();
  const int side = face.SideOf(segment.Owner());
  return directionOf(side) == 0 ? EvalCoonsPatchSurface(face, t, levelOf(side)).normal
                                : EvalCoonsPatchSurface(face, levelOf(side), t).normal;
}

}  // namespace

SurfaceParameters footOn(const nq_surface* surface, const Vec& point,
                         const std::optional<SurfaceParameters>& start) {
  constexpr int kNewtonSteps = 10;
  double target[3];
  store(point, target);
  SurfaceParameters uv = start.value_or(SurfaceParameters());
  // A nonzero result means the search from the start failed, so it is repeated with 0 steps, the
  // same call that serves when there is no start.
  if (!start || rma_clspt_srf(surface, target, kNewtonSteps, uv.data()) != 0)
    rma_clspt_srf(surface, target, 0, uv.data());
  return uv;
}

std::optional<SurfacePoint> EvalTwinQuinticBezier(const CNetNetworkSegment& segment, CNetEnd end) {
  if (!CNetFace::TwinQuinticBezierExists(&segment)) return {};
  const Vec point = segment.Eval(end).point;
  // A corner is looked up only once the point is known to be at an end of the twin edge.
  if (!isAtEndOf(*segment.TwinEdge(), point)) return {};
  const CNetFace* twin = segment.TwinFace();
  const int corner = twin->WhichCorner(point);
  return evaluate(twin->QuinticBezier(), kCornerU[corner], kCornerV[corner], 2);
}

std::optional<SurfacePoint> EvalTwinQuinticBezier(const CNetNetworkSegment& segment, double t) {
  if (!CNetFace::TwinQuinticBezierExists(&segment)) return {};
  const nq_surface* patch = segment.TwinFace()->QuinticBezier();
  const auto [u, v] = footOn(patch, segment.Eval(t).point);
  return evaluate(patch, u, v, 2);
}

std::optional<SurfacePoint> EvalTwinFinalSurface(const CNetNetworkSegment& segment, double t,
                                                 std::optional<SurfaceParameters>& foot) {
  if (!CNetFace::TwinFinalSurfaceExists(&segment)) return {};
  const nq_surface* surface = segment.TwinFace()->FinalSurface();
  const int side = segment.TwinFace()->SideOf(segment.TwinEdge()), along = directionOf(side);
  const Vec point = pointAt(segment.Spline(), t);
  SurfaceParameters uv = footOn(surface, point, foot);
  // The foot may lie slightly inside the surface, so the parameter across the side is set to the
  // side's own value before the distance is measured.
  uv[1 - along] = domainOf(surface, 1 - along).at(levelOf(side));
  // The near search may have been held up where the curve steps back.
  if ((pointAt(surface, uv[0], uv[1]) - point).length() > CNetFace::smTolG0) {
    // The boundary row shares the surface's knots along the side, so its parameter can be used
    // directly as uv[along].
    const OwnedSpline boundary(zs_get_CV_row_from_srf(surface, side, 0));
    uv[along] = closestParameter(boundary, point);
  }
  foot = uv;
  return evaluate(surface, uv[0], uv[1], 2);
}

std::optional<SurfacePoint> EvalTwinContactSurface(const CNetNetworkSegment& segment, double t,
                                                   std::optional<SurfaceParameters>& foot) {
  const nq_surface* surface = CNetFace::GetTwinContactSurface(&segment);
  if (!surface) return {};
  const Vec point = pointAt(segment.Spline(), t);
  foot = footOn(surface, point, foot);
  if ((pointAt(surface, (*foot)[0], (*foot)[1]) - point).length() > CNetFace::smTolG0)
    foot = footOn(surface, point);  // the near search may have been held up by a seam
  SurfacePoint at = evaluate(surface, (*foot)[0], (*foot)[1], 2);
  const auto partials = CNetFace::calcSrfN_Nu_Nv(at);
  if (partials && partials->normal * coonsNormalAt(segment, t) < 0) {
    // Exchanging u and v reverses Su x Sv but leaves the point and the mixed derivative as they
    // are. `foot` keeps the surface's own order, as the next search needs it.
    std::swap(at.Su, at.Sv);
    std::swap(at.Suu, at.Svv);
  }
  return at;
}

CoonsPoint EvalCoonsPatchSurface(const CNetFace& face, double u, double v) {
  const CNetCurvePoint bottom = face.Edge(0)->Eval(u), top = face.Edge(2)->Eval(u);
  const CNetCurvePoint left = face.Edge(3)->Eval(v), right = face.Edge(1)->Eval(v);
  const Vec c00 = face.Edge(0)->Eval(0.0).point, c10 = face.Edge(0)->Eval(1.0).point;
  const Vec c01 = face.Edge(2)->Eval(0.0).point, c11 = face.Edge(2)->Eval(1.0).point;
  CoonsPoint at;
  // Both ruled surfaces contain the corners' bilinear part, so it is taken off once. At u = 0 the
  // bottom and top terms cancel against it and the left side remains.
  at.point = mix(left.point, right.point, u) + mix(bottom.point, top.point, v) -
             mix(mix(c00, c10, u), mix(c01, c11, u), v);
  at.u = mix(bottom.first, top.first, v) + right.point - left.point - mix(c10 - c00, c11 - c01, v);
  at.v = mix(left.first, right.first, u) + top.point - bottom.point - mix(c01 - c00, c11 - c10, u);
  // Where side 3 has shrunk to a point, the v derivative vanishes at u = 0 and at.u x at.v gives
  // no normal. The tangents of the bottom and top sides leaving that point span the plane instead,
  // in the same sense.
  const bool atPole = face.Edge(3)->IsDegenerate() && std::abs(u) < NQ_tol_knot;
  at.normal = unit(atPole ? cross(bottom.first, top.first) : cross(at.u, at.v));
  return at;
}

}  // namespace krModeling::surfacing
