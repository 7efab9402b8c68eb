#pragma once

#include "modeldefn/toponet/core/Navigation.h"

namespace krModeling::CNetTopo {

// A selection with all that it is made of. It holds handles and doesn't follow later edits.
class Expansion : public kr::ReferenceCount {
 public:
  using CurveEdges = kr::map<krNQ::nqCompactSpline*, kr::set<Edge>>;

  explicit Expansion(const kr::set<Entity>& entities);  // coedges and loops add nothing

  kr::set<Vertex>& vertices() { return m_vertices; }
  kr::set<Edge>& edges() { return m_edges; }
  kr::set<Face>& faces() { return m_faces; }
  kr::set<Loop>& loops() { return m_loops; }
  CurveEdges& curveEdges() { return m_curveEdges; }  // those without a curve are under null

 private:
  void addVertex(Vertex vertex);
  void addEdge(Edge edge);
  void addLoop(Loop loop);
  void addFace(Face face);

  kr::set<Vertex> m_vertices;
  kr::set<Edge> m_edges;
  kr::set<Face> m_faces;
  kr::set<Loop> m_loops;
  CurveEdges m_curveEdges;
};

// For each of its edges that has a curve, a mapped copy of that. Those that share one share a copy.
kr::map<Edge, SplineRef> transformedCurves(Expansion& expansion,
                                           const krLinear::AffineMatrix& matrix);

}  // namespace krModeling::CNetTopo
