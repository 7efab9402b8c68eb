#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

namespace surfalign {

// The curve in the master's parameter plane along which the aligned edge 0 touches it, with the
// edge's parameter. Null when there is none in one piece.
OwnedCurve contactCurveOf(const AlignJob& job, const nq_surface* slave,
                          std::span<const Station> stations);

// A cubic through as few of four or more stations as keep its image within the tolerance of the
// others. Null where their places stand still.
OwnedSpline zs_contact_crv_hermite_fit(const nq_surface* master, std::span<const Station> stations,
                                       double tolerance);

}  // namespace surfalign
