#include "modeldefn/toponet/build/OffsetFace.h"

#include "modeldefn/toponet/build/OffsetCurve.h"
#include "modeldefn/toponet/build/PushedFace.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo {
namespace {

using krLinear::Range1d;

// A coedge of the face and its copy, which runs the other way once one of the faces was turned.
struct CoedgePair {
  Coedge source, copy;
  bool isTurned() const { return source.reversed() != copy.reversed(); }
};

std::vector<CoedgePair> pairCoedges(Face face, Face offset) {
  std::vector<CoedgePair> pairs;
  const kr::vector<Loop> from = loopsOf(face), to = loopsOf(offset);
  for (int i = 0; i < std::min(from.size(), to.size()); ++i) {
    CoedgePair pair{from[i].firstCoedge(), to[i].firstCoedge()};
    for (int k = 0; k < from[i].size(); ++k) {
      pairs.push_back(pair);
      pair = {pair.source.nextLoopCoedge(),
              pair.isTurned() ? pair.copy.prevLoopCoedge() : pair.copy.nextLoopCoedge()};
    }
  }
  return pairs;
}

// The image of the copy's parameter curve, at the parameters of the source's edge.
SplineRef offsetCurveOf(const CoedgePair& pair, const SurfaceRef& surface, double tolerance) {
  const SplineRef curve = pair.source.edge().computeTrimmedCurve(), uv = pair.copy.paramCurve();
  if (!curve || !uv) return {};
  const Range1d range = domainOf(*curve), uvRange = domainOf(*uv);
  const bool runsAgainst = pair.copy.reversed() != pair.source.edge().reversed();
  const auto offsetAt = [&](double t) {
    const double share = (t - range.min) / range.size();
    const double at = std::lerp(uvRange.min, uvRange.max, runsAgainst ? 1 - share : share);
    return pointAt(*surface, uvAt(*uv, at));
  };
  return fitOffsetCurve(curve, offsetAt, false, tolerance);
}

PushedFace push(Topology& topology, const Tolerances& tolerances, Face face, double distance) {
  if (face && !hasParamCurves(face)) recomputeParamCurves(topology, tolerances, face);
  return {face, distance, tolerances};
}

}  // namespace

void OffsetFaceEditor::init(Face face, kr::Reference<OffsetAnnotation> annotation) {
  const auto* extension = findSubAnnotation<ExtendAnnotation>(annotation.get());
  auto* copies = findSubAnnotation<CopyAnnotation>(extension);
  const auto* joins = findSubAnnotation<JoinAnnotation>(extension);
  if (!copies || !joins) return init(face, {}, {});
  kr::vector<Face> walls;
  for (const auto& [edge, wall] : joins->faces) walls.append(wall);
  init(face, walls, copies->getCopy(face));
}

void OffsetFaceEditor::init(Face face, const kr::vector<Face>& walls, Face offset) {
  *m_state = {face, offset, walls};
}

void OffsetFaceEditor::offset(double distance) {
  const PushedFace pushed = push(m_topology, m_tolerances, m_state->input, distance);
  if (pushed.isValid()) shape(pushed);
}

// The pushed surface has the parameters of the face's, so the parameter curves hold as they are. In
// space the offset's edges follow them.
void OffsetFaceEditor::shape(const PushedFace& pushed) {
  constexpr double kFitShare = 0.5;  // of the tolerance, as only samples are measured
  const auto& [face, offset, walls] = *m_state;
  const std::vector<CoedgePair> pairs = pairCoedges(face, offset);
  const SurfaceRef surface = pushed.surface();
  m_topology.setSurface(offset, surface);
  if (!pairs.empty()) m_topology.setFaceOrientation(offset, face.reversed() != pairs[0].isTurned());
  for (const CoedgePair& pair : pairs) {
    const SplineRef uv = pushed.paramCurveOf(pair.source);
    if (!uv) continue;
    m_topology.setParamCurve(pair.copy, pair.isTurned() ? reversedCopy(uv) : uv);
    // However near their old places: the wall may be thinner than the tolerance. Both ends, as
    // across a pole the next coedge may begin at a vertex of its own.
    const Range1d range = domainOf(*uv);
    Vertex start = pair.copy.v1(), end = pair.copy.v2();
    if (pair.isTurned()) std::swap(start, end);
    m_topology.setPosition(end, pointAt(*surface, uvAt(*uv, range.max)));
    m_topology.setPosition(start, pointAt(*surface, uvAt(*uv, range.min)));
  }
  kr::set<Edge> shaped;  // seams have two coedges, and the sides of walls two walls
  for (const CoedgePair& pair : pairs)
    if (shaped.insert(pair.copy.edge()).second)
      setCurveProjectVertices(m_topology, pair.copy.edge(),
                              offsetCurveOf(pair, surface, kFitShare * m_tolerances.g0Tol()),
                              pair.source.edge().reversed());
  for (Face wall : walls)
    for (Coedge coedge : coedgesOf(wall))
      if (!adjacent(face, coedge.edge()) && shaped.insert(coedge.edge()).second)
        setLineCurve(m_topology, coedge.edge());
  for (Face wall : walls) setBoundarySurface(m_topology, wall);
}

kr::Reference<OffsetAnnotation> OffsetFace::createTopology(Face face) {
  Annotator annotator(m_editor.topo());
  Expansion expansion(kr::set<Entity>{face});
  const auto extension = extend(m_editor.topo(), expansion, krLinear::AffineMatrix::Identity, 0,
                                false, false, m_editor.tolerance());
  const Face copy = findSubAnnotation<CopyAnnotation>(extension.get())->getCopy(face);
  m_editor.topo().setFaceOrientation(copy, face.reversed());
  const kr::Reference<OffsetAnnotation> annotation = new OffsetAnnotation;
  annotator.add(annotation);
  return annotation;
}

void OffsetFace::operator()(Face face, double distance) {
  const PushedFace pushed = push(m_editor.topo(), m_editor.tolerance(), face, distance);
  m_editor.init(face, pushed.isValid() ? createTopology(face) : nullptr);
  if (pushed.isValid()) m_editor.shape(pushed);
}

}  // namespace krModeling::CNetTopo
