/*
 * Takes a header from its rails to finished surfaces: sections, fit, direction check, extension of
 * the ends and a last judgement of the shape. The fit and the extension give a negative number for
 * failure, 0 for nothing done and more for new surfaces, and that decides which later steps run.
 * When a stage fails or is aborted, the sections or surfaces are dropped, and an abort takes
 * precedence over the stage's own code.
 */
#include "modeldefn/fillet/stages/Stages.h"

#include "modeldefn/fillet/extend/Refit.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/sections/SectionList.h"
#include "modeldefn/fillet/stages/FoldCheck.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"

namespace msf {
namespace {

// Extends the ends as zs_msf_extend_and_refit does. Ends that are done stay, worthwhile or not.
int extendEnds(zs_msf_header* header, const Extension& extension, int done, int* warned) {
  if (extension.type == 0 || header->extended_ends == kNoEnd) return 0;
  // Asked before `extended_ends` is narrowed below, as the choice is made from its full value. If
  // both ends are worthwhile and the start is done, only the end is extended.
  const int worthwhile =
      extension.worthwhileEnds ? extension.worthwhileEnds(header) : header->extended_ends;
  const ScopedValue ends(header->extended_ends,
                         endsCode(includesStart(worthwhile) && !includesStart(done),
                                  includesEnd(worthwhile) && !includesEnd(done)));
  return extendAndRefit(header,
                        {.mode = extension.mode,
                         .types = {extension.type, extension.type},
                         .lengths = {extension.lengths[0], extension.lengths[1]},
                         .dist_tol = header->dist_tol,
                         .angle_tol = header->angle_tol,
                         .fit = fitOptionsOf(header)},
                        warned);
}

double widthOf(const zs_msf_header* header) {
  double width = 0;
  for (const zs_msf_xsection* x : *header->xsections) width = std::max(width, chordOf(x).length());
  return width;
}

// Whether a side's curvature is missed by so much that the two surfaces turn apart by half a radian
// within the fillet's width.
bool missesCurvature(const zs_msf_header* header) {
  const double* missed = header->max_dev + kCurvatureDeviation;
  // At a width of 4, a deviation of 0.2 gives 0.8 and counts; at a width of 2 it gives 0.4 and
  // doesn't.
  return widthOf(header) * std::max(missed[0], missed[1]) > 0.5;
}

// Where a side has ripples finer than the shortest span, the fit stops short of its span limit and
// of its tolerance. With fewer passes than usual, the caller has asked for a rough fit.
bool gaveUp(const zs_msf_header* header) {
  return header->fit_pass_max >= FitOptions().pass_max &&
         (missesClearly(header) || missesCurvature(header));
}

int withoutSurfaces(zs_msf_header* header, int failure) {
  dropSurfaces(header);
  return zs_msf_check_abort() ? kAborted : failure;
}

}  // namespace

Extension extensionToClip(const zs_msf_header* header, int mode) {
  if (isRing(header)) return {};  // its sections go round past the seam
  const double length = railDomain(header).length();
  // With a rail of length 10, a clip range of -0.1 to 1.2 and both ends extended, the lengths are
  // 1 and 2.
  const auto [lo, hi] = header->clip_range;
  return {mode,
          2,
          {includesStart(header->extended_ends) ? -lo * length : 0,
           includesEnd(header->extended_ends) ? (hi - 1) * length : 0}};
}

int buildSections(zs_msf_header* header, int failure, int n_init, int max_depth) {
  if (zs_msf_construct_all_xses(header, n_init, max_depth) == 0 && !zs_msf_check_abort()) return 0;
  dropSections(header);
  return zs_msf_check_abort() ? kAborted : failure;
}

bool missesTolerance(const zs_msf_header* header, bool warned) {
  // The fit's warning counts only if the spans have run out as well.
  const bool atLimit = zs_msf_get_max_filSrf_nu_count(header->filSrf) >= header->fit_u_max;
  return (warned && atLimit) || gaveUp(header) || header->xsections->has_hole ||
         liesUpsideDown(header) || widthOf(header) < header->dist_tol;
}

int runStages(zs_msf_header* header, const Stages& stages) {
  if (const int failure = buildSections(header, stages.sectionsFailed)) return failure;

  int warned = 0;
  const int fitted = fitSurfaces(header, fitOptionsOf(header), true, &warned);
  if (fitted < 0 || zs_msf_check_abort()) return withoutSurfaces(header, stages.fitFailed);
  // Nothing was fitted and the choice of ends is the same, so the earlier result stands.
  if (fitted == 0 && header->extended_ends == stages.endsBefore) return 0;
  // Only a new fit is reversed; surfaces that were there already would be turned back.
  if (fitted && header->cenRail && header->cenRail->kind == kRoundEdgeReversed)
    zs_msf_rev_filSrf_in_u(header);
  if (fitted && stages.railsCross && !zs_msf_check_fillet_rail_dirs(header))
    return withoutSurfaces(header, stages.railsCross);

  int refitWarned = 0;
  // After a new fit no end counts as done, so all that are worthwhile are extended; kept surfaces
  // get only those that `endsBefore` lacks.
  const int extended =
      extendEnds(header, stages.extension, fitted ? kNoEnd : stages.endsBefore, &refitWarned);
  if (extended < 0 || zs_msf_check_abort()) return withoutSurfaces(header, stages.extensionFailed);
  if (!fitted && !extended) return 0;
  if (header->bez_spans) zs_msf_filSrf_to_bez_spans_u(header);
  return missesTolerance(header, warned || refitWarned) ? stages.atSpanLimit : 1;
}

}  // namespace msf
