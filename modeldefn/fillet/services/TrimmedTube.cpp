// Sections of the part that stays are taken at steps along the tube, closer for shapes that change
// more, and a surface is fitted through them like that of any fillet. Each surface of the tube gets
// up to three tries, of which the best is kept.

#include "modeldefn/fillet/services/TrimmedTube.h"

#include <limits>

#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/JoinPieces.h"
#include "modeldefn/fillet/fit/JointRepair.h"
#include "modeldefn/fillet/fit/SurfaceFit.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/services/TrimmedSection.h"
#include "nq/nq_surface.h"
#include "nq/nq_vector.h"

using namespace msf;
using krNQ::OwnedSurface;

namespace {

// These go on from the failures of TrimmedSections, -1 to -3, so that a negative result can be
// handed up unchanged while 0 and 1 stay free for the side.
constexpr int kMixedSides = -4, kNoSurface = -5;
constexpr int kMostSections = 500, kPasses = 4;

struct TrimRequest {
  int bezier;
  double v_keep, tol_dist, tol_ang;
  SectionShape shape;
};

// Takes the larger of the refit's count and the header's sections strictly inside the surface, so
// that those on its ends do not count. The factor for the type comes before the cap: 300 sections
// at a factor of 2 give 500, not 600.
int zs_msf_tube_trim_sample_count(const zs_msf_header* header, const nq_surface* tube, int type) {
  const Interval u = surfaceDomainOf(tube).u;
  const auto inside =
      std::ranges::count_if(sectionsOf(header, 0, std::numeric_limits<int>::max()),
                            [&](const zs_msf_xsection* x) { return u.t0 < x->u && x->u < u.t1; });
  const int count = std::max(zs_msf_refit_n_xses(tube, tube->degu), int(inside));
  return std::min(count * sectionsPerArc(type), kMostSections);
}

// Compares P with the points of the interior knots on the line where v starts, so P should lie on
// that line too. With fewer than three distinct knots there is no interior one, and the result is
// 0.
double zs_msf_nearest_knu_to_pt(const nq_surface* srf, const double* P) {
  const std::vector<double> knots = distinctKnotsInU(srf);
  const auto gap = [&](double u) {
    Triple Q;
    nq_eval2_0(u, surfaceDomainOf(srf).v.t0, srf, Q);
    return nq_v_dist(P, Q, 3);
  };
  return knots.size() < 3 ? 0
                          : *std::ranges::min_element(knots.begin() + 1, knots.end() - 1, {}, gap);
}

// A copy of the tube whose only simple knots are those at changes of surface.
OwnedSurface withChangesAsSimpleKnots(zs_msf_header* header, const nq_surface* tube) {
  OwnedSurface copy(nq_srf_copy(tube));
  // The trial fit writes into the caller's header. Its deviations are put back from this copy; its
  // list belongs to pieces, which is declared after the scoped value and so is freed before the
  // tube's own list returns.
  const zs_msf_header before = *header;
  const ScopedValue surfaces(header->filSrf, nullptr);
  fitSurfaces(header, {kSplitIntoPieces, 2, header->fit_split_dist, 1, header->fit_u_max}, true,
              nullptr);
  std::ranges::copy(before.max_dev, header->max_dev);
  const krNQ::Owned<nq_srfl> pieces(header->filSrf);
  if (!pieces) return copy;
  std::vector<double> changes;
  for (const nq_srfs* member : members(pieces))
    if (member != pieces->first)
      changes.push_back(zs_msf_nearest_knu_to_pt(tube, member->srf->first->crd));
  // Comparing knots exactly works because the changes were picked from the same knots of the tube.
  for (double knot : distinctKnotsInU(tube))
    if (!std::ranges::count(changes, knot)) nq_srf_add_knu(knot, 2, copy, NQ_tol_knot);
  return copy;
}

// First on the tube's simple knots and, when that misses the tolerances, from one span. Long tubes
// need all their knots and the usual number of passes; those of Bezier spans, whose speed jumps
// from span to span, keep these too.
OwnedSurface fitTrimmed(zs_msf_header* scratch, FitOptions options, const nq_surface* tube) {
  // The worst deviation in units of its tolerance, so up to 1 passes: 0.002 off at a tolerance of
  // 0.001 gives 2. It reads what the last fit left in the header, so it must be called before the
  // next.
  const auto miss = [&] {
    const double* dev = scratch->max_dev;
    return std::max(
        std::max(dev[kPositionDeviation], dev[kPositionDeviation + 1]) / scratch->dist_tol,
        std::max(dev[kAngleDeviation], dev[kAngleDeviation + 1]) / scratch->angle_tol);
  };
  OwnedSurface best;
  double least = 0;
  for (int knots : {1, 0, 2}) {
    options.split_side = knots;
    if (knots == 2) {
      options.pass_max = FitOptions().pass_max;
      options.bez_spans |= nq_n_spu_in_srf(tube) < tube->nsu;
    }
    fitSurfaces(scratch, options, knots != 0, nullptr);
    OwnedSurface srf = takeSurface(scratch);
    // Only a smaller miss replaces the best, so a tie keeps the earlier try. A surface that misses
    // the tolerances is still returned when no try does better.
    if (srf && (!best || miss() < least)) {
      best = std::move(srf);
      least = miss();
    }
    if (best && least <= 1) break;
  }
  return best;
}

// As zs_msf_tube_trim_to_pcrvs.
int zs_msf_tube_trim_srf(zs_msf_header* header, const TrimRequest& in, nq_surface* tube,
                         const nq_curve* trim, int spanLimit, OwnedSurface& result) {
  const bool keepsChanges =
      header->fit_split_mode == kSplitAtSurfaceChanges && header->filSrf->n == 1;
  const OwnedSurface marked =
      keepsChanges ? withChangesAsSimpleKnots(header, tube) : OwnedSurface();
  const int type = in.shape.xsectType;
  TrimmedSections sections(header, tube, in.v_keep, trim, in.shape);
  OwnedHeader scratch;
  int side = -1;
  for (double u : samplesInU(tube, zs_msf_tube_trim_sample_count(header, tube, type))) {
    OwnedSection x;
    const int own = sections.zs_msf_tube_trim_xse(u, x);
    if (own < 0) return own;
    // The first section settles the side and each later one must agree, since a curve that passes
    // v_keep would leave a strip that changes sides.
    if (side >= 0 && own != side) return kMixedSides;
    side = own;
    if (!scratch)
      scratch = headerForSections(x->deg, marked ? marked.get() : tube, in.tol_dist,
                                  angleToleranceFor(type, in.tol_ang));
    addSectionOn(scratch.get(), u, x->uv0[1], x->uv1[1], x->ctl);
  }
  if (zs_msf_check_abort()) return kAborted;
  // The tube's own spans may exceed the limit but not fit_u_max: a limit of 12, 20 spans and a
  // fit_u_max of 16 give 16.
  const int spans = std::min(std::max(spanLimit, tube->nsu), header->fit_u_max);
  result = fitTrimmed(scratch.get(),
                      {kSplitAtSideKnots, 1, 0, kPasses, spans, tube->degu, 1, in.bezier}, tube);
  return result ? side : kNoSurface;
}

}  // namespace

