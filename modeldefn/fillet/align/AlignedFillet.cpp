// The old fillet's trim curves become free rails, with a patch at each end that is to be met, and a
// new fillet is built on these. Sections of both are paired, so that the new ones start from the
// old shape; from there on it is a fillet like any other and costs as much.

#include "modeldefn/fillet/align/AlignedFillet.h"

#include "modeldefn/fillet/align/AngleLaws.h"
#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/freeform/Freeform.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/stages/FoldCheck.h"
#include "modeldefn/fillet/stages/Stages.h"
#include "modeldefn/fillet/trim/SymmetricTrim.h"
#include "modeldefn/fillet/trim/TrimChains.h"
#include "modeldefn/fillet/trim/TrimCurves.h"

namespace msf {
namespace {

// Free rails give their trim curves directly, otherwise the curves are fitted first. False if a
// step fails or either chain comes out empty.
bool findChains(zs_msf_header* source, OwnedCurveList (&chains)[2]) {
  if (source->rail_mode == kFreeRails) {
    for (int side : {0, 1}) chains[side].reset(zs_msf_trim_crvs_from_freeRail(source, side));
    return chains[0] && chains[1];
  }
  const bool symmetric = source->chordType == kSymmetricRail;
  nq_crvl **trims0 = chains[0].address(), **trims1 = chains[1].address();
  // Both fits return nonzero on failure.
  if (symmetric ? zs_msf_fit_trim_crvs_symmFil(source, trims0, trims1, 1, 1)
                : zs_msf_fit_trim_crvs(source, trims0, trims1, 1))
    return false;
  for (int side : {0, 1}) {
    if (!symmetric) zs_msf_clip_trim_crvs_to_active(source, side, chains[side]);
    zs_msf_trim_crvs_tag(chains[side]);
    // The plan compares the ends of both chains and cuts patches out of the old fillet at them, so
    // both chains need that fillet's u as their parameter.
    if (zs_msf_trim_crvs_param_by_filSrf_u(source, side, chains[side]) != 0) return false;
    zs_msf_trim_crvs_chain(source, side, 1, chains[side].address());
  }
  return chains[0] && chains[1];
}

// Sets up the rails of a new header, which has its tolerances and kind of section.
bool setUpRails(zs_msf_header* record, const SideInput (&sides)[2], const int* codes,
                const FitOptions& fit) {
  // Shared by the alignment run and zs_msf_init_eAlign. After a false return the record is only
  // partly filled, but still belongs to the caller.
  constexpr int kByAngleLaws = 5;
  setFitOptions(record, fit);
  zs_msf_freeRail_init(record, 0, 0, 1, codes, 0, 0, 0, 0);
  record->freeRail->side0 = record->freeRail->side1 = kByAngleLaws;
  // Surfaces go in before the rails, whose indices are places among them.
  for (int side : {0, 1})
    if (!addSideSurfaces(record, side, sides[side]) || !addRailPieces(record, side, sides[side]))
      return false;
  return true;
}

// A side of the source with its end patches and its chain.
class SideArrays {
 public:
  // Collects pointers only, so the source, the plan and the chain must outlive this object.
  SideArrays(const zs_msf_header* source, int side, const AlignPlan& plan, const nq_crvl* chain) {
    for (const zs_msf_multiSrf_srf* entry : *source->multiSrf[side]) add(entry->srf, entry->flip);
    // The start's patch goes before the end's, behind the side's own surfaces. This must match the
    // places addPatch gave out, since the tags of the patches' curves refer to them.
    for (const EndPatch* patch : {&plan.patches[side], &plan.patches[2 + side]})
      if (patch->srf) add(patch->srf, patch->flip);
    for (const nq_crvs* member : members(chain)) {
      m_places.push_back(member->crv->first->tag);
      m_curves.push_back(member->crv);
    }
  }

  // Points into this object's vectors, so it must not be used after the object is gone.
  SideInput input() const {
    return {int(m_srfs.size()),   m_srfs.data(),   m_flips.data(),
            int(m_curves.size()), m_places.data(), m_curves.data()};
  }

 private:
  void add(nq_ob* srf, int flip) {
    m_srfs.push_back(srf);
    m_flips.push_back(flip != 0);
  }

