/*
 * Keeps the list of edges that start at a vertex and answers queries on it. Adding an edge only
 * marks the list as unsorted; the first query that needs the order around the vertex sorts it in
 * place and drops duplicates. Const queries can therefore change the order that getEdges and
 * anyEdge show.
 */
#include "tessellation/mesh/tessMeshVertex.h"

#include <algorithm>
#include <cmath>

#include "tessellation/mesh/tessMeshEdge.h"

namespace krTess {

void tessMeshVertex::getEdges(Edges& edges, const tessMeshVertexUV* startUV) const {
  for (tessMeshEdge* edge : m_edges)
    if (edge->startVertUV() == startUV) edges.append(edge);
}

void tessMeshVertex::addEdge(tessMeshEdge* edge) {
  m_edges.append(edge);
  m_sorted = false;
}

tessMeshEdge* tessMeshVertex::edgeTo(const tessMeshVertex* end) const {
  for (tessMeshEdge* edge : m_edges)
    if (edge->endVert() == end) return edge;
  return nullptr;
}

tessMeshEdge* tessMeshVertex::edgeTo(const tessMeshVertex* end,
                                     const tessMeshVertexUV* endUV) const {
  // Two edges can lead to the same vertex from different sides of a seam, and the (u, v) record
  // tells them apart. A null record matches nothing.
  for (tessMeshEdge* edge : m_edges)
    if (endUV && edge->endVertUV() == endUV && edge->endVert() == end) return edge;
  return nullptr;
}

void tessMeshVertex::sortEdges() const {
  m_sorted = true;
  if (m_edges.isEmpty()) return;
  // Taken before the sort, because the front edge is the zero of the angles and may not stay in
  // front.
  const krLinear::Vector first = m_edges.front()->asVectorUV();
  const auto angleOf = [&](const tessMeshEdge* edge) {
    const krLinear::Vector d = edge->asVectorUV();
    const double left = first.x * d.y - first.y * d.x;
    return std::atan2(left == 0 ? 0.0 : left, first * d);  // -0 would make it -pi
  };
  Edges unique;
  for (tessMeshEdge* edge : m_edges)
    if (unique.find(edge) == unique.end()) unique.append(edge);
  unique.sort(
      [&](const tessMeshEdge* a, const tessMeshEdge* b) { return angleOf(a) < angleOf(b); });
  m_edges.swap(unique);
}

const tessMeshVertex::Edges& tessMeshVertex::sortedEdges() const {
  if (!m_sorted) sortEdges();
  return m_edges;
}

void tessMeshVertex::getEdgesBetween(const tessMeshEdge* first, const tessMeshEdge* last,
                                     Edges& edges) const {
  const Edges& all = sortedEdges();
  auto at = std::find(all.begin(), all.end(), first);
  // The count ends the walk after one round even if `last` is not in the list. If `first` is
  // missing, the walk starts at the front; if both are the same edge, it yields all the others.
  for (int left = all.size(); left > 0; --left) {
    if (at == all.end() || ++at == all.end()) at = all.begin();
    if (*at == last) return;
    edges.append(*at);
  }
}

void tessMeshVertex::getEdgesBetween(const tessMeshEdge* first, const tessMeshEdge* last,
                                     kr::vector<tessMeshEdge*>& edges) const {
  Edges between;
  getEdgesBetween(first, last, between);
  edges.clear();
  for (tessMeshEdge* edge : between) edges.append(edge);
}

}  // namespace krTess
