#include "modeldefn/toponet/build/OffsetFace.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/build/OffsetCurve.h"
#include "modeldefn/toponet/build/PushedFace.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo {

using krLinear::Point;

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
  *m_state = {face, offset, walls, {}, {}, {}};
  for (Face wallFace : walls) {
    const kr::vector<Coedge> coedges = coedgesOf(wallFace);
    const auto shared =
        std::ranges::find_if(coedges, [face](Coedge c) { return adjacent(face, c.edge()); });
    if (shared == coedges.end()) continue;
    Wall wall;
    wall.find(shared->edge(), wallFace);
    if (!wall.isValid()) continue;
    for (const auto& [vertex, side] :
         {std::pair(wall.input.v1(), wall.atV1), {wall.input.v2(), wall.atV2}}) {
      m_state->sides.insert(side);
      m_state->vertexOffsets[vertex] = side.oppositeEnd(vertex);
    }
    m_state->edgeOffsets[wall.input] = wall.opposite;
  }
  pairSeams();
}

// No wall leads from one to the other, but both faces have them in the same order.
void OffsetFaceEditor::pairSeams() {
  const auto seamsOf = [](Face face) {
    kr::vector<Edge> seams;
    kr::set<Edge> seen;
    for (Coedge coedge : coedgesOf(face)) {
      if (seen.contains(coedge.edge())) seams.append(coedge.edge());
      seen.insert(coedge.edge());
    }
    return seams;
  };
  const kr::vector<Edge> from = seamsOf(m_state->input), to = seamsOf(m_state->offset);
  for (int i = 0; i < std::min(from.size(), to.size()); ++i) {
    m_state->edgeOffsets[from[i]] = to[i];
    for (const auto& [vertex, copy] :
         {std::pair(from[i].v1(), to[i].v1()), {from[i].v2(), to[i].v2()}})
      if (!m_state->vertexOffsets.contains(vertex)) m_state->vertexOffsets[vertex] = copy;
  }
}

void OffsetFaceEditor::offset(double distance) {
  PushedFace pushed(m_state->input, distance, m_tolerances);
  if (pushed.isValid()) shape(pushed);
}

void OffsetFaceEditor::shape(PushedFace& pushed) {
  constexpr double kFitShare = 0.25;  // of the tolerance; pulling back takes the rest
  for (const auto& [vertex, copy] : m_state->vertexOffsets)
    if (const std::optional<Point> place = pushed.imageOf(vertex.position()))
      setPositionTolerance(m_tolerances, m_topology, copy, *place);
  for (Edge side : m_state->sides) setLineCurve(m_topology, side);
  for (const auto& [edge, copy] : m_state->edgeOffsets) {
    const SplineRef curve = edge.computeTrimmedCurve();
    const auto offsetAt = [&](double t) { return pushed.imageOf(pointAt(*curve, t)); };
    setCurveProjectVertices(
        m_topology, copy, fitOffsetCurve(curve, offsetAt, false, kFitShare * m_tolerances.g0Tol()),
        edge.reversed());
  }
  for (Face wall : m_state->walls) setBoundarySurface(m_topology, wall);
  setSurfaceAndPullBack(m_topology, m_tolerances, m_state->offset, pushed.surface(), kModReplaced);
}

// The copy runs and faces as the face does.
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
  PushedFace pushed(face, distance, m_editor.tolerance());
  m_editor.init(face, pushed.isValid() ? createTopology(face) : nullptr);
  if (pushed.isValid()) m_editor.shape(pushed);
}

}  // namespace krModeling::CNetTopo
