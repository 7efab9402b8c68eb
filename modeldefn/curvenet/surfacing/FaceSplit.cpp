#include "modeldefn/curvenet/surfacing/FaceSplit.h"

namespace krModeling {

void CNetFaceInfo::Quadrify(CNetInterface* iface) {
  if (Edges() == 3) Quadrify3(iface);
  if (Edges() == 5) Quadrify5(iface);
}

namespace surfacing {

using namespace surfalign;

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

}  // namespace

std::optional<SplitPoint> findSplitPoint(const CNetSegmentInfoList& side, const nq_spline* curve,
                                         double fraction) {
  const auto place = CNetFaceInfo::FindSegmentAtDistance(side, fraction);
  if (!place) return {};
  SplitPoint split{*place, closestParameter(curve, place->point), {}};
  if (place->segment->Continuity() <= 0) return split;
  if (const nq_surface* contact = place->segment->ContactSurface())
    split.normal = normalNear(contact, place->point);
  else if (place->vertex)
    split.normal = place->vertex->CalculateNormal();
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
