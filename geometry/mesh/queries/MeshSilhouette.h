#pragma once

#include <deque>
#include <memory>

#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/MeshCoord.h"
#include "krGeom/adjacency.h"

namespace krGeom {

class MeshSeams;

// The lines where a surface turns away from the viewer by its vertex normals; none without these.
// They consist of segments, whose left side faces the viewer where triangles run counterclockwise.
// The mesh is referred to.
class MeshSilhouette {
 public:
  // Corners lie on the silhouette when their normal, times the way to the eye or the direction,
  // comes this close to 0.
  MeshSilhouette(const CompactMesh& mesh, float tolerance) : m_mesh(mesh), m_tolerance(tolerance) {}

  // As line strips of two vertices.
  kr::Reference<CompactMesh> computePersp(const krLinear::PointFlt& eye) const;
  kr::Reference<CompactMesh> computeOrtho(const krLinear::VectorFlt& direction) const;
  // As pairs of places on the mesh, which replace what is in `out`.
  void computePerspOnMesh(const krLinear::PointFlt& eye, std::deque<MeshCoord>& out) const;
  void computeOrthoOnMesh(const krLinear::VectorFlt& direction, std::deque<MeshCoord>& out) const;

  // Triangles with all corners on the silhouette are added there, instead of their edges to the
  // silhouette. Null for no list.
  void setZeroCrossingTriangleList(kr::list<int>* list) { m_zeroCrossings = list; }
  // Edges on the silhouette come once instead of once for each triangle, and only if the triangles
  // beside them face different ways.
  void setAdjacentTrianglesForDuplicateEdgeDetection(const MeshAdjTris& adjacency);

 private:
  struct Search;

  template <class Facing>
  void compute(std::deque<MeshCoord>& out, const Facing& facing) const;
  kr::Reference<CompactMesh> makeLines(const std::deque<MeshCoord>& segments) const;

  const CompactMesh& m_mesh;
  const float m_tolerance;
  const MeshAdjTris* m_adjacency = nullptr;
  std::shared_ptr<const MeshSeams> m_seams;  // with the adjacency
  kr::list<int>* m_zeroCrossings = nullptr;
};

}  // namespace krGeom
