// What the header has is compared with the arguments, and only what differs is read again.

#include "modeldefn/fillet/rails/OneRail.h"

#include <vector>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/rails/EdgeRails.h"
#include "modeldefn/fillet/rails/EndPace.h"
#include "modeldefn/fillet/rails/FreeRail.h"
#include "modeldefn/fillet/rails/FreeRailSync.h"
#include "modeldefn/fillet/records/Header.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace msf {
namespace {

using krNQ::OwnedCurve;

// Differs from kAborted, so that a caller can tell bad input from a stop.
constexpr int kRefused = -1;

// A rail may leave the surface's domain by the error of a fit. One that leaves it by a tenth
// belongs to another surface.
bool liesOn(nq_ob* object, const nq_curve* rail) {
  // Five samples, both ends included.
  constexpr int kSteps = 4;
  constexpr double kOvershoot = 0.1;
  nq_surface* srf;
  zs_msf_get_srfobj_fsrf(object, nullptr, &srf);
  if (!srf) return false;
  const SurfaceDomain domain = surfaceDomainOf(srf);
  for (int i = 0; i <= kSteps; ++i) {
    // Room for three coordinates, since railsAreSound lets rails of dimension 3 through.
    double uv[3];
    nq_eval1_0(domainOf(rail).at(double(i) / kSteps), rail, uv);
    // Fractions between -0.1 and 1.1 pass: on a domain from -10 to 10 that is -12 to 12. The
    // negated form also refuses NaN.
    if (!(std::abs(domain.u.fractionOf(uv[0]) - 0.5) < 0.5 + kOvershoot &&
          std::abs(domain.v.fractionOf(uv[1]) - 0.5) < 0.5 + kOvershoot))
      return false;
  }
  return true;
}

void exchangeCoordinates(nq_curve* uv) {
  for (nq_spline* spline : nqi::Ring(uv->first))
    for (nq_cnd* node = spline->first; node; node = node->next)
      std::swap(node->crd[0], node->crd[1]);
  // The box was that of the old coordinates.
  renewBox(uv);
}

// How far a point moves in space for a step in (u, v), on average in the quicker direction.
double paceOf(const nq_surface* srf) {
  const SurfaceDomain domain = surfaceDomainOf(srf);
  double lengths[2];
  zs_msf_get_srf_len(srf, &lengths[0], &lengths[1]);
  return std::max(lengths[0] / domain.u.length(), lengths[1] / domain.v.length());
}

// A fillet along one rail has mitres where pieces of the rail meet at corners, so there is a piece
// between any two.
std::vector<OwnedCurve> piecesOf(const zs_msf_header* header, OwnedCurve uv) {
  std::vector<OwnedCurve> pieces;
  if (followsOneRail(header)) {
    const krNQ::Owned<nq_crvl> stretches(nq_crvl_crv(uv, 0, 0));
    // The curve is taken out of its list entry, which would otherwise free it along with the list.
    // A single stretch is left there, and uv itself goes on as the only piece.
    for (nq_crvs* stretch : nqi::Ring(stretches->first))
      if (stretches->n > 1) pieces.emplace_back(std::exchange(stretch->crv, nullptr));
  }
  if (pieces.empty()) pieces.push_back(std::move(uv));
  return pieces;
}

// A fillet between two rails that is called again takes an object it does not know by its place.
zs_msf_multiSrf_srf* entryFor(const zs_msf_header* header, int side, const SideInput& in, int i) {
  int place = -1;
  // Surfaces left out never reach the header, so they don't count: with flags 0, 2, 0 the surface
  // at index 2 has place 1.
  if (!singleSided(header) && in.flags && in.flags[i] != kLeaveOut)
    place = i - int(std::count(in.flags, in.flags + i, kLeaveOut));
  return zs_msf_find_srf_in_multiSrf(header, in.srfs[i], side, place);
}

bool flipsDiffer(const zs_msf_header* header, int side, const SideInput& in) {
  for (int i = 0; i < in.nSrfs && in.srfs && in.flags; ++i) {
    const zs_msf_multiSrf_srf* entry = zs_msf_find_srf_in_multiSrf(header, in.srfs[i], side, -1);
    // Compares with the flip as it was given, because turnEdgesIntoU changes `flip` itself. Only
    // zero or not zero matters, and an object the header does not know is passed over.
    if (entry && in.flags[i] != kLeaveOut && !in.flags[i] != !entry->given_flip) return true;
  }
  return false;
}

// 0 when done.
int buildRail(zs_msf_header* header, const SideInput& in, int crv_opt) {
  // The record must exist before pieces are added. A single rail has no partner, so the options
  // for pairing stay 0.
  zs_msf_freeRail_init(header, crv_opt, 0, 0, nullptr, 0, 0, 0, 0);
  if (!addRailPieces(header, 0, in)) {
    // setUpSide takes a record with the same `crv_opt` as done, so a refused rail must not stay
    // behind.
    dropRails(header);
    return kRefused;
  }
  zs_msf_freeRail_sync(header);
  return zs_msf_check_abort() ? kAborted : 0;
}

// A wall takes over the knots of an edge that runs in u. So where its rail follows an edge in v,
// the side becomes a copy with u and v exchanged.
void turnEdgesIntoU(zs_msf_header* header) {
  for (const zs_msf_freeRail_piece* piece : header->freeRail->pieces(0)) {
    zs_msf_multiSrf_srf* entry = piece->srf_entry;
    const int index = 0;
    const int edge = zs_msf_is_rail_along_srf_edge(1, &entry->srf, 1, &index, &piece->uv_crv);
    // Edges 1 and 3 run in v. An entry that an earlier piece has turned is passed over, or a
    // second exchange would undo the first.
    if ((edge != 1 && edge != 3) || entry->transposed_from) continue;
    nq_surface* srf;
    entry->flip = zs_msf_get_fsrf(entry, nullptr, &srf) > 0;  // the exchange turns the normal
    // The caller's surface is only borrowed, so a copy is changed. `transposed_from` keeps the
    // original and tells addRailPieces to exchange rails it reads later.
    srf = nq_srf_copy(srf);
    nq_srf_trns(srf);
    entry->transposed_from = entry->srf;
    entry->srf = srf;
    entry->owned = kOwned;
    // Each piece on this surface has to follow the exchange, not just the one that lies along the
    // edge.
    for (zs_msf_freeRail_piece* other : header->freeRail->pieces(0))
      if (other->srf_entry == entry) exchangeCoordinates(other->uv_crv);
  }
}

// Works from the surfaces to the rail, so that whatever is dropped first is read again below. The
// header's fit options must still be those of the last call here, which is why initOneRail sets
// the new ones afterwards.
int setUpSide(zs_msf_header* header, const OneRailInput& in) {
  const bool followsEdges = in.kind == kRailWall && in.fit.u_degree == 0;
  const bool followedEdges = in.kind == kRailWall && header->fit_u_degree == 0;
  // A wall that begins or ceases to follow edges needs its surfaces afresh, since the header may
  // hold turned copies.
  if (in.reset || followsEdges != followedEdges || flipsDiffer(header, {&in.side, 1}))
    dropSides(header);
  const bool newSurfaces = !header->multiSrf[0];
  if (newSurfaces && !addSideSurfaces(header, 0, in.side)) return kRefused;
  // Comes before the look at the rail, because a changed tolerance can drop it.
  setTolerances(header, in.dist_tol, in.angle_tol);
  if (header->freeRail && header->freeRail->crv_opt0 == in.crv_opt) return 0;
  dropRails(header);
  if (const int failure = buildRail(header, in.side, in.crv_opt)) return failure;
  // Surfaces that were kept are not turned here; where one already is, addRailPieces has exchanged
  // the new rail's coordinates.
  if (followsEdges && newSurfaces && in.side.nRails == in.side.nSrfs) turnEdgesIntoU(header);
  return 0;
}

}  // namespace

