// The ends are sought from the outside in. Then gaps are halved until the lines along the fillet
// are straight in them. Most sections would only confirm that, so one is spared if the gap around
// it foretells it by its sag, the distance of the middle section from the straight line.

#include "modeldefn/fillet/sections/SectionList.h"

#include <array>

#include "modeldefn/fillet/fit/FitSections.h"
#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/sections/SymmetricSection.h"
#include "nq/nq_curve.h"

using namespace msf;

namespace {

constexpr int kStepsInPiece = 12;        // of the rail, where a notch in the sides may be
constexpr int kGreatestDepth = 7;        // 255 sections in one of the first gaps
constexpr double kShortGap = 0.002;      // of the length: never too long for the fillet's width
constexpr double kLeastClipped = 0.001;  // of the rail

// The section at u. Where a side has a slight crease, a ball that leaves the one part may not touch
// the next yet. So the fillet may have none just there, and then it is the one right beside it,
// less than `most` away, if there are some on both sides.
OwnedSection sectionNear(zs_msf_header* header, double u, double most,
                         const zs_msf_xsection* before = nullptr,
                         const zs_msf_xsection* behind = nullptr) {
  OwnedSection x = sectionAt(header, u, before, behind);
  const double r = header->xsections->first->r;
  const double leap = std::max(header->dist_tol, r * std::sin(header->angle_tol));
  if (x || header->rail_mode != kCentreRail || !(leap < most)) return x;
  x = sectionAt(header, u - leap, before, behind);
  return x && sectionAt(header, u + leap, before, behind) ? std::move(x) : OwnedSection();
}

// ---- The ends

class EndSearch {
 public:
  EndSearch(zs_msf_header* header, zs_msf_multiSrf_srf* only0, zs_msf_multiSrf_srf* only1, int end)
      : m_header(header), m_only{only0, only1}, m_end(end) {}

  // Searches from u, the end of the rail, inwards as far as `inner`.
  OwnedSection run(double u, double inner) {
    OwnedSection x = at(u);
    if (!x) return outermost(u, inner, kStepsInPiece * pieces());
    if (!reachesBeyondRail()) return x;
    constexpr int kSteps = 10;
    const double step = (m_end ? 1 : -1) * chordAtEnd() / kSteps;
    for (int i = 0; i < kSteps; ++i, u += step) {
      OwnedSection next = at(u + step);
      if (!next) {
        next = outermost(u + step, u, 3);
        return next ? std::move(next) : std::move(x);
      }
      x = std::move(next);
    }
    return x;
  }

 private:
  OwnedSection at(double u, const zs_msf_xsection* nearby = nullptr) const {
    zs_msf_xsection* x;
    zs_msf_xse_calc_u(m_header, m_only[0], m_only[1], u, 0, 0,
                      m_header->rail_mode == kCentreRail ? nearby : nullptr, nullptr, &x);
    return OwnedSection(x);
  }

  // A chordal fillet's rail is that of a smaller ball, which may leave the sides sooner.
  bool reachesBeyondRail() const {
    return m_header->rail_mode == kCentreRail && zs_msf_is_chordType_chordal(m_header->chordType) &&
           !isRing(m_header);
  }
  int pieces() const { return m_header->cenRail ? m_header->cenRail->count : 1; }
  double chordAtEnd() const { return lawOr(m_header->chord, m_header->radius_law, m_end, {0, 1}); }

  // The first one from the outside in: in so many steps, and then by thirds of these.
  OwnedSection outermost(double failing, double inner, int steps) const {
    const ScopedValue strict(m_header->dist_tol, NQ_tol_dist);
    OwnedSection best;
    double step = inner - failing;
    do {
      step /= steps;
      // The last probe would be the best one again.
      for (int probes = best ? steps - 1 : steps; probes > 0; --probes, failing += step)
        if (OwnedSection x = at(failing + step, best.get())) {
          best = std::move(x);
          break;
        }
      steps = 3;
    } while (best && std::abs(step) >= NQ_tol_dist && std::isfinite(step));
    return best;
  }

