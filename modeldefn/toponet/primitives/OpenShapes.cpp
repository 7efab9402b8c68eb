/*
 * Builds shapes that enclose no space: squares, discs, polygons, a strip of squares, fins around a
 * common edge and two faces joined along one. Each shape adds vertices, then edges that name them
 * by index, then faces that name the edges by index, so the order of steps and of additions
 * counts.
 */
#include "modeldefn/toponet/primitives/OpenShapes.h"

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"

namespace krModeling::CNetTopo {

using krLinear::AffineMatrix, krLinear::Point, krLinear::Vector;

namespace {

Point onUnitCircle(int i, int n) {
  const double angle = 2 * std::numbers::pi * i / n;
  return {std::cos(angle), std::sin(angle), 0};
}

}  // namespace

void Square::createVertices() {
  const AffineMatrix frame = placementMatrix(m_normal, m_corner);
  for (const Point& corner : {Point(0, 0, 0), Point(1, 0, 0), Point(1, 1, 0), Point(0, 1, 0)})
    addVertex(corner * frame);
}

void Square::createEdges() { addLines({{0, 1}, {1, 2}, {2, 3}, {3, 0}}); }
void Square::createFaces() { addBoundaryFace({along(0), along(1), along(2), along(3)}); }

void HornedSquare::createVertices() {
  Square::createVertices();
  addVertex({1.5, 1.5, 1});
}

void HornedSquare::createEdges() {
  Square::createEdges();
  const Point root = m_vertices[2].position();
  // With the root at (1, 1, 0) the middle control point is (1, 1, 1), so the horn starts straight
  // up and ends level at (1.5, 1.5, 1).
  addEdge(2, 4, bezierCurve({root, {root.x, root.y, 1}, m_vertices[4].position()}));
}

void Circle::createVertices() {
  addVertex(Point(m_radius, 0, 0) * placementMatrix(m_normal, m_centre));
}

void Circle::createEdges() { addEdge(0, 0, circleCurve(m_centre, m_normal, m_radius)); }
void Circle::createFaces() { setPlanarCapSurface(m_tolerances, topo(), addFace({along(0)})); }

void TwoEdgeFace::createVertices() {
  addVertex({1, 0, 0});
  addVertex({-1, 0, 0});
}

void TwoEdgeFace::createEdges() {
  addEdge(0, 1, bezierCurve({m_vertices[0].position(), {0, 1, 0}, m_vertices[1].position()}));
  addLine(1, 0);
}

void TwoEdgeFace::createFaces() { addBoundaryFace({along(0), along(1)}); }

void PlanarDisc::createVertices() { addVertex(m_rim); }
void PlanarDisc::createEdges() { addEdge(0, 0, circleCurve(m_centre, m_normal, m_rim)); }

void PlanarDisc::createFaces() {
  constexpr double kPlaneSize = 1.2;  // half its side, in radii
  setPlanarCapSurface(topo(), addFace({along(0)}), planeThroughRim(m_centre, m_normal, m_rim),
                      kPlaneSize * distance(m_centre, m_rim));
}

void PlanarRect::createVertices() {
  for (const Vector& offset : {Vector::zero, m_alongV, m_alongV + m_alongU, m_alongU})
    addVertex(m_corner + offset);
}

void PlanarRect::createEdges() { addLines({{0, 1}, {1, 2}, {2, 3}, {3, 0}}); }
void PlanarRect::createFaces() { addBoundaryFace({along(0), along(1), along(2), along(3)}); }

void Polygon::createVertices() {
  const AffineMatrix frame = placementMatrix(m_normal, m_centre);
  for (int i = 0; i < m_numSides; ++i) addVertex(onUnitCircle(i, m_numSides) * frame);
}

void Polygon::createEdges() {
  for (int i = 0; i < m_numSides; ++i) addLine(i, (i + 1) % m_numSides);
}

void Polygon::createFaces() {
  std::vector<Side> loop;
  for (int i = 0; i < m_numSides; ++i) loop.push_back(along(i));
  // A boundary face is made only for loops of up to four sides; a pentagon already gets a planar
  // cap.
  if (m_numSides <= 4)
    addBoundaryFace(loop);
  else
    setPlanarCapSurface(m_tolerances, topo(), addFace(loop));
}

void NSquares::createVertices() {
  for (int i = 0; i <= m_n; ++i) {
    addVertex(Point(0, i, 1));
    addVertex(Point(1, i, 1));
  }
}

// Each square adds the rung before it, its right side and its left side.
void NSquares::createEdges() {
  // One line spans the whole side and each edge takes its piece, so that the edges along a side
  // share a curve instead of having lines of their own.
  const SplineRef right = lineCurve(m_vertices[1].position(), m_vertices[2 * m_n + 1].position());
  const SplineRef left = lineCurve(m_vertices[0].position(), m_vertices[2 * m_n].position());
  for (int i = 0; i < m_n; ++i) {
    addLine(2 * i, 2 * i + 1);
    setCurveProjectVertices(topo(), addEdge(2 * i + 1, 2 * i + 3), right, false);
    setCurveProjectVertices(topo(), addEdge(2 * i, 2 * i + 2), left, false);
  }
  addLine(2 * m_n, 2 * m_n + 1);
}

void NSquares::createFaces() {
  // Edges come in threes, and rung + 3 is the next rung. With m_n = 2 the faces use edges 0, 1, 3,
  // 2 and 3, 4, 6, 5; edge 6 is the closing rung.
  for (int rung = 0; rung < 3 * m_n; rung += 3)
    addBoundaryFace({along(rung), along(rung + 1), against(rung + 3), against(rung + 2)});
}

// firstEdge is 1 for the right side and 2 for the left; with two squares these give edges 1, 4 and
// 2, 5. Starting at 0 would collect rungs, which don't touch.
bool NSquares::getRail(int firstEdge, EdgeChain& chain) const {
  kr::vector<Edge> rail;
  for (int i = firstEdge; i < m_edges.size(); i += 3) rail.append(m_edges[i]);
  return chain.create(rail);
}

void SharkFin::createVertices() {
  addVertex({0, 0, 0});
  addVertex({0, 0, 1});
  for (int i = 0; i < m_numFins; ++i) addVertex(onUnitCircle(i, m_numFins));
}

void SharkFin::createEdges() {
  addLine(0, 1);
  for (int i = 0; i < m_numFins; ++i) addLines({{1, 2 + i}, {2 + i, 0}});
}

void SharkFin::createFaces() {
  // Fin i has its tip at vertex i + 2 and its own edges 2i + 1 and 2i + 2. Edge 0 is used in the
  // same direction by all fins.
  for (int i = 0; i < m_numFins; ++i) addFace({along(0), along(2 * i + 1), along(2 * i + 2)});
}

void ClamShell::createVertices() {
  const Point corners[] = {{0, 0, 0}, {0, 1, 0}, {0, 1, 1}, {0, 0, 1}, {1, 0, 0.5}, {1, 1, 0.5}};
  for (const Point& corner : corners) addVertex(corner);
}

void ClamShell::createEdges() {
  addLines({{0, 1}, {1, 2}, {2, 3}, {3, 0}, {0, 4}, {4, 5}, {5, 1}});
  addCurvature(m_edges[4]);
  addCurvature(m_edges[6]);
}

void ClamShell::addCurvature(Edge edge) {
  constexpr Vector kSag(0, 0, -0.1);  // of the middle control point
  const Point from = edge.v1().position(), to = edge.v2().position();
  // At its middle the curve hangs 0.05 lower than without the sag, half of what the control point
  // moves.
  setCurveWithEndPoints(topo(), edge, bezierCurve({from, combine(from, to) + kSag, to}), false);
}

void ClamShell::createFaces() {
  addBoundaryFace({along(0), along(1), along(2), along(3)});
  addBoundaryFace({along(4), along(5), along(6), against(0)});
}

}  // namespace krModeling::CNetTopo
