#include "geometry/space/TriangleTests.h"

#include <cfloat>

#include "geometry/plane/TriangulatePolygon.h"
#include "geometry/space/PlaneCut.h"
#include "krGeom/MeshCoord.h"
#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Line;
using krLinear::Normal;
using krLinear::ParamLine;
using krLinear::Plane;
using krLinear::Point;
using krLinear::Range1d;

bool sphereTriIntersect(const Sphere& sphere, const Point& p0, const Point& p1, const Point& p2) {
  const double radius2 = sphere.radius * sphere.radius;
  const Point corners[] = {p0, p1, p2};
  for (int i = 0; i < 3; ++i) {
    const ParamLine edge(corners[i], corners[(i + 1) % 3]);
    if (distance2(sphere.centre, edge.projectBounded(sphere.centre, 0, 1)) <= radius2) return true;
  }
  MeshCoordBase nearest;
  return nearest.project(p0, p1, p2, sphere.centre) &&
         distance2(sphere.centre, nearest.evaluate(p0, p1, p2)) <= radius2;
}

// The part of the line in which the planes meet that lies in the triangle.
static bool cutTriangle(const Plane& plane, const Line& line, const Point (&corners)[3],
                        Range1d& range) {
  const double equation[] = {plane.normal.x, plane.normal.y, plane.normal.z, plane.calculateD()};
  Point p0, p1;
  if (intersect(equation, corners[0], corners[1], corners[2], 0, p0, p1) != 2) return false;
  range.set(projectParam(p0, line));
  range.include(projectParam(p1, line));
  return true;
}

// Whether all of b lies on one side of a's plane.
static bool isBeside(const Point& a0, const Point& a1, const Point& a2, const Point& b0,
                     const Point& b1, const Point& b2) {
  const krLinear::Vector normal = cross(a1 - a0, a2 - a0);
  const double d0 = normal * (b0 - a0), d1 = normal * (b1 - a0), d2 = normal * (b2 - a0);
  return (d0 > 0 && d1 > 0 && d2 > 0) || (d0 < 0 && d1 < 0 && d2 < 0);
}

bool intersect(const Point& a0, const Point& a1, const Point& a2, const Point& b0, const Point& b1,
               const Point& b2, Point& start, Point& end) {
  if (isBeside(a0, a1, a2, b0, b1, b2) || isBeside(b0, b1, b2, a0, a1, a2)) return false;
  const Plane a(a0, triNormal(a0, a1, a2, false)), b(b0, triNormal(b0, b1, b2, false));
  if (!a.isValid() || !b.isValid() || equivalent(a.normal, b.normal, krLinear::epsilonTol)) {
    return false;
  }
  bool ok;
  const Line line = krLinear::intersect(a, b, ok);
  Range1d inA, inB;
  if (!ok || !cutTriangle(b, line, {a0, a1, a2}, inA) || !cutTriangle(a, line, {b0, b1, b2}, inB)) {
    return false;
  }
  const Range1d common = krLinear::intersect(inA, inB, krLinear::epsilonTol);
  if (!(common.size() > 0)) return false;
  start = line.eval(common.min);
  end = line.eval(common.max);
  return true;
}

}  // namespace krGeom
