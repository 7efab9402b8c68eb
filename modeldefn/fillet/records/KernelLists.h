#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/Values.h"
#include "nq/Ring.h"

// Walking and growing the kernel's lists and curves. A list that is null counts as empty; it is
// made with its first member. What is appended is taken over.

namespace msf {

using OwnedCurveList = krNQ::Owned<nq_crvl>;
using OwnedSurfaceList = krNQ::Owned<nq_srfl>;

inline nqi::Ring<nq_crvs> members(const nq_crvl* list) {
  return nqi::Ring(list ? list->first : nullptr);
}
inline nqi::Ring<nq_srfs> members(const nq_srfl* list) {
  return nqi::Ring(list ? list->first : nullptr);
}
inline nqi::Ring<nq_spline> piecesOf(const nq_curve* crv) {
  return nqi::Ring(crv ? crv->first : nullptr);
}

void zs_msf_crvl_add(nq_crvl** list, nq_curve* crv);
// The piece keeps its parameters, whatever those of the curve are.
void zs_msf_crv_append_bs(nq_curve** crv, nq_spline* piece);

// The curve as one spline; null when its pieces do not meet.
krNQ::OwnedSpline singleSpline(const nq_curve* crv);

// ---- Surfaces that follow each other in u

Interval uRangeOf(const nq_srfl* list);                             // of a list with members
nq_surface* zs_msf_srf_list_find_u(double u, const nq_srfl* list);  // the first that has u, or null
nq_surface* surfaceNearU(double u, const nq_srfl* list);  // before and behind all, that of the end
nq_srfs* memberAround(double u, const nq_srfl* list);     // with u well inside, or null
// Makes two members of one. False when u is not inside it.
bool splitMember(nq_srfl* list, nq_srfs* member, double u);

// The line in (u, v) along a side's edge of a fillet surface, with u as its parameter.
nq_curve* edgeLine(const nq_surface* srf, int side);

}  // namespace msf