  zs_msf_header* m_header;
  zs_msf_multiSrf_srf* m_only[2];
  int m_end;
};

bool hasSoundClip(const zs_msf_header* header) {
  const auto [lo, hi] = header->clip_range;
  return !header->clip || (std::isfinite(hi - lo) && lo < hi && lo < 1 && hi > 0);
}

// Clips a header with just its end sections. Beyond these a ring goes on, but only once round.
void clipEnds(zs_msf_header* header) {
  zs_msf_xsection* const ends[] = {header->xsections->first, header->xsections->last()};
  const Interval full{ends[0]->u, ends[1]->u};
  const bool ring = isRing(header);
  if (ring && header->clip_range[1] - header->clip_range[0] >= 1) return;
  for (int end : {0, 1}) {
    const double fraction = header->clip_range[end], cut = end ? 1 - fraction : fraction;
    if ((ring ? std::abs(cut) : cut) <= kLeastClipped) continue;
    const OwnedSection x = sectionNear(header, full.at(fraction), full.length());
    header->xsections->has_hole |= !x;
    if (!x) continue;
    x->next = x->prev = ends[!end];
    *ends[end] = *x;
  }
}

// Whether the end sections leave out more of the rail than a ball that rolls off a face near its
// ends, which takes a few radii however the boundary slants. A ring has no ends to roll off at.
bool missesMuchOfRail(const zs_msf_header* header) {
  if (header->rail_mode != kCentreRail) return false;
  const zs_msf_xsection *first = header->xsections->first, *last = header->xsections->last();
  const double length = railDomain(header).length(), missed = length - (last->u - first->u);
  const double size = std::max(first->r, last->r);
  return missed > (isRing(header) ? size : 0.2 * length + 8 * size);
}

// ---- Between the ends

enum class Gap { kFine, kTooWide, kUntestable };

// Whether m lies within tol of the segment from p to q.
Gap zs_msf_pt_seg_dev(const Vector& p, const Vector& q, const Vector& m, double tol) {
  if (distance(m, p) <= tol) return Gap::kFine;  // also where the point stands still
  const Vector segment = q - p;
  const double along = (m - p) * segment;
  if (!(along > 0 && along <= segment.length2())) return Gap::kUntestable;
  return across(m - p, unit(segment)).length() <= tol ? Gap::kFine : Gap::kTooWide;
}

// One vector for each of the lines along the fillet that have to be straight; unused ones are 0.
using Lines = std::array<Vector, 3>;

// The way from the segments between two sections to the one in the middle.
Lines sagOf(const Lines& a, const Lines& m, const Lines& b) {
  Lines sag;
  for (size_t i = 0; i < sag.size(); ++i) sag[i] = across(m[i] - a[i], unit(b[i] - a[i]));
  return sag;
}

// Halving a gap quarters its sag where the curvature is even. So the sag of a half is at most a
// quarter of its gap's, and of what the gap's own was off that rule.
double sagOfHalves(const Lines& sag, const Lines& parentSag) {
  double largest = 0;
  for (size_t i = 0; i < sag.size(); ++i)
    largest = std::max(largest, (sag[i].length() + distance(sag[i], parentSag[i] / 4)) / 4);
  return largest;
}

class Densifier {
 public:
  Densifier(zs_msf_header* header, double tol, int maxDepth)
      : m_header(header),
        m_sections(header->xsections),
        m_range{m_sections->first->u, m_sections->last()->u},
        m_tol(tol),
        m_maxDepth(std::min(maxDepth, kGreatestDepth)),
        m_cursor(m_sections->first) {
    const zs_msf_tube_data* tube = header->tube_data;
    if (header->fillet_kind == kTube && tube->tangent())
      m_tubeContact = Probe::onProfile(tube->tube_crv, tube->tube_w);
  }

  void run(int gaps) {
    const bool fresh = m_sections->count == 2;
    spread(fresh ? std::max(gaps, gapsThatRailsNeed()) : gaps);
    if (m_maxDepth > 1) {
      m_shortGap = kShortGap * zs_msf_xse_total_len(m_header);
      forEachGap([&](zs_msf_xsection* x) { zs_msf_xse_bisect(x, 0, nullptr); });
    }
    if (!fresh) return;
    evenOut();
    visitEveryPiece();
    visitEveryProfile();
  }

 private:
  bool rolls() const { return m_header->rail_mode == kCentreRail; }
  bool hasTwoRails() const {
    return zs_msf_q_ff_or_profile(m_header) && m_header->freeRail->count1 > 0;
  }

  // Gaps that `work` makes are not visited.
  template <class Work>
  void forEachGap(Work work) {
    const zs_msf_xsection* last = m_sections->last();
    for (zs_msf_xsection* x = m_sections->first; x != last && !zs_msf_check_abort();) {
      zs_msf_xsection* next = x->next;
      work(x);
      x = next;
    }
  }

