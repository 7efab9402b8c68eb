#pragma once

#include "krGeom/BoundingBox.h"

// Points on the faces of a frustum do not belong to it here.
namespace krGeom {

// Whether the segment meets the frustum, and the first point where it does.
bool lineFrustumIntersect(const krLinear::PointFlt& p0, const krLinear::PointFlt& p1,
                          const Frustum& frustum, krLinear::PointFlt& hit);
bool lineFrustumIntersect(const krLinear::PointFlt& p0, const krLinear::PointFlt& p1,
                          const Frustum& frustum);

bool pointFrustumIntersect(const krLinear::Point& p, const Frustum& frustum);

}  // namespace krGeom
