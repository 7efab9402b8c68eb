#pragma once

#include "modeldefn/fillet/records/Records.h"

// Measuring the gap between two finished edges, from a cross-section of A to the whole of B; the
// close-outs of both count. `display` 1 also gives the sections through the two nearest points, 2
// the line between these as well. Curves and lists are new and the caller's.

// Measures the gap at one u: 0, or -1 and no output. *srfA is borrowed and t is its v; vB is raised
// by 2 on a close-out.
int zs_msf_panelGap_check_gap_u(const zs_msf_header* A, const zs_msf_header* B, double u,
                                int display, nq_surface** srfA, double* t, void* unused, double* uB,
                                double* vB, double* pointA, double* pointB, nq_curve** sectionA,
                                nq_curve** sectionB, nq_curve** line, double* distance);

// Measures the gap at n places, evenly over the range of u that both have. Returns how many were
// measured. A sample is u, t, uB, vB, the two points and their distance. Without any, least is 1
// and greatest -1.
int zs_msf_panelGap_check_gaps(const zs_msf_header* A, const zs_msf_header* B, int n, int display,
                               nq_cpl** samples, nq_crvl** sectionsA, nq_crvl** sectionsB,
                               nq_crvl** lines, double* least, double* greatest);
