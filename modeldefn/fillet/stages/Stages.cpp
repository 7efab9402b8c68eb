#include "modeldefn/fillet/stages/Stages.h"

#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/sections/SectionList.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"

namespace msf {
namespace {

bool changesSurface(const zs_msf_header* header, int split_side) {
  if (split_side == 3 && header->freeRail && header->freeRail->count0 > 1) return true;
  const zs_msf_xsection* first = header->xsections->first;
  for (const zs_msf_xsection* x : *header->xsections)
    if ((split_side != 1 && x->srf0 != first->srf0) ||
        ((split_side == 1 || split_side == 2) && x->srf1 != first->srf1))
      return true;
  return false;
}

// 0 when no end is to be extended. The surfaces cannot be continued: any other request gives -1.
int extendEnds(const zs_msf_header* header, const Extension& extension) {
  const bool hasOpenEnds = header->rail_mode == kCentreRail || header->fillet_kind == kPanelGap ||
                           (header->fillet_kind == kTube && !header->tube_data->tangent());
  return hasOpenEnds && header->extended_ends != kNoEnd && extension.type != 0 ? -1 : 0;
}

// Where a side has ripples finer than the shortest span, the fit stops short of its span limit and
// of its tolerance. With fewer passes than usual, the caller has asked for a rough fit.
bool gaveUp(const zs_msf_header* header) {
  constexpr double kClearMiss = 2;
  const auto worst = [&](int place) {
    return std::max(header->max_dev[place], header->max_dev[place + 1]);
  };
  return header->fit_pass_max >= FitOptions().pass_max &&
         (worst(kPositionDeviation) > kClearMiss * header->dist_tol ||
          worst(kAngleDeviation) > kClearMiss * header->angle_tol);
}

int withoutSurfaces(zs_msf_header* header, int failure) {
  dropSurfaces(header);
  return zs_msf_check_abort() ? kAborted : failure;
}

}  // namespace

Extension extensionToClip(const zs_msf_header* header, int mode) {
  const double length = railDomain(header).length();
  const auto [lo, hi] = header->clip_range;
  return {mode,
          2,
          {includesStart(header->extended_ends) ? -lo * length : 0,
           includesEnd(header->extended_ends) ? (hi - 1) * length : 0}};
}

int fitAsAsked(zs_msf_header* header, const FitOptions& options, bool end_derivs, int* fit_flag) {
  const bool splits =
      options.split_mode == kSplitAtSurfaceChanges || options.split_mode == kSplitIntoPieces;
  if (options.bez_spans || (splits && changesSurface(header, options.split_side))) return -1;
  return fitSurfaces(header, options, end_derivs, fit_flag);
}

int buildSections(zs_msf_header* header, int failure, int n_init, int max_depth) {
  if (zs_msf_construct_all_xses(header, n_init, max_depth) == 0 && !zs_msf_check_abort()) return 0;
  dropSections(header);
  return zs_msf_check_abort() ? kAborted : failure;
}

int runStages(zs_msf_header* header, const Stages& stages) {
  if (const int failure = buildSections(header, stages.sectionsFailed)) return failure;

  int warned = 0;
  const int fitted = fitAsAsked(header, fitOptionsOf(header), true, &warned);
  if (fitted < 0 || zs_msf_check_abort()) return withoutSurfaces(header, stages.fitFailed);
  if (fitted == 0 && header->extended_ends == stages.endsBefore) return 0;
  if (fitted && header->cenRail && header->cenRail->kind == 2) zs_msf_rev_filSrf_in_u(header);
  if (fitted && stages.railsCross && !zs_msf_check_fillet_rail_dirs(header))
    return withoutSurfaces(header, stages.railsCross);

  const auto& worthwhile = stages.extension.worthwhileEnds;
  const ScopedValue ends(header->extended_ends,
                         worthwhile ? worthwhile(header) : header->extended_ends);
  const int extended = extendEnds(header, stages.extension);
  if (extended < 0 || zs_msf_check_abort()) return withoutSurfaces(header, stages.extensionFailed);
  if (!fitted && !extended) return 0;
  if (header->bez_spans) zs_msf_filSrf_to_bez_spans_u(header);
  const bool atLimit = zs_msf_get_max_filSrf_nu_count(header->filSrf) >= header->fit_u_max;
  return (warned && atLimit) || gaveUp(header) ? stages.atSpanLimit : 1;
}

}  // namespace msf
