#pragma once

#include <limits>

#include "krGeom/CompactMesh.h"
#include "krLinear/Line.h"
#include "scene/node/Node.h"

namespace krViewing {

// A leaf of the scene that a walker may stand on or run into.
struct NavSceneObject {
  kr::Reference<krScene::Node> node;
  krSupport::BoundingBox box;
  bool active = true;  // near enough to count in this step
  bool trianglesFetched = false;
  kr::Reference<krGeom::CompactMesh> worldTriangles;
  bool trimmed = false;  // in this step
  // Those near the eye, without vertices of their own; null where all are to be tested.
  kr::Reference<krGeom::CompactMesh> trimmedTriangles;
};

// Casts the short rays of one step from the eye, which the caller keeps alive. Results are
// distances, kNoHit also for what lies beyond the maximum distance. The int arguments count tests.
// It reads the triangles that are drawn, and so is for the thread that draws.
class NavIntersector {
 public:
  using Line = krLinear::Line;
  using Point = krLinear::Point;
  static constexpr double kNoHit = std::numeric_limits<double>::max();

  NavIntersector(const Point& origin, double maxDistance)
      : m_origin(&origin), m_maxDistance(maxDistance) {}

  // Both sides count, and so does what lies behind the origin or far away.
  static double intersectTriangle(const Line& ray, const Point& a, const Point& b, const Point& c);
  // Tests the boxes of the active objects. A box that holds the origin is no hit.
  double intersectBboxes(const Line& ray, int count, const NavSceneObject* objects, int& boxTests,
                         int& comparisons);
  // Only level-of-detail groups have triangles: those of their finest loaded level.
  double intersectObjects(const Line& ray, int count, NavSceneObject* objects, int& boxTests,
                          int& comparisons, int& triangleTests);
  double intersectObject(const Line& ray, NavSceneObject& object, int& triangleTests) const;

 private:
  using MeshRef = kr::Reference<krGeom::CompactMesh>;

  template <class Distance>
  double nearest(int count, const NavSceneObject* objects, Distance distanceTo);
  bool holdsOrigin(const krSupport::BoundingBox& box) const;
  double withinReach(double distance) const;
  MeshRef stripTriangles(const krGeom::CompactMesh& mesh) const;

  const Point* m_origin;
  double m_maxDistance;
};

}  // namespace krViewing