bool railsAreSound(const SideInput& in) {
  if (in.nRails < 0 || (in.nRails > 0 && (!in.rails || !in.railSrfIdx || !in.srfs))) return false;
  for (int i = 0; i < in.nRails; ++i) {
    const nq_curve* rail = in.rails[i];
    // The order matters: the index is checked before it picks a surface, and the kind of object
    // before its dimension and domain are read. Having no rails at all is sound.
    if (in.railSrfIdx[i] < 0 || in.railSrfIdx[i] >= in.nSrfs || nq_id_object(rail) != NQ_K_CRV ||
        rail->dim < 2 || rail->dim > 3 || !(domainOf(rail).length() > 0) ||
        !liesOn(in.srfs[in.railSrfIdx[i]], rail))
      return false;
  }
  return true;
}

// The position in the span is the number of the side.
bool flipsDiffer(const zs_msf_header* header, std::span<const SideInput> sides) {
  for (int side = 0; side < int(sides.size()); ++side)
    if (flipsDiffer(header, side, sides[side])) return true;
  return false;
}

bool addSideSurfaces(zs_msf_header* header, int side, const SideInput& in) {
  if (in.nSrfs < 0 || (in.nSrfs > 0 && (!in.srfs || !in.flags))) return false;
  // All surfaces are checked before the first is added, so a refusal leaves the header as it was.
  for (int i = 0; i < in.nSrfs; ++i) {
    nq_surface* srf;
    zs_msf_get_srfobj_fsrf(in.srfs[i], nullptr, &srf);
    // A surface left out is fine unless a rail names it; one that is used must exist and lie in
    // space.
    if (in.flags[i] == kLeaveOut ? zs_msf_find_i_in_arr(i, in.nRails, in.railSrfIdx)
                                 : !srf || srf->dim != 3)
      return false;
  }
  for (int i = 0; i < in.nSrfs; ++i)
    if (in.flags[i] != kLeaveOut)
      zs_msf_add_srf_to_multiSrf(header, in.srfs[i], side, kBorrowed, in.flags[i]);
  return true;
}

