// Rails are only laid out anew, never bent: splines keep their points, and their parameters are
// mapped linearly between pairs of points that belong together. Finding a partner is one search on
// the other rail.

#include "modeldefn/fillet/rails/FreeRailSync.h"

#include <utility>
#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "nq/nq_curve.h"

using msf::railPointAt;
using msf::rangeOf;
using nqv::domainOf;
using nqv::Interval;
using nqv::Triple;

namespace {

constexpr int kNearestPoint = 1;    // a rule
constexpr int kClosedSamples = 16;  // pairs round closed rails

double intervalSum(const zs_msf_freeRail* rail, int side) {
  double sum = 0;
  for (const zs_msf_freeRail_piece* piece : rail->pieces(side))
    sum += domainOf(piece->uv_crv).length();
  return sum;
}

// The pieces keep their proportions.
void layOut(zs_msf_freeRail* rail, int side, Interval range) {
  const double scale = range.length() / intervalSum(rail, side);
  double start = range.t0;
  for (zs_msf_freeRail_piece* piece : rail->pieces(side)) {
    const bool last = piece->next == rail->first(side);
    const double end = last ? range.t1 : start + scale * domainOf(piece->uv_crv).length();
    nq_crv_chv_ln(piece->uv_crv, start, end);
    start = end;
  }
}

bool hasPieces(const zs_msf_header* header, int side) {
  return header->freeRail && header->freeRail->first(side);
}

// A parameter of a rail: inside a piece, or at its start or end.
struct Place {
  zs_msf_freeRail_piece* piece = nullptr;
  bool atStart = false, atEnd = false;
};
Place placeOf(const zs_msf_header* header, int side, double u) {
  if (!header->freeRail) return {};
  for (zs_msf_freeRail_piece* piece : header->freeRail->pieces(side)) {
    const Interval domain = domainOf(piece->uv_crv);
    if (domain.t0 - NQ_tol_knot < u && u < domain.t1 + NQ_tol_knot)
      return {piece, u<domain.t0 + NQ_tol_knot, u> domain.t1 - NQ_tol_knot};
  }
  return {};
}

// The new part before t; the curve keeps the rest. Null when t is not inside.
nq_curve* cutOffBefore(nq_curve* crv, double t) {
  nq_curve* before = nq_crv_div(t, crv);
  return before == crv ? nullptr : before;
}

struct Partner {
  double u, distance;
};
// The partner on the other side of this side's point at u.
std::optional<Partner> partnerOf(const zs_msf_header* header, int side, double u, int rule) {
  const auto at = railPointAt(header, side, u);
  if (!at) return std::nullopt;
  const Triple point(at->P), tangent(at->dP);
  Partner partner;
  if (!zs_msf_freeRail_close_pt(header, !side, point, rule == kNearestPoint ? nullptr : tangent.xyz,
                                &partner.u, &partner.distance))
    return std::nullopt;
  return partner;
}

// The parameters of both sides that are to meet at one end, if only one side reaches further.
struct EndPair {
  double side0, side1;
};
std::optional<EndPair> unevenEnd(const zs_msf_header* header, double u, int rule) {
  const auto on1 = partnerOf(header, 0, u, rule), on0 = partnerOf(header, 1, u, rule);
  if (on0.has_value() == on1.has_value()) return std::nullopt;
  return on1 ? EndPair{u, on1->u} : EndPair{on0->u, u};
}

// The image of a range under the rising linear map that takes `from` to `to`.
std::optional<Interval> mapped(Interval range, Interval from, Interval to) {
  if (!(std::abs(from.length()) >= NQ_tol_mach10)) return std::nullopt;
  const auto map = [&](double t) { return to.at((t - from.t0) / from.length()); };
  const Interval image{map(range.t0), map(range.t1)};
  if (!(image.length() > NQ_tol_knot) || !std::isfinite(image.length())) return std::nullopt;
  return image;
}

std::optional<Interval> mappedByTable(Interval span, const nq_cpl* table) {
  for (const nq_cpt* row = table->first; row && row->next; row = row->next) {
    const Interval present{row->crd[1], row->next->crd[1]};
    if (present.t0 - NQ_tol_knot < span.t0 && span.t1 < present.t1 + NQ_tol_knot)
      return mapped(span, present, {row->crd[0], row->next->crd[0]});
  }
  return std::nullopt;
}

bool rises(const nq_cpl* table) {
  for (const nq_cpt* row = table->first; row && row->next; row = row->next)
    for (int column : {0, 1})
      if (!(row->next->crd[column] >= row->crd[column] + NQ_tol_knot)) return false;
  return true;
}

}  // namespace

Interval msf::rangeOf(const zs_msf_freeRail* rail, int side) {
  return {domainOf(rail->first(side)->uv_crv).t0, domainOf(rail->first(side)->prev->uv_crv).t1};
}

