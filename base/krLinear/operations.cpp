/*
 * Computes intersections of lines, planes, ranges, cylinders, segments and boxes, tests three
 * points for collinearity, and splits a matrix into its parts. Quantities that vanish for parallel
 * or singular input are tested before anything is divided by them, and failure is reported through
 * the return value or a flag. The cylinder leaves its equation to solveQuadratic, the ray against
 * a rectangle clips a parameter interval axis by axis, and the triangle test looks for an axis
 * that separates the two shapes.
 */
#include "krLinear/operations.h"

#include <limits>

namespace krLinear {

bool areCollinear(const Point& a, const Point& b, const Point& c, double tol) {
  // The longest side gives the best-defined line; squared lengths are enough to find it.
  const double ab = distance2(a, b), bc = distance2(b, c), ca = distance2(c, a);
  const double longest = max(ab, bc, ca);
  if (longest == ab) return distance(c, Line(a, b)) <= tol;
  if (longest == bc) return distance(a, Line(b, c)) <= tol;
  return distance(b, Line(c, a)) <= tol;
}

Point intersect(const Line& line, const Plane& plane, bool& ok, double tol) {
  const double slope = line.direction * plane.normal;
  // The second test matters for a tolerance of 0, which a slope of 0 would pass.
  ok = std::abs(slope) >= tol && slope != 0;
  return ok ? line.eval(-plane.eval(line.origin) / slope) : line.origin;
}

Point intersect(const Line& a, const Line& b, bool& ok, double tol) {
  const Vector normal = cross(a.direction, b.direction);
  ok = normal.length2() >= tol && normal.length2() > 0;
  if (!ok) return a.origin;
  // With a on the x axis and b through (2, 3, 1) along y, this evaluates b at -3 and gives (2, 0,
  // 1).
  return b.eval(cross(a.direction, a.origin - b.origin) * normal / normal.length2());
}

Line intersect(const Plane& a, const Plane& b, bool& ok) {
  const Vector direction = cross(a.normal, b.normal);
  ok = Normal(direction).isValid();
  if (!ok) return Line(a.point, direction);
  // From a's own point, within a, up to b: that is exact also far from the origin.
  const Vector towardsB = cross(direction, a.normal);
  // The product towardsB * b.normal equals direction.length2(), so the quotient is the step that
  // brings the signed distance from b to zero.
  return Line(a.point - towardsB * (b.eval(a.point) / direction.length2()), direction);
}

Range1d intersect(const Range1d& a, const Range1d& b, double tol) {
  if (a.isUnbounded()) return b;
  if (b.isUnbounded()) return a;
  const double low = std::max(a.min, b.min), high = std::min(a.max, b.max);
  if (low <= high) return {low, high};
  // The ends are swapped because a minimum above the maximum would read as unbounded.
  return low - high < tol ? Range1d(high, low) : Range1d(0, 0);
}

int intersectCylinder(const ParamLine& line, const Line& axis, double r, double* roots) {
  // A cross product with the unit axis keeps only the part perpendicular to it, so the length of
  // start + t * step is the distance from the axis.
  const Vector start = cross(line.origin - axis.origin, axis.direction);
  const Vector step = cross(line.vector, axis.direction);
  if (step.length2() <= epsilon2Tol * line.vector.length2()) return 0;  // parallel
  const int count =
      solveQuadratic(step.length2(), 2 * (start * step), start.length2() - r * r, roots);
  return count == 2 && roots[1] - roots[0] < epsilonTol ? 1 : count;
}

bool doLineSegmentsIntersect(const Point2& a0, const Point2& a1, const Point2& b0, const Point2& b1,
                             double& t, Point2& p, bool& single, double tol) {
  const Vector2 a = a1 - a0, b = b1 - b0;
  const double size = a.length();
  t = 0, p = a0, single = false;

  const auto offLine = [&](const Point2& q) {
    return size > 0 ? std::abs(cross(a, q - a0)) / size : distance(q, a0);
  };
  if (offLine(b0) <= tol && offLine(b1) <= tol) {
    const auto param = [&](const Point2& q) { return size > 0 ? (q - a0) * a / (size * size) : 0; };
    const double start = std::max(0.0, std::min(param(b0), param(b1)));
    const double end = std::min(1.0, std::max(param(b0), param(b1)));
    // The tolerance is a length while start and end are parameters on a, hence the division.
    const double slack = size > 0 ? tol / size : 0;
    if (start > end + slack) return false;
    t = std::clamp(start, 0.0, 1.0);
    p = a0 + a * t;
    single = end - start < 0.001 && equivalent(p, a0 + a * std::clamp(end, 0.0, 1.0), tol);
    return true;
  }

  const double det = cross(a, b);
  // The cross product is the product of the lengths and the sine, so the limit is on the angle
  // whatever the lengths; a segment of no length ends here too.
  if (std::abs(det) <= epsilonTol * size * b.length()) return false;
  single = true;
  t = cross(b0 - a0, b) / det;
  const double s = cross(b0 - a0, a) / det;
  p = a0 + a * t;
  // An end overshot by less than the tolerance still counts, measured from p to that end.
  const auto meets = [&](double param, const Point2& start, const Point2& end) {
    return (param >= 0 && param <= 1) || equivalent(p, param < 0 ? start : end, tol);
  };
  return meets(t, a0, a1) && meets(s, b0, b1);
}

bool doesRayIntersectLineSegment(const Point2& origin, const Vector2& direction, const Point2& a,
                                 const Point2& b, double& t, double& s, bool& single, double tol) {
  single = false;
  // This exit leaves t and s unset.
  if ((b - a).length() < epsilonTol || equivalent(a, b, epsilonTol)) return false;
  const double det = cross(direction, b - a), gap = cross(b - a, origin - a);
  if (std::abs(det) >= epsilonTol) {
    single = true;
    t = gap / det;
    s = cross(direction, origin - a) / det;
    return t >= 0 && s >= 0 && s <= 1;
  }

  t = s = 0;
  if (std::abs(gap) >= epsilonTol) return single = true, false;
  const double ta = (a - origin) * direction, tb = (b - origin) * direction;
  // The segment reaches the origin from behind, so only one point is shared.
  if (equivalent(a, origin, tol) && tb < 0) return single = true;
  if (equivalent(b, origin, tol) && ta < 0) return s = 1, single = true;
  single = ta < 0 && tb < 0;  // the segment lies behind
  return !single;
}

bool doesRayIntersectRange2d(const Point2& origin, const Vector2& direction, const Range2d& range,
                             const Range1d& interval) {
  if (range.isUnbounded()) return true;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  double low = interval.isUnbounded() ? -infinity : interval.min;
  double high = interval.isUnbounded() ? infinity : interval.max;
  for (int i = 0; i < 2; ++i) {
    // A zero component would divide by zero below, so here the position alone decides.
    if (direction[i] == 0) {
      if (origin[i] < range.min[i] || origin[i] > range.max[i]) return false;
      continue;
    }
    // A negative direction swaps the two crossings, which min and max below put in order.
    const double t0 = (range.min[i] - origin[i]) / direction[i];
    const double t1 = (range.max[i] - origin[i]) / direction[i];
    low = std::max(low, std::min(t0, t1));
    high = std::min(high, std::max(t0, t1));
  }
  return low <= high;
}

int classifySegmentRangeIntersection(const Range2d& range, const Point2& a, const Point2& b) {
  enum { kLeft = 1, kRight = 2, kBelow = 4, kAbove = 8 };
  const auto side = [&](const Point2& p) {
    return (p.x < range.min.x) * kLeft + (p.x > range.max.x) * kRight +
           (p.y < range.min.y) * kBelow + (p.y > range.max.y) * kAbove;
  };
  const int sideA = side(a), sideB = side(b), both = sideA | sideB;
  if (sideA & sideB) return 0;
  if (both == 0) return 1;
  if (sideA == 0 || sideB == 0) return 2;
  // Left and right alone mean that y is within the box at both ends, so the segment surely crosses
  // it.
  return both == (kLeft | kRight) || both == (kBelow | kAbove) ? 3 : 4;
}

// Separating axes: the box's two and the normals of the triangle's three sides.
bool triangleBoxOverlap(const Point2Flt& centre, const Point2Flt& halfSize, const Point2Flt& a,
                        const Point2Flt& b, const Point2Flt& c) {
  const Vector2Flt corners[3] = {a - centre, b - centre, c - centre};
  const auto separates = [&](const Vector2Flt& axis) {
    const float reach = std::abs(axis.x) * halfSize.x + std::abs(axis.y) * halfSize.y;
    const float pa = corners[0] * axis, pb = corners[1] * axis, pc = corners[2] * axis;
    // The axis needs no unit length, since both sides of the comparison grow with it; the strict
    // signs let touching count as overlap.
    return min(pa, pb, pc) > reach || max(pa, pb, pc) < -reach;
  };
  if (separates({1, 0}) || separates({0, 1})) return false;
  for (int i = 0; i < 3; ++i)
    if (separates((corners[(i + 1) % 3] - corners[i]).orthogonalVector())) return false;
  return true;
}

bool kanvasDecompose(const AffineMatrix& m, Point& translation, Vector& scale, Vector& rotation,
                     Vector& shear) {
  Vector x, y, z;
  m.getFrame(translation, x, y, z);
  rotation = shear = Vector::zero;
  scale.set(x.length(), y.length(), z.length());
  if (!m.isInvertible()) return false;

  x /= scale.x;
  const double xy = y * x;
  y -= x * xy;
  scale.y = y.length();
  y /= scale.y;
  const double xz = z * x, yz = z * y;
  z -= x * xz + y * yz;
  scale.z = z.length();
  z /= scale.z;
  // A row y of (3, 2, 0) beside an x of (1, 0, 0) has xy = 3 and scale.y = 2, so its shear is 1.5.
  shear.set(xy / scale.y, xz / scale.z, yz / scale.z);
  // Reversing all three axes together with their scales keeps the product and turns a mirrored
  // frame into a rotation, which the angles below need.
  if (m.det3x3() < 0) scale.reverse(), x.reverse(), y.reverse(), z.reverse();

  // Rounding can push the value just beyond 1, where asin gives NaN.
  const double sine = std::clamp(-x.z, -1.0, 1.0);
  rotation.y = toDegrees(std::asin(sine));
  if (std::abs(sine) > 1 - epsilonTol) {  // x and z turn about the same axis: all of it counts as x
    rotation.x = toDegrees(std::atan2(-z.y, y.y));
  } else {
    rotation.x = toDegrees(std::atan2(y.z, z.z));
    rotation.z = toDegrees(std::atan2(x.y, x.x));
  }
  return true;
}

}  // namespace krLinear
