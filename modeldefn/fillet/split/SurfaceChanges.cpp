/*
 * Compares the side surfaces of neighbouring sections to find where a fillet passes from one to
 * the next, and has the exact place worked out between the two. A search object first alters the
 * header so that repeated rail surfaces or the cuts of a tube show as changes, and undoes its
 * duplicates when it ends. The results serve either as plain parameters or to insert sections
 * around each change, which stay in the header until the SplitSections object dies.
 */
#include "modeldefn/fillet/split/SurfaceChanges.h"

#include <optional>

#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/split/ContactLengths.h"
#include "modeldefn/fillet/split/RepeatedSurfaces.h"
#include "modeldefn/fillet/split/Transition.h"

namespace msf {
namespace {

enum Step { kSame, kOnOrOff, kOver };  // of a contact: onto or off the side, over to a neighbour

Step stepBehind(const zs_msf_xsection* x, int side) {
  const zs_msf_multiSrf_srf *from = x->srf(side), *to = x->next->srf(side);
  if (from == to) return kSame;
  if (!from || !to) return kOnOrOff;
  return from->owned == kEndPatch || to->owned == kEndPatch ? kSame : kOver;
}

struct Change {
  zs_msf_xsection* prev;  // the header's last section before it
  Transition transition;
};

// Makes the changes that the selector asks for show in the sections, as long as it lives.
class ChangeSearch {
 public:
  ChangeSearch(zs_msf_header* header, int selector) : m_header(header), m_selector(selector) {
    if (header->rail_mode != kFreeRails || !singleSided(header)) return;
    if (selector == 3) {
      zs_msf_dup_repeated_rail_srfs(header);
    } else if (header->fillet_kind == kTube && !header->tube_data->tangent()) {
      m_selector = m_contacts.emplace(header, selector).selector();
    }
  }
  // Does nothing when the last entry on side 0 is no duplicate, so it can run for every selector.
  ~ChangeSearch() { zs_msf_undup_rail_srfs(m_header); }

  // Finds the changes of surface. With `betweenSections`, a contact that leaves its side while the
  // other changes too makes a change without a transition.
  std::vector<Change> find(double tol, double min_len, bool betweenSections) {
    const ContactLengths lengths(m_header);
    const zs_msf_xsection_ring& ring = *m_header->xsections;
    std::vector<Change> changes;
    for (zs_msf_xsection* x : ring) {
      // The last section has none behind it to compare with. An abort keeps the changes found so
      // far.
      if (x == ring.last() || zs_msf_check_abort()) break;
      auto transition = transitionBehind(x, tol, betweenSections);
      // The distance is taken from the last change kept, not the last one seen. On an edge of 30
      // with min_len 10, changes at 12 and 18 leave only the one at 12, as 18 is just 6 behind it.
      const double before = changes.empty() ? ring.first->u : changes.back().transition.u;
      if (transition && lengths.shorterBetween(before, transition->u) > min_len &&
          lengths.shorterBetween(transition->u, ring.last()->u) > min_len)
        changes.push_back({x, std::move(*transition)});
    }
    return changes;
  }

 private:
  std::optional<Transition> transitionBehind(const zs_msf_xsection* x, double tol,
                                             bool betweenSections) {
    const auto step = [&](int side) {
      return watches(m_selector, side) ? stepBehind(x, side) : kSame;
    };
    if (betweenSections && (step(0) == kOnOrOff || step(1) == kOnOrOff)) {
      if (step(0) == kSame || step(1) == kSame) return std::nullopt;
      // Without sections of its own, this change ends the piece at x itself and the next piece
      // starts at x->next.
      return Transition{x->u, nullptr, nullptr};
    }
    if (step(0) != kOver && step(1) != kOver) return std::nullopt;
    return zs_msf_xse_srf_transition(m_header, m_selector, tol, x,
                                     m_contacts ? &*m_contacts : nullptr);
  }

  zs_msf_header* m_header;
  int m_selector;
  std::optional<TubeContacts> m_contacts;
};

}  // namespace

std::vector<double> surfaceChanges(zs_msf_header* header, int selector, double min_len) {
  std::vector<double> places;
  // The changes are returned by value, so they do not depend on the temporary search.
  for (const Change& change : ChangeSearch(header, selector).find(NQ_tol_dist, min_len, false))
    places.push_back(change.transition.u);
  return places;
}

SplitSections::SplitSections(zs_msf_header* header, int selector, double min_len)
    : m_header(header) {
  std::vector<const zs_msf_xsection*> ends;
  ChangeSearch search(header, selector);  // its end restores the inserted sections too
  // All changes are found before the first insertion, so the search walks an unaltered ring and
  // each `prev` is one of its original sections.
  for (Change& change : search.find(0.1 * header->dist_tol, min_len, true)) {
    zs_msf_xsection* end = insertBehind(change.prev, std::move(change.transition.before));
    insertBehind(end, std::move(change.transition.behind));
    ends.push_back(end);
  }
  setPieceEnds(ends);
}

SplitSections::SplitSections(zs_msf_header* header, const std::vector<double>& corners)
    : m_header(header) {
  std::vector<const zs_msf_xsection*> ends;
  for (double u : corners) {
    // Ends at the last section not beyond the corner; a section exactly at u is used as the
    // piece's end instead of adding a second one there.
    zs_msf_xsection* x = header->xsections->first;
    while (x != header->xsections->last() && x->next->u <= u) x = x->next;
    if (x->u < u) x = insertBehind(x, sectionAt(header, u));
    // The next piece starts this little behind the corner, so that the parameters still rise.
    insertBehind(x, sectionAt(header, u + 2 * NQ_tol_knot));
    ends.push_back(x);
  }
  setPieceEnds(ends);
}

zs_msf_xsection* SplitSections::insertBehind(zs_msf_xsection* after, OwnedSection x) {
  // A null section inserts nothing and gives back `after`, which then serves as the end of the
  // piece.
  return x ? m_inserted.emplace_back(zs_msf_add_xsection(m_header, x.release(), after)) : after;
}

void SplitSections::setPieceEnds(const std::vector<const zs_msf_xsection*>& sections) {
  const int last = m_header->xsections->count - 1;
  int i = 0, start = 0;
  for (const zs_msf_xsection* x : *m_header->xsections) {
    // Both the piece that ends here and the rest must have two sections. With six sections, an end
    // at index 2 gives the pieces 0-2 and 3-5, while an end at 0 or 4 is passed over and its
    // pieces stay together.
    if (i > start && i + 1 < last && std::ranges::count(sections, x)) {
      m_pieceEnds.push_back(i);
      start = i + 1;
    }
    ++i;
  }
  m_pieceEnds.push_back(last);
}

// Takes out just the sections inserted here, so the header must outlive this object.
SplitSections::~SplitSections() {
  for (zs_msf_xsection* x : m_inserted) {
    m_header->xsections->unlink(x);
    zs_msf_xsection_dbl(&x);
  }
}

}  // namespace msf
