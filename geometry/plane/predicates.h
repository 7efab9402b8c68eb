#pragma once

#include <cmath>

#include "krLinear/Point.h"

// Signs of determinants that are always right, whatever the rounding. The magnitudes are only
// approximate. Points are x, y or x, y, z.
extern "C" {

// Positive when a, b, c run counterclockwise; twice the area.
double krGeomOrient2d(const double* a, const double* b, const double* c);
// Positive when d lies below the plane of a, b, c, which run counterclockwise seen from above; six
// times the volume.
double krGeomOrient3d(const double* a, const double* b, const double* c, const double* d);
// Positive when d lies inside the circle of a, b, c, provided that they run counterclockwise.
double krGeomInCircle(const double* a, const double* b, const double* c, const double* d);
// Positive when e lies inside the sphere of a, b, c, d, provided that their krGeomOrient3d is.
double krGeomInSphere(const double* a, const double* b, const double* c, const double* d,
                      const double* e);

// Where the lines meet; 0 and nothing written when they are parallel. t is 0 at a1 and 1 at a0, the
// error is that of t. Each output may be null.
int krGeomLineIntersection(const double* a0, const double* a1, const double* b0, const double* b1,
                           double* point, double* t, double* error);

}  // extern "C"

namespace krGeom {

// The same two, decided in place where the points are not nearly degenerate.
inline double orient2d(const krLinear::Point2& a, const krLinear::Point2& b,
                       const krLinear::Point2& c) {
  const double left = (a.x - c.x) * (b.y - c.y), right = (b.x - c.x) * (a.y - c.y);
  const double result = left - right;
  if (std::abs(result) > 4e-16 * (std::abs(left) + std::abs(right))) return result;
  return krGeomOrient2d(&a.x, &b.x, &c.x);
}

inline double inCircle(const krLinear::Point2& a, const krLinear::Point2& b,
                       const krLinear::Point2& c, const krLinear::Point2& d) {
  const krLinear::Vector2 da = a - d, db = b - d, dc = c - d;
  const double bc = db.x * dc.y, cb = dc.x * db.y, ca = dc.x * da.y, ac = da.x * dc.y;
  const double ab = da.x * db.y, ba = db.x * da.y;
  const double result =
      (bc - cb) * da.length2() + (ca - ac) * db.length2() + (ab - ba) * dc.length2();
  const double size = (std::abs(bc) + std::abs(cb)) * da.length2() +
                      (std::abs(ca) + std::abs(ac)) * db.length2() +
                      (std::abs(ab) + std::abs(ba)) * dc.length2();
  if (std::abs(result) > 1.2e-15 * size) return result;
  return krGeomInCircle(&a.x, &b.x, &c.x, &d.x);
}

}  // namespace krGeom
