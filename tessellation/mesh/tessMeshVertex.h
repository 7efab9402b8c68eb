#pragma once

#include <cstdint>

#include "kr/list.h"
#include "kr/vector.h"
#include "krLinear/Point.h"
#include "tessellation/mesh/Pooled.h"

// A vertex has one position, but a (u, v) and a normal for each face or each side of a seam that
// uses it. So these are three records, shared by reference.
namespace krTess {

class tessMeshEdge;
class tessMeshVertexUV;

// Where a vertex comes from. It is only carried along.
enum tessMeshVertexType : std::int32_t { kEdgeVertex = 2, kImprintVertex = 3 };

class tessMeshVertex final : public Pooled<tessMeshVertex> {
 public:
  tessMeshVertex(int id, const krLinear::Point& point, tessMeshVertexType type)
      : m_id(id), m_point(point), m_type(type) {}

  int id() const { return m_id; }
  void setID(int id) const { m_id = id; }
  const krLinear::Point& point() const { return m_point; }
  void setPoint(const krLinear::Point& point) { m_point = point; }
  tessMeshVertexType vertexType() const { return m_type; }
  void setVertexType(tessMeshVertexType type) { m_type = type; }

  // The edges that start here. They are borrowed, and leave the list when they die.
  using Edges = kr::list<tessMeshEdge*>;
  const Edges& getEdges() const { return m_edges; }
  void getEdges(Edges& edges) const { edges = m_edges; }
  void getEdges(Edges& edges, const tessMeshVertexUV* startUV) const;  // appends
  int getNumEdges() const { return m_edges.size(); }
  void addEdge(tessMeshEdge* edge);
  void removeEdge(tessMeshEdge* edge) { m_edges.eraseMatching(edge); }

  // The first that fits; null for none.
  tessMeshEdge* anyEdge() const { return m_edges.isEmpty() ? nullptr : m_edges.front(); }
  tessMeshEdge* edgeTo(const tessMeshVertex* end) const;
  tessMeshEdge* edgeTo(const tessMeshVertex* end, const tessMeshVertexUV* endUV) const;

  // Counter-clockwise in (u, v), by the angle in (-pi, pi] from the edge that was first.
  void sortEdges() const;
  void getEdgesCCW(Edges& edges) const { edges = sortedEdges(); }
  // Those after `first` and before `last` in that order, going round. Only the list is appended to.
  void getEdgesBetween(const tessMeshEdge* first, const tessMeshEdge* last, Edges& edges) const;
  void getEdgesBetween(const tessMeshEdge* first, const tessMeshEdge* last,
                       kr::vector<tessMeshEdge*>& edges) const;

 private:
  const Edges& sortedEdges() const;

  mutable int m_id;
  krLinear::Point m_point;
  tessMeshVertexType m_type;
  mutable bool m_sorted = true;
  mutable Edges m_edges;
};

class tessMeshVertexUV final : public Pooled<tessMeshVertexUV> {
 public:
  tessMeshVertexUV() = default;
  explicit tessMeshVertexUV(const krLinear::Point2& uv) : m_point(uv) {}
  tessMeshVertexUV(double u, double v) : m_point(u, v) {}

  const krLinear::Point2& point() const { return m_point; }
  void setUV(const krLinear::Point2& uv) { m_point = uv; }
  // Its vertex in a compact mesh that is being made; -2 at first.
  int getCompactConvertIndex() const { return m_compactConvertIndex; }
  void setCompactConvertIndex(int index) const { m_compactConvertIndex = index; }

 private:
  mutable int m_compactConvertIndex = -2;
  krLinear::Point2 m_point;
};

class tessMeshVertexNormal final : public Pooled<tessMeshVertexNormal> {
 public:
  tessMeshVertexNormal() = default;
  explicit tessMeshVertexNormal(const krLinear::Vector& normal) : m_normal(normal) {}

  const krLinear::Vector& normal() const { return m_normal; }
  void setNormal(double x, double y, double z) { m_normal.set(x, y, z); }

 private:
  krLinear::Vector m_normal;
};

using VertexRef = kr::Reference<tessMeshVertex>;
using UVRef = kr::Reference<tessMeshVertexUV>;
using NormalRef = kr::Reference<tessMeshVertexNormal>;

// A vertex with the records that one face uses there. The normal may be null.
struct tessMeshCorner {
  VertexRef vertex;
  UVRef uv;
  NormalRef normal;
};

}  // namespace krTess
