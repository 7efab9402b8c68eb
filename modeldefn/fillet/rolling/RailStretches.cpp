/*
 * Finds the stretches of centre rail between one surface of side 0 and one of side 1, either where
 * their offsets intersect or along edges that the two share. Offsets are intersected, cut and
 * sifted: a part survives when its middle lies in both faces and both contacts move forwards along
 * it. For shared edges, copies of the faces are joined into a shell, whose trimming edges give the
 * curves. Either way the centre curve and its two (u, v) curves come out with one direction and
 * one parameter.
 */
#include "modeldefn/fillet/rolling/RailStretches.h"

#include "modeldefn/fillet/records/Settings.h"
#include "modeldefn/fillet/rolling/SidePairs.h"
#include "modeldefn/fillet/sections/ContactSolve.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_topo.h"

// The kernel intersects the untrimmed offsets. Each curve is then cut where a contact crosses the
// boundary of its face, and the parts are judged by their middles.

namespace msf {
namespace {

using krNQ::OwnedCurve;

void reverse(nq_curve* curve) {
  nq_crv_rev_dir(curve);
  nq_crv_re_par(curve, 0);
}

// A copy, because the segment that holds the piece is freed after the intersection.
OwnedCurve pieceOf(const nq_curve* curve, int k) {
  return OwnedCurve(nq_crv_bs(nq_bs_copy(static_cast<const nq_spline*>(nq_index(curve, k)))));
}

// One stretch, or one for each piece where these do not meet.
void appendSegment(const nq_xseg* segment, std::vector<RailStretch>& stretches) {
  const auto joined = [](const nq_curve* curve) { return OwnedCurve(nq_crv_bs(nq_bs_crv(curve))); };
  RailStretch whole{joined(segment->crv), {joined(segment->uv0), joined(segment->uv1)}};
  if (!whole.crv || !whole.uv[0] || !whole.uv[1]) return;
  if (whole.crv->n == 1 && whole.uv[0]->n == 1 && whole.uv[1]->n == 1)
    return stretches.push_back(std::move(whole));
  // At least one of the three curves did not join into a single piece, so all are split at the
  // same index. That needs three lists of equal length.
  for (int k = 0; k < segment->crv->n; ++k)
    stretches.push_back(
        {pieceOf(segment->crv, k), {pieceOf(segment->uv0, k), pieceOf(segment->uv1, k)}});
}

bool joinSmoothly(const zs_msf_header* header, nq_ob* a, nq_ob* b) {
  nq_ob* const objects[] = {a, b};
  int flags[2];
  const krNQ::Owned creases(
      zs_msf_validate_multisrf(2, objects, 0, 1, header->dist_tol, header->angle_tol, flags));
  return !creases && flags[0] != kLeaveOut && flags[1] != kLeaveOut;
}

// Works on one surface from each side. Offsets, faces and surfaces are borrowed, so both sides
// must outlive it. A face is null where the side's object is a bare surface, which then has no
// boundary to cut at.
class SurfacePair {
 public:
  SurfacePair(const zs_msf_header* header, const OffsetSide& side0, const OffsetSide& side1)
      : m_tol(header->dist_tol), m_radius(header->radius), m_offsets{side0.offset, side1.offset} {
    m_signs[0] = zs_msf_get_fsrf(side0.entry, &m_faces[0], &m_srfs[0]);
    m_signs[1] = zs_msf_get_fsrf(side1.entry, &m_faces[1], &m_srfs[1]);
  }

  std::vector<RailStretch> stretches() const {
    std::vector<RailStretch> kept;
    for (const RailStretch& whole : intersect()) {
      const std::vector<double> cuts = cutsOf(whole);
      // Cuts at 0, 3 and 10 give the parts 0 to 3 and 3 to 10, judged at 1.5 and 6.5. A crossing
      // found twice, as at a corner of the face, leaves a part too short to count.
      for (size_t i = 1; i < cuts.size(); ++i) {
        const Interval range{cuts[i - 1], cuts[i]};
        if (range.length() <= NQ_tol_knot || !liesInFaces(whole, range.middle())) continue;
        const auto part = [&](const nq_curve* curve) {
          return OwnedCurve(nq_crv_trim(range.t0, range.t1, curve));
        };
        RailStretch stretch{part(whole.crv), {part(whole.uv[0]), part(whole.uv[1])}};
        if (stretch.crv && stretch.uv[0] && stretch.uv[1] && zs_msf_piece_tangents_agree(stretch))
          kept.push_back(std::move(stretch));
      }
    }
    return kept;
  }

