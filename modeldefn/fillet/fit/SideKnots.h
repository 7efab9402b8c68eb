#pragma once

#include <optional>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FitSections.h"

// Fits that take a curve of a side surface, knots and all, for the fillet's edge, and so meet that
// side exactly. A curve with unequal weights cannot be taken. `first` and `last` are sections.

// The surface's edge on which all those contacts of a side lie, new and from the first section's u
// to the last's; else null. p_first and p_last are the surface's parameters along it. *edge is its
// number if the rows next to it may be aligned, else -1.
nq_spline* zs_msf_fit_side_edge_crv(const zs_msf_header* header, int side, int first, int last,
                                    int* edge, double* p_first, double* p_last);

// The line v = iso_v of the surface as the first points of new two-point section vectors, with at
// least the degree; null when it has more spans than the limit. The sections get its parameters.
nq_spline* zs_msf_fit_iso_init(const zs_msf_header* header, int first, int last, int span_limit,
                               int degree, msf::FitSections& sections, double iso_v,
                               const nq_surface* iso_srf);

// Makes the rows of S next to a side continue that surface's control net, with the continuity of
// the free-form section type. 0, or -1 when S stays as it was.
int zs_msf_fit_align_side(const zs_msf_header* header, int side, int edge, double p_first,
                          double p_last, nq_spline* S);

namespace msf {

// Values of `knot_mode`: whether a fit takes its sides' knots, and with which degree.
enum : int { kOwnKnots = 0, kSideKnotsAndDegree = 1, kSideKnots = 2 };

struct SideEdge {
  int edge = -1;
  double p_first = 0, p_last = 0;
};

struct SideMatch {
  krNQ::OwnedSpline spline;  // holds the matched edges, and 0 elsewhere; null when there are none
  std::optional<SideEdge> sides[2];
};

// Matches the knots of free-form and profile fillets whose rails follow iso-lines.
SideMatch matchSideKnots(const zs_msf_header* header, int first, int last, int nd, int degree,
                         int knot_mode, int span_limit);

}  // namespace msf
