/*
 * Intersects rays and lines with single triangles, calculating in doubles. The ray tests share the
 * terms of Moeller and Trumbore: the determinant tells front from back and edge-on, and only then
 * are the hit's coordinates worked out and divided by it. The line tests need no division, just
 * the signs of three triple products. The cull distance is the one piece of shared state, a plain
 * global that is read without a lock.
 */
#include "geometry/space/RayTriangle.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::PointFlt;
using krLinear::Vector;

constexpr double kParallel = 1e-6;  // about what rounding the corners to floats does to an angle

// The least t at which back faces count, hence in units of the direction's length.
double sCullDistance = 1e-6;

// Moeller and Trumbore's terms, all times the determinant.
struct Terms {
  // The order matters: p needs e2, and the determinant needs e1 and p. The determinant is positive
  // when the ray runs against the front.
  Vector e1, e2, p;
  double determinant;

  Terms(const Vector& dir, const float a[3], const float b[3], const float c[3])
      : e1(PointFlt(b) - PointFlt(a)),
        e2(PointFlt(c) - PointFlt(a)),
        p(cross(dir, e2)),
        determinant(e1 * p) {}

  // The determinant is small also beside its factors, so that small triangles are hit too.
  bool isEdgeOn(const Vector& dir) const {
    // The usual case ends here, without the lengths.
    if (std::abs(determinant) > kParallel) return false;
    const double factors2 = e1.length2() * e2.length2() * dir.length2();
    // Edges of 1e-4 seen head-on by a unit direction give a determinant of 1e-8, yet its square,
    // 1e-16, is far above 1e-12 * 1e-16, so they count. The negated comparison makes zero and NaN
    // edge-on.
    return !(determinant * determinant > kParallel * kParallel * factors2);
  }
};

// With the determinant's sign taken out, one side's conditions serve for both.
inline bool hit(const Terms& terms, const Vector& dir, const float orig[3], const float a[3],
                double& t, double& u, double& v) {
  // For a determinant of -2 and u = -1, size is 2 and sign * u is 1, which is within; the division
  // below makes it 0.5. The comparisons include the edges and are negated so that NaN misses.
  const double sign = terms.determinant < 0 ? -1 : 1, size = sign * terms.determinant;
  const Vector s(PointFlt(orig) - PointFlt(a));
  u = s * terms.p;
  if (!(sign * u >= 0 && sign * u <= size)) return false;
  const Vector q = cross(s, terms.e1);
  v = dir * q;
  if (!(sign * v >= 0 && sign * (u + v) <= size)) return false;
  // Callers have ruled out a zero determinant.
  const double r = 1 / terms.determinant;
  t = terms.e2 * q * r;
  u *= r;
  v *= r;
  return true;
}

struct Sides {
  int positive = 0, negative = 0;

  // On which side of each edge the line passes.
  Sides(const double p[3], const double q[3], const float* a, const float* b, const float* c) {
    const Vector d = Point(q) - Point(p);
    const Vector corners[] = {Point(PointFlt(a)) - Point(p), Point(PointFlt(b)) - Point(p),
                              Point(PointFlt(c)) - Point(p)};
    for (int i = 0; i < 3; ++i) {
      // Positive for all three edges when the line passes inside from the front, negative from the
      // back. Zero, for a line through the edge, counts as neither.
      const double side = corners[(i + 1) % 3] * cross(corners[i], d);
      positive += side > 0;
      negative += side < 0;
    }
  }
};

}  // namespace

bool intersectRayTriangle(const double dir[3], const float orig[3], const float a[3],
                          const float b[3], const float c[3], double& t, double& u, double& v) {
  const Vector d(dir);
  const Terms terms(d, a, b, c);
  if (terms.isEdgeOn(d)) return false;
  // hit() must come first, as it sets t.
  return hit(terms, d, orig, a, t, u, v) && (terms.determinant >= 0 || t >= sCullDistance);
}

bool intersectRayTriangleCull(const double dir[3], const float orig[3], const float a[3],
                              const float b[3], const float c[3], double& t, double& u, double& v) {
  const Vector d(dir);
  const Terms terms(d, a, b, c);
  return terms.determinant > 0 && !terms.isEdgeOn(d) && hit(terms, d, orig, a, t, u, v);
}

bool intersectRayTriangle(const Vector& dir, const PointFlt& orig, const PointFlt& a,
                          const PointFlt& b, const PointFlt& c) {
  double t, u, v;
  // Passes the coordinates as arrays, so x, y and z must lie side by side.
  return intersectRayTriangle(&dir.x, &orig.x, &a.x, &b.x, &c.x, t, u, v) &&
         t > krLinear::epsilonTol;
}

bool checkRayTriangle(const double p[3], const double q[3], const float a[3], const float b[3],
                      const float c[3]) {
  const Sides sides(p, q, a, b, c);
  // Both signs mean that the line passes outside, none that it lies in the plane.
  return (sides.positive > 0) != (sides.negative > 0);
}

bool checkRayTriangleFront(const double p[3], const double q[3], const float a[3], const float b[3],
                           const float c[3]) {
  return Sides(p, q, a, b, c).negative == 0;
}

void rayTriangleCoord(const double orig[3], const double dir[3], const float a[3], const float b[3],
                      const float c[3], double& t, double& u, double& v) {
  const Vector d(dir);
  const Terms terms(d, a, b, c);
  // Nothing is rejected here, and the origin stays in doubles, unlike in hit().
  const double r = 1 / terms.determinant;
  const Vector s = Point(orig) - Point(PointFlt(a)), q = cross(s, terms.e1);
  t = terms.e2 * q * r;
  u = s * terms.p * r;
  v = d * q * r;
}

void setBackfaceCullDistance(double d) { sCullDistance = d; }

}  // namespace krGeom
