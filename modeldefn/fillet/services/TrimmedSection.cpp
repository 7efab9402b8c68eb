/*
 * Builds what remains of a tube's cross-section at u once a trim curve cuts it, from the kept edge
 * at m_keep to the crossing. zs_msf_tube_trim_xse finds the crossing and evaluates the tube at
 * both ends. It then copies the control points of the tube's own arc, or has reshape make a new
 * section between the ends, using temporary sides and a temporary header. The last foot found on
 * the supports is kept in m_lastSupport as a hint for later searches.
 */
#include "modeldefn/fillet/services/TrimmedSection.h"

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// A new section is shaped like that of a chordal fillet between the tube's two tangent planes, or
// for the arcs of degree 4 to 6 like that of a rolling ball.

namespace msf {
namespace {

constexpr double kWidestArc = 175 * kDegree;  // beyond it the tangents meet too far away
constexpr double kSupportReach = 10;          // in tolerances

// A side through P, which lies at (0.5, 0.5), with the normal N.
class TangentPlane {
 public:
  // u runs along T x N and v along T, which makes N the plane's own normal.
  TangentPlane(const Vector& P, const Vector& T, const Vector& N) {
    const Vector W = cross(T, N), corner = P - (W + T) / 2;
    m_plane.reset(nq_srf_pln(Triple(corner), Triple(corner + W), Triple(corner + T)));
    nq_srf_chv_lnu(m_plane, 0, 1);
    nq_srf_chv_lnv(m_plane, 0, 1);
    m_entry.srf = m_plane;
  }
  // The section then points into this object, which has to outlive that use.
  void support(zs_msf_xsection* x, int side) {
    x->srf(side) = &m_entry;
    std::fill_n(x->uv(side), 2, 0.5);
  }

