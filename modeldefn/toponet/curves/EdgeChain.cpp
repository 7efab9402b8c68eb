/*
 * Builds and edits a path of edges, each stored with the direction in which the path runs through
 * it. Each link has to start where the one before it ends, and the edits either keep that rule or
 * refuse. The vertex list is derived from the links: adding a link empties it, and the larger
 * operations rebuild it when they succeed. Splitting and removing share moveTail, which moves
 * links and leaves the vertex lists to its callers.
 */
#include "modeldefn/toponet/curves/EdgeChain.h"

#include <algorithm>
#include <map>
#include <vector>

namespace krModeling::CNetTopo {

EdgeChain::EdgeChain(Edge edge) {
  append(edge, false);
  // append has emptied the list. A null edge was refused, and the chain and its list stay empty.
  computeVertexList();
}

EdgeChain::Links::iterator EdgeChain::find(Edge edge) {
  return std::find_if(m_links.begin(), m_links.end(),
                      [edge](const EdgeLink& link) { return link.edge == edge; });
}

// Three links give four vertices. On a closed chain the first vertex comes again at the end.
void EdgeChain::computeVertexList() {
  m_vertices.clear();
  if (numEdges()) m_vertices.append(front().v1());
  for (const EdgeLink& link : m_links) m_vertices.append(link.v2());
}

bool EdgeChain::canAppend(const EdgeLink& link) const {
  return link.edge && (!numEdges() || (!isClosed() && link.v1() == back().v2()));
}

bool EdgeChain::canPrepend(const EdgeLink& link) const {
  return link.edge && (!numEdges() || (!isClosed() && link.v2() == front().v1()));
}

bool EdgeChain::append(Edge edge, bool reversed) {
  if (!canAppend({edge, reversed})) return false;
  m_links.append({edge, reversed});
  m_vertices.clear();
  return true;
}

bool EdgeChain::prepend(Edge edge, bool reversed) {
  if (!canPrepend({edge, reversed})) return false;
  m_links.prepend({edge, reversed});
  m_vertices.clear();
  return true;
}

bool EdgeChain::add(Edge edge) {
  // A refused try changes nothing, so the next can follow. The end goes before the start, and the
  // edge's own direction before the reverse.
  return append(edge, false) || prepend(edge, false) || append(edge, true) || prepend(edge, true);
}

bool EdgeChain::create(Loop loop) {
  clear();
  for (Coedge coedge : coedgesOf(loop))
    if (!append(coedge.edge(), coedge.reversed())) return false;
  computeVertexList();
  // A null loop has no coedges to fail on, so it is the handle that makes the result false.
  return loop;
}

// Goes by the order of the edges, not by that of handles: else the same path would begin elsewhere,
// and what is built on it would differ a little, each time that a program runs.
bool EdgeChain::create(const kr::vector<Edge>& edges) {
  clear();
  std::map<Vertex, std::vector<Edge>> unused;
  kr::vector<Vertex> vertices;
  for (Edge edge : edges) {
    if (!edge) return false;
    for (Vertex end : {edge.v1(), edge.v2()}) {
      std::vector<Edge>& at = unused[end];
      if (at.empty()) vertices.append(end);
      // A periodic edge has the same vertex at both ends and is entered once.
      if (std::ranges::find(at, edge) == at.end()) at.push_back(edge);
    }
    if (unused[edge.v1()].size() > 2) return false;
  }
  if (vertices.isEmpty()) return false;
  kr::vector<Vertex> ends;
  for (Vertex vertex : vertices)
    if (unused[vertex].size() == 1) ends.append(vertex);
  // A path has two ends. One alone is right for a periodic edge, whose vertex has that single
  // entry.
  if (ends.size() == 1 && !unused[ends[0]].front().periodic()) return false;

  Vertex at = ends.isEmpty() ? vertices[0] : ends.back();
  while (!isClosed() && !unused[at].empty()) {
    const Edge edge = unused[at].front();
    // Reversed when the path stands at the edge's v2.
    append(edge, edge.v2() == at);
    // Taken out at both of its ends, or the walk would turn back along it.
    std::erase(unused[at], edge);
    at = back().v2();
    std::erase(unused[at], edge);
  }
  // Edges of a separate piece, or one given twice, were never walked and show up in the count.
  if (numEdges() != edges.size()) return false;
  computeVertexList();
  return true;
}

// A split leaves the old edge its v1 and gives the new one the rest, but the halves may also have
// been made otherwise. So it tries that place first, and takes one only where the path goes on.
bool EdgeChain::handleSplitEdge(Edge oldEdge, Edge newEdge) {
  const auto found = find(oldEdge);
  if (found == m_links.end() || !newEdge || find(newEdge) != m_links.end()) return false;
  const auto following = std::next(found);
  const auto tryAfter = [&] {
    // Picks the direction that could fit, and the test below decides whether it does. If a link
    // from a to b is split at m, the old edge ends at m, and the new one must lead from there to
    // b, where the next link starts.
    const EdgeLink link{newEdge, newEdge.v1() != found->v2()};
    if (link.v1() != found->v2() || (following != m_links.end() && link.v2() != following->v1()))
      return false;
    m_links.insert(following, link);
    return true;
  };
  const auto tryBefore = [&] {
    const EdgeLink link{newEdge, newEdge.v2() != found->v1()};
    if (link.v2() != found->v1() ||
        (found != m_links.begin() && link.v1() != std::prev(found)->v2()))
      return false;
    m_links.insert(found, link);
    return true;
  };
  // A reversed link is passed from v2 to v1. The old edge keeps v1, so the new half comes before
  // it.
  const bool fits = found->reversed ? tryBefore() || tryAfter() : tryAfter() || tryBefore();
  if (fits) computeVertexList();
  return fits;
}

// `rest` must be another chain, because it is cleared before the links are copied.
void EdgeChain::moveTail(Links::iterator first, EdgeChain& rest) {
  rest.clear();
  rest.m_links.insert(rest.m_links.end(), first, m_links.end());
  m_links.erase(first, m_links.end());
}

bool EdgeChain::splitBefore(Edge edge, EdgeChain& rest) {
  const auto found = find(edge);
  // One cut opens a closed chain but doesn't make two of it.
  if (isClosed() || found == m_links.end()) return false;
  moveTail(found, rest);
  computeVertexList();
  rest.computeVertexList();
  return true;
}

bool EdgeChain::removeEdge(Edge edge, EdgeChain& rest) {
  const auto found = find(edge);
  if (found == m_links.end()) return false;
  const bool wasClosed = isClosed();
  moveTail(m_links.erase(found), rest);
  // Removing b from the closed chain a b c d leaves a here and c d in `rest`. Put in front they
  // give c d a, which is one path, and `rest` ends up empty.
  if (wasClosed) m_links.splice(m_links.begin(), rest.m_links);
  computeVertexList();
  rest.computeVertexList();
  return true;
}

void EdgeChain::reverse() {
  m_links.reverse();
  // Order and flags have to turn together, or the links would no longer meet.
  for (EdgeLink& link : m_links) link.reversed = !link.reversed;
  computeVertexList();
}

}  // namespace krModeling::CNetTopo
