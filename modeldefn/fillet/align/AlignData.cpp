/*
 * Decides from a fillet's two trim chains and the requested codes whether there is anything to
 * align, which codes take effect and which range of u is kept. Where an end that isn't aligned has
 * one chain running beyond the other, it also cuts a patch from the old fillet and adds the
 * patch's edge to the shorter chain, so the caller's chains change too.
 */
#include "modeldefn/fillet/align/AlignData.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

Interval chainRange(const nq_crvl* chain) {
  return {domainOf(chain->first->crv).t0, domainOf(chain->first->prev->crv).t1};
}

// The range from the first place where either chain changes its surface to the last.
std::optional<Interval> zs_msf_trim_chain_srf_change_u(const OwnedCurveList (&chains)[2]) {
  std::optional<Interval> changes;
  for (const nq_crvl* chain : chains)
    for (const nq_crvs* member : members(chain)) {
      // The tag is the place of the curve's surface in its side. The step from the ring's last
      // curve to its first doesn't count.
      if (member->next == chain->first || member->crv->first->tag == member->next->crv->first->tag)
        continue;
      const double u = domainOf(member->crv).t1;
      changes =
          changes ? Interval{std::min(changes->t0, u), std::max(changes->t1, u)} : Interval{u, u};
    }
  return changes;
}

// Whether the patch's normal is opposite to that of the side where the two meet.
int zs_msf_align_patch_flip(const zs_msf_header* source, int side, const nq_surface* patch,
                            double u) {
  Triple P, N;
  zs_msf_multiSrf_srf* entry;
  double uv[2];
  const double tol = source->dist_tol;
  if (nq_eval2_0normal(u, surfaceDomainOf(patch).v.at(side), patch, 1, P, N) != 0 ||
      !zs_msf_pt_to_multiSrf(source, side, P, tol, 10 * tol, 0, &entry, uv))
    return 0;
  // Without a normal the product is zero, so the patch stays unflipped.
  return orientedNormal(entry, uv).value_or(Vector()) * Vector(N.xyz) < 0;
}

// Adds a patch to the side that stops short at that end.
void addPatch(const zs_msf_header* source, const OwnedCurveList (&chains)[2], int end,
              AlignPlan& plan) {
  const double ends[] = {chainRange(chains[0]).at(end), chainRange(chains[1]).at(end)};
  if (std::abs(ends[0] - ends[1]) <= NQ_tol_knot) return;
  // The side that starts later or ends earlier is short: with starts at 0 and 3, side 1 gets a
  // patch over u from 0 to 3.
  const int side = end ? ends[1] < ends[0] : ends[1] > ends[0];
  const nq_surface* fillet = (end ? source->filSrf->first->prev : source->filSrf->first)->srf;
  const Interval v = surfaceDomainOf(fillet).v;
  const double lo[] = {std::min(ends[0], ends[1]), side ? v.middle() : v.t0};
  const double hi[] = {std::max(ends[0], ends[1]), side ? v.t1 : v.middle()};
  EndPatch& patch = plan.patches[2 * end + side];
  patch.srf.reset(nq_srf_sub_uvbox(lo, hi, fillet));
  if (!patch.srf) return;
  patch.flip = zs_msf_align_patch_flip(source, side, patch.srf, ends[side]);

  // Patches are numbered on from the side's own surfaces: with three of these, the start's patch
  // is 3 and the end's 4. So the start must be handled first.
  const int place = source->multiSrf[side]->count + (plan.data.idx[side] >= 0);
  plan.data.idx[2 * end + side] = place;
  nq_curve* edge = edgeLine(patch.srf, side);
  edge->first->tag = place;
  nq_crvl_app_crv(chains[side], edge);
  // The curve was appended as the ring's last, and a start patch has to come first.
  if (!end) chains[side]->first = chains[side]->first->prev;
}

}  // namespace

AlignPlan zs_msf_eAlign_align_data(const zs_msf_header* source, const OwnedCurveList (&chains)[2],
                                   const AlignCodes& codes) {
  // Read before addPatch lengthens the chains, as a patch's curve would count as another change of
  // surface.
  const Interval a = chainRange(chains[0]), b = chainRange(chains[1]);
  const Interval common{std::max(a.t0, b.t0), std::min(a.t1, b.t1)};
  const auto changes = zs_msf_trim_chain_srf_change_u(chains);
  const bool start = codes[kAtStart] != kUnaligned, end = codes[kAtEnd] != kUnaligned;

  AlignPlan plan;
  plan.codes = codes;
  // Without a change of surface there are no edges to follow. The codes 0, 1, 0 then leave nothing
  // to align.
  if (!changes && followsEdges(codes[kAlong])) plan.codes[kAlong] = kByChord;
  plan.nothingToAlign = !start && !end && !followsEdges(plan.codes[kAlong]);
  if (plan.nothingToAlign) return plan;
  if (!start && includesStart(source->extended_ends)) addPatch(source, chains, 0, plan);
  if (!end && includesEnd(source->extended_ends)) addPatch(source, chains, 1, plan);
  if (codes[kAlong] != kUnaligned) return plan;

  // An aligned end takes a tenth of the fillet, or half the way to the first change of surface.
  const Interval kept = changes
                            ? Interval{(common.t0 + changes->t0) / 2, (changes->t1 + common.t1) / 2}
                            : Interval{common.at(0.1), common.at(0.9)};
  // With both chains from 0 to 10 and both ends aligned, 1 to 9 is kept, or 2 to 8 if the surface
  // changes at 4 and 6.
  plan.data.align_flag = 1;
  plan.data.range_b[0] = start ? kept.t0 : std::min(a.t0, b.t0);
  plan.data.range_b[1] = end ? kept.t1 : std::max(a.t1, b.t1);
  return plan;
}

}  // namespace msf
