/*
 * Reparametrises side 1 of two free rails so that given pairs of parameters come to share one u.
 * Two point tables become pairs, the pairs a table of wanted and present parameters over the whole
 * rail, and mapRailByTable applies it. Syncing first makes the domain that of side 0; mapping
 * alone leaves the domain and reports the new range of side 1.
 */
#include "modeldefn/fillet/rails/PairedRails.h"

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

// Neighbours must be a knot tolerance apart on both sides, or a stretch between them would have no
// usable length. One pair alone passes.
bool rise(std::span<const UPair> pairs) {
  for (size_t j = 1; j < pairs.size(); ++j)
    if (!(pairs[j].side0 >= pairs[j - 1].side0 + NQ_tol_knot &&
          pairs[j].side1 >= pairs[j - 1].side1 + NQ_tol_knot))
      return false;
  return true;
}

// One pair gives a plain shift. Several are joined linearly: with (2, 0), (6, 2) and (10, 8) as
// side 0 and side 1, a parameter of 5 is halfway from 2 to 8 and gives 8. Outside the pairs the
// first or last stretch applies.
double partnerOf(double side1, std::span<const UPair> pairs) {
  if (pairs.size() == 1) return side1 + pairs[0].side0 - pairs[0].side1;
  size_t j = 0;
  while (j + 2 < pairs.size() && pairs[j + 1].side1 < side1) ++j;
  const double fraction = Interval{pairs[j].side1, pairs[j + 1].side1}.fractionOf(side1);
  return Interval{pairs[j].side0, pairs[j + 1].side0}.at(fraction);
}

// The rows of both tables as pairs; none unless both tables are there and equally long.
std::vector<UPair> pairsOf(const nq_cpl* A, const nq_cpl* B) {
  std::vector<UPair> pairs;
  if (!A || !B || A->n != B->n) return pairs;
  for (const nq_cpt *a = A->first, *b = B->first; a && b; a = a->next, b = b->next)
    pairs.push_back({a->crd[0], b->crd[0]});
  return pairs;
}

}  // namespace

std::optional<Interval> mapToPairs(zs_msf_header* header, std::span<const UPair> pairs) {
  if (!header || !header->freeRail || !header->freeRail->first1 || pairs.empty() || !rise(pairs))
    return std::nullopt;
  const Interval range = rangeOf(header->freeRail, 1);
  const krNQ::Owned<nq_cpl> table(nq_bld_cpl(nullptr, nullptr, 0, 2));
  const auto addRow = [&](double present) {
    const double row[] = {partnerOf(present, pairs), present};
    nq_cpl_app_pt(table, row);
  };
  // A row next to an end would cut off a sliver that no map can hold.
  const double margin = 1000 * NQ_tol_knot;
  // The ends are always rows, whatever the pairs cover, because the table has to span the rail.
  addRow(range.t0);
  for (const UPair& pair : pairs)
    if (pair.side1 > range.t0 + margin && pair.side1 < range.t1 - margin) addRow(pair.side1);
  addRow(range.t1);
  if (!mapRailByTable(header, 1, table)) return std::nullopt;
  return rangeOf(header->freeRail, 1);
}

bool syncToPairs(zs_msf_header* header, std::span<const UPair> pairs) {
  zs_msf_freeRail* rail = header ? header->freeRail : nullptr;
  if (!rail || !rail->first0) return false;
  rail->u0 = rangeOf(rail, 0).t0;
  rail->u1 = rangeOf(rail, 0).t1;
  return mapToPairs(header, pairs).has_value();
}

}  // namespace msf

// Tables that are absent or differ in length give no pairs, and mapToPairs refuses an empty list.
int zs_msf_freeRail_sync_to_uPairs(zs_msf_header* header, const nq_cpl* A, const nq_cpl* B) {
  return msf::syncToPairs(header, msf::pairsOf(A, B)) ? 0 : -1;
}

int zs_msf_freeRail_map_to_uPairs(zs_msf_header* header, const nq_cpl* A, const nq_cpl* B,
                                  double* start, double* end) {
  const auto range = msf::mapToPairs(header, msf::pairsOf(A, B));
  *start = range ? range->t0 : 0;
  *end = range ? range->t1 : 0;
  return range ? 0 : -1;
}
