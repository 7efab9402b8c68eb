#pragma once

#include "modeldefn/toponet/core/Entities.h"

// Walks around the rings of a topology, which must not change meanwhile. A null entity has an empty
// ring.
namespace krModeling::CNetTopo {

template <class T>
class RingIterator {
 public:
  bool valid() const { return m_current != m_first; }

 protected:
  void start(T* first) { m_first = first, m_current = nullptr; }
  T* element() const { return m_current ? m_current : m_first; }

  T* m_first = nullptr;
  T* m_current = nullptr;  // null before the first step
};

class FaceLoopIterator : public RingIterator<LoopData> {
 public:
  explicit FaceLoopIterator(Face face = {}) { reset(face); }
  void reset(Face face) { start(face ? face.data()->firstLoop : nullptr); }
  Loop loop() const { return element(); }
  void next() {
    if (valid()) m_current = element()->nextInFace;
  }
};

class LoopCoedgeIterator : public RingIterator<CoedgeData> {
 public:
  explicit LoopCoedgeIterator(Loop loop = {}) { reset(loop); }
  void reset(Loop loop) { start(loop ? loop.data()->firstCoedge : nullptr); }
  Coedge coedge() const { return element(); }
  void next() {
    if (valid()) m_current = element()->nextInLoop;
  }
};

// The coedges of all edges that end at the vertex.
class VertexCoedgeIterator : public RingIterator<CoedgeData> {
 public:
  explicit VertexCoedgeIterator(Vertex vertex = {}) { reset(vertex); }
  void reset(Vertex vertex) {
    m_vertex = vertex;
    start(vertex && vertex.firstEdge() ? vertex.firstEdge().data()->firstCoedge : nullptr);
  }
  Coedge coedge() const { return element(); }
  void next() {
    if (valid()) m_current = element()->nextAt(m_vertex);
  }

 private:
  Vertex m_vertex;
};

// Edges have no ring of their own: this picks their coedges from the ring around v1.
class EdgeCoedgeIterator {
 public:
  explicit EdgeCoedgeIterator(Edge edge = {}) { reset(edge); }
  void reset(Edge edge) {
    m_edge = edge;
    m_around.reset(edge ? edge.v1() : Vertex());
    advance();
  }
  bool valid() const { return m_around.valid(); }
  Coedge coedge() const { return m_around.coedge(); }
  void next() {
    m_around.next();
    advance();
  }

 private:
  void advance() {
    while (valid() && coedge().edge() != m_edge) m_around.next();
  }

  Edge m_edge;
  VertexCoedgeIterator m_around;
};

// What the iterators visit, as lists that outlast changes.
kr::vector<Loop> loopsOf(Face face);
kr::vector<Coedge> coedgesOf(Face face);  // loop by loop
kr::vector<Coedge> coedgesOf(Loop loop);
kr::vector<Coedge> coedgesOf(Edge edge);
kr::vector<Coedge> coedgesOf(Vertex vertex);

Face faceOf(Coedge coedge);  // null without a loop

// Each gives null where there is none.
Edge commonEdge(Vertex a, Vertex b);
Vertex commonVertex(Edge e1, Edge e2);
Coedge adjacent(Face face, Edge edge);
bool adjacent(Edge edge, Vertex vertex);

// adjacentFaces replaces what is in the set. A face with a seam is its own neighbour.
void adjacentFaces(Face face, kr::set<Face>& out);
void adjacentFaces(Edge edge, kr::set<Face>& out);
// adjacentEdges and adjacentVertices add to the set.
void adjacentEdges(Face face, kr::set<Edge>& out);
void adjacentVertices(Face face, kr::set<Vertex>& out);

}  // namespace krModeling::CNetTopo
