#pragma once

#include "nq/nq_records.h"

// Replaces each surface of a fillet by one whose circular sections go on by `angle` degrees beyond
// the edge at the greatest v. The new sections have degree 7, or 5 (0.4 % off) for cubic ones.
// bezSpans, fitCount and fitMaxSpans are `bez_spans`, `pass_max` and `u_max` of the fit.
//
// 0; -1 without surfaces, or at the first that has no such arcs of up to a full turn, which stays
// as it is like those behind it; -10 aborted.
int zs_msf_xtd_fil_rail_by_arc(nq_srfl* surfaces, int bezSpans, double angle, double tolDist,
                               double tolAng, int fitCount, int fitMaxSpans);