void msf::layOutFromZero(zs_msf_freeRail* rail) {
  rail->u0 = 0;
  rail->u1 = intervalSum(rail, 0);
  for (int side : {0, 1})
    if (rail->first(side)) layOut(rail, side, {rail->u0, rail->u1});
}

bool msf::meetRangeOfSide1(zs_msf_header* header, Interval range) {
  zs_msf_freeRail* rail = header->freeRail;
  const int ends = header->extended_ends;
  const Interval domain{
      includesStart(ends) ? std::min(rail->u0, range.t0) : std::max(rail->u0, range.t0),
      includesEnd(ends) ? std::max(rail->u1, range.t1) : std::min(rail->u1, range.t1)};
  if (!(domain.length() > NQ_tol_knot)) return false;
  rail->u0 = domain.t0;
  rail->u1 = domain.t1;
  return true;
}

void zs_msf_freeRail_sync(zs_msf_header* header) {
  if (!hasPieces(header, 0)) return;
  zs_msf_freeRail* rail = header->freeRail;
  msf::layOutFromZero(rail);
  if (!hasPieces(header, 1)) return;

  const bool closed = zs_msf_freeRail_q_closed(header, 0);
  if (closed != bool(zs_msf_freeRail_q_closed(header, 1))) return;
  const auto [sideOpt, closedRule, matchEnds, openRule] = rail->ff_opt;
  if (closed) zs_msf_freeRail_match_closed_starts(header, sideOpt, closedRule);
  if (zs_msf_freeRail_q_opposed(header)) zs_msf_freeRail_reverse(header, 1);
  if (closed)
    zs_msf_freeRail_map_by_samples(header, rail->u0, rail->u1, kClosedSamples, sideOpt, closedRule);
  else if (matchEnds == 1)
    zs_msf_freeRail_match_open_ends(header, openRule);
}

// Turned round, side 1 must be both nearer to side 0 and more nearly parallel.
int zs_msf_freeRail_q_opposed(const zs_msf_header* header) {
  if (!header->freeRail) return 0;
  constexpr int kSteps = 5;
  const Interval range{header->freeRail->u0, header->freeRail->u1};
  double distanceGain = 0, directionGain = 0;
  for (int j = 0; j <= kSteps; ++j) {
    const double fraction = double(j) / kSteps;
    const auto own = railPointAt(header, 0, range.at(fraction));
    const auto same = railPointAt(header, 1, range.at(fraction));
    const auto turned = railPointAt(header, 1, range.at(1 - fraction));
    if (!own || !same || !turned) continue;
    distanceGain += nqv::distance(own->P, same->P) - nqv::distance(own->P, turned->P);
    directionGain -= nqv::unit(own->dP) * (nqv::unit(turned->dP) + nqv::unit(same->dP));
  }
  return distanceGain > 0 && directionGain > 0;
}

void zs_msf_freeRail_reverse(zs_msf_header* header, int side) {
  if (!hasPieces(header, side)) return;
  zs_msf_freeRail* rail = header->freeRail;
  for (zs_msf_freeRail_piece* piece : rail->pieces(side)) {
    std::swap(piece->next, piece->prev);
    nq_crv_rev_dir(piece->uv_crv);
  }
  rail->first(side) = rail->first(side)->next;
  layOut(rail, side, {rail->u0, rail->u1});
}

int zs_msf_freeRail_map_linear(zs_msf_header* header, int side, double a0, double b0, double a1,
                               double b1, double* r0, double* r1) {
  if (!hasPieces(header, side)) return -1;
  const auto range = mapped(rangeOf(header->freeRail, side), {a0, a1}, {b0, b1});
  if (!range) return -1;
  layOut(header->freeRail, side, *range);
  *r0 = range->t0;
  *r1 = range->t1;
  return 0;
}

int zs_msf_freeRail_break_at(zs_msf_header* header, int side, double t) {
  const Place place = placeOf(header, side, t);
  if (!place.piece) return -1;
  if (place.atStart || place.atEnd) return 0;
  const krNQ::OwnedCurve before(cutOffBefore(place.piece->uv_crv, t));
  if (!before) return -1;
  const krNQ::OwnedCurve behind(place.piece->uv_crv);
  place.piece->uv_crv = nq_crv_combine(before, behind);
  return 1;
}

int zs_msf_bs_map_by_table(nq_curve* crv, nq_spline* span, const nq_cpl* table) {
  const auto range = table ? mappedByTable(domainOf(span), table) : std::nullopt;
  if (!range) return -1;
  nq_set_form_crv_invalid(crv);
  return nq_bs_chv_ln(span, range->t0, range->t1);
}