 private:
  std::vector<RailStretch> intersect() const {
    nq_Hsegs segments{m_offsets[0], m_offsets[1], 0, m_tol, 0, nullptr};
    std::vector<RailStretch> found;
    if (nq_xss_3cvs(&segments) == 0 && !zs_msf_check_abort())
      for (const nq_xseg* segment : nqi::Ring(segments.first)) appendSegment(segment, found);
    nq_db_Hsegs_contents(&segments);
    // One flipped normal turns N1 x N0 about and two leave it as it was, so only unequal signs ask
    // for a reversal.
    if (m_signs[0] != m_signs[1])
      for (const RailStretch& stretch : found)
        reverse(stretch.crv), reverse(stretch.uv[0]), reverse(stretch.uv[1]);
    return found;
  }

  // Rising, with both ends.
  std::vector<double> cutsOf(const RailStretch& stretch) const {
    const Interval range = domainOf(stretch.crv);
    std::vector<double> cuts{range.t0, range.t1};
    for (int side : {0, 1}) {
      nq_spline* image = nullptr;
      if (!m_faces[side]) continue;
      // The (u, v) curve is lifted into space over the range of the stretch, so that t1 of a hit
      // is also a parameter of the stretch. Hits at the ends are passed over below, as the ends
      // are in the list from the start.
      rma_pushforward(m_srfs[side], stretch.uv[side], range.t0, range.t1, m_tol / 4, 10, &image);
      const OwnedCurve contact(nq_crv_bs(image));
      for (const nq_tedge* edge : edgesOf(m_faces[side])) {
        nq_curve* boundary = nq_edge_of_te(edge);
        if (!contact || !boundary || !nq_box_Xover(nq_box(contact), nq_box(boundary), m_tol, 3))
          continue;
        const krNQ::Owned hits(nq_bld_ccxh_eps(contact, boundary, m_tol, 0));
        nq_x_crv_crv_eps(hits);
        for (const nq_ccx* hit : nqi::Ring(hits->first))
          if (hit->t1 > range.t0 + NQ_tol_knot && hit->t1 < range.t1 - NQ_tol_knot)
            cuts.push_back(zs_msf_refine_trim_crossing(stretch, side, contact, boundary, hit));
      }
    }
    std::ranges::sort(cuts);
    return cuts;
  }

  // The fitted (u, v) are the first guess for the ball's exact contacts in the plane through the
  // rail's point and across its tangent. Empty when the solver finds none.
  std::optional<Vector> trueContact(const RailStretch& stretch, int side, double t) const {
    zs_msf_xsection x;
    Triple P, T;
    nq_eval1_1(t, stretch.crv, P, T);
    for (int s : {0, 1}) nq_eval1_0(t, stretch.uv[s], x.uv(s));
    if (zs_msf_osrf_osrf_pl(m_radius, P, T, m_srfs[0], m_signs[0], m_srfs[1], m_signs[1], &x) < 1)
      return std::nullopt;
    return Vector(x.point(side));
  }

  // Newton's method takes the hit from the fitted contact curve to the ball's own contact.
  double zs_msf_refine_trim_crossing(const RailStretch& stretch, int side, const nq_curve* contact,
                                     const nq_curve* boundary, const nq_ccx* hit) const {
    double t = hit->t1, e = hit->t2;
    for (int step = 0; step < 5; ++step) {
      Triple D, E, F;
      const auto P = trueContact(stretch, side, t);
      if (!P || nq_eval1_1(t, contact, nullptr, D) != 0 || nq_eval1_1(e, boundary, E, F) != 0)
        break;
      // The two curves as the axes of a plane.
      const SurfacePoint plane{{}, Vector(D.xyz), -Vector(F.xyz), {}, {}, {}};
      double by[2];
      // Solves P + a D = E + b F for the two steps. With D = (1, 0, 0), F = (0, 1, 0) and E - P =
      // (0.3, -0.2, 0) they are a = 0.3 and b = 0.2.
      if (!plane.stepFor(Vector(E.xyz) - *P, by)) break;
      const double move = std::abs(by[0]) * plane.Su.length();
      if (move < NQ_tol_dist) return t;
      if (move > 10 * m_tol) break;  // they only graze
      t = domainOf(contact).clamp(t + by[0]);
      e = domainOf(boundary).clamp(e + by[1]);
    }
    // A failed evaluation, a graze or five steps without coming to rest fall back on the hit of
    // the fitted curves.
    return hit->t1;
  }

  bool liesInFaces(const RailStretch& stretch, double t) const {
    for (int side : {0, 1}) {
      double uv[2];
      nq_eval1_0(t, stretch.uv[side], uv);
      if (m_faces[side] && !zs_msf_f_uv_act(m_faces[side], uv, NQ_tol_dist)) return false;
    }
    return true;
  }

