// By separating axes: two convex shapes are apart if their shadows are along one of a few
// directions. Each test is a few dozen multiplications, as trees ask millions of times.

#include "geometry/space/BoxTests.h"

#include <algorithm>
#include <cmath>

#include "krLinear/solve.h"

namespace krGeom {
namespace {

using krLinear::Plane;
using krLinear::Point;
using krLinear::PointFlt;
using krLinear::VectorFlt;

// A box seen from some point.
struct Offsets {
  float low[3], high[3];

  Offsets(const BoundingBox& box, const float* from) {
    for (int i = 0; i < 3; ++i) {
      low[i] = box.min[i] - from[i];
      high[i] = box.max[i] - from[i];
    }
  }

  void project(const VectorFlt& d, float& min, float& max) const {
    min = max = 0;
    for (int i = 0; i < 3; ++i) {
      const float a = d[i] * low[i], b = d[i] * high[i];
      min += std::min(a, b);
      max += std::max(a, b);
    }
  }

  // Whether the projections of the box and of the points between s and t, along the cross product
  // of d with an axis, are disjoint. Both are vectors from the same origin as the box.
  template <int Axis>
  bool separatedAcross(const VectorFlt& d, const VectorFlt& s, const VectorFlt& t) const {
    constexpr int u = (Axis + 1) % 3, v = (Axis + 2) % 3;
    const float a = d[v], b = -d[u];  // the product's components along u and v
    const float ps = a * s[u] + b * s[v], pt = a * t[u] + b * t[v];
    const float min = std::min(a * low[u], a * high[u]) + std::min(b * low[v], b * high[v]);
    const float max = std::max(a * low[u], a * high[u]) + std::max(b * low[v], b * high[v]);
    return std::min(ps, pt) > max || std::max(ps, pt) < min;
  }
  bool separatedAcross(const VectorFlt& d, const VectorFlt& s, const VectorFlt& t) const {
    return separatedAcross<0>(d, s, t) || separatedAcross<1>(d, s, t) ||
           separatedAcross<2>(d, s, t);
  }
};

// Without jumps, which nobody could predict.
bool holds(const BoundingBox& box, const float* p) {
  return (box.min[0] <= p[0]) & (p[0] <= box.max[0]) & (box.min[1] <= p[1]) & (p[1] <= box.max[1]) &
         (box.min[2] <= p[2]) & (p[2] <= box.max[2]);
}

bool insideAll(const Frustum& frustum, const Point& p) {
  for (int i = 0; i < 6; ++i) {
    if (frustum.plane(i).eval(p) > 0) return false;
  }
  return true;
}

}  // namespace

void project(const BoundingBox& box, const VectorFlt& d, float& low, float& high) {
  const float origin[3] = {0, 0, 0};
  Offsets(box, origin).project(d, low, high);
}

bool intersects(const BoundingBox& box, const Frustum& frustum) {
  int below[3] = {}, above[3] = {};
  for (int i = 0; i < 8; ++i) {
    const Point& corner = frustum.corner(i);
    bool inside = true;
    for (int axis = 0; axis < 3; ++axis) {
      const bool isBelow = corner[axis]<box.min[axis], isAbove = corner[axis]> box.max[axis];
      below[axis] += isBelow;
      above[axis] += isAbove;
      inside = inside && !isBelow && !isAbove;
    }
    if (inside) return true;
  }
  for (int axis = 0; axis < 3; ++axis) {
    if (below[axis] == 8 || above[axis] == 8) return false;
  }
  for (int i = 0; i < 6; ++i) {
    const Plane& plane = frustum.plane(i);
    Point innermost;
    for (int axis = 0; axis < 3; ++axis) {
      innermost[axis] = plane.normal[axis] > 0 ? box.min[axis] : box.max[axis];
    }
    if (plane.eval(innermost) > 0) return false;
  }
  return true;
}

bool intersects(const BoundingBox& box, const Sphere& sphere) {
  return sphere.radius >= box.distance(sphere.centre);
}

// Separating axes: the products of edges and box axes, the box axes, the triangle's normal.
bool intersects(const BoundingBox& box, const float* a, const float* b, const float* c) {
  if (holds(box, a) || holds(box, b) || holds(box, c)) return true;
  const Offsets offsets(box, a);
  const VectorFlt ab = PointFlt(b) - PointFlt(a), ac = PointFlt(c) - PointFlt(a), zero;
  // Along such a product both ends of its edge fall on one place, so two corners stand for three.
  if (offsets.separatedAcross(ab, zero, ac) || offsets.separatedAcross(ac - ab, ab, zero) ||
      offsets.separatedAcross(ac, zero, ab)) {
    return false;
  }
  for (int i = 0; i < 3; ++i) {
    if (krLinear::min(a[i], b[i], c[i]) > box.max[i] ||
        krLinear::max(a[i], b[i], c[i]) < box.min[i]) {
      return false;
    }
  }
  float low, high;
  offsets.project(cross(ab, ac), low, high);
  return low <= 0 && 0 <= high;
}

bool intersects(const BoundingBox& box, const float* p, const float* q) {
  for (int i = 0; i < 3; ++i) {
    if (std::max(p[i], q[i]) < box.min[i] || std::min(p[i], q[i]) > box.max[i]) return false;
  }
  const VectorFlt zero;
  return !Offsets(box, p).separatedAcross(PointFlt(q) - PointFlt(p), zero, zero);
}

int intersects(const BoundingBox& box, const Plane& plane) {
  Point lowest, highest;
  for (int i = 0; i < 3; ++i) {
    const bool up = plane.normal[i] > 0;
    lowest[i] = up ? box.min[i] : box.max[i];
    highest[i] = up ? box.max[i] : box.min[i];
  }
  return plane.eval(lowest) > 0 ? 1 : plane.eval(highest) < 0 ? -1 : 0;
}

bool contains(const Frustum& frustum, const Point& p) { return insideAll(frustum, p); }

bool contains(const BoundingBox& box, const PointFlt& p) {
  for (int i = 0; i < 3; ++i) {
    if (box.min[i] > p[i] || p[i] > box.max[i]) return false;
  }
  return true;
}

}  // namespace krGeom
