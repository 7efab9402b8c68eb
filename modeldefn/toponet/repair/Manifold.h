#pragma once

#include "modeldefn/toponet/core/Topology.h"

// An edge is manifold with at most two coedges. A vertex is when its faces make one fan and it has
// no wire besides, or when it has only wires.
namespace krModeling::CNetTopo {

// The sets are replaced by what isn't.
bool isCNetManifold(const Topology& topology, kr::set<Vertex>& badVertices,
                    kr::set<Edge>& badEdges);
// Surplus coedges get edges of their own, where the edge has a curve to copy. Each fan of a bad
// vertex gets a new one; the old vertex stays, with the wires.
void makeCNetManifold(Topology& topology);

// Makes a cleaned copy of a topology, which must outlive it.
class ComputeManifold {
 public:
  explicit ComputeManifold(const Topology& topology) : m_topology(topology) {}
  virtual ~ComputeManifold() = default;

  // Both are off at first. They also delete the edges and vertices that only those faces use.
  void deleteWingedFacesOnNMEdge(bool on) { m_keepWingedFaces = !on; }  // hanging by a bad edge
  void deleteInsideNMface(bool on) { m_keepInsideFaces = !on; }         // see Spaces.h
  void makeOriented(bool on) { m_orient = on; }  // see orientOutwards; on at first

  bool perform(Topology*& result) const;  // the result is the caller's

 private:
  const Topology& m_topology;
  bool m_keepWingedFaces = true, m_keepInsideFaces = true, m_orient = true;
};

}  // namespace krModeling::CNetTopo
