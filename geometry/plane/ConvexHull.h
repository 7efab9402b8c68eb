#pragma once

#include "kr/vector.h"
#include "krGeom/Polyline.h"

namespace krGeom {

// Convex hulls run counterclockwise from the lowest point, the rightmost of several. They leave out
// points on their edges and points that coincide. Three or more points always give at least two.
// Those that are not finite do not count. False only when there is less.
bool convexHull2d(const kr::vector<krLinear::Point2>& points, kr::vector<int>& hull);
bool convexHull2d(const kr::vector<krLinear::Point2>& points, kr::vector<krLinear::Point2>& hull);
// Of all vertices, without their z.
bool convexHull2d(const kr::vector<const Polyline*>& lines, kr::vector<krLinear::Point>& hull);
bool convexHull2d(const kr::vector<const Polyline2d*>& lines, kr::vector<krLinear::Point>& hull);

// Corners 1 and 2 are the neighbours of corner 0; 0, 1, 3, 2 run counterclockwise.
struct Rect2 {
  krLinear::Point2 corners[4];
};

// The smallest rectangle around all vertices, grown by the margin. A square is set upright. The
// ratio tells how well its direction is determined: the area of the largest rectangle along an edge
// of the hull by that of the smallest. It is the largest float for a segment, and 0 without
// vertices, which leave the rectangle alone.
void minAreaBound(const kr::vector<const Polyline*>& lines, double margin, Rect2& rectangle,
                  float& ratio);
void minAreaBound(const kr::vector<const Polyline2d*>& lines, double margin, Rect2& rectangle,
                  float& ratio);

}  // namespace krGeom
