#pragma once

#include "modeldefn/fillet/rolling/RollingFillet.h"
#include "modeldefn/fillet/rolling/RoundEdgeRail.h"
#include "modeldefn/fillet/stages/Stages.h"

// A rolling fillet along a given chain of edges. Unlike zs_msf it copes with sides that meet in
// several places, and its surfaces run in the chain's direction.

// The arguments are those of zs_msf, and of msf::EdgeChain. The chain is read when the rail is
// built: by a new header, with `reset`, and for another size or tolerance. An open one is continued
// by 5 % at both ends, and one over more than five sixths of an edge rounds all of it. `ends` are
// those to be extended further, by `xtd_type` (0: none) and `xtd_len`. The results are those of
// zs_msf; a size of 0 without a law gives 0 and no header.
int zs_msf_round_edge(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                      nq_ob* const* srfs1, const int* flips1, int n, const nq_curve* const* crvs,
                      const int* idx0, const nq_curve* const* uv0, const int* idx1,
                      const nq_curve* const* uv1, int reset, double dist_tol, double angle_tol,
                      double radius, const nq_spline* radius_law, int chordType, double chord,
                      int xsectType, const double* centralK, int xsect_mode, int fit_split_mode,
                      int fit_split_side, double fit_split_dist, int fit_pass_max, int fit_u_max,
                      int fit_u_degree, int fit_join_mode, int bez_spans, int ends, int xtd_type,
                      double xtd_len, zs_msf_header** header);

// The set-up alone, with the rail: 1 for a header that existed, 0 for a new one.
int zs_msf_init_round_edge(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                           nq_ob* const* srfs1, const int* flips1, int n,
                           const nq_curve* const* crvs, const int* idx0, const nq_curve* const* uv0,
                           const int* idx1, const nq_curve* const* uv1, int reset, double dist_tol,
                           double angle_tol, double radius, const nq_spline* radius_law,
                           int chordType, double chord, int xsectType, const double* centralK,
                           int xsect_mode, int fit_split_mode, int fit_split_side,
                           double fit_split_dist, int fit_pass_max, int fit_u_max, int fit_u_degree,
                           int fit_join_mode, int bez_spans, int ends, int xtd_type, double xtd_len,
                           zs_msf_header** header);

// How far, in its parameter, an open rail can go on at its start and end before the two meet.
void zs_msf_cenRail_end_xtd_amounts(const zs_msf_cenRail* rail, double* a, double* b);
// Continues a law of one coordinate straight by d at its start (0) or end (1).
void zs_msf_law_xtd_end(nq_spline** law, int end, double d);

namespace msf {

struct RoundEdgeInput {
  RollingInput fillet;  // without clip and mode_opt
  EdgeChain chain;
  int ends = kNoEnd, xtd_type = 0;
  double xtd_len = 0;
};
int roundEdge(const RoundEdgeInput& input, zs_msf_header** header);  // as zs_msf_round_edge

// What the header of a round edge was asked for.
Extension roundEdgeExtension(const zs_msf_header* header);

}  // namespace msf
