#pragma once

#include <array>

#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/SectionFrame.h"

// Building sections of degree 5 to 7 that have their frame's curvature at both ends. The contacts
// stay. `a` is the shape factor, from 0 to 1.

namespace msf {

using PerSide = std::array<double, 2>;

// Which ends of a section of degree 7 follow their surface to third order. 0 or 1: that side's
// does, and the other follows its tangent plane.
enum : int { kNoG3 = -1, kG3OnBothSides = 2 };
inline int g3Selection(int xsectType) {
  if (!isShapedByMode(xsectType)) return kNoG3;
  const int curved[] = {zs_msf_q_G2_on_side_from_xsectType(0, xsectType),
                        zs_msf_q_G2_on_side_from_xsectType(1, xsectType)};
  return curved[0] && curved[1] ? kG3OnBothSides : curved[0] ? 0 : curved[1] ? 1 : kNoG3;
}

// The triangle of a section's chord and end tangents.
struct TangentCorner {
  Vector apex;
  Vector centre;      // where the normals at the ends cross
  Vector heights[2];  // unit, from the chord towards each tangent
};
// Nothing when the tangents or normals do not cross in front of side 0.
std::optional<TangentCorner> zs_msf_xse_tangent_corner(const zs_msf_xsection* x,
                                                       const SectionFrame& frame);

// How many times as long arms of these lengths, with third points at `reach` above the chord, may
// get before the third points of both sides pass each other.
double greatestGrowth(const zs_msf_xsection* x, const SectionFrame& frame,
                      const TangentCorner& corner, PerSide lengths, double reach);
// Arms of the given lengths, and third points at `reach` above the chord; all shorter where these
// would pass each other.
void zs_msf_xse_G2_legs(int selection, zs_msf_xsection* x, double a, const SectionFrame& frame,
                        const TangentCorner& corner, PerSide lengths, double reach);
// Two equal legs at each end, `scales` times as long as those of an even control polygon, or
// shorter likewise.
void zs_msf_xse_G2_shape(int selection, zs_msf_xsection* x, double a, const SectionFrame& frame,
                         PerSide scales);
// The one or two points between the third points, in line with the legs before them.
void continueLegsToMiddle(int selection, zs_msf_xsection* x, double a);

// The curvature at t, positive when the section bends towards the reference point.
double zs_msf_xse_signed_curvature(const zs_msf_xsection* x, double t, const Vector& reference);

}  // namespace msf
