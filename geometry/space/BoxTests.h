#pragma once

#include "krGeom/BoundingBox.h"

// How a box lies to other shapes. Boxes and shapes are closed: touching counts.
namespace krGeom {

class Sphere {
 public:
  krLinear::Point centre;
  double radius = 0;

  Sphere() = default;
  Sphere(const krLinear::Point& centre, double radius) : centre(centre), radius(radius) {}
};

// The interval that the box covers along the direction d.
void project(const BoundingBox& box, const krLinear::VectorFlt& d, float& low, float& high);

// May hold for a frustum that passes the box closely, never fails for one that meets it.
bool intersects(const BoundingBox& box, const Frustum& frustum);
bool intersects(const BoundingBox& box, const Sphere& sphere);
// The triangle a, b, c and the segment from p to q, of three floats each.
bool intersects(const BoundingBox& box, const float* a, const float* b, const float* c);
bool intersects(const BoundingBox& box, const float* p, const float* q);
// 1: wholly above the plane, -1: wholly below, 0: neither.
int intersects(const BoundingBox& box, const krLinear::Plane& plane);

bool contains(const Frustum& frustum, const krLinear::Point& p);
bool contains(const BoundingBox& box, const krLinear::PointFlt& p);

}  // namespace krGeom
