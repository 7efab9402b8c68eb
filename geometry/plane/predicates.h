#pragma once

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