int zs_msf_tube_join_ends(nq_surface* A, nq_surface* B, double tol_dist, double tol_ang) {
  std::vector<std::pair<nq_snd*, nq_snd*>> edge;
  // Going on while either column has a node makes columns of different length fail instead of
  // being welded in part. The pairs are only collected here, so a refusal leaves both surfaces
  // unchanged. The negated comparison refuses NaN as well.
  for (nq_snd *a = lastColumn(A), *b = B->first; a || b; a = a->nv, b = b->nv) {
    if (!a || !b || tol_dist < NQ_tol_dist || !(nq_v_dist(a->crd, b->crd, 3) <= tol_dist))
      return -1;
    edge.emplace_back(a, b);
  }
  std::vector<JointPoint> joint;
  for (const auto& [a, b] : edge) {
    // The kept edge lies on a side, and must stay tangent to it.
    const double reach = joint.size() == 0 ? 0.1 : joint.size() == 1 ? 0.5 : 10;
    // Both nodes go to their midpoint. The reach for the smoothing grows away from the kept edge:
    // at a tolerance of 0.001 it is 0.0001, 0.0005, then 0.01.
    joint.push_back({Vector(a->pu->crd), (Vector(a->crd) + Vector(b->crd)) / 2, Vector(b->nu->crd),
                     reach * tol_dist});
  }
  const auto moveJoint = [&] {
    for (size_t i = 0; i < edge.size(); ++i)
      for (nq_snd* node : {edge[i].first, edge[i].second}) store(joint[i].at, node->crd);
    nq_boxdel(A);
    nq_boxdel(B);
  };
  moveJoint();
  double sine, unused;
  // Measured after the weld, which stays even when the crease turns out too sharp to smooth.
  if (zs_msf_srf_joint_dev(A, B, 1, tol_ang, 0, &sine, &unused)) return 0;
  const auto standsStill = [](const JointPoint& p) {
    return distance(p.before, p.behind) < NQ_tol_dist;
  };
  if (sine > 10 * tol_ang || std::ranges::any_of(joint, standsStill)) return -2;
  zs_msf_move_to_chord(joint);
  moveJoint();
  return 1;
}

int zs_msf_tube_trim_to_pcrvs(zs_msf_header* header, int force, double v_keep, const nq_crvl* trims,
                              double tol_dist, double tol_ang, int type, const double* shape,
                              int mode, nq_srfl** out) {
  *out = nullptr;
  // 0 is also the side above v_keep; only the null list tells the two apart.
  if (!header || !header->filSrf) return 0;
  if (!trims || trims->n < header->filSrf->n) return TrimmedSections::kNoCrossing;
  const auto sizeOf = [](const nq_surface* srf) { return (lengthOf(srf) + widthOf(srf)) / 2; };
  double shortestSpan = 0;  // a thousandth of the whole
  for (const nq_srfs* member : members(header->filSrf)) shortestSpan += 0.001 * sizeOf(member->srf);

  const TrimRequest request{force, v_keep, tol_dist, tol_ang, {type, shape, mode}};
  krNQ::Owned<nq_srfl> all;
  const nq_crvs* trim = trims->first;
  int side = 0;
  for (nq_srfs* member : members(header->filSrf)) {
    // The surface's share of a thousand spans: for two surfaces of sizes 30 and 10, shortestSpan
    // is 0.04 and the limits are about 750 and 250.
    const int spanLimit =
        shortestSpan > NQ_tol_dist ? int(sizeOf(member->srf) / shortestSpan) : header->fit_u_max;
    OwnedSurface srf;
    const int own = zs_msf_tube_trim_srf(header, request, member->srf, trim->crv, spanLimit, srf);
    if (own < 0) return own;
    if (all && own != side) return kMixedSides;
    side = own;
    if (all)
      nq_srfl_app_srf(all, srf.release());
    else
      all.reset(nq_bld_srfl(srf.release()));
    trim = trim->next;
  }
  // The results are not used, so a joint that is too wide or too sharp does not fail the trim. The
  // last surface is joined to its next as well, which relies on the list being a ring.
  for (nq_srfs* member : members(all))
    zs_msf_tube_join_ends(member->srf, member->next->srf, tol_dist, tol_ang);
  *out = all.release();
  return side;
}
