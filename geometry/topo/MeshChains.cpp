#include "geometry/topo/MeshChains.h"

#include <algorithm>

namespace krGeom {
namespace {

constexpr int kLongest = 200;

// The edge that leaves the vertex opposite to e, with no face in common. Null where there is none.
TopoMeshEdge straightOn(TopoMeshEdge e, TopoMeshVertex vertex) {
  if (vertex.valence() != 4) return {};
  const TopoMeshFace left = e.face(), right = e.twin().face();
  const auto isBeside = [&](TopoMeshFace f) { return f && (f == left || f == right); };
  for (TopoMeshEdgeVertexIterator it(vertex); it.valid(); it.next()) {
    if (!isBeside(it.edge().face()) && !isBeside(it.edge().twin().face())) return it.edge();
  }
  return {};
}

bool isSameEdge(TopoMeshEdge a, TopoMeshEdge b) { return a && (a == b || a == b.twin()); }

void sortOnce(kr::vector<TopoMeshVertex>& vertices) {
  std::sort(vertices.begin(), vertices.end());
  vertices.setSize(int(std::unique(vertices.begin(), vertices.end()) - vertices.begin()));
}

template <class Entities>
void getVerticesOf(const Entities& entities, kr::vector<TopoMeshVertex>& out) {
  for (const auto& entity : entities) getAdjacentVertices(entity, out);
  sortOnce(out);
}

}  // namespace

EdgeChain::EdgeChain(const TopoMesh&, TopoMeshEdge start) {
  if (!start) return;
  m_edges.append(start);
  const auto follow = [&](bool forward) {
    while (m_isOpen && m_edges.size() < kLongest) {
      const TopoMeshEdge last = m_edges.back();
      const TopoMeshEdge next = forward ? straightOn(last, last.secondVertex())
                                        : straightOn(last, last.firstVertex()).twin();
      if (!next) return;
      if (isSameEdge(next, start))
        m_isOpen = false;
      else
        m_edges.append(next);
    }
  };
  follow(true);
  if (!m_isOpen) return;
  std::reverse(m_edges.begin(), m_edges.end());
  follow(false);
  std::reverse(m_edges.begin(), m_edges.end());
}

void EdgeChain::getSharedVertices(kr::vector<TopoMeshVertex>& out) const {
  for (const TopoMeshEdge e : m_edges) out.append(e.firstVertex());
  if (!m_edges.isEmpty()) out.append(m_edges.back().secondVertex());
}

FaceChain::FaceChain(const TopoMesh&, TopoMeshFace face, TopoMeshEdge edge) {
  const TopoMeshEdge inner = edge.face() == face ? edge : edge.twin();
  if (!face || !edge.twin() || inner.face() != face || face.numVertices() != 4) return;
  m_faces.append(face);
  walk(inner.twin(), edge);
  if (!m_isOpen) return;
  std::reverse(m_faces.begin(), m_faces.end());
  walk(inner.next().next().twin(), edge);
}

// Enters the face of `from` over that edge and leaves it on the other side.
void FaceChain::walk(TopoMeshEdge from, TopoMeshEdge start) {
  while (from && m_faces.size() < kLongest && from.face().numVertices() == 4) {
    const TopoMeshEdge next = from.next().next().twin();
    if (isSameEdge(next, start)) {
      m_isOpen = false;
      return;
    }
    m_faces.append(from.face());
    if (next.firstVertex().valence() != 4 || next.secondVertex().valence() != 4) return;
    from = next;
  }
}

void FaceChain::getSharedEdges(kr::vector<TopoMeshEdge>& out) const {
  if (m_faces.size() < 2) return;
  TopoMeshEdge e = m_faces[0].edge();
  for (int i = 0; i < 3 && e.twin().face() != m_faces[1]; ++i) e = e.next();
  e = e.next().next();
  out.append(e);
  for (int i = 0; i < m_faces.size(); ++i) {
    e = e.next().next().twin();
    out.append(e);
  }
}

void getAdjacentVertices(TopoMeshEntity entity, kr::vector<TopoMeshVertex>& out) {
  if (entity.vertex()) {
    out.append(entity.vertex());
  } else if (const TopoMeshEdge e = entity.edge()) {
    out.append(e.firstVertex());
    out.append(e.secondVertex());
  } else if (const TopoMeshEdge first = entity.face().edge()) {
    TopoMeshEdge edge = first;
    do out.append(edge.firstVertex());
    while ((edge = edge.next()) != first);
  }
}

void getAdjacentVertices(const kr::vector<TopoMeshEntity>& entities,
                         kr::vector<TopoMeshVertex>& out) {
  getVerticesOf(entities, out);
}
void getAdjacentVertices(const kr::unordered_set<TopoMeshEntity>& entities,
                         kr::vector<TopoMeshVertex>& out) {
  getVerticesOf(entities, out);
}
void getAdjacentVertices(const kr::unordered_set<TopoMeshFace>& faces,
                         kr::vector<TopoMeshVertex>& out) {
  getVerticesOf(faces, out);
}

void getAdjacentEntities(TopoMeshVertex vertex, kr::vector<TopoMeshEntity>& out) {
  out.clear();
  for (TopoMeshEdgeVertexIterator it(vertex); it.valid(); it.next()) {
    out.append(it.edge());
    out.append(it.edge().face());
  }
}

void getAdjacentEntities(TopoMeshVertex vertex, kr::unordered_set<TopoMeshEntity>& out) {
  for (TopoMeshEdgeVertexIterator it(vertex, false); it.valid(); it.next()) {
    out.insert(it.edge());
    out.insert(it.edge().face());
  }
}

void getAdjacentFaces(TopoMeshVertex vertex, kr::unordered_set<TopoMeshFace>& out) {
  for (TopoMeshEdgeVertexIterator it(vertex); it.valid(); it.next()) out.insert(it.edge().face());
}

}  // namespace krGeom