bool addRailPieces(zs_msf_header* header, int side, const SideInput& in) {
  if (!railsAreSound(in)) return false;
  for (int i = 0; i < in.nRails && !zs_msf_check_abort(); ++i) {
    // Soundness was judged on the caller's surface; from here on the header's entry counts, which
    // may be a turned copy.
    zs_msf_multiSrf_srf* entry = entryFor(header, side, in, in.railSrfIdx[i]);
    // Pieces appended before a refusal stay in the record; buildRail drops it then.
    if (!entry) return false;
    // The tolerance is a distance in space and is turned into one in (u, v).
    OwnedCurve uv = leavingItsEnds(in.rails[i], header->dist_tol / paceOf(surfaceOf(entry)));
    if (!uv) return false;
    if (entry->transposed_from) exchangeCoordinates(uv);
    for (OwnedCurve& piece : piecesOf(header, std::move(uv)))
      zs_msf_add_freeRail_piece(header, side, header->freeRail->crv_opt(side), entry,
                                piece.release());
  }
  return true;
}

int initOneRail(const OneRailInput& in, zs_msf_header** address) {
  if (!address) return kRefused;
  const bool existing = *address;
  if (!existing) {
    const double centralK[] = {-0.5, 0.5};
    double dist_tol, angle_tol;
    // Builds with verified tolerances. The address is filled before anything can be refused, so
    // the caller owns the header even when the set-up fails.
    zs_msf_verify_tolerances(in.dist_tol, in.angle_tol, &dist_tol, &angle_tol);
    *address = zs_msf_header_bld(kFreeRails, dist_tol, angle_tol, 0, centralK, 0);
    (*address)->fillet_kind = in.kind;
  }
  zs_msf_header* header = *address;
  if (const int failure = setUpSide(header, in)) return failure;

  const bool newLaw = replaceLaw(header->radius_law, in.radius_law);
  // The radius and its law shape the sections but not the rail, so the rail and surfaces of the
  // side stay.
  if (newLaw || differs(in.radius, header->radius)) dropSections(header);
  header->radius = in.radius;
  setFitOptions(header, in.fit);
  // To extend a refitted surface again would not give what both ends at once do.
  if (header->extended_ends != kNoEnd && in.extended_ends != header->extended_ends)
    dropSurfaces(header);
  header->extended_ends = in.extended_ends;
  // As a number this is 0 for a new header and 1 for an updated one.
  return existing;
}

}  // namespace msf

int zs_msf_init_1rail(int kind, int nSrfs, nq_ob* const* srfs, const int* flags, int nRails,
                      const int* railSrfIdx, const nq_curve* const* rails, int reset,
                      double dist_tol, double angle_tol, int crv_opt, double radius,
                      const nq_spline* radius_law, int fit_split_mode, int fit_split_side,
                      double fit_split_dist, int fit_pass_max, int fit_u_max, int fit_u_degree,
                      int fit_join_mode, int bez_spans, int extended_ends, zs_msf_header** header) {
  // The side and the fit options are filled by position, so their order has to follow the members
  // of SideInput and FitOptions.
  return msf::initOneRail({.kind = kind,
                           .side = {nSrfs, srfs, flags, nRails, railSrfIdx, rails},
                           .reset = reset,
                           .dist_tol = dist_tol,
                           .angle_tol = angle_tol,
                           .crv_opt = crv_opt,
                           .radius = radius,
                           .radius_law = radius_law,
                           .fit = {fit_split_mode, fit_split_side, fit_split_dist, fit_pass_max,
                                   fit_u_max, fit_u_degree, fit_join_mode, bez_spans},
                           .extended_ends = extended_ends},
                          header);
}
