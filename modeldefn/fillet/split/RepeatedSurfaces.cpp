/*
 * Gives rail pieces that repeat the surface of the piece before a duplicate entry of their own,
 * and later takes these entries away again. In both directions the pieces are changed first and
 * the sections then read their entry back from the rail.
 */
#include "modeldefn/fillet/split/RepeatedSurfaces.h"

#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/RailEval.h"

using namespace msf;

namespace {

void takeEntriesFromRail(zs_msf_header* header) {
  if (!header->xsections) return;
  for (zs_msf_xsection* x : *header->xsections)
    if (const auto rail = x->srf0 ? railFrameAt(header, 0, x->u) : std::nullopt)
      x->srf0 = rail->piece->srf_entry;
}

}  // namespace

int zs_msf_dup_repeated_rail_srfs(zs_msf_header* header) {
  if (header->rail_mode == kCentreRail || header->fillet_kind == kPlain ||
      header->fillet_kind == kProfile || !header->freeRail)
    return 0;
  int made = 0;
  for (zs_msf_freeRail_piece* piece : header->freeRail->pieces(0)) {
    const zs_msf_multiSrf_srf* entry = piece->srf_entry;
    // The piece before may already have its duplicate, so three pieces on entry A become A, A', A:
    // one duplicate makes both joints show.
    if (piece == header->freeRail->first0 || entry != piece->prev->srf_entry) continue;
    zs_msf_add_srf_to_multiSrf(header, entry->srf, 0, kDuplicate, entry->flip);
    piece->srf_entry = header->multiSrf[0]->last();
    ++made;
  }
  if (made) takeEntriesFromRail(header);
  return made;
}

void zs_msf_undup_rail_srfs(zs_msf_header* header) {
  zs_msf_multiSrf* side = header->multiSrf[0];
  const auto hasDuplicates = [&] {
    return side && side->first && side->last()->owned == kDuplicate;
  };
  if (!hasDuplicates() || !header->freeRail) return;
  // Going forward, the piece before already has its real entry back.
  for (zs_msf_freeRail_piece* piece : header->freeRail->pieces(0))
    if (piece->srf_entry->owned == kDuplicate) piece->srf_entry = piece->prev->srf_entry;
  takeEntriesFromRail(header);
  // Duplicates were appended, so they are deleted from the end, and only once no piece or section
  // refers to them.
  while (hasDuplicates()) {
    zs_msf_multiSrf_srf* duplicate = side->last();
    zs_msf_multiSrf_srf_dbl(side, &duplicate);
  }
}
