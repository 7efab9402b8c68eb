#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Marks entities and all that would be left without purpose, then deletes them together. A face
// takes along the edges and vertices that no other uses; an edge the loops through it, and faces
// that have no other; a vertex its edges.
class Deleter {
 public:
  void deleteVertex(Vertex vertex);
  void deleteEdge(Edge edge);
  void deleteFace(Face face);

  const kr::set<Vertex>& vertices() const { return m_vertices; }
  const kr::set<Edge>& edges() const { return m_edges; }
  const kr::set<Coedge>& coedges() const { return m_coedges; }
  const kr::set<Loop>& loops() const { return m_loops; }
  const kr::set<Face>& faces() const { return m_faces; }
  bool empty() const;

  // Once, with the topology as it was when the marks were made. They stay readable.
  void apply(Topology& topology) const;

 private:
  void deleteLoop(Loop loop);
  void deleteLoopsOf(const kr::vector<Coedge>& coedges);
  void deleteUnusedEnds(Edge edge);
  // These look only at what isn't marked so far.
  bool hasAdjacentEdges(Vertex end, Edge from) const;  // looked for from this edge on
  int numAdjacentFaces(Edge edge) const;
  int numLoops(Face face) const;

  kr::set<Vertex> m_vertices;
  kr::set<Edge> m_edges;
  kr::set<Coedge> m_coedges;
  kr::set<Loop> m_loops;
  kr::set<Face> m_faces;
};

}  // namespace krModeling::CNetTopo
