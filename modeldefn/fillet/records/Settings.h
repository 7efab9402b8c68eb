#pragma once

#include <numbers>

#include "modeldefn/fillet/records/Records.h"

// Inputs that all kinds of fillet have, and what a change of them undoes in a header that is used
// again.

// Raises the tolerances to 50 NQ_tol_dist and 0.05 degree; so it does with what is not finite.
// Returns 1 for a raised distance plus 2 for a raised angle.
int zs_msf_verify_tolerances(double dist_tol, double angle_tol, double* dist_out,
                             double* angle_out);

// Asked between stages and in long loops. Nothing in this system asks for an abort, so the answer
// is 0 and there is nothing to reset.
int zs_msf_check_abort();
void zs_msf_check_abort_set_false();

namespace msf {

constexpr int kAborted = -10;  // the result of an entry point

constexpr double kAnyAngle = std::numbers::pi;  // an angle tolerance that binds nothing

// The highest degree of a fit in u; beyond it that is ill-conditioned, and takes minutes.
constexpr int kHighestDegree = 25;

// How surfaces are fitted to the cross-sections, in the order of the entry points' arguments.
struct FitOptions {
  int split_mode = kSplitAutomatic;
  // kSplitEvenly: the number of spans. At surface changes and into pieces: whose changes count, 0
  // or 1 that side's, 2 both, 3 those of side 0 and its rail's pieces. kSplitAtSideKnots: 1 simple
  // knots, 2 all.
  int split_side = 0;
  double split_dist = 0;  // the shortest piece
  int pass_max = 10;      // rounds of solving and refining; 1 to 10 are made
  int u_max = 100;        // the most spans; below 1: as many as the sections allow
  int u_degree = 3;       // 2 to 25 is used; -1 and 0: as the side surfaces ask
  int join_mode = 1;      // of pieces: -1 not at all, 1 tangent, else in position
  int bez_spans = 0;      // not 0: Bezier spans
};
FitOptions fitOptionsOf(const zs_msf_header* header);

// The functions named set... store an input. The first two free what depends on a change: the
// fitted surfaces for an option that is in use, all from the rails on for a tolerance, which is
// raised first.
void setFitOptions(zs_msf_header* header, const FitOptions& options);
void setTolerances(zs_msf_header* header, double dist_tol, double angle_tol);
// The part of the rail that the fillet is to cover, with the ends that this extends. A change
// frees the sections. A range that is null counts as 0 to 0.
void setClip(zs_msf_header* header, int clip, const double* clip_range);
// `stored` becomes a copy of `law`, which may be null. True when that is a change.
bool replaceLaw(nq_spline*& stored, const nq_spline* law);

}  // namespace msf
