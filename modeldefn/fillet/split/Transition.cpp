/*
 * Narrows the stretch between two neighbouring sections until the rail parameter at which a
 * watched side changes its surface is known. The bracket starts with the two given sections and
 * replaces them by computed ones, the first still on the old surface, the second past the change.
 * Estimates from a plane are tried first; when one fails, halving goes on from the ends reached so
 * far. The parameter must be settled before the sections are handed out, since that empties the
 * bracket.
 */
#include "modeldefn/fillet/split/Transition.h"

#include "modeldefn/fillet/records/SideBoundary.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "nq/nq_curve.h"
#include "nq/nq_intersect.h"
#include "nq/nq_surface.h"

// A small plane stands upright on the chord between two contacts, with the rail's parameter as its
// u. Where the surface's boundary pierces it, the contact leaves the surface; each such estimate
// shrinks the bracket to a tenth. Where there is no estimate, the bracket is halved.

namespace msf {
namespace {

// Each estimate closes the range to a tenth; then it is halved. With one estimate, a range that
// closes to a half, or 4 halvings, joints miss the edges between the faces.
constexpr int kEstimates = 4, kHalvings = 10;
constexpr double kShrink = 0.1;
constexpr double kLeastPlane = 5;  // its size, in tolerances

// The plane's u at the edge's closest hit.
std::optional<double> zs_msf_plane_x_edge(nq_surface* plane, nq_curve* edge, nq_spa_tr** tree) {
  if (!edge) return std::nullopt;
  nq_csxh hits{{NQ_K_CSXH}, edge, plane, NQ_tol_dist, 0, nullptr};
  nq_x_crv_srf_dat(&hits, tree);
  std::optional<double> u;
  double least = NQ_tol_dist;
  for (const nq_csx* hit : nqi::Ring(hits.first))
    if (hit->d < least) least = hit->d, u = hit->uv[0];
  nq_db_csxdl_eps(&hits.first);
  return u;
}

std::optional<double> zs_msf_plane_x_srf_boundary(nq_surface* plane,
                                                  const zs_msf_multiSrf_srf* entry) {
  // Shared by all edges, as the plane stays the same. The first edge with a hit ends the loop,
  // even if a later one lies closer.
  nq_spa_tr* tree = nullptr;
  std::optional<double> u;
  for (const SideBoundary boundary(entry); const BoundaryEdge& edge : boundary.edges())
    if ((u = zs_msf_plane_x_edge(plane, edge.curve, &tree))) break;
  nq_spa_tr_del(tree);
  return u;
}

class Bracket {
 public:
  Bracket(zs_msf_header* header, int selector, const zs_msf_xsection* prev, TubeContacts* contacts)
      : m_header(header), m_selector(selector), m_given{prev, prev->next}, m_contacts(contacts) {}

  // The last estimate, if all of them could be made.
  std::optional<double> zs_msf_xse_refine_transition() {
    // Off the centre rail, estimates are made only for a panel gap or a tube with contacts, and
    // not for selector 3; the rest is left to halving.
    if (m_header->rail_mode != kCentreRail &&
        (m_selector == 3 || (m_header->fillet_kind != kPanelGap && !m_contacts)))
      return std::nullopt;
    std::optional<double> u;
    for (int round = 0; round < kEstimates; ++round)
      if (!(u = zs_msf_xse_transition_u()) || !closeInOn(*u)) return std::nullopt;
    return u;
  }

  double bisect(double tol) {
    // At most 10 halvings leave 1/1024 of the range. A section that can't be made ends the loop
    // early, with the bracket as it is.
    for (int round = 0; round < kHalvings && width() > tol; ++round) {
      OwnedSection x = sectionAt(m_header, middle());
      if (!x) break;
      if (m_contacts) m_contacts->zs_msf_tube_xse_contacts(x.get(), nullptr);
      const bool changed = hasChanged(x.get());
      // The flag is the index: an unchanged section becomes the first end, a changed one the
      // second.
      m_found[changed] = std::move(x);
    }
    return middle();
  }

  OwnedSection take(int i) {
    // An end that was never replaced is the given section itself, at distance 0, and gives null.
    // Otherwise ownership passes to the caller.
    return std::abs(end(i)->u - m_given[i]->u) >= NQ_tol_knot ? std::move(m_found[i]) : nullptr;
  }

 private:
  const zs_msf_xsection* end(int i) const { return m_found[i] ? m_found[i].get() : m_given[i]; }
  double middle() const { return (end(0)->u + end(1)->u) / 2; }
  double width() const {
    return std::max(nq_v_dist(end(0)->point(0), end(1)->point(0), 3),
                    nq_v_dist(end(0)->point(1), end(1)->point(1), 3));
  }
  bool hasChanged(const zs_msf_xsection* x) const {
    // Compared with the first given section, not the current end, so a third surface in between
    // counts as changed too.
    return (watches(m_selector, 0) && x->srf0 != m_given[0]->srf0) ||
           (watches(m_selector, 1) && x->srf1 != m_given[0]->srf1);
  }

