#pragma once

namespace krGeom {

// A point is inside when min * w <= coordinate <= max * w on every axis.
struct ClipBox {
  double min[3] = {-1, -1, -1}, max[3] = {1, 1, 1};
};

// x, y, z and w, then attributes; u and v stand in places 7 and 8.
struct ClipVert {
  double values[16];
};

struct ClipPolygon {
  static constexpr int kMaxVertices = 10;

  int count = 0;
  int mask = 15;  // a bit for each value that new vertices get
  ClipVert vertices[kMaxVertices];
};

enum IntersectionResult { kIntersectionOutside, kIntersectionClipped, kIntersectionInside };

// Cuts a polygon of up to four corners down to its part in the box. Nothing is left of one that
// lies outside.
IntersectionResult clipTriangle(ClipPolygon& polygon, const ClipBox& box);

}  // namespace krGeom
