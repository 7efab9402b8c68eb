#include "modeldefn/curvenet/surfacing/CNetBuilder.h"

#include "modeldefn/curvenet/surfacing/CNetInterface.h"
#include "modeldefn/curvenet/surfacing/FaceLoops.h"

namespace krModeling {
namespace {

using CNetCrvTopo::Topology;
using Sources = kr::map<CNetCrvTopo::Curve*, Topology::SegmentSource>;

constexpr double kDistTolerance = 0.0001, kAngTolerance = 0.001;

bool hasSoundCurves(const Topology& topology) {
  for (const CNetCrvTopo::Curve* curve : topology.getCurves())
    if (curve->spline && !(nqv::isSound(curve->spline.get()) && curve->spline->dim == 3))
      return false;
  return true;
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
