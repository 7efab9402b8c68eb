/*
 * Reads from the sections what a fit has to know beforehand: normals, turning, degrees, and where
 * a span can be split. Some estimates walk the header's ring of sections, the others work on
 * arrays of section vectors with their rising parameters. Splitting builds on two of the helpers
 * here: the nearest section turns parameters into indices, and the turn angles weigh the sections
 * between them.
 */
#include "modeldefn/fillet/fit/FitEstimates.h"

#include "modeldefn/fillet/fit/EndTangents.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_vector.h"

using msf::sectionsOf;
using nqv::makeUnit;
using nqv::Vector;

std::vector<const zs_msf_xsection*> msf::sectionsOf(const zs_msf_header* header, int first,
                                                    int last) {
  std::vector<const zs_msf_xsection*> picked;
  int i = 0;
  if (header->xsections)
    for (const zs_msf_xsection* x : *header->xsections) {
      if (first <= i && i <= last) picked.push_back(x);
      ++i;
    }
  return picked;
}

std::array<std::optional<Vector>, 2> zs_msf_fit_est_side_nrm(const msf::FitSections& sections,
                                                             int i) {
  // A contact with less of the whole section's motion moves by rounding alone.
  constexpr double kLeastShare = 1e-6;
  double motion[2][3 * msf::kMostSectionPoints];  // as seen from before and from behind
  // Without second derivatives the motion comes back with unit length over the whole section,
  // which is what the least share is measured against. If either direction fails, neither side
  // gets a normal.
  for (int dir : {0, 1})
    if (zs_msf_fit_end_deriv(sections.nd, 0, sections.size(), i, dir, 1, sections.vectors.data(),
                             sections.u.data(), motion[dir], nullptr) != 0)
      return {};
  const auto normalAt = [&](const msf::Probe& probe) -> std::optional<Vector> {
    const Vector across = nqv::unit(probe.across(sections.vectors[i]));
    Vector sum;
    for (const double* D : motion) {
      Vector normal = cross(probe.point(D), across);
      if (!makeUnit(normal, kLeastShare)) return std::nullopt;
      sum += normal;
    }
    // The sum of two unit normals halves the angle between them; opposite ones cancel and give
    // nothing.
    return makeUnit(sum) ? std::optional(sum) : std::nullopt;
  };
  return {normalAt(sections.probes[0]), normalAt(sections.probes[1])};
}

int zs_msf_fit_turning_spans(const zs_msf_header* header, double* L0, double* L1) {
  double lengths[2] = {}, turning = 0;
  const zs_msf_xsection* first = header->xsections ? header->xsections->first : nullptr;
  for (int side : {0, 1}) {
    Vector before;
    for (const zs_msf_xsection* x : nqi::Ring(first)) {
      if (x == first) continue;
      // The index of the last control point comes from the second section and is used for all, so
      // the sections must have the same degree.
      const int contact = side ? first->next->deg : 0;
      Vector step = nqv::pointOf(x->ctl, contact) - nqv::pointOf(x->prev->ctl, contact);
      lengths[side] += step.length();
      makeUnit(step, 0);
      // Standing still counts as turning back.
      if (x->prev != first)
        turning += step == Vector() || before == Vector() ? std::numbers::pi
                                                          : nqv::radiansBetween(before, step);
      before = step;
    }
  }
  *L0 = lengths[0];
  *L1 = lengths[1];
  // Turns of 100 degrees in total are 1.745 radians, which gives 1 + 2 = 3 spans; straight
  // contacts give 1. A sum that isn't finite must not reach the cast, whose result would be
  // undefined.
  return std::isfinite(turning) ? 1 + int(turning / 0.7854) : 1;
}

int zs_msf_fit_deg_from_side_srfs(const zs_msf_header* header, int u_only, int i0, int i1) {
  int degree = 2;
  // The run ends before i1, unlike that of the iso test below, which includes it.
  for (const zs_msf_xsection* x : sectionsOf(header, i0, i1 - 1))
    for (int side : {0, 1})
      if (const nq_surface* srf = msf::surfaceOf(x->srf(side)))
        degree = std::max({degree, srf->degu, u_only ? 0 : srf->degv});
  return degree;
}

