/*
 * Checks that the links of a TopoMesh agree with each other and names the first disagreement.
 * faultIn collects the edges the mesh lists, then walks the face loops, the edges around vertices
 * and the twins, testing what it meets against that set. The counts compared after a walk show
 * whether it reached all of them.
 */
#pragma once

#include <string>
#include <vector>

#include "krGeom/TopoMesh.h"

// For tests that edit a TopoMesh.
namespace krGeom::test {

// Keeps one flag per hash value, so its memory follows the largest hash inserted and not the
// number of edges.
class EdgeSet {
 public:
  bool insert(TopoMeshEdge e) {  // false when it was there
    if (m_has.size() <= e.hash()) m_has.resize(e.hash() + 1);
    if (m_has[e.hash()]) return false;
    ++m_size;
    m_has[e.hash()] = true;
    return true;
  }
  // A null edge is in no set, so faultIn needs no null test of its own before asking.
  bool has(TopoMeshEdge e) const { return e && e.hash() < m_has.size() && m_has[e.hash()]; }
  int size() const { return m_size; }

 private:
  std::vector<char> m_has;
  int m_size = 0;
};

// The first thing wrong with the links, or nothing.
inline std::string faultIn(const TopoMesh& mesh) {
  EdgeSet edges, inLoops, inStars, inFans;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) edges.insert(e);
  if (edges.size() != mesh.numEdges()) return "number of edges";

  int numFaces = 0, numVertices = 0;
  for (TopoMeshFace f = mesh.firstFace(); f; f = f.next(), ++numFaces) {
    TopoMeshEdge e = f.edge();
    do {
      if (!edges.has(e)) return "a face holds a deleted edge";
      // Also ends the walk on a broken loop: a ring that never returns to f.edge() must repeat
      // some edge, and that insert fails.
      if (!inLoops.insert(e)) return "an edge is in two loops";
      if (e.face() != f) return "an edge names another face";
      if (e.next().prev() != e) return "next and prev disagree";
      if (e.secondVertex() != e.next().firstVertex()) return "an edge ends elsewhere";
      e = e.next();
    } while (e != f.edge());
  }
  if (numFaces != mesh.numFaces()) return "number of faces";
  // inLoops took only edges from `edges`, without repeats, so equal sizes mean equal sets.
  if (inLoops.size() != edges.size()) return "an edge is in no loop";

  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next(), ++numVertices) {
    // `all` must cover the whole list of the vertex. `fan` may reach fewer edges; it need only
    // stay at v, repeat nothing and include the first edge.
    TopoMeshEdgeVertexIterator all(v), fan(v, false);
    if (all.edge() != v.edge()) return "a vertex's first edge is not the first in its list";
    while (const TopoMeshEdge e = all.next()) {
      if (!edges.has(e)) return "a vertex lists a deleted edge";
      if (!inStars.insert(e)) return "a vertex lists an edge twice";
      if (e.firstVertex() != v) return "a vertex lists an edge that starts elsewhere";
    }
    while (const TopoMeshEdge e = fan.next()) {
      if (e.firstVertex() != v || !inFans.insert(e)) return "the walk around a vertex";
    }
    if (v.edge() && !inFans.has(v.edge())) return "the walk misses the vertex's first edge";
  }
  if (numVertices != mesh.numVertices()) return "number of vertices";
  if (inStars.size() != edges.size()) return "an edge is in no vertex's list";

  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) {
    const TopoMeshEdge t = e.twin();
    if (!t) continue;
    if (t == e || t.twin() != e || !edges.has(t)) return "twins";
    const TopoMeshVertex a = e.firstVertex(), b = e.secondVertex();
    // Twins may run the same way, as they do where one of two neighbouring triangles is turned
    // over.
    const bool sameWay = t.firstVertex() == a && t.secondVertex() == b;
    if (!sameWay && (t.firstVertex() != b || t.secondVertex() != a)) return "ends of twins";
  }
  return "";
}

}  // namespace krGeom::test
