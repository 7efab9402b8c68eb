/*
 * Puts the trim pieces of one side into a single list ordered by the fillet's u. While the list
 * still has one member for each surface, the pieces are tagged with its place. Then each piece
 * takes the u of its ends as its range, found by closest points on the fillet's edge. Last, the
 * pieces are sorted by range and set end to end; sorting loses the places, so the tags must come
 * first. Curves of free rails are only trimmed to the fillet's u and tagged.
 */
#include "modeldefn/fillet/trim/TrimChains.h"

#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/trim/TrimCurves.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using namespace msf;

namespace {

void setTag(nq_curve* crv, int tag) {
  for (nq_spline* piece : piecesOf(crv)) piece->tag = tag;
}

Vector pointOn(const nq_surface* srf, double u, double v) {
  Triple P;
  nq_eval2_0(u, v, srf, P);
  return Vector(P.xyz);
}

// A piece of a trim curve, seen from the fillet.
class TrimPiece {
 public:
  TrimPiece(const zs_msf_header* header, int side, const zs_msf_multiSrf_srf* entry, nq_spline* uv)
      : m_header(header), m_side(side), m_entry(entry), m_uv(uv) {}

  // Whether the piece is a speck that lies across the fillet, not along it.
  bool isDegenerateLoop() const {
    // A trim curve that goes round a closed fillet has ends that meet too, but its middle lies at
    // another u, so it is kept.
    const double middle = uAt(0.5);
    return distance(zs_msf_pcrv_pt_3d(0), zs_msf_pcrv_pt_3d(1)) < m_header->dist_tol &&
           std::min(std::abs(middle - uAt(0)), std::abs(middle - uAt(1))) <= NQ_tol_knot;
  }

  bool followFillet() {
    Interval range{uAt(0), uAt(1)};
    const double middle = uAt(0.5);
    if (std::isnan(range.length() + middle)) return false;
    // On a closed fillet an end may be found beyond the seam; then the quarters tell.
    const Interval inner = isBetween(middle, range) ? range : Interval{uAt(0.25), uAt(0.75)};
    if (!isBetween(middle, inner)) return false;
    if (inner.length() < 0) {
      nq_bs_rev_dir(m_uv);
      std::swap(range.t0, range.t1);
    }
    const Interval whole = uRangeOf(m_header->filSrf);
    // An end on the wrong side of the middle was found beyond the seam and is put at the fillet's
    // own end. With u from 0 to 10, ends at 8 and 0 and the middle at 9, the quarters 8.5 and 9.5
    // show that the piece runs forwards, and its range becomes [8, 10].
    return nq_bs_chv_ln(m_uv, range.t0 > middle ? whole.t0 : range.t0,
                        range.t1 < middle ? whole.t1 : range.t1) == 0;
  }

 private:
  static bool isBetween(double u, Interval ends) { return (u - ends.t0) * (ends.t1 - u) > 0; }

  Vector zs_msf_pcrv_pt_3d(double fraction) const {
    double uv[3] = {};
    nq_eval1_0(domainOf(m_uv).at(fraction), m_uv, uv);
    return pointOn(surfaceOf(m_entry), uv[0], uv[1]);
  }

  // The u at that fraction; not a number when there is none.
  double uAt(double fraction) const {
    double u = NAN;
    zs_msf_filSrf_rail_u_of_pt(Triple(zs_msf_pcrv_pt_3d(fraction)), m_header->filSrf, m_side, &u);
    return u;
  }

  const zs_msf_header* m_header;
  int m_side;
  const zs_msf_multiSrf_srf* m_entry;
  nq_spline* m_uv;
};

}  // namespace

