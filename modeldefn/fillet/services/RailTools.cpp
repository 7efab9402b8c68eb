/*
 * Serves rails that cross several surfaces. One function walks the rail's joints and makes the
 * surface normals agree, building on the flips settled at earlier joints. The other finds from the
 * fillet's sections where one side touches an object, and cuts the rail to those stretches. It
 * takes the sections in list order, which has to follow u.
 */
#include "modeldefn/fillet/services/RailTools.h"

#include <vector>

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"

using namespace msf;

namespace {

// Runs of successive sections on the object, from first u to last; a lone section gives a run of
// length 0.
std::vector<Interval> stretchesOn(const zs_msf_header* header, const nq_ob* object, int side) {
  std::vector<Interval> stretches;
  bool wasOn = false;
  for (const zs_msf_xsection* x : *header->xsections) {
    const bool on = x->srf(side) && x->srf(side)->srf == object;
    if (on && !wasOn) stretches.push_back({x->u, x->u});
    if (on) stretches.back().t1 = x->u;
    wasOn = on;
  }
  return stretches;
}

}  // namespace

int zs_msf_flip_array_1rail(nq_ob* const* srfs, int* flips, int n, const int* order,
                            const nq_curve* const* pcrvs) {
  const auto normalAt = [&](int k, int end) -> std::optional<Vector> {
    double uv[3] = {};
    if (order[k] < 0 || nq_eval1_0(domainOf(pcrvs[k]).at(end), pcrvs[k], uv) != 0) return {};
    zs_msf_multiSrf_srf entry;
    entry.srf = srfs[order[k]];
    entry.flip = flips[order[k]];
    return orientedNormal(&entry, uv);
  };
  for (int k = 1; k < n; ++k) {
    const auto before = normalAt(k - 1, 1), behind = normalAt(k, 0);
    if (!before || !behind) return -1;
    // Toggled in place because the next joint reads it. Normals at right angles leave the flip
    // alone.
    if (*before * *behind < 0) flips[order[k]] = !flips[order[k]];
  }
  return 0;
}

nq_spline* zs_msf_trim_rail3d_to_obj(const zs_msf_header* header, const nq_ob* object, int side,
                                     const nq_spline* rail) {
  if (!header || !header->xsections || !rail || (side != 0 && side != 1)) return nullptr;
  const std::vector<Interval> stretches = stretchesOn(header, object, side);
  const double margin = 0.05 * domainOf(rail).length();
  nq_spline *first = nullptr, *last = nullptr;
  for (size_t k = 0; k < stretches.size(); ++k) {
    const Interval own = stretches[k];
    Interval part{own.t0 - margin, own.t1 + margin};
    // Neighbours stop halfway between their stretches instead of overlapping. On a rail of length
    // 100, a stretch [0, 4] would go on to 9, but ends at 8 when the next starts at 12.
    if (k > 0) part.t0 = std::max(part.t0, (stretches[k - 1].t1 + own.t0) / 2);
    if (k + 1 < stretches.size()) part.t1 = std::min(part.t1, (own.t1 + stretches[k + 1].t0) / 2);
    nq_spline* piece = nq_bs_trim(part.t0, part.t1, rail);
    if (!piece) continue;
    piece->next = nullptr;
    piece->prev = last;
    last = (last ? last->next : first) = piece;
  }
  return first;
}
