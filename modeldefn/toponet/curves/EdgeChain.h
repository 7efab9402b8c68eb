#pragma once

#include "kr/list.h"
#include "modeldefn/toponet/core/Navigation.h"

namespace krModeling::CNetTopo {

struct EdgeLink {
  Vertex v1() const { return reversed ? edge.v2() : edge.v1(); }
  Vertex v2() const { return reversed ? edge.v1() : edge.v2(); }

  Edge edge;
  bool reversed = false;  // the path runs from the edge's v2 to its v1
};

// A path of edges, open or closed. It holds handles only and changes no topology.
class EdgeChain {
 public:
  using Links = kr::list<EdgeLink>;

  EdgeChain() = default;
  explicit EdgeChain(Edge edge);
  EdgeChain(const EdgeChain& other) : m_links(other.m_links) { computeVertexList(); }
  EdgeChain& operator=(const EdgeChain& other) = default;
  void clear() { m_links.clear(), m_vertices.clear(); }
  void swap(EdgeChain& other) { m_links.swap(other.m_links), m_vertices.swap(other.m_vertices); }

  Links& edges() { return m_links; }
  const Links& edges() const { return m_links; }
  int numEdges() const { return m_links.size(); }
  EdgeLink& front() { return m_links.front(); }  // of a chain that isn't empty
  EdgeLink& back() { return m_links.back(); }
  const EdgeLink& front() const { return m_links.front(); }
  const EdgeLink& back() const { return m_links.back(); }
  Edge firstEdge() const { return numEdges() ? front().edge : Edge(); }
  Edge lastEdge() const { return numEdges() ? back().edge : Edge(); }
  bool isClosed() const { return numEdges() && back().v2() == front().v1(); }
  Links::iterator find(Edge edge);

  // The start, then the end of each link. append, prepend and add empty this list; the other
  // changes bring it up to date.
  kr::list<Vertex>& vertices() { return m_vertices; }
  const kr::list<Vertex>& vertices() const { return m_vertices; }
  int numVertices() const { return m_vertices.size(); }
  void computeVertexList();

  // False, without a change, when the chain is closed or the edge doesn't go on from it.
  bool append(Edge edge, bool reversed);
  bool prepend(Edge edge, bool reversed);
  bool add(Edge edge);  // at whichever end and in whichever direction it fits

  // False, with the links found so far, when they don't make one path.
  bool create(Loop loop);
  bool create(const kr::vector<Edge>& edges);  // in any order

  bool handleSplitEdge(Edge oldEdge, Edge newEdge);  // takes in the new half
  bool splitBefore(Edge edge, EdgeChain& rest);  // of an open chain; `rest` begins with the edge
  // `rest` gets what follows the edge. A closed chain opens there instead.
  bool removeEdge(Edge edge, EdgeChain& rest);
  void reverse();

 private:
  bool canAppend(const EdgeLink& link) const;
  bool canPrepend(const EdgeLink& link) const;
  void moveTail(Links::iterator first, EdgeChain& rest);

  Links m_links;
  kr::list<Vertex> m_vertices;
};

}  // namespace krModeling::CNetTopo
