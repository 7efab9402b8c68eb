#pragma once

#include "geometry/space/BoxTests.h"

namespace krGeom {

// Touching counts. Corners may coincide.
bool sphereTriIntersect(const Sphere& sphere, const krLinear::Point& p0, const krLinear::Point& p1,
                        const krLinear::Point& p2);

// Whether two triangles cross, and the segment in which they do. Triangles in one plane do not, nor
// do those that meet in a single point.
bool intersect(const krLinear::Point& a0, const krLinear::Point& a1, const krLinear::Point& a2,
               const krLinear::Point& b0, const krLinear::Point& b1, const krLinear::Point& b2,
               krLinear::Point& start, krLinear::Point& end);

}  // namespace krGeom
