#pragma once

#include "krNQ/shells.h"
#include "modeldefn/toponet/TestNetworks.h"
#include "modeldefn/toponet/build/Expansion.h"
#include "modeldefn/toponet/repair/Orientation.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"

// For tests of modelling operations.
namespace krModeling::CNetTopo::test {

inline kr::set<Entity> allFaces(const Topology& t) {
  kr::set<Entity> faces;
  for (Face face = t.firstFace(); face; face = t.next(face)) faces.insert(face);
  return faces;
}

// At z = 0, facing up. The holes are given clockwise.
inline Face addPlate(Topology& t, const std::vector<Point>& corners,
                     const std::vector<std::vector<Point>>& holes = {}) {
  const Face face = addPolygon(t, corners);
  for (const std::vector<Point>& hole : holes) addLoop(t, face, addVertices(t, hole));
  makePolygonFace(t, krLinear::Normal::zAxis, face);
  return face;
}

// 4 by 4, with a hole of 2 by 2 in the middle.
inline Face addFrame(Topology& t) {
  return addPlate(t, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}},
                  {{{1, 1, 0}, {1, 3, 0}, {3, 3, 0}, {3, 1, 0}}});
}

inline Edge addCurve(Topology& t, const SplineRef& curve, bool reversed = false) {
  Point start, end;
  krNQ::evaluateEndPoints(*curve, reversed ? end : start, reversed ? start : end);
  const Vertex first = t.allocVertex(start);
  const Edge edge = t.allocEdge(first, t.allocVertex(end));
  setCurveWithEndPoints(t, edge, curve, reversed);
  return edge;
}

// Straight in (u, v), through the points at these shares of the domain.
inline void addLoopOnSurface(Topology& t, Face face, const std::vector<krLinear::Point2>& shares) {
  const krLinear::Range2d domain = domainOf(*face.surface());
  std::vector<krLinear::Point2> uvs;
  std::vector<Point> corners;
  for (const auto& [u, v] : shares) {
    uvs.emplace_back(std::lerp(domain.min.x, domain.max.x, u),
                     std::lerp(domain.min.y, domain.max.y, v));
    corners.push_back(pointAt(*face.surface(), uvs.back()));
  }
  size_t i = 0;
  for (Coedge coedge : coedgesOf(addLoop(t, face, addVertices(t, corners)))) {
    t.setParamCurve(coedge, paramLine(uvs[i], uvs[(i + 1) % uvs.size()]));
    setCurveFromParamCurve(tolerances(), t, coedge);
    ++i;
  }
}

inline Vertex vertexAt(const Topology& t, const Point& point) {
  Vertex vertex = t.firstVertex();
  while (vertex && !tolerances().isG0(vertex.position(), point)) vertex = t.next(vertex);
  return vertex;
}

inline AssertionResult isSoundInKernel(const Topology& t) {
  kr::map<Face, nq_face*> faces;
  krNQ::nqCheckInfo info;
  if (krNQ::nq_check(CNetToNQConverter(t, false).convert(faces).get(), &info) == 0)
    return AssertionSuccess();
  return AssertionFailure() << info.findings[0].msg;
}

// Once its faces are turned outwards.
inline AssertionResult enclosesSolid(Topology& t, double area, double volume) {
  orientOutwards(t);
  for (const AssertionResult& holds :
       {fitsTogether(t, 2 * tolerances().g0Tol()), isSoundInKernel(t)})
    if (!holds) return holds;
  return isSolid(t, area, volume);
}

}  // namespace krModeling::CNetTopo::test
