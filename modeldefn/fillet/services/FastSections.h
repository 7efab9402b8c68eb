#pragma once

#include "nq/nq_records.h"

// One cross-section without a header, for previews. Circles are single spans of degree 5, 0.4 %
// off. All curves are new, over [0, 1], and the caller's also after a failure; those not made are
// null.
//
// The rail is n_pieces curves in the (u, v) of the surfaces or faces piece_srf. `prepare` first
// lays them end to end over [0, 1] and makes the flips agree along them. Laws, which may be null,
// are read at u itself. The trim at a pull angle is that of zs_msf_v_at_angle, with the pull's
// kind as its mode; `extend` adds a line that goes on from the trimmed end.

// A tube about the rail's point + radius (a N + b N x T). arc_mode 0 is the circle from -N on; 1
// and 2 are about its parts above and below the surface, which are never trimmed. With trim_rev
// the angle counts from the circle's end.
//
// 0, or what failed: -1 the input, -2 the section, -3 the trim, -4 the line.
int zs_msf_fast_tube_xse(double u, int prepare, int n_srfs, nq_ob* const* srfs, int* srf_flips,
                         int n_pieces, const int* piece_srf, nq_curve* const* pcrvs, int arc_mode,
                         double a, double b, double radius, const nq_spline* radius_law,
                         int angle_trim, int pull_kind, double pull_angle, const double* pull_vec,
                         const nq_spline* pull_law, int trim_rev, int extend, double extend_len,
                         nq_spline** out_section, nq_spline** out_trimmed, nq_spline** out_line);

// A wall (see msf::WallShape) and, with `fillet`, the circle that touches it and the surface, from
// the surface on. It lies towards T x wall unless flipped. trim_kind 2 ends it at the wall, others
// but 0 at the pull angle.
//
// 0, or what failed: -1 the input, -2 the wall, -3 the circle, -4 the trim, -5 the line.
int zs_msf_fast_rWall_fil_xse(double u, int prepare, int n_srfs, nq_ob* const* srfs, int* srf_flips,
                              int n_pieces, const int* piece_srf, nq_curve* const* pcrvs,
                              double wall_height, const nq_spline* wall_height_law,
                              int wall_pull_kind, double wall_angle, const double* wall_pull_vec,
                              const nq_spline* wall_pull_law, int wall_pull_side, int fillet,
                              int fillet_flip, double fillet_radius,
                              const nq_spline* fillet_radius_law, int trim_kind, int trim_pull_kind,
                              double trim_angle, const double* trim_pull_vec,
                              const nq_spline* trim_pull_law, int extend, double extend_len,
                              nq_spline** out_wall, nq_spline** out_section,
                              nq_spline** out_trimmed, nq_spline** out_line);