bool msf::mapRailByTable(zs_msf_header* header, int side, const nq_cpl* table) {
  if (!hasPieces(header, side) || !table || !rises(table)) return false;
  for (const nq_cpt* row = table->first; row; row = row->next)
    if (zs_msf_freeRail_break_at(header, side, row->crd[1]) < 0) return false;
  std::vector<std::pair<nq_spline*, Interval>> changes;
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side))
    for (nq_spline* span : nqi::Ring(piece->uv_crv->first)) {
      auto range = mappedByTable(domainOf(span), table);
      if (!range) return false;
      if (!changes.empty()) range->t0 = changes.back().second.t1;  // no gaps by rounding
      changes.emplace_back(span, *range);
    }
  for (const auto& [span, range] : changes) nq_bs_chv_ln(span, range.t0, range.t1);
  return true;
}

int zs_msf_freeRail_split_piece(zs_msf_header* header, int side, zs_msf_freeRail_piece* piece,
                                double u) {
  nq_curve* before = header->freeRail && piece ? cutOffBefore(piece->uv_crv, u) : nullptr;
  if (!before) return -1;
  auto* behind = new zs_msf_freeRail_piece;
  behind->srf_entry = piece->srf_entry;
  behind->uv_crv = std::exchange(piece->uv_crv, before);
  nqi::link(behind, piece->next, piece);
  ++header->freeRail->count(side);
  return 0;
}

int zs_msf_freeRail_set_start(zs_msf_header* header, int side, double u) {
  const Place place = placeOf(header, side, u);
  if (!place.piece) return -1;
  if (!place.atStart && !place.atEnd && zs_msf_freeRail_split_piece(header, side, place.piece, u))
    return -1;
  zs_msf_freeRail* rail = header->freeRail;
  rail->first(side) = place.atStart ? place.piece : place.piece->next;
  layOut(rail, side, {rail->u0, rail->u1});
  return 0;
}

int zs_msf_freeRail_find_start_pair(const zs_msf_header* header, int side, int rule, int k,
                                    int perPiece, double* us, double* ut) {
  *us = *ut = -1;
  if (!header->freeRail) return 0;
  std::optional<Partner> best;
  const auto search = [&](Interval range) {
    for (int i = 0; i < k; ++i) {
      const double u = range.at(double(i) / k);
      const auto partner = partnerOf(header, side, u, rule);
      if (!partner || (best && partner->distance >= best->distance)) continue;
      best = partner;
      *us = u;
      *ut = partner->u;
    }
  };
  if (!perPiece)
    search({header->freeRail->u0, header->freeRail->u1});
  else
    for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side))
      search(domainOf(piece->uv_crv));
  return best.has_value();
}

int zs_msf_freeRail_match_closed_starts(zs_msf_header* header, int sideOpt, int rule) {
  if (!sideOpt || !zs_msf_freeRail_q_closed(header, 0) || !zs_msf_freeRail_q_closed(header, 1))
    return 0;
  const int side = sideOpt == 2;
  double us, ut;
  if (!zs_msf_freeRail_find_start_pair(header, side, rule, 1, 0, &us, &ut) &&
      !zs_msf_freeRail_find_start_pair(header, side, rule, 1, 1, &us, &ut) &&
      !zs_msf_freeRail_find_start_pair(header, side, rule, 2, 1, &us, &ut))
    return -1;
  zs_msf_freeRail_set_start(header, side, us);
  zs_msf_freeRail_set_start(header, !side, ut);
  return 1;
}

int zs_msf_freeRail_map_by_samples(zs_msf_header* header, double ua, double ub, int n, int sideOpt,
                                   int rule) {
  if (n < 2) return 0;
  const int sampled = sideOpt != 1;
  const krNQ::Owned<nq_cpl> table(nq_bld_cpl(nullptr, nullptr, 0, 2));
  for (int j = 0; j <= n; ++j) {
    const double u = Interval{ua, ub}.at(double(j) / n);
    const auto partner = j == 0 || j == n ? Partner{u, 0} : partnerOf(header, sampled, u, rule);
    if (!partner) return -1;
    const double row[] = {u, partner->u};
    nq_cpl_app_pt(table, row);
  }
  return msf::mapRailByTable(header, !sampled, table) ? 0 : -1;
}

int zs_msf_freeRail_match_open_ends(zs_msf_header* header, int rule) {
  if (!hasPieces(header, 0) || !hasPieces(header, 1)) return 0;
  zs_msf_freeRail* rail = header->freeRail;
  const bool longStart = msf::includesStart(header->extended_ends);
  const bool longEnd = msf::includesEnd(header->extended_ends);
  const auto unevenStart = longStart ? std::nullopt : unevenEnd(header, rail->u0, rule);
  const auto unevenFinish = longEnd ? std::nullopt : unevenEnd(header, rail->u1, rule);
  if (!unevenStart && !unevenFinish) return 0;

  const EndPair start = unevenStart.value_or(EndPair{rail->u0, rail->u0});
  const EndPair end = unevenFinish.value_or(EndPair{rail->u1, rail->u1});
  const auto range = mapped(rangeOf(rail, 1), {start.side1, end.side1}, {start.side0, end.side0});
  if (!range || !msf::meetRangeOfSide1(header, *range)) return -1;
  layOut(rail, 1, *range);
  return 1;
}
