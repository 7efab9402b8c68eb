#pragma once

#include "modeldefn/fillet/rails/OneRail.h"
#include "modeldefn/fillet/wall/Pull.h"

// Walls: ruled surfaces that rise from a rail on surfaces, and meet in mitres at its corners.

// See zs_msf_init_1rail for the rail and the header, msf::WallShape for the direction. The radius
// or its law is the height, measured along the wall, however it slants.
//
// A wall whose edges are to be rounded wants a surface for each line and arc of its rail: split
// mode kSplitIntoPieces with split side 3 and join mode -1. Within one surface their jumps of
// curvature keep a fillet from a tight tolerance. Join mode -1 is for outlines without corners, at
// which it leaves the walls apart.
//
// 1 built, 0 nothing had changed. -1 bad surfaces or rail (the header is freed), -3 no pull
// direction, -4 no sections, -5 no surface, -10 aborted. Whether a wall meets its tolerance is told
// by `max_dev`, and by `has_hole` of its sections where a stretch of the rail is too steep.
int zs_msf_railWall(int nsrf0, nq_ob* const* srfs0, const int* flips0, int npiece,
                    const int* piece_srf, const nq_curve* const* piece_crv, int reset,
                    double dist_tol, double angle_tol, int crv_opt, int wall_kind,
                    double draft_angle, const nq_spline* draft_law, int wall_opt,
                    const double* pull_vec, const nq_spline* pull_law, int pull_sign, double radius,
                    const nq_spline* radius_law, int fit_split_mode, int fit_split_side,
                    double fit_split_dist, int fit_pass_max, int fit_u_max, int fit_u_degree,
                    int fit_join_mode, int bez_spans, zs_msf_header** hdr);

// Stores the direction in a header that has its rail; a change frees the sections. 0, or 2 and no
// change when a wall of kind 1 has no pull direction.
int zs_msf_update_railWall_data(zs_msf_header* header, int wall_kind, double draft_angle,
                                const nq_spline* draft_law, int wall_opt, const double* pull_vec,
                                const nq_spline* pull_law, int pull_sign);

namespace msf {

struct WallShape {
  int wall_kind = 0;       // the draft counts from: 0 the surface's normal, 1 the pull direction
  double draft_angle = 0;  // degrees
  const nq_spline* draft_law = nullptr;
  int wall_opt = 0;  // kind 0 leans: 0 towards normal x tangent, 1 to 4 along -Su, Su, -Sv, Sv
  Pull pull = {};
  // 1 or -1: the pull is turned to the normal's side or away, and the wall is built at every call.
  // 2: the wall follows the pull's part in the tangent plane.
  int pull_sign = 0;
};

// Builds a wall as zs_msf_railWall does; the input's kind and ends are not read.
int railWall(const OneRailInput& input, const WallShape& shape, zs_msf_header** header);

}  // namespace msf
