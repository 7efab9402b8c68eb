#pragma once

#include <optional>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// The straight cross-sections of a wall.

// 1 and the caller's *out, else 0 and null.
int zs_msf_xse_calc_u_railWall(const zs_msf_header* header, double u, zs_msf_xsection** out);

namespace msf {

constexpr int kPullInTangentPlane = 2;  // a `pull_sign`: the wall runs along the surface

// The unit direction of a wall that is drafted by an angle against the unit direction `pull`, at a
// rail point with the unit tangent T and the surface normal N. A `pull_sign` of 1 or -1 first turns
// the pull to the normal's side or away, and the draft towards N x T. Nothing when the rail is too
// steep for that draft.
std::optional<Vector> draftedDirection(Vector pull, int pull_sign, double radians, const Vector& T,
                                       const Vector& N);

}  // namespace msf
