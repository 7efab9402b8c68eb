#include "modeldefn/curvenet/surfacing/NormalCurves.h"

#include "modeldefn/curvenet/surfacing/TwinSurfaces.h"

namespace krModeling::surfacing {

using namespace nqv;

namespace {

// What is known of the normal at one end of a segment.
struct EndNormals {
  std::optional<EndNormal> own, twin;

  bool isEmpty() const { return !own && !twin; }
  const EndNormal& preferred() const { return own ? *own : *twin; }
  EndNormal difference() const {
    if (!own || !twin) return {};
    return {own->normal - twin->normal, own->change - twin->change};
  }
};

// A neighbour without a surface will follow this face, so its normal at the corners is not asked.
// A free segment takes the normals of the segment next to it.
EndNormals normalsAt(const CNetFace& face, int side, int index, CNetEnd end) {
  const CNetEdge& edge = *face.Edge(side);
  const CNetNetworkSegment* segment = edge.Segment(index);
  const bool atCorner = segment == edge.FindSegment(end);
  EndNormals normals{EdgeSegmentEndNorm(face, side, index, end), {}};
  if (!atCorner || CNetFace::TwinContactSurfaceExists(segment) ||
      CNetFace::TwinFinalSurfaceExists(segment))
    normals.twin = EdgeSegmentEndTwinNorm(face, side, index, end);
  if (normals.isEmpty() && !atCorner && !CNetFace::TwinQuinticBezierExists(segment))
    normals.twin = end == CNetEnd::kStart
                       ? EdgeSegmentEndTwinNorm(face, side, index - 1, CNetEnd::kEnd)
                       : EdgeSegmentEndTwinNorm(face, side, index + 1, CNetEnd::kStart);
  return normals;
}

OwnedSpline hermitePiece(const EndNormal& start, const EndNormal& end, const Interval& domain) {
  const double third = domain.length() / 3;
  OwnedSpline piece = bezierOf({start.normal, start.normal + third * start.change,
                                end.normal - third * end.change, end.normal});
  nq_bs_chv_ln(piece, domain.t0, domain.t1);
  return piece;
}

// Half the fraction of a segment over which a difference fades. Normals that are equal but part
// quickly get the length in which they turn by 3 degrees.
double fadeFraction(const EndNormal& difference, double length) {
  constexpr double kUsual = 0.05;  // at 0.2 a hole in a smooth surface is filled with a crease
  const double turning = difference.change.length() * length;
  if (difference.normal.length() < kOneDegree / 100 && turning / 3 * kUsual > kOneDegree)
    return std::clamp(3 * kOneDegree / turning, 0.01, 0.1);
  return kUsual;
}

OwnedSpline correctionPiece(const EndNormal& start, const EndNormal& end, const Interval& domain) {
  OwnedSpline piece = hermitePiece(start, end, domain);
  const double fromStart = fadeFraction(start, domain.length());
  const double fromEnd = fadeFraction(end, domain.length());
  for (int j = 1; j <= 4; ++j)
    for (double fraction : {j * fromStart, 1 - j * fromEnd})
      nq_bs_add_knot(domain.at(fraction), 1, piece, NQ_tol_knot);
  std::vector<Vec> points = controlPoints(piece);
  std::fill(points.begin() + 2, points.end() - 2, Vec());
  setControlPoints(piece, points);
  return piece;
}

bool isNegligible(const nq_curve* curve) {
  const nq_mmbox* box = nq_box(curve);
  for (int c = 0; box && c < 3; ++c)
    if (std::max(-box->min[c], box->max[c]) >= NQ_tol_dist) return false;
  return true;
}

}  // namespace

std::optional<EndNormal> EdgeSegmentEndNorm(const CNetFace& face, int side, int segment,
                                            CNetEnd end) {
  const CNetEdge& edge = *face.Edge(side);
  if (edge.Segment(segment) != edge.FindSegment(end)) return {};
  const auto corner = face.SrfCornerNorm(cornerAt(side, end));
  if (!corner) return {};
  // The patch has the edge's own derivative there, so both parameters run equally fast.
  return EndNormal{corner->normal, directionOf(side) == 0 ? corner->u : corner->v};
}

std::optional<EndNormal> EdgeSegmentEndTwinNorm(const CNetFace& face, int side, int index,
                                                CNetEnd end) {
  const CNetNetworkSegment& segment = *face.Edge(side)->Segment(index);
  const double t = segment.Parameter(end);
  std::optional<SurfaceParameters> foot;
  const auto twin = CNetFace::TwinQuinticBezierExists(&segment)
                        ? EvalTwinQuinticBezier(segment, end)
                        : EvalTwinContactSurface(segment, t, foot);
  if (!twin) return {};
  const auto partials = CNetFace::calcSrfN_Nu_Nv(*twin);
  if (partials && partials->atPole) return EndNormal{partials->normal, {}};
  const auto velocity = decompose(twin->Su, twin->Sv, segment.Eval(t).first);
  if (!partials || !velocity) return {};
  return EndNormal{partials->normal, velocity->a * partials->u + velocity->b * partials->v};
}

NormalCurves EdgeNormalCurve(const CNetFace& face, int side) {
  NormalCurves curves{OwnedCurve(nq_bld_crv(3)), OwnedCurve(nq_bld_crv(3))};
  for (int i = 0; i < face.Edge(side)->Segments(); ++i) {
    const EndNormals start = normalsAt(face, side, i, CNetEnd::kStart);
    const EndNormals end = normalsAt(face, side, i, CNetEnd::kEnd);
    if (start.isEmpty() || end.isEmpty()) return {};
    const Interval domain = domainOf(face.Edge(side)->Segment(i)->Spline());
    nq_crv_app_bs(curves.normal,
                  hermitePiece(start.preferred(), end.preferred(), domain).release());
    nq_crv_app_bs(curves.correction,
                  correctionPiece(start.difference(), end.difference(), domain).release());
  }
  if (isNegligible(curves.correction)) curves.correction.reset();
  return curves;
}

}  // namespace krModeling::surfacing
