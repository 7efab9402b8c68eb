#include "modeldefn/curvenet/surfacing/CNetBuilder.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/curvenet/surfacing/CNetInterface.h"
#include "modeldefn/curvenet/surfacing/FaceLoops.h"
#include "modeldefn/curvenet/surfacing/SplineTools.h"

namespace krModeling {
namespace {

using namespace nqv;
using CNetCrvTopo::Topology;
using Sources = kr::map<CNetCrvTopo::Curve*, Topology::SegmentSource>;

constexpr double kDistTolerance = 0.0001, kAngTolerance = 0.001;

bool hasSoundCurves(const Topology& topology) {
  for (const CNetCrvTopo::Curve* curve : topology.getCurves())
    if (curve->spline && !(isSound(curve->spline.get()) && curve->spline->dim == 3)) return false;
  return true;
}

// A copy with the handles that a curve lacks, or null if it has both. Corners are often drawn with
// handles that lie in them. Then the curve has no direction there, and surfaces have no normals.
OwnedSpline withMissingHandles(const nq_spline* spline) {
  // Of the distance at which points coincide: the curve stays. With the span's share of the domain
  // the speed stays below that distance, too, so that later stages take it for none.
  constexpr double kShort = 0.1;
  std::vector<Vec> points = controlPoints(spline);
  std::vector<double> breaks = breaksOf(spline);
  // A tiny first span has near points as well, but the curve has a direction there.
  const auto movesOn = [&](double t) {
    constexpr double kSlow = 0.1;  // of the mean speed
    return evaluate(spline, t).derivative.length() * domainOf(spline).length() >
           kSlow * polygonLength(points);
  };
  bool areMissing = false;
  for (int end = 0; end < 2; ++end, std::ranges::reverse(points), std::ranges::reverse(breaks)) {
    const auto isAway = [&](const Vec& p) { return distance(p, points[0]) > NQ_tol_dist; };
    const auto next = std::ranges::find_if(points, isAway);
    if (next == points.end() || next == points.begin() + 1) continue;
    if (movesOn(domainOf(spline).at(end))) continue;
    const double share = std::abs(breaks[1] - breaks[0]) / domainOf(spline).length();
    points[1] = points[0] + kShort * share * NQ_tol_dist * unit(*next - points[0]);
    areMissing = true;
  }
  if (!areMissing) return {};
  const Vec start = points.front(), end = points.back();
  if (polygonLength(controlPoints(spline)) <= (1 + NQ_tol_mach10) * distance(start, end)) {
    const krNQ::SplineBasis basis(spline);  // a straight curve may as well run evenly
    for (int i = 0; i < basis.count(); ++i)
      points[i] = mix(start, end, domainOf(spline).fractionOf(basis.greville(i)));
  }
  OwnedSpline copy(nq_bs_copy(spline));
  setControlPoints(copy, points);
  return copy;
}

void addVertices(const Topology& segments, CNetInterface& infos) {
  for (const CNetCrvTopo::Curve* curve : segments.getCurves()) infos.KeepSpline(curve->spline);
  for (const CNetCrvTopo::Vertex* vertex : segments.getVertices()) {
    CNetVertexInfo info(vertex->position.asVector());
    for (const CNetCrvTopo::VertexRef* ref : vertex->refs) info.AddSpline(ref->curve->spline.get());
    infos.MapPointer(vertex, infos.AddVertex(std::move(info)));
  }
}

void addFace(const surfacing::FaceLoop& loop, Sources& sources, CNetInterface& infos) {
  const auto infoOf = [&](const CNetCrvTopo::Vertex* vertex) {
    return static_cast<CNetVertexInfo*>(infos.PointerLookup(vertex));
  };
  CNetFaceInfo* face = infos.AddFace(CNetFaceInfo());
  for (const surfacing::LoopEdge& edge : loop) {
    const Topology::SegmentSource source = sources[edge.curve];  // none for a curve left whole
    CNetSegmentInfo* info = face->AddSegment({infoOf(edge.start()), infoOf(edge.end())});
    info->Spline(edge.curve->spline.get());
    info->UserCurveSegment(source.curve, source.segmentIndex);
  }
}

}  // namespace

CNetNetwork* CNetBuilder::build(const Topology& topology) const {
  if (!hasSoundCurves(topology)) return nullptr;
  Sources sources;
  const std::unique_ptr<Topology> segments(topology.partitionCurvesIntoSegments(sources));
  segments->removeDanglingGeomtry();
  for (CNetCrvTopo::Curve* curve : segments->getCurves())
    if (OwnedSpline spline = withMissingHandles(curve->spline.get()))
      curve->spline = spline.release();
  const std::vector<surfacing::FaceLoop> loops = surfacing::findFaceLoops(*segments);
  if (loops.empty()) return nullptr;

  CNetInterface infos;
  infos.DistTolerance(kDistTolerance);
  infos.AngTolerance(kAngTolerance);
  addVertices(*segments, infos);
  for (const surfacing::FaceLoop& loop : loops) addFace(loop, sources, infos);
  infos.MakeG1Edges();
  infos.FindAndSplitNSidedFaces();
  return infos.BuildNetwork();
}

}  // namespace krModeling
