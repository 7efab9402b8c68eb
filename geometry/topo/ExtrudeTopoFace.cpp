#include "geometry/topo/ExtrudeTopoFace.h"

#include <algorithm>

#include "geometry/topo/MeshTwin.h"

namespace krGeom {
namespace {

template <class Visit>
void forEachEdge(TopoMeshFace face, const Visit& visit) {
  TopoMeshEdge e = face.edge();
  while (e) {
    visit(e);
    e = e.next() == face.edge() ? TopoMeshEdge() : e.next();
  }
}

// What a region is connected by: twins and seams.
class Connections {
 public:
  explicit Connections(const TopoMesh& mesh) : m_seams(findSeams(mesh)) {}

  TopoMeshEdge across(TopoMeshEdge e) const {
    if (e.twin()) return e.twin();
    const auto seam = m_seams.find(e);
    return seam == m_seams.end() ? TopoMeshEdge() : seam.value();
  }
  bool isAround(const kr::unordered_set<TopoMeshFace>& region, TopoMeshEdge e) const {
    const TopoMeshEdge other = across(e);
    return !other || !region.contains(other.face());
  }

 private:
  kr::unordered_map<TopoMeshEdge, TopoMeshEdge> m_seams;
};

}  // namespace

TopoMeshFace extrudeFace(TopoMesh& mesh, TopoMeshFace face, const krLinear::AffineMatrix& matrix) {
  if (!face.edge()) return {};
  kr::unordered_set<TopoMeshFace> region = {face}, newFaces;
  ExtrudeTopoFace extrude(mesh);
  extrude(region, newFaces, matrix);
  return *newFaces.begin();
}

bool expandRegion(TopoMesh& mesh, const kr::unordered_set<TopoMeshFace>& region,
                  kr::unordered_set<TopoMeshFace>& part, kr::vector<TopoMeshEdge>& boundary) {
  const Connections connections(mesh);
  kr::unordered_set<TopoMeshFace> found;
  kr::vector<TopoMeshFace> queue;
  const auto reach = [&](TopoMeshFace face) {
    if (found.insert(face).second) queue.append(face);
  };
  if (!region.isEmpty()) reach(*region.begin());
  TopoMeshEdge start;
  for (int i = 0; i < queue.size(); ++i) {
    forEachEdge(queue[i], [&](TopoMeshEdge e) {
      if (!connections.isAround(region, e))
        reach(connections.across(e).face());
      else if (!start)
        start = e;
    });
  }
  // Turns around the end of each edge to the next one. Where twins run the same way it may not come
  // back to the start.
  kr::unordered_set<TopoMeshEdge> seen;
  for (TopoMeshEdge e = start; e && seen.insert(e).second;) {
    if (connections.isAround(found, e)) {
      boundary.append(e);
      e = e.next();
    } else {
      e = connections.across(e).next();
    }
  }
  const bool isWhole = found.size() == region.size();
  part.swap(found);
  return isWhole;
}

void ExtrudeTopoFace::operator()(kr::unordered_set<TopoMeshFace>& region,
                                 kr::unordered_set<TopoMeshFace>& newFaces,
                                 const krLinear::AffineMatrix& matrix) {
  newFaces.clear();
  const Connections connections(m_mesh);
  kr::vector<std::pair<TopoMeshVertex, TopoMeshVertex>> outline;  // ends of the edges around
  bool isAttached = false;
  for (const TopoMeshFace face : region) {
    forEachEdge(face, [&](TopoMeshEdge e) {
      if (!connections.isAround(region, e)) return;
      outline.append({e.firstVertex(), e.secondVertex()});
      if (connections.across(e)) isAttached = true;
    });
  }
  if (outline.isEmpty()) return;

  kr::unordered_map<TopoMeshVertex, TopoMeshVertex> copies;
  const auto copy = [&](TopoMeshVertex v) {
    TopoMeshVertex& moved = copies[v];
    if (!moved) moved = m_mesh.allocCopy(v, matrix, !isAttached);
    return moved;
  };
  for (const TopoMeshFace face : region) {
    kr::vector<TopoMeshVertex> corners;
    forEachEdge(face, [&](TopoMeshEdge e) { corners.append(copy(e.firstVertex())); });
    if (!isAttached) std::reverse(corners.begin(), corners.end());
    newFaces.insert(m_mesh.allocFace(corners));
  }
  if (isAttached) {
    for (const TopoMeshFace face : region) m_mesh.deleteFace(face);
    region.clear();
  }
  for (const auto& [a, b] : outline) {
    if (isAttached)
      m_mesh.allocQuad(a, b, copy(b), copy(a));
    else
      m_mesh.allocQuad(b, a, copy(a), copy(b));
  }
  linkTwins(m_mesh);
  TopoMeshModification modification(&m_mesh, TopoMeshModification::kContentChanged);
  m_mesh.modified(modification);
}

}  // namespace krGeom