 private:
  krNQ::OwnedSurface m_plane;
  zs_msf_multiSrf_srf m_entry;
};

}  // namespace

std::optional<double> TrimmedSections::crossingAt(double u) const {
  double v;
  for (const nq_spline* piece : piecesOf(m_trim))
    if (nq_x_bs_rayu_v(u, piece, &v, nullptr)) return surfaceDomainOf(m_tube).v.clamp(v);
  return std::nullopt;
}

// The fit lets the tube slide along its rail a little, so the rail's own point only starts the
// search.
std::optional<WallPoint> TrimmedSections::supportOf(double u, const Vector& P) {
  const auto rail = railFrameAt(m_header, 0, u);
  if (rail) m_lastSupport = {rail->piece->srf_entry, {rail->uv[0], rail->uv[1]}};
  const double tol = m_header->dist_tol;
  // First with the hint, then without. The search works on a copy, so a failed attempt leaves the
  // hint as it was.
  for (int use_hint : {1, 0}) {
    WallPoint foot = m_lastSupport;
    if ((!use_hint || foot.entry) &&
        zs_msf_pt_to_multiSrf(m_header, 0, Triple(P), tol, kSupportReach * tol, use_hint,
                              &foot.entry, foot.uv))
      return m_lastSupport = foot;
  }
  return std::nullopt;
}

int TrimmedSections::reshape(zs_msf_xsection* x, End start, End end) {
  const int type = m_shape.xsectType;
  const bool isCubic = type == kCubicArc || type == kFlattenedArc;
  // The angle from start.T to end.T, positive towards start.N: 90 degrees when end.T equals
  // start.N. Below 0 the section would bend away from that normal.
  const double turn = std::atan2(start.N * end.T, start.T * end.T);
  if ((isCubic || type == kG2OnBothSides) && (turn < 0 || turn > kWidestArc)) return kTooWide;

  TangentPlane startPlane(start.P, start.T, start.N);
  startPlane.support(x, 0);
  zs_msf_multiSrf_srf side;
  if (!isCubic) {
    const auto foot = supportOf(x->u, start.P);
    const auto N = foot ? orientedNormal(foot->entry, foot->uv) : std::nullopt;
    if (!N) return kNoCrossing;
    const bool agrees = *N * start.N > 0;
    side.srf = foot->entry->srf;
    // Keeps the entry's flip where its normal agrees with start.N and toggles it otherwise. This
    // is done in a copy, so the header's entry stays unchanged.
    side.flip = agrees == (foot->entry->flip != 0);
    x->srf0 = &side;
    std::ranges::copy(foot->uv, x->uv0);
    if (isFittedArc(type)) start.N = agrees ? *N : -*N;
  }
  Vector centre = cross(end.N, start.N);  // for a chordal section, the normal of its plane
  if (!makeUnit(centre, NQ_tol_machsqrt)) centre = cross(start.T, start.N);
  if (isFittedArc(type)) {
    // Moves the end onto the circle of radius x->r that touches the surface at the start. endPlane
    // has to be built after this, from the new end.
    centre = start.P + x->r * start.N;
    const Vector axis = unit(cross(start.N, start.T));
    end.N = -unit(across(end.P - centre, axis));
    end.P = centre - x->r * end.N;
    end.T = unit(across(across(end.T, axis), end.N));
  }
  TangentPlane endPlane(end.P, end.T, end.N);
  endPlane.support(x, 1);

  const OwnedHeader shaper(zs_msf_header_bld(kCentreRail, m_header->dist_tol, m_header->angle_tol,
                                             type, m_shape.centralK, m_shape.mode));
  shaper->xsect_mode_opt = m_header->xsect_mode_opt;
  shaper->chordType = isFittedArc(type) ? 0 : 1;
  x->deg = zs_msf_deg_from_xsectType(shaper.get());
  if (x->deg < 1) return kNoShape;
  store(centre, x->centre);
  store(start.P, x->point(0));
  store(start.P + start.T, x->point(0, 1));
  store(end.P, x->point(1));
  const bool shaped = zs_msf_xse_Bez_coeffs(shaper.get(), x);
  // These point at locals of this function.
  x->srf0 = x->srf1 = nullptr;
  // Takes out the part of the first leg along start.N, so that the section leaves at right angles
  // to that normal.
  if (type == kG2OnBothSides)
    store(start.P + across(Vector(x->point(0, 1)) - start.P, start.N), x->point(0, 1));
  return shaped ? 0 : kNoShape;
}

int TrimmedSections::zs_msf_tube_trim_xse(double u, OwnedSection& section) {
  section.reset();
  const auto v = crossingAt(u);
  if (!v) return kNoCrossing;
  const bool below = *v < m_keep;
  End ends[2];
  for (int i : {0, 1}) {
    Triple P, Su, Sv, N;
    if (nq_eval2_1normal(u, i ? *v : m_keep, m_tube, 1, P, Su, Sv, N) != 0) return kNoCrossing;
    // T points from the kept end towards the crossing at both ends, hence against v when the
    // crossing lies below.
    ends[i] = {Vector(P.xyz), (below ? -1 : 1) * unit(Vector(Sv.xyz)), Vector(N.xyz)};
  }
  // Turns each normal to the side on which the other end lies.
  for (int i : {0, 1})
    if ((ends[!i].P - ends[i].P) * ends[i].N < 0) ends[i].N = -ends[i].N;
  const krNQ::OwnedSpline iso(nq_bs_srf_u(u, m_tube, nullptr));
  const krNQ::OwnedSpline arc(nq_bs_trim(std::min(*v, m_keep), std::max(*v, m_keep), iso));
  if (!arc) return kNoCrossing;

  OwnedSection x(new zs_msf_xsection);
  x->u = u;
  // Has to precede reshape, which reads x->r for the fitted arcs.
  zs_msf_get_r(m_header, u, &x->r, nullptr);
  if (m_shape.xsectType != kOwnArc) {
    if (const int failure = reshape(x.get(), ends[0], ends[1])) return failure;
  } else {
    // There are deg + 1 points to copy, so deg has to stay below kMostSectionPoints.
    if (arc->n > 1 || arc->rat || arc->deg >= kMostSectionPoints) return kNoCrossing;
    x->deg = arc->deg;
    int k = 0;
    // The arc runs with v. When the crossing lies below, its first node is the one at the trim, so
    // points are counted from side 1 and the kept end stays on side 0.
    for (const nq_cnd* node = arc->first; node; node = node->next)
      store(Vector(node->crd), x->point(below, k++));
  }
  // Replaces the positions on the supports, which reshape needed, by those on the tube.
  for (int side : {0, 1}) x->uv(side)[0] = u, x->uv(side)[1] = side ? *v : m_keep;
  section = std::move(x);
  return below;
}

}  // namespace msf
