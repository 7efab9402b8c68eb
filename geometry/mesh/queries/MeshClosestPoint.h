#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

// The point of a mesh nearest to another. Octrees are built over the mesh's vertices. Triangles
// without area are passed over.
namespace krGeom {

// Many searches on one mesh. The mesh, the octree and the triangles of its leaves are referred to
// and must not change.
class MeshClosestPoint {
 public:
  MeshClosestPoint(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris)
      : m_mesh(&mesh), m_octree(&octree), m_tris(&tris) {}

  // The distance, and where the point lies if that is wanted. Without triangles the distance is
  // huge and coord stays.
  double compute(const krLinear::Point& p, MeshCoord* coord) const;

 private:
  const CompactMesh* m_mesh;
  const Octree* m_octree;
  const OctreeTris* m_tris;
};

// The same from the triangles of each vertex. Sure to be the nearest point when no edge is longer
// than edgeLength. Looks for points nearer than the root of maxDistance2 only; without one that is
// the result, and coord stays. vertexBoxes, which may be null, hold the triangles of each vertex.
double meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                        const krLinear::Point& p, double edgeLength, double maxDistance2,
                        const BoundingBox* vertexBoxes, MeshCoord* coord);
double meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                        const krLinear::Point& p, MeshCoord* coord);

// The mesh point nearest to the foot of p on the ray's line, surely so when no edge is longer than
// tol. Not valid when the mesh has no triangles.
MeshCoord meshRayClosestPt(const CompactMesh& mesh, double tol, const Octree& octree,
                           const MeshAdjTris& adjacency, const krLinear::Line& ray,
                           const krLinear::Point& p);

// The squared distance to the nearest vertex; the largest double without any.
double meshClosestVertex2(const CompactMesh& mesh, const Octree& octree, const krLinear::Point& p);

}  // namespace krGeom