  // Where the ball is larger than a hollow, its contact there runs backwards.
  bool zs_msf_piece_tangents_agree(const RailStretch& stretch) const {
    // Nine inner points for a rail of up to five spans, fifteen for one of eight.
    const int samples = std::max(10, 2 * nq_n_sp_in_crv(stretch.crv));
    for (int i = 1; i < samples; ++i) {
      const double t = domainOf(stretch.crv).at(double(i) / samples);
      Triple T;
      nq_eval1_1(t, stretch.crv, nullptr, T);
      for (int side : {0, 1}) {
        double uv[2], duv[2];
        nq_eval1_1(t, stretch.uv[side], uv, duv);
        const auto S = evalSurface(m_srfs[side], uv, 1);
        // Written as a negation, so that a contact which stands still or a product that is not a
        // number is refused as well.
        if (S && !(S->along(duv[0], duv[1]) * Vector(T.xyz) > 0)) return false;
      }
    }
    return true;
  }

  double m_tol, m_radius;
  nq_osrf* m_offsets[2];
  nq_face* m_faces[2];
  nq_surface* m_srfs[2];
  int m_signs[2];
};

}  // namespace

OffsetSide::OffsetSide(zs_msf_multiSrf_srf* side, double distance) : entry(side) {
  nq_surface* srf;
  // The sign turns the distance towards the fillet: with -1 a distance of 3 becomes -3.
  const int sign = zs_msf_get_fsrf(entry, nullptr, &srf);
  const krNQ::OwnedSurface opened(nq_srf_avoid_closed_single_span(srf));
  offset.reset(nq_srf_prc_off(opened ? opened.get() : srf, sign * distance));
}

std::vector<RailStretch> stretchesOfOffsets(const zs_msf_header* header, const OffsetSide& side0,
                                            const OffsetSide& side1) {
  const nq_mmbox *a = nq_box(side0.offset), *b = nq_box(side1.offset);
  if (!a || !b || !nq_box_Xover(a, b, 0, 3) ||
      joinSmoothly(header, side0.entry->srf, side1.entry->srf))
    return {};
  return SurfacePair(header, side0, side1).stretches();
}

std::vector<RailStretch> stretchesOfCommonEdges(const zs_msf_header* header,
                                                const zs_msf_multiSrf_srf* side0,
                                                const zs_msf_multiSrf_srf* side1) {
  krNQ::Owned<nq_face> own = faceCopyOf(side0->srf), other = faceCopyOf(side1->srf);
  if (!own || !other) return {};
  own->rev = zs_msf_get_fsrf(side0, nullptr, nullptr) < 0;
  // Kept aside, because the join may turn the neighbour round to match. If it did, the two normals
  // disagree, and the fillet can't lie on one side of both.
  const int otherReversed = other->rev = zs_msf_get_fsrf(side1, nullptr, nullptr) < 0;
  const krNQ::Owned shell(nq_sh_face(own.release()));
  if (nq_sh_join_face_e(shell, other, header->dist_tol, header->dist_tol, 1, 10) < 1) return {};
  const nq_face *face = shell->face, *neighbour = other.release();
  if (neighbour->rev != otherReversed) return {};

  std::vector<RailStretch> stretches;
  for (const nq_tedge* edge : edgesOf(face)) {
    if (!edge->twin || nq_face_of_te(edge->twin) != neighbour) continue;
    const auto copy = [](const nq_curve* curve, bool reversed) {
      OwnedCurve result(nq_crv_copy(curve));
      if (reversed) nq_crv_rev_dir(result);
      nq_crv_re_par(result, 0);
      return result;
    };
    // In a hollow, N1 x N0 runs with the loop of side 0, as seen from the fillet.
    const bool againstCurve = (edge->rev != 0) != (face->rev != 0);
    // When only the twin's flag is set, the edge and the pcrv of side 0 stay as they are and the
    // twin's pcrv is reversed. If the face of side 0 is reversed as well, its two curves are
    // reversed and the twin's stays.
    stretches.push_back({copy(nq_edge_of_te(edge), againstCurve),
                         {copy(edge->pcrv, face->rev),
                          copy(edge->twin->pcrv, (edge->twin->rev != 0) != againstCurve)}});
  }
  return stretches;
}

double polygonLength(const nq_curve* curve, int steps, const nq_ob* srf) {
  const Interval range = domainOf(curve);
  double length = 0;
  Vector before;
  for (int i = 0; i <= steps; ++i) {
    double P[3] = {};
    nq_eval1_0(range.at(double(i) / steps), curve, P);
    if (srf) nq_eval2_0(P[0], P[1], srf, P);
    if (i > 0) length += distance(before, Vector(P));
    before = Vector(P);
  }
  return length;
}

}  // namespace msf
