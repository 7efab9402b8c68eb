/*
 * Cuts triangles and circles by planes. For a triangle the heights of the corners are reduced to
 * signs; corners on the plane are written first, then points on edges whose ends lie on opposite
 * sides. The short form drops weights and corner numbers. A circle is cut by the line in which the
 * two planes meet.
 */
#include "geometry/space/PlaneCut.h"

#include <cmath>

#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Plane;
using krLinear::Point;

int intersect(const double plane[4], const Point& a, const Point& b, const Point& c, double tol,
              Point& p0, double& t0, int (&e0)[2], Point& p1, double& t1, int (&e1)[2]) {
  const Point corners[] = {a, b, c};
  double heights[3];
  int signs[3], sum = 0, numOff = 0, numCuts = 0;
  for (int i = 0; i < 3; ++i) {
    const Point& p = corners[i];
    heights[i] = plane[0] * p.x + plane[1] * p.y + plane[2] * p.z + plane[3];
    // The comparison with 0 is needed when tol is 0, since no height is less than that.
    signs[i] = heights[i] == 0 || std::abs(heights[i]) < tol ? 0 : heights[i] > 0 ? 1 : -1;
    sum += signs[i];
    numOff += signs[i] != 0;
  }
  if (std::abs(sum) == 3) return 0;
  if (numOff == 0) return 3;

  const auto write = [&](const Point& p, double t, int from, int to) {
    const bool first = numCuts++ == 0;
    (first ? p0 : p1) = p;
    (first ? t0 : t1) = t;
    (first ? e0 : e1)[0] = from;
    (first ? e0 : e1)[1] = to;
  };
  // Three corners on the plane are ruled out by now, so corners and cut edges together give at
  // most two points, as many as p0 and p1 can hold.
  for (int i = 0; i < 3; ++i) {
    if (signs[i] == 0) write(corners[i], 1, i, i);
  }
  // The corner alone on its side, if all are off the plane: the cuts begin with the edge that ends
  // there. Otherwise at most one edge is cut.
  const int alone = signs[0] == signs[1] ? 2 : signs[1] == signs[2] ? 0 : 1;
  for (int k = 0; k < 3; ++k) {
    const int i = (alone + 2 + k) % 3, next = (i + 1) % 3;
    if (signs[i] * signs[next] >= 0) continue;
    // Opposite signs keep the divisor from being 0. Heights -1, 1, 3 leave corner 0 alone, and the
    // edge from 2 to 0 comes first: t = 3 / (3 + 1) = .75 is the weight of corner 0.
    const double t = heights[i] / (heights[i] - heights[next]);
    write(combine(1 - t, corners[i], t, corners[next]), t, next, i);
  }
  return numCuts;
}

int intersect(const double plane[4], const Point& a, const Point& b, const Point& c, double tol,
              Point& p0, Point& p1) {
  double t0, t1;
  int e0[2], e1[2];
  return intersect(plane, a, b, c, tol, p0, t0, e0, p1, t1, e1);
}

int circlePlaneIntersect(const Plane& circlePlane, double radius, const Plane& plane,
                         Point out[2]) {
  bool ok;
  const krLinear::Line line = intersect(circlePlane, plane, ok);
  if (!ok) return 0;
  const Point middle = project(circlePlane.point, line);
  const double half2 = radius * radius - distance2(circlePlane.point, middle);
  // Half the chord, squared: radius 1 at distance .5 gives .75. Written this way round, the test
  // also turns away what is not a number.
  if (!(half2 >= 0)) return 0;
  out[0] = middle + line.direction * std::sqrt(half2);
  out[1] = middle - line.direction * std::sqrt(half2);
  return equivalent(out[0], out[1], krLinear::epsilonTol) ? 1 : 2;
}

}  // namespace krGeom
