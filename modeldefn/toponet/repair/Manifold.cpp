#include "modeldefn/toponet/repair/Manifold.h"

#include "modeldefn/toponet/core/Deleter.h"
#include "modeldefn/toponet/repair/FaceEdits.h"
#include "modeldefn/toponet/repair/Orientation.h"
#include "modeldefn/toponet/repair/Spaces.h"

namespace krModeling::CNetTopo {
namespace {

bool isBad(Edge edge) { return edge.numCoedges() > 2; }

// Whether it hangs by one edge, which is bad, and has others.
bool isWinged(Face face) {
  const kr::vector<Coedge> sides = coedgesOf(face);
  const auto isShared = [](Coedge side) { return side.edge().numCoedges() > 1; };
  const auto hinge = std::ranges::find_if(sides, isShared);
  return sides.size() > 1 && hinge != sides.end() && isBad(hinge->edge()) &&
         std::ranges::none_of(hinge + 1, sides.end(), isShared);
}

// The edges at the vertex that faces lead to from this one, corner by corner.
kr::set<Edge> fanOf(Edge first, Vertex vertex) {
  kr::set<Edge> fan;
  for (std::vector<Edge> waiting{first}; !waiting.empty();) {
    const Edge edge = waiting.back();
    waiting.pop_back();
    if (!adjacent(edge, vertex) || !fan.insert(edge).second) continue;
    for (Coedge coedge : coedgesOf(edge)) {
      if (coedge.v1() == vertex) waiting.push_back(coedge.prevLoopCoedge().edge());
      if (coedge.v2() == vertex) waiting.push_back(coedge.nextLoopCoedge().edge());
    }
  }
  return fan;
}

// Empty for a manifold vertex.
std::vector<kr::set<Edge>> fansToPart(Vertex vertex) {
  std::vector<kr::set<Edge>> fans;
  bool hasWire = false;
  for (Coedge coedge : coedgesOf(vertex)) {
    const auto holdsEdge = [&](const kr::set<Edge>& fan) { return fan.contains(coedge.edge()); };
    if (!coedge.loop())
      hasWire = true;
    else if (std::ranges::none_of(fans, holdsEdge))
      fans.push_back(fanOf(coedge.edge(), vertex));
  }
  if (fans.size() == 1 && !hasWire) fans.clear();
  return fans;
}

}  // namespace

bool isCNetManifold(const Topology& topology, kr::set<Vertex>& badVertices,
                    kr::set<Edge>& badEdges) {
  badVertices.clear();
  badEdges.clear();
  for (Vertex vertex = topology.firstVertex(); vertex; vertex = topology.next(vertex))
    if (!fansToPart(vertex).empty()) badVertices.insert(vertex);
  for (Edge edge = topology.firstEdge(); edge; edge = topology.next(edge))
    if (isBad(edge)) badEdges.insert(edge);
  return badVertices.isEmpty() && badEdges.isEmpty();
}

// What it adds comes last in the lists, and is manifold.
void makeCNetManifold(Topology& topology) {
  for (Edge edge = topology.firstEdge(); edge; edge = topology.next(edge))
    while (isBad(edge))
      if (!topology.detachCoedge(edge.firstCoedge())) break;
  for (Vertex vertex = topology.firstVertex(); vertex; vertex = topology.next(vertex))
    for (const kr::set<Edge>& fan : fansToPart(vertex)) detachEdgesAtVertex(topology, fan, vertex);
}

bool ComputeManifold::perform(Topology*& result) const {
  Topology* copy = m_topology.clone();
  if (!copy) return false;
  Deleter deleter;
  if (!m_keepInsideFaces)
    for (Face face : findInsideFaces(*copy)) deleter.deleteFace(face);
  if (!m_keepWingedFaces)
    for (Face face = copy->firstFace(); face; face = copy->next(face))
      if (isWinged(face)) deleter.deleteFace(face);
  deleter.apply(*copy);
  if (m_orient) orientOutwards(*copy);
  result = copy;
  return true;
}

}  // namespace krModeling::CNetTopo
