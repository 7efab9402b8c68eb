#pragma once

#include <memory>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Finds where circles pass through the triangles of a mesh. Whatever is given is referred to and
// must not change. Copies share what a search needs: not for several threads at once.
class MeshCircleIntersect {
 public:
  MeshCircleIntersect(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris,
                      double tolerance);

  // Adds the points of the circle in the plane, about its point, that lie on a triangle within the
  // tolerance in each coordinate; one on an edge comes once for each triangle there.
  void operator()(const krLinear::Plane& plane, double radius, kr::vector<krLinear::Point>& points);

 private:
  struct IntersectImpl;
  std::shared_ptr<IntersectImpl> m_impl;
};

}  // namespace krGeom
