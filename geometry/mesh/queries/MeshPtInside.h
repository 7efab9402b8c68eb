#pragma once

#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "krGeom/BoundingBox.h"

namespace krGeom {

// On which side of a closed surface points lie. Where it crosses itself at a rim, points that are
// closest to there may get the wrong side, however far away they are: so repair it first, see
// MeshRepair. The mesh, its octree over the vertices and the triangles of its leaves are referred
// to and must not change. Copies share what a search needs, so each thread makes its own object.
class MeshPtInside {
 public:
  enum Result { kInside = 0, kOutside = 1, kOnSurface = 2 };

  // What is closer than the tolerance lies on the surface.
  MeshPtInside(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris,
               double tolerance);

  // By the winding of the triangles, unless a triangle's vertex normals all point clearly the other
  // way.
  Result evaluate(const krLinear::Point& p);

 private:
  krLinear::Vector outwardAt(const krLinear::Point& p, int triangle) const;

  const CompactMesh* m_mesh;
  const Octree* m_octree;
  const OctreeTris* m_tris;
  MeshClosestPoint m_closestPoint;
  BoundingBox m_box, m_reach;  // with the tolerance
  double m_tolerance;
};

// Where the ray in the middle of the frustum meets the mesh: one of the places, not always the
// first. On a miss the results stay. `triangle` may be null.
bool meshRayIntersect(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                      const Frustum& frustum, krLinear::PointFlt& hit, int* triangle);

// From the ray's origin on.
bool meshRayTriIntersect(const CompactMesh& mesh, int triangle, const krLinear::Line& ray,
                         krLinear::PointFlt& hit);
bool meshRayTriIntersect(const CompactMesh& mesh, int triangle, const krLinear::Line& ray,
                         krLinear::Point& hit);

}  // namespace krGeom
