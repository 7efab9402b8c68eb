#pragma once

#include "modeldefn/fillet/rails/OneRail.h"

// Tubes: an arc of a circle, swept along a rail. With the surface's normal N and B = N x tangent,
// the centre is the rail's point + r (w0 N + w1 B), and angles count in degrees from -N towards B.

// A tube along a rail on surfaces; see zs_msf_init_1rail for these and the header. auto_arc 1 takes
// the part of the circle above the surfaces and 2 that below them, each with 10 degrees to spare,
// in place of the given angles. At a corner of the rail the tube has a mitre. `spans` are raised
// where the circle would not be round. Only a tube that touches its surface (w0 1 or -1, w1 0) is
// fitted to dist_tol: others may be off by 2 % of their radius.
//
// 1 built, 0 nothing had changed. -1 bad surfaces or rail (the header is freed), -2 no such
// profile, -3 no sections, -4 no surface, -5 no extension, -8 the circle misses the surfaces.
int zs_msf_tube(int nSrfs, nq_ob* const* srfs, const int* flags, int nRails, const int* railSrfIdx,
                const nq_curve* const* rails, int reset, double dist_tol, double angle_tol,
                int crv_opt, int auto_arc, double w0, double w1, int degree, int spans,
                double start_angle, double end_angle, double radius, const nq_spline* radius_law,
                int fit_split_mode, int fit_split_side, double fit_split_dist, int fit_pass_max,
                int fit_u_max, int fit_u_degree, int fit_join_mode, int bez_spans,
                int extended_ends, zs_msf_header** header);

// A few sections, and no surface, of the half tube that lies on the rail: from 0 to 180 degrees or,
// as the second half, on to 360. Results as above.
int zs_msf_primary_tube(int nSrfs, nq_ob* const* srfs, const int* flags, int nRails,
                        const int* railSrfIdx, const nq_curve* const* rails, int reset,
                        double dist_tol, double angle_tol, int crv_opt, int second_half,
                        double radius, const nq_spline* radius_law, zs_msf_header** header);

namespace msf {

struct TubeShape {
  int auto_arc = 0;
  double w0 = 0, w1 = 0;
  int degree = 5, spans = 3;
  double start_angle = 0, end_angle = 360;
};
int tube(const OneRailInput& input, const TubeShape& shape, zs_msf_header** header);  // zs_msf_tube

}  // namespace msf
