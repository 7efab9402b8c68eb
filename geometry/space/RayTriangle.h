#pragma once

#include "krLinear/Point.h"

// A ray, or the line that it lies on, against one triangle with float corners. The hit point is
// orig + t * dir; u and v are the weights of the corners b and c. Edges belong to the triangle. Its
// front is the side from which a, b, c run counterclockwise. Triangles seen edge-on are missed.
namespace krGeom {

// Front faces count at any t, also behind the origin, back faces from the cull distance on. On a
// miss t, u and v are undefined.
bool intersectRayTriangle(const double dir[3], const float orig[3], const float a[3],
                          const float b[3], const float c[3], double& t, double& u, double& v);
// Front faces only, at any t.
bool intersectRayTriangleCull(const double dir[3], const float orig[3], const float a[3],
                              const float b[3], const float c[3], double& t, double& u, double& v);
// As the first one, but only hits beyond krLinear::epsilonTol.
bool intersectRayTriangle(const krLinear::Vector& dir, const krLinear::PointFlt& orig,
                          const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                          const krLinear::PointFlt& c);

// Whether the line through p and q passes the triangle, from any side or from the front. A line in
// the triangle's plane does not, but counts as seen from the front.
bool checkRayTriangle(const double p[3], const double q[3], const float a[3], const float b[3],
                      const float c[3]);
bool checkRayTriangleFront(const double p[3], const double q[3], const float a[3], const float b[3],
                           const float c[3]);

// Where the line meets the triangle's plane, wherever that is; not finite when they are parallel.
void rayTriangleCoord(const double orig[3], const double dir[3], const float a[3], const float b[3],
                      const float c[3], double& t, double& u, double& v);

// For the tests above, 1e-6 at first. To be set before other threads trace.
void setBackfaceCullDistance(double d);

}  // namespace krGeom
