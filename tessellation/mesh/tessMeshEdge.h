#pragma once

#include <iterator>

#include "tessellation/mesh/tessMeshVertex.h"

namespace krTess {

class tessMeshFace;

using EdgeRef = kr::Reference<tessMeshEdge>;

// A half-edge: one side of a face, from one corner to the next. It holds its neighbours and
// records, and borrows its face, which breaks the rings of references when it dies.
//
// The setters only store: whoever changes the start vertex sees to the vertices' edge lists.
class tessMeshEdge final : public Pooled<tessMeshEdge> {
 public:
  explicit tessMeshEdge(int id) : m_id(id) {}
  tessMeshEdge(int id, const VertexRef& start, const VertexRef& end, tessMeshFace* face)
      : m_start{start, nullptr, nullptr}, m_end{end, nullptr, nullptr}, m_face(face), m_id(id) {}
  ~tessMeshEdge() override;

  int id() const { return m_id; }
  bool isOnBoundary() const { return m_onBoundary; }  // a mark for callers
  void setIsOnBoundary(bool onBoundary) { m_onBoundary = onBoundary; }

  tessMeshEdge* next() const { return m_next.get(); }
  tessMeshEdge* prev() const { return m_prev.get(); }
  tessMeshEdge* twin() const { return m_twin.get(); }  // null on an open border
  tessMeshFace* face() const { return m_face; }
  void setNext(const EdgeRef& edge) { m_next = edge; }
  void setPrev(const EdgeRef& edge) { m_prev = edge; }
  void setTwin(const EdgeRef& edge) { m_twin = edge; }
  void setFace(tessMeshFace* face) { m_face = face; }

  const tessMeshCorner& start() const { return m_start; }
  const tessMeshCorner& end() const { return m_end; }
  void setStart(const tessMeshCorner& corner) { m_start = corner; }
  void setEnd(const tessMeshCorner& corner) { m_end = corner; }

  tessMeshVertex* startVert() const { return m_start.vertex.get(); }
  tessMeshVertex* endVert() const { return m_end.vertex.get(); }
  tessMeshVertexUV* startVertUV() const { return m_start.uv.get(); }
  tessMeshVertexUV* endVertUV() const { return m_end.uv.get(); }
  tessMeshVertexNormal* startVertNormal() const { return m_start.normal.get(); }
  tessMeshVertexNormal* endVertNormal() const { return m_end.normal.get(); }
  void setStartVert(const VertexRef& vertex) { m_start.vertex = vertex; }
  void setEndVert(const VertexRef& vertex) { m_end.vertex = vertex; }
  void setStartVertUV(const UVRef& uv) { m_start.uv = uv; }
  void setEndVertUV(const UVRef& uv) { m_end.uv = uv; }
  void setVertexUV(const UVRef& start, const UVRef& end) { m_start.uv = start, m_end.uv = end; }
  void setStartVertNormal(const NormalRef& normal) { m_start.normal = normal; }
  void setEndVertNormal(const NormalRef& normal) { m_end.normal = normal; }
  void setVertexNormal(const NormalRef& start, const NormalRef& end) {
    m_start.normal = start, m_end.normal = end;
  }

  const krLinear::Point2& startUV() const { return m_start.uv->point(); }
  const krLinear::Point2& endUV() const { return m_end.uv->point(); }
  krLinear::Vector asVectorUV() const;  // z is 0
  bool isEdgeDegenerate() const { return m_start.vertex == m_end.vertex; }
  bool isOnSeam() const;  // its twin has other (u, v) records at both ends

  void unlinkFromFace() { m_face = nullptr; }
  void unlinkFromEdges();  // the caller must hold the edge
  void unlinkFromVerts() { m_start = m_end = {}; }
  void detach();  // from its face, its neighbours and its vertex's list; the caller must hold it
  void reverse();

 private:
  EdgeRef m_next, m_prev, m_twin;
  tessMeshCorner m_start, m_end;
  tessMeshFace* m_face = nullptr;
  int m_id;
  bool m_onBoundary = false;
};

// Both ways.
void linkEdges(const EdgeRef& edge, const EdgeRef& next);
void linkTwins(const EdgeRef& a, const EdgeRef& b);

// The edges from one on, until they come back to it or end. Links must not change meanwhile.
class EdgeLoop {
 public:
  explicit EdgeLoop(tessMeshEdge* first) : m_first(first) {}

  struct iterator {
    tessMeshEdge *at, *first;

    tessMeshEdge* operator*() const { return at; }
    void operator++() { at = at->next() == first ? nullptr : at->next(); }
    bool operator==(std::default_sentinel_t) const { return !at; }
  };
  iterator begin() const { return {m_first, m_first}; }
  std::default_sentinel_t end() const { return {}; }

  // The first that passes; null for none.
  template <class Test>
  tessMeshEdge* find(const Test& test) const {
    for (tessMeshEdge* edge : *this)
      if (test(*edge)) return edge;
    return nullptr;
  }

 private:
  tessMeshEdge* m_first;
};

}  // namespace krTess