int zs_msf_filSrf_rail_u_of_pt(const double* point, const nq_srfl* filSrf, int side, double* u) {
  std::optional<double> best;
  for (const nq_srfs* member : members(filSrf)) {
    double uv[2] = {};
    if (rma_clspt_srf(member->srf, point, 0, uv) != 0) return -1;
    const SurfaceDomain domain = surfaceDomainOf(member->srf);
    const auto onEdge = [&](double t) { return pointOn(member->srf, t, domain.v.at(side)); };
    const Vector foot = onEdge(uv[0]);
    if (member == filSrf->first && distance(foot, onEdge(domain.u.t0)) < NQ_tol_dist)
      uv[0] = domain.u.t0;
    // Where the edge closes on itself within a single surface, both tests hold at the seam, and
    // the u of the end wins.
    if (member->next == filSrf->first && distance(foot, onEdge(domain.u.t1)) < NQ_tol_dist)
      uv[0] = domain.u.t1;
    if (best && distance(foot, Vector(point)) >= *best) continue;
    best = distance(foot, Vector(point));
    *u = uv[0];
  }
  return best ? 0 : -1;
}

nq_crvl* zs_msf_trim_crvs_from_freeRail(const zs_msf_header* header, int side) {
  if (!header || !header->freeRail || !header->filSrf) return nullptr;
  const Interval range = uRangeOf(header->filSrf);
  nq_crvl* chain = nullptr;
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(side))
    if (nq_curve* kept = nq_crv_trim(range.t0, range.t1, piece->uv_crv)) {
      setTag(kept, zs_msf_srf_to_index(piece->srf_entry, header->multiSrf[side]));
      zs_msf_crvl_add(&chain, kept);
    }
  return chain;
}

void zs_msf_trim_crvs_tag(nq_crvl* list) {
  int place = 0;
  // Members without a curve are counted as well, or the tags would no longer match the surfaces.
  for (const nq_crvs* member : members(list)) setTag(member->crv, place++);
}

int zs_msf_trim_crvs_param_by_filSrf_u(const zs_msf_header* header, int side, nq_crvl* list) {
  bool done = true;
  forEachTrimCurve(header, side, list, [&](const zs_msf_multiSrf_srf* entry, nq_curve*& trim) {
    const krNQ::OwnedCurve all(std::exchange(trim, nullptr));
    for (nq_spline* uv : piecesOf(all)) {
      TrimPiece piece(header, side, entry, uv);
      if (piece.isDegenerateLoop()) continue;
      // After one failure the remaining pieces are copied with their old ranges, so a list that
      // gave -1 is not ready for chaining.
      done = done && piece.followFillet();
      zs_msf_crv_append_bs(&trim, nq_copy(uv));
    }
  });
  return done ? 0 : -1;
}

void zs_msf_trim_crvs_chain(const zs_msf_header* header, int side, int mode, nq_crvl** list) {
  // The sorted pointers lead into the old list, which has to live until the last piece is copied.
  const OwnedCurveList given(std::exchange(*list, nullptr));
  std::vector<const nq_spline*> pieces;
  for (const nq_crvs* member : members(given))
    for (const nq_spline* piece : piecesOf(member->crv)) pieces.push_back(piece);
  std::ranges::stable_sort(pieces, {}, [](const nq_spline* s) { return domainOf(s).middle(); });

  for (const nq_spline* piece : pieces) {
    // A piece starts where the last one kept ends. Of [0, 4], [1, 3] and [5, 9], the second would
    // get [4, 3] and is dropped, and the third is stretched to [4, 9].
    const Interval range{*list ? domainOf((*list)->first->prev->crv).t1 : domainOf(piece).t0,
                         domainOf(piece).t1};
    if (!(range.length() > NQ_tol_knot)) continue;  // the one before covers it
    nq_curve* crv = nq_crv_bs(nq_bs_copy(piece));
    const zs_msf_multiSrf_srf* entry = zs_msf_index_to_srf(piece->tag, header->multiSrf[side]);
    if (mode == 1 && entry) zs_msf_pcrv_arclen_3d(crv, entry->srf, header->dist_tol);
    nq_crv_chv_ln(crv, range.t0, range.t1);
    setTag(crv, piece->tag);
    zs_msf_crvl_add(list, crv);
  }
}