  // The section before u, which lies inside the range. Quick for rising u.
  zs_msf_xsection* before(double u) {
    if (u < m_cursor->u) m_cursor = m_sections->first;
    while (m_cursor->next->u <= u) m_cursor = m_cursor->next;
    return m_cursor;
  }

  void insertAt(double u) {
    if (!(u > m_range.t0 && u < m_range.t1)) return;
    zs_msf_xsection* lower = before(u);
    if (std::min(u - lower->u, lower->next->u - u) <= NQ_tol_knot) return;
    const bool marches = m_header->fillet_kind == kPanelGap;
    if (OwnedSection x = sectionAt(m_header, u, marches ? lower : nullptr))
      zs_msf_add_xsection(m_header, x.release(), lower);
  }

  void divide(Interval range, int gaps) {
    for (int j = 1; j < gaps; ++j) insertAt(range.at(double(j) / gaps));
  }

  int gapsThatRailsNeed() const {
    int gaps = 0;
    const zs_msf_panelGap_data* gap = m_header->panelGap_data;
    if (rolls() && !splitsAtSurfaces(m_header->fit_split_mode)) {
      for (const zs_msf_cenRail_piece* piece : nqi::Ring(firstCentrePiece()))
        gaps += piece->crv ? 2 * nq_n_sp_in_crv(piece->crv)
                           : nq_n_sp_in_crv(piece->uv_crv0) + nq_n_sp_in_crv(piece->uv_crv1);
    } else if (hasTwoRails()) {
      for (int side : {0, 1})
        for (const zs_msf_freeRail_piece* piece : m_header->freeRail->pieces(side))
          gaps += nq_n_sp_in_crv(piece->uv_crv);
    } else if (gap && gap->primary && gap->primary->xsections && m_maxDepth > 1) {
      gaps = gap->primary->xsections->count;
    }
    return gaps;
  }

  zs_msf_cenRail_piece* firstCentrePiece() const {
    return rolls() && m_header->cenRail ? m_header->cenRail->first : nullptr;
  }

  // Calls work(piece, range) for those with a curve, also where they recur round a ring.
  template <class Work>
  void forEachCentrePiece(Work work) const {
    for (double turn : turnsRoundRail(m_header))
      for (const zs_msf_cenRail_piece* piece : nqi::Ring(firstCentrePiece())) {
        const Interval own = domainOf(piece->crv);
        if (piece->crv) work(piece, Interval{own.t0 + turn, own.t1 + turn});
      }
  }

  void spread(int gaps) {
    if (rolls() && splitsAtSurfaces(m_header->fit_split_mode)) {
      forEachCentrePiece([&](const zs_msf_cenRail_piece* piece, Interval range) {
        divide(range, std::max(gaps, nq_n_sp_in_crv(piece->crv)));
      });
    } else if (singleSided(m_header) && m_header->freeRail) {
      for (const zs_msf_freeRail_piece* piece : m_header->freeRail->pieces(0)) {
        divide(domainOf(piece->uv_crv), gaps);
        insertAt(domainOf(piece->uv_crv).t1);
      }
    } else {
      divide(m_range, gaps);
    }
  }

  // False when a section is missing, which ends the work on this one of the first gaps.
  // `parentSag` is that of the gap which this one is a half of, if any.
  bool zs_msf_xse_bisect(zs_msf_xsection* a, int depth, const Lines* parentSag) {
    if (depth > m_maxDepth) return true;
    const zs_msf_xsection* b = a->next;
    OwnedSection middle = sectionNear(m_header, (a->u + b->u) / 2, (b->u - a->u) / 4, a, b);
    if (!middle) {
      // One that is longer than the fillet is wide is not bridged.
      const double longest = a->r > 0 ? std::min(m_shortGap, a->r) : m_shortGap;
      m_header->xsections->has_hole |= distance(cv(a, 0), cv(b, 0)) > longest;
      return false;
    }
    const Lines lines[] = {linesAt(a), linesAt(middle.get()), linesAt(b)};
    const Gap gap = isTooLong(a, b, middle->r) ? Gap::kTooWide : zs_msf_xse_mid_ok(lines);
    if (gap != Gap::kTooWide) return gap == Gap::kFine;
    // Setbacks jump where the surfaces change, so halving would never end.
    const bool sameSurfaces = onSameSurfaces(a, b);
    if (depth > 5 && rolls() && zs_msf_is_chordType_chordal(m_header->chordType) == 2 &&
        !sameSurfaces)
      return true;
    zs_msf_xsection* m = zs_msf_add_xsection(m_header, middle.release(), a);

    // Most sections would be made only to be found needless; that can often be told beforehand.
    const Lines sag = sagOf(lines[0], lines[1], lines[2]);
    const bool straight =
        parentSag && sameSurfaces && onSameSurfaces(a, m) && sagOfHalves(sag, *parentSag) <= m_tol;
    const auto refine = [&](zs_msf_xsection* x) {
      return (straight && !isTooLong(x, x->next, (x->r + x->next->r) / 2)) ||
             zs_msf_xse_bisect(x, depth + 1, &sag);
    };
    return refine(a) && refine(m);
  }