  bool closeInOn(double u) {
    OwnedSection nearer[2];
    for (int i : {0, 1}) {
      zs_msf_xsection* x;
      // With ends at 0 and 1 and an estimate of 0.4, the new ends are 0.36 and 0.46: a tenth of
      // the range, with the estimate inside.
      const double at = Interval{u, end(i)->u}.at(kShrink);
      if (!zs_msf_xse_calc_u(m_header, m_given[i]->srf0, m_given[i]->srf1, at, 0, 0, nullptr,
                             nullptr, &x))
        return false;
      nearer[i].reset(x);
      if (m_contacts) m_contacts->zs_msf_tube_xse_contacts(x, nullptr);
      // The new ends must still enclose the change. Both are kept aside until they pass, so a
      // failure leaves the old pair whole.
      if (hasChanged(x) != (i == 1)) return false;
    }
    std::ranges::move(nearer, m_found);
    return true;
  }

  std::optional<double> zs_msf_xse_transition_u() const {
    for (int side : {0, 1}) {
      if (!watches(m_selector, side) || end(0)->srf(side) == end(1)->srf(side)) continue;
      const krNQ::OwnedSurface plane(zs_msf_transition_plane(side));
      if (!plane) continue;
      // The boundary is that of the first end's surface, or of the second's where the first has
      // none; as the two differ, one exists.
      const auto u = zs_msf_plane_x_srf_boundary(plane, end(!end(0)->srf(side))->srf(side));
      if (u && end(0)->u < *u && *u < end(1)->u) return u;
    }
    return std::nullopt;
  }

  nq_surface* zs_msf_transition_plane(int side) const {
    Vector P[2], upright[2];
    for (int i : {0, 1}) {
      P[i] = Vector(end(i)->point(side));
      if (!m_contacts) continue;
      const krNQ::OwnedSpline profile(zs_msf_bs_from_xse(m_header, end(i)));
      Triple contact, tangent;
      // For a tube, the contact is the profile's point at `centre` and the upright its tangent
      // there, so both ends need a surface.
      if (!end(i)->srf(side) || nq_eval1_1(end(i)->centre[side], profile, contact, tangent) != 0)
        return nullptr;
      P[i] = Vector(contact.xyz), upright[i] = Vector(tangent.xyz);
    }
    const Vector chord = P[1] - P[0];
    for (int i : {0, 1})
      if (!m_contacts) upright[i] = cross(Vector(end(i)->point(side, 1)) - P[i], unit(chord));
    Vector N = unit(upright[0]) + unit(upright[1]);
    if (!makeUnit(N) || chord.length() < NQ_tol_mach10) return nullptr;

    const double least = kLeastPlane * m_header->dist_tol;
    const double height = std::max(polygonLength(end(0)) / 2, least);
    // With a tolerance of 0.01 and a chord of 0.02, least is 0.05 and stretch 2.5, so the plane
    // reaches beyond both contacts.
    const double stretch = std::max(least / chord.length(), 1.0);
    const Vector corner = (P[0] + P[1] - stretch * chord) / 2 - height * N;
    nq_surface* plane = nq_srf_pln(Triple(corner), Triple(corner + stretch * chord),
                                   Triple(corner + 2 * height * N));
    // The domain is stretched like the plane, so the contacts keep their sections' u: for 0.4 to
    // 0.6 and a stretch of 2.5 it runs from 0.25 to 0.75.
    const double half = stretch * (end(1)->u - end(0)->u) / 2;
    if (nq_srf_chv_lnu(plane, middle() - half, middle() + half) != 0) nq_delete(&plane);
    return plane;
  }

  static double polygonLength(const zs_msf_xsection* x) {
    double length = 0;
    for (int k = 0; k < x->deg; ++k) length += nq_v_dist(x->point(0, k), x->point(0, k + 1), 3);
    return length;
  }

  zs_msf_header* m_header;
  int m_selector;
  const zs_msf_xsection* m_given[2];
  OwnedSection m_found[2];
  TubeContacts* m_contacts;
};

}  // namespace

Transition zs_msf_xse_srf_transition(zs_msf_header* header, int selector, double tol,
                                     const zs_msf_xsection* prev, TubeContacts* contacts) {
  Bracket bracket(header, selector, prev, contacts);
  const auto estimate = bracket.zs_msf_xse_refine_transition();
  const double u = estimate ? *estimate : bracket.bisect(tol);
  return {u, bracket.take(0), bracket.take(1)};
}

}  // namespace msf
