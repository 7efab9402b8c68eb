#include "modeldefn/curvenet/surfacing/FaceSplit.h"

namespace krModeling {

void CNetFaceInfo::Quadrify(CNetInterface* iface) {
  if (Edges() == 3) Quadrify3(iface);
  if (Edges() == 5) Quadrify5(iface);
}

namespace surfacing {

using namespace nqv;

std::vector<OwnedSpline> sideCurvesOf(const CNetFaceInfo& face) {
  for (int i = 0; i < face.Segments(); ++i)
    if (face.Segment(i)->V2() != face.Segment((i + 1) % face.Segments())->V1()) return {};
  std::vector<OwnedSpline> curves;
  for (int i = 0; i < face.Edges(); ++i) {
    const OwnedSpline& curve = curves.emplace_back(CNetFaceInfo::MakeEdgeSpline(face.Edge(i)));
    if (!curve || curve->dim != 3 || !(lengthOf(curve) > NQ_tol_dist)) return {};
  }
  return curves;
}

namespace {

std::optional<Vec> normalNear(const nq_surface* surface, const Vec& point) {
  double P[3], uv[2] = {};
  store(point, P);
  if (rma_clspt_srf(surface, P, 0, uv) != 0) return {};
  const Vec normal = normalAt(surface, uv[0], uv[1]);
  return normal == Vec() ? std::nullopt : std::optional(normal);
}

// The unit tangent of a segment at one of its ends, away from there.
Vec tangentFrom(const CNetSegmentInfo& segment, const CNetVertexInfo* end) {
  const Interval domain = domainOf(segment.Spline());
  const bool atStart = (segment.V1() == end) != segment.RevSpline();
  const Vec tangent = unit(evaluate(segment.Spline(), domain.at(!atStart)).derivative);
  return atStart ? tangent : -tangent;
}

// The normal of a face's corner at an end of its segment. It turns the segment's tangent into the
// face, so that of a neighbour points the other way, unless both lie back to back. Nothing where
// the side runs on; a cusp has one, be it of rounding.
std::optional<Vec> cornerNormal(const CNetFaceInfo& face, const CNetSegmentInfo* segment,
                                const CNetVertexInfo* end, const Vec& up) {
  constexpr double kStraight = -0.9962;  // cosine of 175 degrees
  const Vec tangent = tangentFrom(*segment, end);
  for (const CNetSegmentInfo* other : face.SegmentList())
    if (other != segment && (other->V1() == end || other->V2() == end)) {
      const Vec next = tangentFrom(*other, end), normal = unit(cross(tangent, next));
      if (tangent * next < kStraight) return {};
      return normal == Vec() ? up : normal;
    }
  return {};
}

// The way from the neighbour's normal to the face's own, at an end of a segment that they share.
// Nothing where one of them has no corner.
std::optional<Vec> creaseAt(const CNetInterface& infos, const CNetSegmentInfo* segment,
                            const CNetVertexInfo* end, const Vec& up) {
  std::optional<Vec> own, other;
  for (const CNetFaceInfo* face : infos.FaceList())
    for (const CNetSegmentInfo* s : face->SegmentList())
      if (s->Spline() == segment->Spline())
        (s == segment ? own : other) = cornerNormal(*face, s, end, up);
  if (!own || !other) return {};
  return *other * up < 0 ? *own + *other : -(*own + *other);
}

// The normal for a new curve from a vertex within a side, where the neighbour has the normal given:
// the curve continues the crease between the ends of the side, which is none on a smooth shape. At
// a sharp edge the faces are independent of each other.
std::optional<Vec> normalBeside(const Vec& neighbour, const CNetInterface& infos,
                                const CNetSegmentInfoList& side, double fraction,
                                const Vec& tangent) {
  std::optional<Vec> start = creaseAt(infos, side.front(), side.front()->V1(), neighbour);
  std::optional<Vec> end = creaseAt(infos, side.back(), side.back()->V2(), neighbour);
  if (!start) start = end;
  if (!end) end = start;
  if (!start || std::max(start->length(), end->length()) > kSideCorner) return {};
  return unit(across(neighbour + mix(*start, *end, fraction), tangent));
}

}  // namespace

std::optional<SplitPoint> findSplitPoint(const CNetInterface& infos,
                                         const CNetSegmentInfoList& side, const nq_spline* curve,
                                         double fraction) {
  const auto place = CNetFaceInfo::FindSegmentAtDistance(side, fraction);
  if (!place) return {};
  SplitPoint split{*place, closestParameter(curve, place->point), {}};
  const bool isTangent = place->segment->Continuity() > 0;
  if (const nq_surface* contact = place->segment->ContactSurface()) {
    if (isTangent) split.normal = normalNear(contact, place->point);
  } else if (place->vertex) {
    split.normal = place->vertex->CalculateNormal();
    if (split.normal && !isTangent)
      split.normal = normalBeside(*split.normal, infos, side, fraction,
                                  unit(evaluate(curve, split.t).derivative));
  }
  return split;
}

OwnedSpline finishSplitCurve(OwnedSpline curve, double tolerance, const SplitCurveEnd& start,
                             const SplitCurveEnd& end) {
  int error = 0;
  if (nq_spline* refit = nq_bs_refit_simple_kn(curve, 5, tolerance, &error)) curve.reset(refit);
  if (curve->deg < 3) nq_set_deg_bs(curve, 3);
  std::vector<Vec> points = controlPoints(curve);
  const auto pin = [](Vec& point, Vec& next, const SplitCurveEnd& wanted) {
    next = wanted.point + across(next - point, wanted.normal.value_or(Vec()));
    point = wanted.point;
  };
  pin(points[0], points[1], start);
  pin(points.end()[-1], points.end()[-2], end);
  setControlPoints(curve, points);
  return curve;
}

CNetVertexInfo* splitVertexAt(CNetInterface& infos, const SplitPoint& split) {
  if (split.place.vertex) return split.place.vertex;
  CNetVertexInfo* vertex = infos.AddVertex(CNetVertexInfo(split.place.point));
  infos.InsertVertex(split.place.segment, vertex);
  return vertex;
}

CNetSegmentInfo addSplitCurve(CNetInterface& infos, OwnedSpline curve, CNetVertexInfo* from,
                              CNetVertexInfo* to) {
  CNetSegmentInfo segment(from, to);
  segment.Spline(infos.KeepSpline(curve.release()));
  segment.Continuity(1);
  infos.ReferenceSpline(segment.Spline());
  from->AddSpline(segment.Spline());
  to->AddSpline(segment.Spline());
  return segment;
}

void addPart(CNetInterface& infos, const CNetFaceInfo& face, const CNetVertexInfo* from,
             const CNetVertexInfo* to, std::initializer_list<CNetSegmentInfo*> wayBack) {
  const auto startingAt = [](CNetSegmentInfoList& list, const CNetVertexInfo* vertex) {
    return std::ranges::find_if(list, [&](const CNetSegmentInfo* s) { return s->V1() == vertex; });
  };
  CNetSegmentInfoList loop = face.SegmentList();
  std::ranges::rotate(loop, startingAt(loop, from));
  loop.erase(startingAt(loop, to), loop.end());
  for (CNetSegmentInfo* segment : wayBack) loop.append(segment);

  CNetFaceInfo* part = infos.AddFace(CNetFaceInfo(face.CNFace()));
  for (const CNetSegmentInfo* segment : loop) part->AddSegment(*segment);
  part->Quadrified(true);  // so it gets no more than four sides
  part->MakeG1Edges(infos.DistTolerance(), infos.AngTolerance());
}

}  // namespace surfacing
}  // namespace krModeling
