#pragma once

#include "krNQ/Owned.h"

// Outlines from fonts and drawing programs stand still where a piece starts or ends, since they put
// control points into its ends. There they have no direction, and bend without limit.

namespace msf {

// A copy of the curve, of two or three coordinates, whose pieces leave their ends at once and stay
// within tol. Pieces that do so already are not changed, and points are left out. A piece with
// corners may become several. Null on failure.
krNQ::OwnedCurve leavingItsEnds(const nq_curve* curve, double tol);

}  // namespace msf
