#pragma once

#include <optional>

#include "modeldefn/fillet/records/SideSurface.h"

// Points of the rails, once their pieces lie end to end. At a joint the earlier piece counts.

// The piece of a side's free rail at u, null on failure. There: (u, v) and the point in space,
// each with two derivatives, and the oriented normal. For a u before or behind the rail `beyond`
// is -1 or 1, and all is taken at the end uClamped; else both are 0. Outputs may be null.
zs_msf_freeRail_piece* zs_msf_find_srfRail_u(const zs_msf_header* header, int side, double u,
                                             int* beyond, double* uClamped, double* uv, double* duv,
                                             double* d2uv, double* P, double* dP, double* d2P,
                                             double* N);
// Point and unit tangent; beyond the record's domain those of the end. Where the side has no
// piece, they stay as they were.
void zs_msf_eval_freeRail(const zs_msf_header* header, double u, int side, double* P, double* T);
// Where the other rail lies, half way along: 1 towards normal x tangent, 2 opposite, 0 neither.
int zs_msf_freeRail_side(const zs_msf_header* header, int side);

// The piece of the centre rail at u, null on failure, with its point and derivatives: straight on
// beyond the ends, 0 for a piece without curve in space.
zs_msf_cenRail_piece* zs_msf_find_railpiece_u(const zs_msf_header* header, double u, double* P,
                                              double* D1, double* D2);

// Goes on from u0 to u along a parabola; D1 and D2 are by a parameter that runs s times as fast.
// N becomes N0 made normal to the new tangent: 1, or 0 when it has to stay N0.
int zs_msf_extend_eval(double u0, double u, double s, const double* P0, const double* D1,
                       const double* D2, const double* N0, double* P, double* D1out, double* D2out,
                       double* N);

// Lays curves end to end over [0, 1], keeping the proportions of their intervals.
void zs_msf_reparam_crvs_01(int n, nq_curve* const* crvs);

namespace msf {

// What zs_msf_find_srfRail_u tells.
struct RailFrame {
  zs_msf_freeRail_piece* piece;
  int beyond;
  double u;  // clamped to the piece
  double uv[2], duv[2], d2uv[2];
  Vector P, dP, d2P, N;

  Vector binormal() const { return unit(cross(N, dP)); }
};
std::optional<RailFrame> railFrameAt(const zs_msf_header* header, int side, double u);
std::optional<RailFrame> pieceFrameAt(zs_msf_freeRail_piece* piece, double u);  // clamps u

// A point of a rail and its derivative.
struct RailPoint {
  Vector P, dP;
};
std::optional<RailPoint> piecePointAt(const zs_msf_freeRail_piece* piece, double u);  // clamps u
std::optional<RailPoint> railPointAt(const zs_msf_header* header, int side, double u);

}  // namespace msf
