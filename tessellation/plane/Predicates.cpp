/*
 * Answers geometric questions in the plane with signed areas and explicit tolerances. Most of the
 * file serves lineSegmentIntersection, which sorts out degenerate, distant and parallel pairs
 * before it hands the rest to intersectCrossing. That order matters, because the later steps
 * divide by lengths and by the cross product of the two directions. The functions keep no state,
 * and results beyond the return value go to reference or array parameters.
 */
#include "tessellation/plane/Predicates.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"

namespace krTess {

using krLinear::epsilonTol;
using krLinear::equivalent;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector2;

namespace {

constexpr double kNoArea = 1e-10;
constexpr double kNoLength = 1e-6;  // what the parameter plane resolves

struct Segment {
  Point2 from, to;

  Vector2 vector() const { return to - from; }
  double length() const { return vector().length(); }
  Point2 at(double t) const { return from + vector() * t; }
  double distanceFromLine(const Point2& p) const {
    return std::abs(cross(vector(), p - from)) / length();
  }
  // How much longer the way from end to end is over p.
  double detour(const Point2& p) const {
    // Zero on the segment, and 2d for a point on its line that lies d beyond an end. A small
    // sideways offset hardly counts.
    return std::abs(distance(p, from) + distance(p, to) - length());
  }
  // The longer extent is the safe divisor when a parameter is read from one coordinate; a vertical
  // segment has no extent in x.
  int mainAxis() const { return std::abs(vector().x) > std::abs(vector().y) ? 0 : 1; }
};

bool boundsApart(const Segment& p, const Segment& q, double tol) {
  // Only the box of p is widened by tol. A gap along one axis is enough to keep the segments
  // apart.
  for (int axis : {0, 1}) {
    const double low = std::min(p.from[axis], p.to[axis]) - tol;
    const double high = std::max(p.from[axis], p.to[axis]) + tol;
    if (std::max(q.from[axis], q.to[axis]) < low || std::min(q.from[axis], q.to[axis]) > high)
      return true;
  }
  return false;
}

bool areParallel(const Vector2& d, const Vector2& e, double tol) {
  const double d2 = d.length2(), e2 = e.length2(), across2 = cross(d, e) * cross(d, e);
  const double shorter2 = std::min(d2, e2);
  // The quotient is the squared distance by which the end of the longer vector strays from the
  // direction of the shorter one. (4, 4) and (4, -4) give 1024 / 32 = 32, far from parallel.
  if (shorter2 > kNoLength * kNoLength) return across2 / shorter2 <= kNoLength * kNoLength;
  // For very short vectors the bound is on the angle, sin² <= tol² / (d2 + e2), with no division
  // by the tiny shorter length.
  return across2 <= tol * tol * d2 * e2 / (d2 + e2);
}

// `w` leads from the start of q to that of p.
segmentIntersectionType intersectCrossing(const Segment& p, const Segment& q, const Vector2& w,
                                          Point2& point, double& t, double& s, double tol) {
  const double determinant = cross(p.vector(), q.vector());
  // Follows from p.from + t * p = q.from + s * q, crossed with q. For (0, 0)-(4, 4) and (0, 2)-(4,
  // -2) it is -8 / -32 = 0.25, the point (1, 1).
  t = cross(q.vector(), w) / determinant;
  if (determinant < kNoArea) {
    if (equivalent(p.to, q.to, epsilonTol))
      t = 1;
    else if (equivalent(p.from, q.from, epsilonTol))
      t = 0;
  }
  point = p.at(t);
  // Near an end the point becomes that end exactly, with t exactly 0 or 1. Only the ends of p move
  // the point; those of q just fix s.
  if (equivalent(point, p.from, tol))
    t = 0, point = p.from;
  else if (equivalent(point, p.to, tol))
    t = 1, point = p.to;

  s = equivalent(point, q.from, tol) ? 0
      : equivalent(point, q.to, tol) ? 1
                                     : cross(p.vector(), w) / determinant;
  // A detour of 2 * tol is an overshoot of tol. The negated form also sends NaN here.
  if (!(p.detour(point) < 2 * tol && q.detour(point) < 2 * tol)) return kLinesCrossOutside;
  return equivalent(point, q.at(s), tol) ? kSegmentsCross : kSegmentsApart;
}

segmentIntersectionType intersectParallel(const Segment& p, const Segment& q, const Vector2& w,
                                          Point2& i0, Point2& i1, double t[2], double s[2],
                                          double tol) {
  if (std::max({q.distanceFromLine(p.from), q.distanceFromLine(p.to), p.distanceFromLine(q.from),
                p.distanceFromLine(q.to)}) > tol)
    return kSegmentsApart;
  const int qAxis = q.mainAxis(), pAxis = p.mainAxis();
  s[0] = w[qAxis] / q.vector()[qAxis];
  s[1] = (p.to - q.from)[qAxis] / q.vector()[qAxis];
  if (s[0] > s[1]) std::swap(s[0], s[1]);
  // The end p.to needs no test: if it lies on q and p.from does not, then an end of q lies on p.
  if (!(p.detour(q.from) < tol || p.detour(q.to) < tol || q.detour(p.from) < tol))
    return kSegmentsApart;
  s[0] = std::max(s[0], 0.0), s[1] = std::min(s[1], 1.0);

  t[0] = (q.from - p.from)[pAxis] / p.vector()[pAxis];
  t[1] = (q.to - p.from)[pAxis] / p.vector()[pAxis];
  // t ascends along p, and s is swapped along with it so that both still describe the same point.
  // For (0, 0)-(4, 4) and (6, 6)-(2, 2), t ends as 0.5, 1 and s as 1, 0.5.
  if (t[0] > t[1]) std::swap(t[0], t[1]), std::swap(s[0], s[1]);
  t[0] = std::max(t[0], 0.0), t[1] = std::min(t[1], 1.0);
  i0 = q.at(s[0]), i1 = q.at(s[1]);
  return equivalent(i0, i1, kNoLength) ? kSegmentsTouchInLine : kSegmentsOverlap;
}

}  // namespace

double area2d(const Point2& a, const Point2& b, const Point2& c) { return cross(c - b, a - b) / 2; }

// Summed as a fan, so that a small polygon far from the origin keeps its digits.
double polygonArea(const kr::vector<Point2>& polygon) {
  // Triangles at a concave corner count negative and cancel the surplus. Fewer than three points
  // give zero.
  double area = 0;
  for (int i = 2; i < polygon.size(); ++i) area += area2d(polygon[0], polygon[i - 1], polygon[i]);
  return area;
}

bool barycentric2d(const Point2& a, const Point2& b, const Point2& c, const Point2& p, double& wa,
                   double& wb, double& wc) {
  const double area = area2d(a, b, c);
  if (std::abs(area) < kNoArea) return false;
  // Each weight is the share of the triangle opposite its corner, so the three add up to 1 and one
  // turns negative when p is outside.
  wa = area2d(p, b, c) / area, wb = area2d(p, c, a) / area, wc = area2d(p, a, b) / area;
  return true;
}

bool isCollinear(const Point& a, const Point& b, const Point& c, double tol) {
  return distance(c, krLinear::Line(a, b)) < tol;
}

bool isCollinear(const Point2& a, const Point2& b, const Point2& c, double tol) {
  return isCollinear(Point(a), Point(b), Point(c), tol);
}

bool isReflexive(const Point2& a, const Point2& b, const Point2& c, bool counterClockwise) {
  return counterClockwise ? area2d(a, b, c) > 0 : area2d(a, b, c) < 0;
}

pointToLineRelationship pointInRelationToDirectedEdge(const Point2& p, const Point2& a,
                                                      const Point2& b) {
  // Both directions of an edge are computed from the same ordered ends, so rounding is identical
  // and only the name of the side changes.
  const bool rises = a.x < b.x || (a.x == b.x && a.y < b.y);
  const Point2 &larger = rises ? b : a, &smaller = rises ? a : b;
  const double side = cross(p - larger, smaller - larger);
  if (!(side > 0 || side < 0)) return kOnLine;
  return (side > 0) == rises ? kLeftOfLine : kRightOfLine;
}

bool pointInsideCollinearSegment(const Point2& p, const Point2& a, const Point2& b, double tol) {
  // x decides unless the segment is nearly vertical. One that extends no more than 2 * tol along
  // the chosen axis has no inner point.
  const int axis = std::abs(a.x - b.x) < tol ? 1 : 0;
  return std::min(a[axis], b[axis]) + tol < p[axis] && p[axis] < std::max(a[axis], b[axis]) - tol;
}

bool pointOnLineSegment(const Point2& p, const Point2& a, const Point2& b, double tol) {
  Vector2 across = (b - a).orthogonalVector();
  if (!across.normalize()) return false;
  const double height = (p - a) * across;
  return std::abs(height) <= tol && pointInsideCollinearSegment(p - across * height, a, b, tol);
}

bool snapPointOntoEdge(const Point2& p, const Point2& a, const Point2& b, Point2& snapped,
                       double tol) {
  // The ends go first, so a point near a corner gets the corner itself and not a foot beside it.
  // If both are near, a wins.
  for (const Point2& end : {a, b}) {
    if (distance(p, end) >= tol) continue;
    snapped = end;
    return true;
  }
  const double t = projectParam(Point(p), krLinear::ParamLine(Point(a), Point(b)));
  const Point2 foot = interpolate(a, b, t);
  if (!(distance(foot, p) < tol && t >= tol && t <= 1 - tol)) return false;
  snapped = foot;
  return true;
}

bool isIntersection(const krLinear::Range2d& rectangle, const Point2& a, const Point2& b,
                    double tol) {
  constexpr int kBeyondOneSide = 0, kUndecided = 4;
  const Vector2 margin(tol, tol);
  // Shrinking the rectangle by tol keeps a segment that merely grazes a side from counting as one
  // that enters.
  const int relation = classifySegmentRangeIntersection(
      krLinear::Range2d(rectangle.min + margin, rectangle.max - margin), a, b);
  if (relation != kUndecided) return relation != kBeyondOneSide;
  return doesRayIntersectRange2d(a, b - a, rectangle, krLinear::Range1d(-tol, 1 + tol));
}

void lineSegmentIntersection(const Point2& p0, const Point2& p1, const Point2& q0, const Point2& q1,
                             Point2& i0, Point2& i1, double t[2], double s[2],
                             segmentIntersectionType& kind, double tol) {
  const Segment p{p0, p1}, q{q0, q1};
  // Starts within tol count as one point: a zero w makes t and s come out as exactly 0 for
  // crossing lines.
  const Vector2 w = equivalent(p0, q0, tol) ? Vector2() : p0 - q0;
  if (equivalent(p0, p1, tol) || equivalent(q0, q1, tol))
    kind = kSegmentDegenerate;
  else if (boundsApart(p, q, tol))
    kind = kSegmentsApart;
  else if (areParallel(p.vector(), q.vector(), tol))
    kind = intersectParallel(p, q, w, i0, i1, t, s, tol);
  else
    kind = intersectCrossing(p, q, w, i0, t[0], s[0], tol);
}

void removeCloseParameters(kr::vector<double>& values, double tol) {
  if (values.size() < 3) return;
  int kept = 1;
  for (int i = 1; i < values.size() - 1; ++i) {
    // The first value drops those close behind it; after that a value yields to a close successor,
    // so the last of a cluster stays. Two values are left alone even if close.
    const bool nearFirst = kept == 1 && values[i] - values[0] < tol;
    if (!nearFirst && !(values[i + 1] - values[i] < tol)) values[kept++] = values[i];
  }
  values[kept++] = values.back();
  values.setSize(kept);
}

}  // namespace krTess
