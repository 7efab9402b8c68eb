/*
 * Converts between points and weights of a triangle's corners. Both ways of setting a coordinate
 * start from weigh: project then limits the result to the triangle, while setFromPoint keeps
 * weights outside it. The MeshCoord forms fetch the corners from the flat arrays through Corners
 * and pass them to the base class. They store the triangle number only after that has succeeded,
 * so a failed call leaves the earlier coordinate whole.
 */
#include "krGeom/MeshCoord.h"

#include <algorithm>

#include "kr/core.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;

struct Corners {
  Point p[3];

  Corners(int t, const float* vertices, const int* triangles) {
    for (int i = 0; i < 3; ++i) {
      const float* v = vertices + 3L * triangles[3L * t + i];
      p[i].set(v[0], v[1], v[2]);
    }
  }
};

// Twice the squared area of the triangle, and the weights of p's foot times that.
double weigh(const Point& a, const Point& b, const Point& c, const Point& p, double w[3]) {
  // The height of p above the plane drops out in the products with normal. For corners (0,0),
  // (4,0), (0,4) and p (1,1), the weights are 128, 64 and 64 and the return value is 256, which
  // gives 0.5, 0.25 and 0.25.
  const krLinear::Vector ab = b - a, ac = c - a, normal = cross(ab, ac);
  w[0] = normal * cross(c - b, p - b);
  w[1] = normal * cross(p - a, ac);
  w[2] = normal * cross(ab, p - a);
  return normal * normal;
}

}  // namespace

// A point whose foot lies outside is nearest to an edge that separates the two.
bool MeshCoordBase::project(const Point& a, const Point& b, const Point& c, const Point& p) {
  double foot[3];
  const double area = weigh(a, b, c, p, foot);
  // Written with a negation so that a NAN area is refused as well.
  if (!(area > 0)) return false;
  if (foot[0] >= 0 && foot[1] >= 0 && foot[2] >= 0) {
    w[1] = std::min(foot[1] / area, 1.0);
    // Limiting w[2] to what w[1] leaves over keeps w[0] from falling below zero through rounding.
    w[2] = std::min(foot[2] / area, 1 - w[1]);
    w[0] = 1 - w[1] - w[2];
    return true;
  }
  const Point corners[] = {a, b, c};
  double best = HUGE_VAL;
  for (int i = 0; i < 3; ++i) {
    const int next = (i + 1) % 3, opposite = (i + 2) % 3;
    // A negative weight means that the edge opposite that corner separates foot and triangle. Two
    // edges can qualify, and then the nearer one decides.
    if (foot[opposite] >= 0) continue;
    const krLinear::ParamLine edge(corners[i], corners[next]);
    // Beyond an end of the edge the corner itself is nearest: t = 0 gives corner i, t = 1 the
    // next.
    const double t = std::clamp(krLinear::projectParam(p, edge), 0.0, 1.0);
    const double distance = krLinear::distance2(p, edge.eval(t));
    if (distance >= best) continue;
    best = distance;
    w[i] = 1 - t;
    w[next] = t;
    w[opposite] = 0;
  }
  return true;
}

bool MeshCoordBase::setFromPoint(const Point& a, const Point& b, const Point& c, const Point& p) {
  double foot[3];
  const double area = weigh(a, b, c, p, foot);
  if (!(area > 0)) return false;
  // Weights may be negative or exceed 1: with the corners above, (5, -3) gives 0.5, 1.25 and
  // -0.75.
  w[1] = foot[1] / area;
  w[2] = foot[2] / area;
  w[0] = 1 - w[1] - w[2];
  return true;
}

Point MeshCoordBase::evaluate(const Point& a, const Point& b, const Point& c) const {
  const Point corners[] = {a, b, c};
  return krLinear::combine(3, w, corners);
}

int MeshCoordBase::onVertex(const Point corners[3], double tol) const {
  const Point p = krLinear::combine(3, w, corners);
  int nearest = 0;
  for (int i = 1; i < 3; ++i) {
    if (distance2(p, corners[i]) < distance2(p, corners[nearest])) nearest = i;
  }
  return distance(p, corners[nearest]) <= tol ? nearest : -1;
}

int MeshCoordBase::onEdge(const Point corners[3], double tol) const {
  const Point p = krLinear::combine(3, w, corners);
  int nearest = -1;
  for (int i = 0; i < 3; ++i) {
    const krLinear::ParamLine edge(corners[i], corners[(i + 1) % 3]);
    const double d = distance(p, edge.projectBounded(p, 0, 1));
    if (d > tol) continue;
    // Narrowing tol to the distance found makes later edges compete with it; at equal distances
    // the later edge wins.
    tol = d;
    nearest = i;
  }
  return nearest;
}

bool MeshCoord::project(int t, const float* vertices, const int* triangles, const Point& p) {
  // Must come before Corners, which would read in front of the array. The caller keeps t below the
  // number of triangles.
  if (t < 0) return false;
  const Corners c(t, vertices, triangles);
  if (!project(c.p[0], c.p[1], c.p[2], p)) return false;
  triangle = t;
  return true;
}

bool MeshCoord::setFromPoint(int t, const float* vertices, const int* triangles, const Point& p) {
  if (t < 0) return false;
  const Corners c(t, vertices, triangles);
  if (!MeshCoordBase::setFromPoint(c.p[0], c.p[1], c.p[2], p)) return false;
  triangle = t;
  return true;
}

Point MeshCoord::evaluate(const float* vertices, const int* triangles) const {
  KR_CHECK(triangle >= 0);
  return krLinear::combine(3, w, Corners(triangle, vertices, triangles).p);
}

int MeshCoord::onVertex(const float* vertices, const int* triangles, double tol) const {
  if (triangle < 0) return -1;
  return MeshCoordBase::onVertex(Corners(triangle, vertices, triangles).p, tol);
}

int MeshCoord::onEdge(const float* vertices, const int* triangles, double tol) const {
  if (triangle < 0) return -1;
  return MeshCoordBase::onEdge(Corners(triangle, vertices, triangles).p, tol);
}

}  // namespace krGeom
