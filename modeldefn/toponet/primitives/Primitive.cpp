#include "modeldefn/toponet/primitives/Primitive.h"

#include <cstdio>

#include "krLinear/operations.h"
#include "modeldefn/curvenet/utilities/Circles.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

namespace krModeling::CNetTopo {

using krLinear::AffineMatrix, krLinear::Normal, krLinear::ParamPlane, krLinear::Point,
    krLinear::Vector;

Primitive::Primitive(const Tolerances& tolerances, Topology* topology)
    : m_tolerances(tolerances),
      m_topology(topology ? topology : new Topology),
      m_borrowed(topology) {}

Primitive::~Primitive() {
  if (!m_borrowed && m_topology && m_topology->refs() == 0) delete m_topology;
}

void Primitive::createAll() {
  m_vertices.clear();
  m_edges.clear();
  m_faces.clear();
  createVertices();
  createEdges();
  createFaces();
}

void Primitive::addVertex(const Point& position) {
  m_vertices.append(topo().allocVertex(position));
}

Edge Primitive::addEdge(int from, int to, SplineRef curve) {
  m_edges.append(topo().allocEdge(m_vertices[from], m_vertices[to]));
  setCurveWithEndPoints(topo(), m_edges.back(), curve, false);
  return m_edges.back();
}

void Primitive::addLine(int from, int to) {
  const Edge edge = addEdge(from, to);
  if (edge.v1().positionValid() && edge.v2().positionValid()) setLineCurve(topo(), edge);
}

void Primitive::addLines(std::initializer_list<std::pair<int, int>> ends) {
  for (const auto& [from, to] : ends) addLine(from, to);
}

Face Primitive::addFace(SurfaceRef surface) {
  m_faces.append(topo().allocFace(surface));
  return m_faces.back();
}

Face Primitive::addFace(const std::vector<Side>& loop, SurfaceRef surface) {
  const Face face = addFace(surface);
  addLoop(face, loop);
  return face;
}

void Primitive::addLoop(Face face, const std::vector<Side>& loop) {
  kr::vector<Edge> edges;
  kr::vector<bool> reversed;
  for (const Side& side : loop) {
    edges.append(m_edges[side.edge]);
    reversed.append(side.reversed);
  }
  topo().allocLoop(face, edges, reversed);
}

void Primitive::addBoundaryFace(const std::vector<Side>& loop) {
  setBoundarySurface(topo(), addFace(loop));
}

AffineMatrix placementMatrix(const Vector& direction, const Point& point) {
  return AffineMatrix().translate(point).rotate(Normal::zAxis, Normal(direction));
}

SplineRef circleCurve(const Point& centre, const Vector& normal, double radius) {
  const AffineMatrix frame = placementMatrix(normal, centre);
  const ParamPlane plane(centre, Vector::xAxis * frame, Vector::yAxis * frame, false);
  return compactSpline(zsCurveCircle::makeCircle(radius, plane).get());
}

SplineRef circleCurve(const Point& centre, const Vector& normal, const Point& rim) {
  return compactSpline(
      zsCurveCircle::makeCircle(distance(centre, rim), planeThroughRim(centre, normal, rim)).get());
}

ParamPlane planeThroughRim(const Point& centre, const Vector& normal, const Point& rim) {
  const Normal toRim(rim - centre);
  return {centre, toRim, Normal(cross(normal, toRim)), false};
}

void dumpTopology(const Topology* topology) {
  if (!topology || !topology->numFaces() || !topology->numEdges() || !topology->numVertices()) {
    std::printf("No Topology or Empty topology Found");
    return;
  }
  std::printf("Total %d Faces, %d Edges and %d Vertices", topology->numFaces(),
              topology->numEdges(), topology->numVertices());
  const auto list = [topology](auto handle) {
    for (int number = 1; handle; handle = topology->next(handle), ++number)
      std::printf("        %s %d :: %p", Entity(handle).getTypeName(), number,
                  static_cast<void*>(handle.data()));
  };
  list(topology->firstFace());
  list(topology->firstEdge());
  list(topology->firstVertex());
}

}  // namespace krModeling::CNetTopo
