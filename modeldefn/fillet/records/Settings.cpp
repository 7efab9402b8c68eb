/*
 * Stores the inputs of a fillet header and frees the results that a change makes stale. The
 * setters compare a new value with the header's before they overwrite it, since afterwards the
 * change could no longer be seen. Tolerances are raised to their least values before that
 * comparison. replaceLaw keeps the same order for a spline, but only reports the change and leaves
 * it to the caller to act on it.
 */
#include "modeldefn/fillet/records/Settings.h"

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "nq/nq_curve.h"

int zs_msf_verify_tolerances(double dist_tol, double angle_tol, double* dist_out,
                             double* angle_out) {
  // Finer ones drown in the errors of the kernel's intersections.
  const double leastDistance = 50 * NQ_tol_dist, leastAngle = 0.0008726646259971648;
  // The test for finite values is needed because a comparison with NaN is false and infinity
  // passes as large enough.
  const bool raiseDistance = !std::isfinite(dist_tol) || dist_tol < leastDistance;
  const bool raiseAngle = !std::isfinite(angle_tol) || angle_tol < leastAngle;
  *dist_out = raiseDistance ? leastDistance : dist_tol;
  *angle_out = raiseAngle ? leastAngle : angle_tol;
  return raiseDistance + 2 * raiseAngle;
}

int zs_msf_check_abort() { return 0; }
void zs_msf_check_abort_set_false() {}

namespace msf {
namespace {

// With one side only, all selectors but 1 and 3 mean that side.
int selectorInEffect(int split_side, bool oneSide) {
  return oneSide && split_side != 1 && split_side != 3 ? 0 : split_side;
}

bool sameSplit(const FitOptions& a, const FitOptions& b, bool oneSide) {
  if (a.split_mode != b.split_mode) return false;
  switch (a.split_mode) {
    // Here split_side is a count or a kind of knots and not a side, so it is compared as it stands
    // even when there is one side only.
    case kSplitEvenly:
    case kSplitAtSideKnots:
      return a.split_side == b.split_side;
    case kSplitIntoPieces:
      if (a.join_mode != b.join_mode) return false;
      [[fallthrough]];
    case kSplitAtSurfaceChanges:
      return !differs(a.split_dist, b.split_dist) &&
             selectorInEffect(a.split_side, oneSide) == selectorInEffect(b.split_side, oneSide);
  }
  // The remaining modes read neither the side, the length nor the join, so a change of those keeps
  // the surfaces.
  return true;
}

}  // namespace

FitOptions fitOptionsOf(const zs_msf_header* h) {
  return {h->fit_split_mode, h->fit_split_side, h->fit_split_dist, h->fit_pass_max,
          h->fit_u_max,      h->fit_u_degree,   h->fit_join_mode,  h->bez_spans};
}

void setFitOptions(zs_msf_header* header, const FitOptions& options) {
  const FitOptions old = fitOptionsOf(header);
  if (!sameSplit(old, options, singleSided(header)) || old.pass_max != options.pass_max ||
      old.u_max != options.u_max || old.u_degree != options.u_degree ||
      old.bez_spans != options.bez_spans)
    dropSurfaces(header);
  // For such a split, each piece of a centre rail gets sections of its own.
  if (header->rail_mode == kCentreRail &&
      splitsAtSurfaces(old.split_mode) != splitsAtSurfaces(options.split_mode))
    dropSections(header);
  header->fit_split_mode = options.split_mode;
  header->fit_split_side = options.split_side;
  header->fit_split_dist = options.split_dist;
  header->fit_pass_max = options.pass_max;
  header->fit_u_max = options.u_max;
  header->fit_u_degree = options.u_degree;
  header->fit_join_mode = options.join_mode;
  header->bez_spans = options.bez_spans;
}

void setTolerances(zs_msf_header* header, double dist_tol, double angle_tol) {
  // The arguments serve as outputs too, which works because both decisions are made before either
  // output is written. A tolerance of 0 given twice is raised to the same value twice and so keeps
  // the rails.
  zs_msf_verify_tolerances(dist_tol, angle_tol, &dist_tol, &angle_tol);
  if (differs(dist_tol, header->dist_tol) || differs(angle_tol, header->angle_tol))
    dropRails(header);
  header->dist_tol = dist_tol;
  header->angle_tol = angle_tol;
}

void setClip(zs_msf_header* header, int clip, const double* clip_range) {
  if (!zs_msf_compare_clip_data(header, clip, clip_range)) dropSections(header);
  header->clip = clip;
  for (int end : {0, 1}) header->clip_range[end] = clip_range ? clip_range[end] : 0;
  // An end counts as extended only when the range passes 0 or 1 by more than the knot tolerance:
  // -0.1 to 1 extends the start alone.
  header->extended_ends = endsCode(clip && header->clip_range[0] < -NQ_tol_knot,
                                   clip && header->clip_range[1] > 1 + NQ_tol_knot);
}

bool replaceLaw(nq_spline*& stored, const nq_spline* law) {
  // With a null on either side, only two nulls count as the same.
  if (stored && law ? nq_q_bs_same(stored, law, NQ_tol_mach10) == 1 : stored == law) return false;
  nq_spline* copy = law ? nq_bs_copy(law) : nullptr;
  nq_delete(&stored);
  stored = copy;
  return true;
}

}  // namespace msf
