#include "modeldefn/fillet/align/EdgeAlign.h"

#include "modeldefn/fillet/align/AlignedFillet.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/rolling/RoundEdge.h"
#include "nq/nq_surface.h"

using namespace msf;

namespace {

// The stages that a header with other fit options has to go through again.
Stages stagesAgain(const zs_msf_header* header) {
  if (header->rail_mode == kFreeRails) return {.sectionsFailed = -3, .railsCross = 0};
  const int kind = header->cenRail->kind;
  const bool roundEdge = kind == kRoundEdge || kind == kRoundEdgeReversed;
  const int refitMode = header->bez_spans && kind == kPlainRail ? 3 : 0;
  return {.sectionsFailed = -3,
          .extensionFailed = -3,
          .extension = roundEdge ? roundEdgeExtension(header) : extensionToClip(header, refitMode)};
}

int zs_msf_eAlign_plain(zs_msf_header* header, const AlignRequest& request, nq_srfl** result) {
  FitOptions fit = fitOptionsOf(header);
  fit.u_degree = request.u_degree;
  fit.join_mode = request.join_mode;
  fit.bez_spans = request.bez_spans;
  setFitOptions(header, fit);
  const int built = header->filSrf ? 0 : runStages(header, stagesAgain(header));
  if (built < 0) return built;
  *result = nq_copy(header->filSrf);
  return built == 2 ? 2 : 0;
}

// Moves the last row of `before` and the first of `behind` to the middle between them.
void zs_msf_filSrf_join_seam(nq_surface* before, nq_surface* behind) {
  if (before->nsv + before->degv != behind->nsv + behind->degv) return;
  nq_snd* a = before->first;
  while (a->nu) a = a->nu;
  for (nq_snd* b = behind->first; a && b; a = a->nv, b = b->nv) {
    store((Vector(a->crd) + Vector(b->crd)) / 2, a->crd);
    std::copy_n(a->crd, 3, b->crd);
  }
  nq_boxdel(before);
  nq_boxdel(behind);
}

// Lets the aligned surface stop at the u of the one that it replaces, on the side away from that
// end. False when it has not its section there, as when a face stops short of it.
bool reachesSeam(nq_surface* aligned, const nq_surface* replaced, int end, double tol) {
  constexpr double kSeamGap = 10;  // in tolerances: both are fits, and so are the trim curves
  const SurfaceDomain own = surfaceDomainOf(aligned), old = surfaceDomainOf(replaced);
  for (int side : {0, 1}) {
    Triple P, Q;
    nq_eval2_0(own.u.at(!end), own.v.at(side), aligned, P);
    nq_eval2_0(old.u.at(!end), old.v.at(side), replaced, Q);
    if (!(distance(Vector(P.xyz), Vector(Q.xyz)) <= kSeamGap * tol)) return false;
  }
  return nq_srf_chv_lnu(aligned, end ? old.u.t0 : own.u.t0, end ? own.u.t1 : old.u.t1) == 0;
}

// Aligns one end with its surface alone, which it replaces in `plain`. Returns the run's result.
int alignEndSurface(zs_msf_header* header, AlignRequest request, int end, nq_srfl* plain) {
  const nq_srfs* own = end ? header->filSrf->first->prev : header->filSrf->first;
  const OwnedSurfaceList alone(nq_bld_srfl(nq_srf_copy(own->srf)));
  const ScopedValue surfaces(header->filSrf, alone.get());
  request.codes[kAlong] = kByChord;
  request.codes[end ? kAtStart : kAtEnd] = kUnaligned;
  request.onePiece = true;
  const AlignedFillet aligned = zs_msf_eAlign_core(header, request);
  if (!aligned.surfaces) return aligned.result;
  if (!reachesSeam(aligned.surfaces->first->srf, own->srf, end, header->dist_tol)) return -1;

  nq_srfs* member = end ? plain->first->prev : plain->first;
  std::swap(member->srf, aligned.surfaces->first->srf);
  zs_msf_filSrf_join_seam((end ? member->prev : member)->srf, (end ? member : member->next)->srf);
  for (size_t i = 0; i < aligned.max_dev.size(); ++i)
    header->max_dev[i] = std::max(header->max_dev[i], aligned.max_dev[i]);
  return aligned.result;
}

int alignEndsApart(zs_msf_header* header, const AlignRequest& request, nq_srfl* plain) {
  std::optional<int> done, failure;
  for (int end : {0, 1}) {
    if (request.codes[end ? kAtEnd : kAtStart] == kUnaligned) continue;
    const int result = alignEndSurface(header, request, end, plain);
    if (result >= 0) done = std::max(done.value_or(0), result);
    if (result < 0 && !failure) failure = result;
  }
  return done ? *done : *failure;
}

bool hasEndsApart(const zs_msf_header* header, const AlignCodes& codes) {
  return header->rail_mode == kCentreRail && header->filSrf->n >= 2 &&
         !followsEdges(codes[kAlong]) && (codes[kAtStart] || codes[kAtEnd]);
}

}  // namespace

int zs_msf_eAlign(zs_msf_header* header, const int* code, int uDegree, int joinMode, int bezSpans,
                  nq_srfl** result) {
  constexpr int kMatchSides = 4;
  if (result) *result = nullptr;
  if (!result || !code || !header || !header->filSrf ||
      (header->fillet_kind != kPlain && header->fillet_kind != kProfile))
    return -1;
  const bool matchSides = joinMode >= kMatchSides;
  const AlignRequest request{{code[0], code[1], code[2]},
                             uDegree,
                             matchSides ? joinMode - kMatchSides : joinMode,
                             bezSpans,
                             matchSides};
  if (hasEndsApart(header, request.codes)) {
    if (const int plain = zs_msf_eAlign_plain(header, request, result); plain < 0) return plain;
    if (hasEndsApart(header, request.codes)) return alignEndsApart(header, request, *result);
    nq_delete(result);  // the new options made one surface of it
  }
  AlignedFillet aligned = zs_msf_eAlign_core(header, request);
  if (!aligned.surfaces) return zs_msf_eAlign_plain(header, request, result);
  std::ranges::copy(aligned.max_dev, header->max_dev);
  *result = aligned.surfaces.release();
  return aligned.result;
}
