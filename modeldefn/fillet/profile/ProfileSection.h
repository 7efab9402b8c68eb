#pragma once

#include <optional>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// The cross-sections of a profile fillet: the two nearest profiles are carried along the rails and
// blended, and the ends are bent to meet the sides.

// The section at u as a new Bezier over [0, 1] with the surfaces and (u, v) of its ends; null when
// there is none. A surface is null beyond its rail, and on side 1 of a fillet with one rail.
nq_spline* zs_msf_calc_profile_at_u(zs_msf_header* header, double u, zs_msf_multiSrf_srf** srf0,
                                    zs_msf_multiSrf_srf** srf1, double* uv0, double* uv1);

namespace msf {

constexpr int kChordalPlacement = 2;  // a `profile_kind`
constexpr int kAtFixedAngle = -1;     // a continuity

// Places the profiles into x, at its u.
bool placeProfiles(zs_msf_header* header, zs_msf_xsection* x);

// A point of a rail with its unit tangent T, the side's normal N and B = N x T. Beyond the rail it
// is continued.
struct zs_msf_profile_frame {
  zs_msf_multiSrf_srf* srf_entry;
  bool beyond;
  Vector P, T, B, N;
  double uv[2];

  Vector toLocal(const Vector& Q) const { return {(Q - P) * T, (Q - P) * B, (Q - P) * N}; }
  Vector fromLocal(const Vector& q) const { return P + q.x * T + q.y * B + q.z * N; }
};
std::optional<zs_msf_profile_frame> zs_msf_profile_rail_frame(const zs_msf_header* header, double u,
                                                              int side);

// Adds a Bezier to x, whose degree is at least as high.
void addBezier(zs_msf_xsection* x, std::initializer_list<Vector> points);

// A new spline over [0, 1].
nq_spline* bezierOf(const zs_msf_xsection* x);

}  // namespace msf
