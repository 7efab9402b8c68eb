/*
 * Clips a convex polygon against a box in homogeneous coordinates, without dividing by w. All
 * sides are tested on the uncut polygon first, which settles the cases wholly inside or beyond one
 * side; the sides that were crossed then cut one after another, back and forth between two
 * buffers.
 */
#include "geometry/space/ClipTriangle.h"

#include <algorithm>

#include "kr/core.h"

namespace krGeom {
namespace {

// One side of the box. Points with a positive value lie beyond it.
struct Side {
  int axis;
  double sign, limit;

  // For x = 3, w = 1 and a maximum of 1 this gives 3 - 1 = 2, so the point lies beyond.
  double eval(const ClipVert& v) const { return sign * v.values[axis] + limit * v.values[3]; }
};

void add(const ClipVert& v, ClipPolygon& polygon) {
  KR_CHECK(polygon.count < ClipPolygon::kMaxVertices);
  if (polygon.count < ClipPolygon::kMaxVertices) polygon.vertices[polygon.count++] = v;
}

// Sutherland and Hodgman's way.
void clip(const ClipPolygon& in, const Side& side, ClipPolygon& out) {
  out.count = 0;
  out.mask = in.mask;
  // Starts with the closing edge, so the input must have at least one vertex.
  const ClipVert* previous = &in.vertices[in.count - 1];
  double previousValue = side.eval(*previous);
  for (int i = 0; i < in.count; ++i) {
    const ClipVert& current = in.vertices[i];
    const double value = side.eval(current);
    if ((previousValue <= 0) != (value <= 0)) {
      // One value is positive and the other is not, so the divisor cannot be zero. Values -1 and 2
      // give t = 1/3.
      const double t = previousValue / (previousValue - value);
      ClipVert cut{};
      for (int k = 0; k < 16; ++k) {
        const double from = previous->values[k];
        if (in.mask >> k & 1) cut.values[k] = from + (current.values[k] - from) * t;
      }
      add(cut, out);
    }
    if (value <= 0) add(current, out);
    previous = &current;
    previousValue = value;
  }
}

}  // namespace

IntersectionResult clipTriangle(ClipPolygon& polygon, const ClipBox& box) {
  Side crossed[6];
  int numCrossed = 0;
  for (int axis = 0; axis < 3; ++axis) {
    for (const Side side : {Side{axis, -1, box.min[axis]}, Side{axis, 1, -box.max[axis]}}) {
      const int beyond = int(std::count_if(polygon.vertices, polygon.vertices + polygon.count,
                                           [&](const ClipVert& v) { return side.eval(v) > 0; }));
      if (beyond == polygon.count) {
        polygon.count = 0;
        return kIntersectionOutside;
      }
      if (beyond > 0) crossed[numCrossed++] = side;
    }
  }
  if (numCrossed == 0) return kIntersectionInside;

  ClipPolygon other;
  ClipPolygon *from = &polygon, *to = &other;
  for (int i = 0; i < numCrossed && from->count > 0; ++i, std::swap(from, to)) {
    clip(*from, crossed[i], *to);
  }
  // After an odd number of cuts the result lies in the local buffer.
  if (from != &polygon) polygon = *from;
  return polygon.count > 0 ? kIntersectionClipped : kIntersectionOutside;
}

}  // namespace krGeom