  static bool onSameSurfaces(const zs_msf_xsection* a, const zs_msf_xsection* b) {
    return a->srf0 == b->srf0 && a->srf1 == b->srf1;
  }

  // The point of the spine of a tube or wall.
  Vector spineAt(const zs_msf_xsection* x) const {
    if (m_tubeContact) return m_tubeContact->point(x->ctl);
    return m_header->fillet_kind == kTube ? Vector(x->centre) : cv(x, 0);
  }

  Lines linesAt(const zs_msf_xsection* x) const {
    if (singleSided(m_header)) return {spineAt(x)};
    const bool hasCentre = rolls() && !zs_msf_is_chordType_chordal(m_header->chordType);
    return {cv(x, 0), cv(x, 1), hasCentre ? Vector(x->centre) : Vector()};
  }

  // Judges a gap by the sections before it, in its middle and behind it.
  Gap zs_msf_xse_mid_ok(const Lines (&at)[3]) const {
    for (size_t i = 0; i < at[0].size(); ++i)
      if (const Gap gap = zs_msf_pt_seg_dev(at[0][i], at[2][i], at[1][i], m_tol); gap != Gap::kFine)
        return gap;
    return Gap::kFine;
  }

  // For the fillet's width; r is the radius in the middle.
  bool isTooLong(const zs_msf_xsection* a, const zs_msf_xsection* b, double r) const {
    if (!singleSided(m_header)) {
      const double steps = distance(cv(a, 0), cv(b, 0)) + distance(cv(a, 1), cv(b, 1));
      return steps > 2 * m_shortGap && 8 * steps > chordOf(a).length() + chordOf(b).length();
    }
    double longest = a->r / 8;
    if (m_header->fillet_kind == kTube) {  // as long as a piece of the profile of some 22 degrees
      const double degrees = m_header->tube_data->end_angle - m_header->tube_data->start_angle;
      longest = degrees * kDegree * r / (2 * std::max(1.0, std::floor(degrees / 45)));
    }
    return distance(spineAt(a), spineAt(b)) > std::max(m_shortGap, longest);
  }

  // Leaves no gap much above twice the mean.
  void evenOut() {
    const double widest = 2 * m_range.length() / (m_sections->count - 1);
    forEachGap([&](const zs_msf_xsection* x) {
      const Interval gap{x->u, x->next->u};
      if (gap.length() > widest) divide(gap, std::max(2, int(gap.length() / widest)));
    });
  }

  bool isBare(Interval piece) {
    if (!(piece.middle() > m_range.t0 && piece.middle() < m_range.t1)) return false;
    const zs_msf_xsection* x = before(piece.middle());
    return x->u < piece.t0 + NQ_tol_knot && x->next->u > piece.t1 - NQ_tol_knot;
  }

  bool bothRailsMove(Interval piece) const {
    const double least = std::max(0.5 * m_header->fit_split_dist, 10 * NQ_tol_dist);
    for (int side : {0, 1}) {
      const auto a = railPointAt(m_header, side, piece.t0);
      const auto b = railPointAt(m_header, side, piece.t1);
      if (!a || !b || distance(a->P, b->P) <= least) return false;
    }
    return true;
  }

  void visitEveryPiece() {
    forEachCentrePiece([&](const zs_msf_cenRail_piece*, Interval range) {
      if (isBare(range)) insertAt(range.middle());
    });
    if (!hasTwoRails()) return;
    for (int side : {0, 1})
      for (const zs_msf_freeRail_piece* piece : m_header->freeRail->pieces(side)) {
        const Interval range = domainOf(piece->uv_crv);
        if (isBare(range) && bothRailsMove(range)) insertAt(range.middle());
      }
  }

  void visitEveryProfile() {
    if (m_header->fillet_kind != kProfile) return;
    const nq_cpt* place = m_header->profile_data->profile_obj_a->first;
    for (; place; place = place->next) insertAt(place->crd[0]);
  }