  std::vector<nq_ob*> m_srfs;
  std::vector<int> m_flips, m_places;
  std::vector<const nq_curve*> m_curves;
};

// Of the sources without free rails, one with a symmetric rail or a radius law counts as uneven,
// and the others as even.
int sourceKind(const zs_msf_header* source) {
  if (source->rail_mode == kFreeRails)
    return source->fillet_kind == kProfile ? kFromProfile : kFromFreeform;
  return source->chordType == kSymmetricRail || source->radius_law ? kFromUnevenBall
                                                                   : kFromEvenBall;
}

// The header of the aligned fillet, which takes the plan's patches over. Null on failure.
OwnedHeader newRecord(const zs_msf_header* source, const OwnedCurveList (&chains)[2],
                      AlignPlan& plan, const AlignRequest& request) {
  OwnedHeader record(zs_msf_header_bld(kFreeRails, source->dist_tol, source->angle_tol,
                                       source->xsectType, source->centralK, source->xsect_mode));
  // The source's fit options hold except for the three that the request replaces.
  FitOptions fit = fitOptionsOf(source);
  fit.u_degree = request.u_degree;
  fit.join_mode = request.join_mode;
  fit.bez_spans = request.bez_spans;
  const SideArrays side0(source, 0, plan, chains[0]), side1(source, 1, plan, chains[1]);
  if (!setUpRails(record.get(), {side0.input(), side1.input()}, plan.codes.data(), fit))
    return nullptr;
  // Ownership moves only once the set-up has succeeded; after a failure above, the plan still
  // holds the patches. Their order is 2 * end + side, so i % 2 is the side: patch 3 belongs to the
  // end of side 1.
  for (int i = 0; i < 4; ++i)
    if (plan.patches[i].srf.release())
      zs_msf_index_to_srf(plan.data.idx[i], record->multiSrf[i % 2])->owned = kEndPatch;

  zs_msf_freeRail* rails = record->freeRail;
  // Only a source with free rails has these options to pass on.
  if (source->rail_mode == kFreeRails) {
    rails->crv_opt0 = source->freeRail->crv_opt0;
    rails->crv_opt1 = source->freeRail->crv_opt1;
  }
  rails->ff_opt[0] = request.matchSides;
  rails->src_kind = sourceKind(source);
  rails->src_rail0 = zs_msf_get_filSrf_rail(0, source->filSrf);
  rails->src_rail1 = zs_msf_get_filSrf_rail(1, source->filSrf);
  return record;
}

// The result of the run, with the surfaces in the record.
int buildSurfaces(zs_msf_header* record, const zs_msf_header* source, bool onePiece) {
  // The surfaces remain the source's. The record refers to them only during this call, whichever
  // return ends it.
  const ScopedValue lent(record->freeRail->src_filSrf, source->filSrf);
  if (record->xsect_mode == kShoulderMode && zs_msf_ff_shoulder_test(record) < 0) return -2;
  // A nonzero result of the sections is passed on as it is, before anything is fitted.
  if (const int failure = buildSections(record, -2, 100)) return failure;
  FitOptions fit = fitOptionsOf(record);
  int warned = 0;
  // If one piece was asked for but the fit gave several, they are dropped and the same sections
  // are fitted again with automatic splitting. The second return value isn't needed, as a failed
  // fit shows below in the missing surfaces.
  if (fitSurfaces(record, fit, true, &warned) > 0 && onePiece && record->filSrf->n > 1) {
    dropSurfaces(record);
    fit.split_mode = kSplitAutomatic;
    fitSurfaces(record, fit, true, &warned);
  }
  // Where one side goes on for many widths beyond the other, the sections run almost along the
  // rails.
  if (surfacesTurnOver(record)) dropSurfaces(record);
  // Reached both when no fit succeeded and when the surfaces were dropped for turning over. An
  // abort takes precedence over -3.
  if (!record->filSrf) return zs_msf_check_abort() ? kAborted : -3;
  // With 2 the surfaces are kept, although they miss the tolerance.
  return missesTolerance(record, warned) ? 2 : 0;
}

}  // namespace

// Finds the chains, plans, builds the new header, pairs its sections with the old ones, sets the
// final laws and fits. Each step needs the results of the one before.
AlignedFillet zs_msf_eAlign_core(zs_msf_header* source, const AlignRequest& request) {
  // Clears the abort flag first, because every failure below asks it whether to report an abort or
  // -1.
  zs_msf_check_abort_set_false();
  const auto failed = [] { return AlignedFillet{zs_msf_check_abort() ? kAborted : -1}; };
  OwnedCurveList chains[2];
  if (!findChains(source, chains)) return failed();
  // Adds the patches' curves to the chains, so the header must be built from them afterwards.
  AlignPlan plan = zs_msf_eAlign_align_data(source, chains, request.codes);
  if (plan.nothingToAlign) return {kNothingToAlign};
  const OwnedHeader record = newRecord(source, chains, plan, request);
  if (!record) return failed();

  const SectionPairs pairs = zs_msf_eAlign_sync_rails(record.get(), source, plan);
  // The abort is also asked for after success, so that an interrupted run doesn't go on to the
  // costly sections and fit.
  if (pairs.empty() || !zs_msf_eAlign_final_laws(record.get(), source, plan, pairs) ||
      zs_msf_check_abort())
    return failed();
  const int result = buildSurfaces(record.get(), source, request.onePiece);
  // The surfaces are taken out of the record, which is destroyed on return, and the deviations are
  // copied for the same reason.
  return {result, OwnedSurfaceList(std::exchange(record->filSrf, nullptr)),
          std::to_array(record->max_dev)};
}

}  // namespace msf

int zs_msf_init_eAlign(int count0, nq_ob* const* srfs0, const int* flips0, int count1,
                       nq_ob* const* srfs1, const int* flips1, int crvCount0, const int* idx0,
                       const nq_curve* const* crvs0, int crvCount1, const int* idx1,
                       const nq_curve* const* crvs1, double distTol, double angleTol,
                       const int* code, int xsectType, const double* centralK, int xsectMode,
                       int fitSplitMode, int fitSplitSide, double fitSplitDist, int fitPassMax,
                       int fitUMax, int uDegree, int joinMode, int bezSpans,
                       zs_msf_header** header) {
  // Without a place for the header nothing is built. Otherwise the caller gets the header before
  // the set-up can fail, and so has it to free after -1 as well.
  if (!header) return -1;
  *header = zs_msf_header_bld(msf::kFreeRails, distTol, angleTol, xsectType, centralK, xsectMode);
  // Sides and options are filled by position. Many neighbours are plain ints, so two swapped
  // arguments would still compile.
  const bool done = msf::setUpRails(
      *header,
      {{count0, srfs0, flips0, crvCount0, idx0, crvs0},
       {count1, srfs1, flips1, crvCount1, idx1, crvs1}},
      code,
      {fitSplitMode, fitSplitSide, fitSplitDist, fitPassMax, fitUMax, uDegree, joinMode, bezSpans});
  // An abort is reported even if the set-up was completed.
  return zs_msf_check_abort() ? msf::kAborted : done ? 0 : -1;
}
