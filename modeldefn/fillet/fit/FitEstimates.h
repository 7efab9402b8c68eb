#pragma once

#include <array>
#include <optional>
#include <span>

#include "modeldefn/fillet/fit/FitSections.h"

// What a fit reads from the sections before it starts, and where it puts its knots.

namespace msf {

// The sections from the index `first` to `last` that the header has.
std::vector<const zs_msf_xsection*> sectionsOf(const zs_msf_header* header, int first, int last);

}  // namespace msf

// For either side, the normal that a smooth surface through the three sections before and behind i
// would have at the contact; nothing where the contact stands still.
std::array<std::optional<nqv::Vector>, 2> zs_msf_fit_est_side_nrm(const msf::FitSections& sections,
                                                                  int i);

// A span for every 45 degrees that the two contact curves turn together, and one more. Also their
// lengths.
int zs_msf_fit_turning_spans(const zs_msf_header* header, double* L0, double* L1);
// The highest degree of the surfaces under the sections i0 to i1 - 1, at least 2.
int zs_msf_fit_deg_from_side_srfs(const zs_msf_header* header, int u_only, int i0, int i1);
// 1 with v and the surface when `flag` is set and the sections i0 to i1 start on one line of
// constant v; else 0, 0 and null.
int zs_msf_fit_q_iso_side_srf(int flag, const zs_msf_header* header, int i0, int i1, double* v,
                              nq_surface** srf);

// The mean of the distances between two section vectors' first and last points.
double zs_msf_fit_xse_dist(const double* a, const double* b, int nd);
// The section of first to last whose u, which rises, is nearest to t; the first of equals. 0 when
// there is none.
int zs_msf_fit_nearest_xse(double t, int first, int last, const double* u);
// The sine, scaled like degrees, of the turn that the point at offset o makes in section i.
double zs_msf_fit_turn_angle(int o, int i, const double* const* sections);
// The section at which to split a Bezier span of degree m: where the contact curve that turns more
// has done half of that, but in the span's middle half. -1 when it has too few sections.
int zs_msf_fit_split_xse(double t0, double t1, int first, int last, const double* u, int nd,
                         const double* const* sections, int m);
// The span, from 0, in which t lies among these inner knots.
int zs_msf_fit_ref_span(double t, std::span<const double> knots);