  zs_msf_header* m_header;
  const zs_msf_xsection_ring* m_sections;
  Interval m_range;
  double m_tol, m_shortGap = 0;
  int m_maxDepth;
  zs_msf_xsection* m_cursor;
  std::optional<Probe> m_tubeContact;
};

// Whether a contact that nothing has kept within its face runs outside for a while. A ball of even
// size has a rail that ends where a contact leaves its face.
bool runsOffItsFaces(const zs_msf_header* header) {
  const zs_msf_cenRail* rail = header->cenRail;
  if (header->rail_mode != kCentreRail || !rail || header->chordType == kSymmetricRail ||
      (rail->kind == kPlainRail && header->chordType == kBallRadius && !header->radius_law))
    return false;
  const double longest = kShortGap * zs_msf_xse_total_len(header);
  for (int side : {0, 1}) {
    double outside = 0;
    const zs_msf_xsection* before = nullptr;  // if that was outside too
    for (const zs_msf_xsection* x : *header->xsections) {
      nq_face* face;
      zs_msf_get_fsrf(x->srf(side), &face, nullptr);
      const bool inside = !face || zs_msf_f_uv_act(face, x->uv(side), header->dist_tol);
      outside = before && !inside ? outside + distance(cv(before, side), cv(x, side)) : 0;
      if (outside > longest) return true;
      before = inside ? nullptr : x;
    }
  }
  return false;
}

}  // namespace

int zs_msf_construct_all_xses(zs_msf_header* header, int n_init, int max_depth) {
  if (header && header->xsections) return 0;
  if (!header || !hasSoundClip(header)) return 2;
  for (int end : {0, 1})
    if (!zs_msf_xse_add_end_xsect(header, nullptr, nullptr, -1, end)) return 2;
  const bool missesMuch = missesMuchOfRail(header);
  if (header->clip) clipEnds(header);
  zs_msf_panelGap_set_valid_uRange(header, header->xsections->first->u,
                                   header->xsections->last()->u);
  zs_msf_xse_densify(header, n_init, 0.1 * header->dist_tol, max_depth);
  header->xsections->has_hole |= missesMuch || runsOffItsFaces(header);
  return 0;
}

int zs_msf_xse_add_end_xsect(zs_msf_header* header, zs_msf_multiSrf_srf* only_srf0,
                             zs_msf_multiSrf_srf* only_srf1, double /*reserved_r*/, int end) {
  Interval rail = railDomain(header);
  double inner = end ? rail.t0 : rail.t1;
  const zs_msf_xsection_ring* known = header->xsections;
  if (known) {
    rail = {std::min(rail.t0, known->first->u), std::max(rail.t1, known->last()->u)};
    inner = (end ? known->last() : known->first)->u;
  } else if (header->rail_mode == kCentreRail && header->chordType == kSymmetricRail) {
    zs_msf_xsection* any;
    if (zs_msf_symm_rail_find_starting_xse(header, rail.t0, rail.t1, 0, &any) < 0) return 0;
    inner = OwnedSection(any)->u;
  }
  OwnedSection x = EndSearch(header, only_srf0, only_srf1, end).run(end ? rail.t1 : rail.t0, inner);
  if (!x || (known && !((end ? x->u - inner : inner - x->u) > NQ_tol_knot))) return 0;
  zs_msf_add_xsection(header, x.release(), nullptr);
  return 1;
}

int zs_msf_xse_densify(zs_msf_header* header, int n_min, double tol, int max_depth) {
  const int before = header->xsections ? header->xsections->count : 0;
  if (before < 2) return 0;
  Densifier(header, tol, max_depth).run(n_min);
  return header->xsections->count - before;
}

int zs_msf_find_xse(const zs_msf_header* header, double u, zs_msf_xsection** xse) {
  *xse = nullptr;
  if (!header->xsections) return -1;
  for (zs_msf_xsection* x : *header->xsections) {
    const bool at = std::abs(u - x->u) <= NQ_tol_knot;
    if (at || (u > x->u && u < x->next->u - NQ_tol_knot)) {
      *xse = x;
      return at ? 0 : 1;
    }
  }
  return -1;
}

double zs_msf_xse_total_len(const zs_msf_header* header) {
  if (!header->xsections) return 0;
  double length = 0;
  for (const zs_msf_xsection* x : *header->xsections)
    for (int i = 0; i <= x->deg && x != header->xsections->last(); ++i)
      length += distance(cv(x, 0, i), cv(x->next, 0, i)) / (x->deg + 1);
  return length;
}
