#include "modeldefn/toponet/cut/SplitFace.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/cut/BoundaryCrossings.h"
#include "modeldefn/toponet/cut/FaceCut.h"
#include "modeldefn/toponet/shape/ChainCurves.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"

namespace krModeling::CNetTopo {
namespace {

CurveOnSurface isoCurveOf(const SurfaceRef& surface, int constant, double parameter) {
  krLinear::Range2d ends = domainOf(*surface);
  if (!(ends.min[constant] <= parameter && parameter <= ends.max[constant])) return {};
  ends.min[constant] = ends.max[constant] = parameter;
  return {isoCurve(surface, constant, parameter), paramLine(ends.min, ends.max)};
}

// Without parameter curves there is no telling, and the caller is trusted.
bool mayRunInside(Face face, const CurveOnSurface& piece, double tolerance) {
  return !hasParamCurves(face) || runsInside(face, piece, tolerance);
}

// The face keeps its first loop, and the new edge runs against that.
Edge cutAround(Topology& topology, Face face, const CurveOnSurface& iso, double tolerance,
               Face& newFace) {
  if (!isBand(face) || !mayRunInside(face, iso, tolerance)) return {};
  krLinear::Vector2 backwards;
  for (Coedge coedge : coedgesOf(face.firstLoop())) backwards += seamJumpAfter(coedge);
  const krLinear::Vector along = derivativeAt(*iso.uv, domainOf(*iso.uv).min);
  const bool reversed = backwards * krLinear::Vector2(along.x, along.y) < 0;

  const Vertex vertex = topology.allocVertex(pointAt(*iso.curve, domainOf(*iso.curve).min));
  const Edge edge = topology.allocEdge(vertex, vertex);
  setCurveWithEndPoints(topology, edge, iso.curve, false);
  newFace = topology.allocFace(nullptr);
  topology.setFaceOrientation(newFace, face.reversed());
  topology.moveLoop(face.firstLoop().next(), newFace);
  topology.allocLoop(face, edge, reversed);
  topology.allocLoop(newFace, edge, !reversed);
  for (Coedge coedge : coedgesOf(edge))
    topology.setParamCurve(coedge, coedge.reversed() ? reversedCopy(iso.uv) : iso.uv);
  return edge;
}

Edge cutAcross(Topology& topology, Face face, const CurveOnSurface& iso, const Crossings& crossings,
               double tolerance, Face& newFace) {
  std::vector<CurvePiece> pieces = piecesBetween(crossings, iso, *face.surface(), tolerance);
  std::erase_if(pieces,
                [&](const CurvePiece& piece) { return !mayRunInside(face, piece, tolerance); });
  if (pieces.size() != 1) return {};
  const CurvePiece& piece = pieces[0];
  // A closed cut needs a corner on either side of a seam.
  if (piece.from == piece.to) {
    const Edge edge = crossings[piece.from].coedge.edge();
    const auto usesEdge = [edge](Coedge coedge) { return coedge.edge() == edge; };
    if (crossings[piece.from].isInterior() && std::ranges::count_if(coedgesOf(face), usesEdge) != 2)
      return {};
  }
  const kr::vector<Vertex> vertices = splitEdgesAt(topology, crossings, pieces);
  return cutFace(topology, face, {vertices[piece.from], vertices[piece.to], piece.curve, piece.uv},
                 newFace);
}

// Whether it meets the boundary only at its ends, and lies on the inner side of that.
bool leadsThrough(Face face, const FaceCut& cut, const Tolerances& tolerances) {
  const double tolerance = crossingTolerance(face, tolerances);
  Crossings crossings;
  intersectSplineWithFaceBoundaries(face, kernelSpline(cut.curve), crossings, tolerance);
  const auto isAtEnd = [&](const EdgeSplineIntersectionPoint& crossing) {
    return std::min(distance(crossing.point, cut.from.position()),
                    distance(crossing.point, cut.to.position())) < 2 * tolerance;
  };
  return std::ranges::all_of(crossings, isAtEnd) &&
         mayRunInside(face, {cut.curve, cut.uv}, tolerance);
}

}  // namespace

Edge SplitFace::operator()(Face face, int direction, double parameter, Face& newFace,
                           EdgeChain& firstChain, EdgeChain& secondChain) {
  Annotator annotator(m_topology);
  newFace = {};
  firstChain.clear();
  secondChain.clear();
  if (!face || !face.surface() || loopsOf(face).size() > 2) return {};
  const CurveOnSurface iso = isoCurveOf(face.surface(), direction != 0, parameter);
  if (!iso.curve) return {};
  const double tolerance = crossingTolerance(face, m_tolerances);
  Crossings crossings;
  intersectSplineWithFaceBoundaries(face, kernelSpline(iso.curve), crossings, tolerance);
  if (crossings.size() > 2) return {};

  const Edge edge = crossings.isEmpty()
                        ? cutAround(m_topology, face, iso, tolerance, newFace)
                        : cutAcross(m_topology, face, iso, crossings, tolerance, newFace);
  if (!edge) return {};
  if (!crossings.isEmpty()) {
    const Edge first = crossings.front().coedge.edge(), second = crossings.back().coedge.edge();
    if (first == second || crossings.front().isInterior()) buildFrom(firstChain, first);
    if (first != second && crossings.back().isInterior()) buildFrom(secondChain, second);
  }
  annotator.add(new SplitFaceAnnotation(face, newFace, edge));
  return edge;
}

Edge SplitFace::operator()(Face face, Vertex first, Vertex second, Face& newFace) {
  newFace = {};
  if (!face || !face.surface() || first == second) return {};
  const SplineRef line = paramLineBetween(face, first, second);
  if (!line) return {};
  const FaceCut cut{first, second, imageOnSurface(line, face.surface(), m_tolerances.g0Tol()),
                    line};
  if (cut.curve && !leadsThrough(face, cut, m_tolerances)) return {};
  return cutFace(m_topology, face, cut, newFace);
}

}  // namespace krModeling::CNetTopo
