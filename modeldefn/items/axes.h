#pragma once

#include "modeldefn/items/direction.h"

// Frames completed from directions that may be missing (null) and need not be of unit length.
// Parallel directions give a zero axis that is not valid; nothing is reported.
namespace krModelDefn {

// A quarter turn in the XY plane.
krLinear::Vector orthogonal_complement(const krLinear::Vector& v);
krLinear::Vector orthogonal_complement(const direction* d);

// What remains of `wanted`, or of a default, at right angles to z; not normalised.
krLinear::Vector first_proj_axes(const krLinear::Normal& z, const direction* wanted);
// What remains of `wanted`, or of a default, at right angles to z and x; normalised.
krLinear::Vector second_proj_axes(const krLinear::Normal& z, const krLinear::Normal& x,
                                  const direction* wanted);

// The frames of base_axis may be left-handed.
void base_axis(const direction* axis1, const direction* axis2, krLinear::Normal& u,
               krLinear::Normal& v);
void base_axis(const direction* axis1, const direction* axis2, const direction* axis3,
               krLinear::Normal& u, krLinear::Normal& v, krLinear::Normal& w);

// A right-handed frame with z along `axis` and x toward `reference`.
void build_axes(const direction* axis, const direction* reference, krLinear::Normal& x,
                krLinear::Normal& y, krLinear::Normal& z);

}  // namespace krModelDefn