int zs_msf_fit_q_iso_side_srf(int flag, const zs_msf_header* header, int i0, int i1, double* v,
                              nq_surface** srf) {
  *v = 0;
  *srf = nullptr;
  if (!flag) return 0;
  const auto run = sectionsOf(header, i0, i1);
  if (run.empty() || !run[0]->srf0) return 0;
  // Each section is compared with the first one, not with its neighbour, so a slow drift in v
  // cannot add up unnoticed.
  for (const zs_msf_xsection* x : run)
    if (x->srf0 != run[0]->srf0 || std::abs(x->uv0[1] - run[0]->uv0[1]) > NQ_tol_knot) return 0;
  *v = run[0]->uv0[1];
  *srf = msf::surfaceOf(run[0]->srf0);
  return 1;
}

double zs_msf_fit_xse_dist(const double* a, const double* b, int nd) {
  return (nq_v_dist(a, b, 3) + nq_v_dist(a + nd - 3, b + nd - 3, 3)) / 2;
}

int zs_msf_fit_nearest_xse(double t, int first, int last, const double* u) {
  if (first > last) return 0;
  const double* above = std::lower_bound(u + first, u + last, t);
  // On a tie the lower section wins, and the second search goes back to the first of its equals.
  // With u = 0, 1, 1, 2 and t = 1.2, the first search finds 3 and the answer is 1.
  if (above > u + first && t - above[-1] <= std::abs(*above - t))
    above = std::lower_bound(u + first, above, above[-1]);
  return int(above - u);
}

double zs_msf_fit_turn_angle(int o, int i, const double* const* sections) {
  Vector in = Vector(sections[i] + o) - Vector(sections[i - 1] + o);
  Vector out = Vector(sections[i + 1] + o) - Vector(sections[i] + o);
  // A point that stands still has no direction and counts as no turn. Small turns read almost
  // true, 5 degrees as 4.99, but a right angle reads as 57.3.
  if (!makeUnit(in, NQ_tol_dist) || !makeUnit(out, NQ_tol_dist)) return 0;
  return nqv::sineBetween(in, out) / msf::kDegree;
}

int zs_msf_fit_split_xse(double t0, double t1, int first, int last, const double* u, int nd,
                         const double* const* sections, int m) {
  constexpr double kLeastTurn = 5;  // degrees; a straighter span is split in its middle
  const auto nearest = [&](double fraction) {
    return zs_msf_fit_nearest_xse(nqv::Interval{t0, t1}.at(fraction), first, last, u);
  };
  const int start = nearest(0), end = nearest(1);
  // Both parts must keep at least m steps between sections. From 0 to 40 with m = 3, even sections
  // allow 10 to 30. From 0 to 20 the quarter point 5 is below 6, so the range widens to 3 to 17.
  // From 0 to 5 it would be 3 to 2, which is refused.
  const int lo = nearest(0.25) < start + 2 * m ? start + m : nearest(0.25);
  const int hi = nearest(0.75) > end - 2 * m ? end - m : nearest(0.75);
  if (hi < lo) return -1;

  double totals[2] = {};
  // The sections at the span's own ends are left out, as their turns involve neighbours outside
  // it.
  for (int i = start + 1; i < end; ++i)
    for (int side : {0, 1}) totals[side] += zs_msf_fit_turn_angle(side * (nd - 3), i, sections);
  const int side = totals[1] >= totals[0];
  double turned = 0;
  for (int i = start + 1; i < end && totals[side] >= kLeastTurn; ++i) {
    turned += zs_msf_fit_turn_angle(side * (nd - 3), i, sections);
    // Half the turning may be done close to an end, so the place is still held within the allowed
    // range.
    if (turned > totals[side] / 2) return std::clamp(i, lo, hi);
  }
  return std::clamp(nearest(0.5), lo, hi);
}

int zs_msf_fit_ref_span(double t, std::span<const double> knots) {
  // A t on a knot belongs to the span before it: with the knots 1 and 2, t = 1 gives 0, 1.5 gives
  // 1 and 3 gives 2.
  return int(std::ranges::lower_bound(knots, t) - knots.begin());
}
