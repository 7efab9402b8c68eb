#include "modeldefn/toponet/build/OffsetFace.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/build/OffsetCurve.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"
#include "modeldefn/toponet/surfaces/PullBack.h"
#include "nq/nq_surface.h"

namespace krModeling::CNetTopo {

using krLinear::Point;

namespace {

// Half way, as the ends may do so by chance.
bool liesOnFace(const Tolerances& tolerances, Coedge coedge) {
  constexpr double kFits = 5;  // of the edge, the surface and the parameter curve, with some margin
  const SplineRef uv = coedge.paramCurve(), curve = coedge.computeTrimmedCurve();
  if (!uv || !curve) return true;
  const Point image = pointAt(*faceOf(coedge).surface(), uvAt(*uv, domainOf(*uv).mid()));
  double foot = domainOf(*curve).min;
  krNQ::closestPoint(*curve, image, foot);
  return distance(image, pointAt(*curve, foot)) <=
         kFits * std::max(tolerances.g0Tol(), NQ_tol_dist);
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
  *m_state = {face, offset, walls, {}, {}};
  for (Face wallFace : walls) {
    const kr::vector<Coedge> coedges = coedgesOf(wallFace);
    const auto shared =
        std::ranges::find_if(coedges, [face](Coedge c) { return adjacent(face, c.edge()); });
    if (shared == coedges.end()) continue;
    Wall wall;
    wall.find(shared->edge(), wallFace);
    if (!wall.isValid()) continue;
    m_state->vertexWalls[wall.input.v1()] = wall.atV1;
    m_state->vertexWalls[wall.input.v2()] = wall.atV2;
    m_state->edgeOffsets[wall.input] = wall.opposite;
  }
}

void OffsetFaceEditor::offset(double distance) {
  const Face input = m_state->input;
  const krNQ::OwnedSurface surface = kernelSurface(input ? input.surface() : nullptr);
  if (!surface || !std::isfinite(distance)) return;
  const auto pushed = [&](const Point& point) -> std::optional<Point> {
    krLinear::Point2 uv;
    if (krNQ::closestPoint(surface.get(), point, uv) < 0) return {};
    Point foot;
    krLinear::Normal normal;
    krNQ::evaluate(surface.get(), uv.x, uv.y, foot, normal);
    return point + normal * (input.reversed() ? -distance : distance);
  };

  for (const auto& [vertex, side] : m_state->vertexWalls) {
    if (const std::optional<Point> top = pushed(vertex.position()))
      setPositionTolerance(m_tolerances, m_topology, side.oppositeEnd(vertex), *top);
    setLineCurve(m_topology, side);
  }
  for (const auto& [edge, offsetEdge] : m_state->edgeOffsets) {
    const SplineRef curve = edge.computeTrimmedCurve();
    const auto offsetAt = [&](double t) { return pushed(pointAt(*curve, t)); };
    setCurveProjectVertices(m_topology, offsetEdge,
                            fitOffsetCurve(curve, offsetAt, false, m_tolerances.g0Tol()),
                            edge.reversed());
  }
  for (Face wall : m_state->walls) setBoundarySurface(m_topology, wall);
  setLid(surface, input.reversed() ? -distance : distance);
}

// The face's own surface, pushed, knows its shape between the sides and around its holes. At a
// corner or a tip it tears, and something is spanned over the sides instead.
void OffsetFaceEditor::setLid(const nq_surface* surface, double distance) {
  const Face lid = m_state->offset;
  int error = 0;
  const krNQ::OwnedSurface pushed(
      nq_srf_offset(surface, distance, m_tolerances.g0Tol(), 0, &error));
  if (!error &&
      setSurfaceAndPullBack(m_topology, m_tolerances, lid, compactSurface(pushed), kModReplaced) &&
      std::ranges::all_of(coedgesOf(lid), [&](Coedge c) { return liesOnFace(m_tolerances, c); }))
    m_topology.setFaceOrientation(lid, m_state->input.reversed());
  else
    setCapSurface(m_tolerances, m_topology, lid);
}

kr::Reference<OffsetAnnotation> OffsetFace::createTopology(Face face) {
  Annotator annotator(m_editor.topo());
  Expansion expansion(kr::set<Entity>{face});
  extend(m_editor.topo(), expansion, krLinear::AffineMatrix::Identity, 0, false, false,
         m_editor.tolerance());
  const kr::Reference<OffsetAnnotation> annotation = new OffsetAnnotation;
  annotator.add(annotation);
  return annotation;
}

void OffsetFace::operator()(Face face, double distance) {
  const bool isPossible = face && face.surface() && std::isfinite(distance);
  m_editor.init(face, isPossible ? createTopology(face) : nullptr);
  m_editor.offset(distance);
}

}  // namespace krModeling::CNetTopo
