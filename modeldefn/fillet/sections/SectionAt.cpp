// A rolling fillet's section hangs on its contacts, the points where it touches the sides. They are
// found by iteration, which needs a start. The cheapest is tried first: between two neighbouring
// sections, then beside a single one, and at last on each pair of surfaces anew.

#include "modeldefn/fillet/sections/SectionAt.h"

#include <array>

#include "modeldefn/fillet/gap/GapSection.h"
#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/ChordalSolve.h"
#include "modeldefn/fillet/sections/ContactSolve.h"
#include "modeldefn/fillet/sections/G2Sections.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/sections/SetbackSolve.h"
#include "modeldefn/fillet/sections/SymmetricSection.h"
#include "modeldefn/fillet/wall/WallSection.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

constexpr int kOwnSize = 0, kNoContacts = 2;  // modes
constexpr int kSeededSteps = 20;              // of a search for the nearest point

// Looks for the contacts in the plane across the centre rail, pair of surfaces by pair.
class ContactSearch {
 public:
  ContactSearch(const zs_msf_header* header, zs_msf_xsection* x, double place, const Vector& Q,
                const Vector& T)
      : m_header(header), m_x(x), m_place(place), m_Q(Q), m_T(T) {}

  // Searches on the neighbours' surfaces, whatever their trim.
  bool fromBetween(const zs_msf_xsection* before, const zs_msf_xsection* behind) {
    if (!before || !behind || !(behind->u - before->u > NQ_tol_knot)) return false;
    const double f = (m_x->u - before->u) / (behind->u - before->u);
    for (int side : {0, 1}) {
      if (!before->srf(side) || before->srf(side) != behind->srf(side)) return false;
      m_x->srf(side) = before->srf(side);
      const SurfaceDomain domain = surfaceDomainOf(m_x->srf(side)->srf);
      for (int i : {0, 1}) {
        const Interval step{before->uv(side)[i], behind->uv(side)[i]};
        // A leap may be across a seam; the nearer neighbour is the better start then.
        const bool leaps = std::abs(step.length()) > (i ? domain.v : domain.u).length() / 2;
        m_x->uv(side)[i] = step.at(leaps ? std::round(f) : f);
      }
    }
    return solve();
  }

  // Searches from the surfaces of the rail's piece on, round both sides. A section nearby, which
  // may be null, spares the search for a start on its own surfaces.
  bool onAnyPair(const zs_msf_cenRail_piece* piece, zs_msf_multiSrf_srf* const (&only)[2],
                 const zs_msf_xsection* nearby = nullptr) {
    for (zs_msf_multiSrf_srf* srf0 : nqi::Ring(only[0] ? only[0] : piece->srf0)) {
      for (zs_msf_multiSrf_srf* srf1 : nqi::Ring(only[1] ? only[1] : piece->srf1)) {
        m_x->srf0 = srf0;
        m_x->srf1 = srf1;
        if (boxesAllow() && start(followsRail() ? piece : nullptr, nearby) && solve() &&
            liesInFaces())
          return true;
        if (only[1]) break;
      }
      if (only[0]) break;
    }
    return false;
  }

  // Whether no other pair of surfaces can serve here, so that their trim need not be asked.
  bool isOnlyPair(const zs_msf_cenRail_piece* piece) const {
    const bool railIsCutAtTrims = followsRail() && !m_header->radius_law;
    return std::ranges::all_of(std::array{0, 1}, [&](int side) {
      return m_header->multiSrf[side]->count == 1 ||
             (railIsCutAtTrims && piece->srf(side) == m_x->srf(side));
    });
  }

  bool liesInFaces() const {
    for (int side : {0, 1}) {
      nq_face* face;
      zs_msf_get_fsrf(m_x->srf(side), &face, nullptr);
      if (face && !zs_msf_f_uv_act(face, m_x->uv(side), m_header->dist_tol)) return false;
    }
    return true;
  }

 private:
  // Whether the rail's curves in (u, v) are those of a ball's contacts.
  bool followsRail() const {
    return m_header->cenRail->kind == kPlainRail && m_header->chordType == kBallRadius;
  }

  bool boxesAllow() const {
    const nq_mmbox *a = nq_box(surfaceOf(m_x->srf0)), *b = nq_box(surfaceOf(m_x->srf1));
    if (!a || !b) return false;
    const double margin = m_header->dist_tol + m_x->r;
    nq_mmbox common;
    for (int i = 0; i < 3; ++i) {
      common.min[i] = std::max(a->min[i], b->min[i]) - margin;
      common.max[i] = std::min(a->max[i], b->max[i]) + margin;
      if (common.min[i] > common.max[i]) return false;
    }
    return nq_q_box_x_pln(&common, Triple(m_Q), Triple(unit(m_T)));
  }

  bool start(const zs_msf_cenRail_piece* hints, const zs_msf_xsection* nearby) {
    for (int side : {0, 1}) {
      const nq_curve* hint =
          hints && hints->srf(side) == m_x->srf(side) ? hints->uv_crv(side) : nullptr;
      double uv[3] = {};
      if (!hint && nearby && nearby->srf(side) == m_x->srf(side))
        std::copy_n(nearby->uv(side), 2, uv);
      else if (hint ? nq_eval1_0(domainOf(hint).clamp(m_place), hint, uv) != 0
                    : rma_clspt_srf(surfaceOf(m_x->srf(side)), Triple(m_Q), 0, uv) != 0)
        return false;
      std::copy_n(uv, 2, m_x->uv(side));
    }
    if (m_header->chordType == kBallRadius) moveUnderEstimatedCentre();
    return true;
  }

  // The centre that the ball would have between the tangent planes at the starts.
  std::optional<Vector> zs_msf_xse_centre_estimate() const {
    double rows[3][3], heights[3] = {}, offset[3];
    for (int side : {0, 1}) {
      const auto S = evalSurface(m_x->srf(side)->srf, m_x->uv(side), 0);
      const auto N = orientedNormal(m_x->srf(side), m_x->uv(side));
      if (!S || !N) return std::nullopt;
      store(*N, rows[side]);
      heights[side] = (S->P - m_Q) * *N + m_x->r;
    }
    store(unit(m_T), rows[2]);
    if (nq_slv_eqn3(rows, heights, offset) != 0) return std::nullopt;
    return m_Q + Vector(offset);
  }

  void moveUnderEstimatedCentre() {
    const auto centre = zs_msf_xse_centre_estimate();
    if (!centre || distance(*centre, m_Q) < m_header->dist_tol) return;
    for (int side : {0, 1}) {
      const nq_surface* srf = surfaceOf(m_x->srf(side));
      if (rma_clspt_srf(srf, Triple(*centre), kSeededSteps, m_x->uv(side)) != 0)
        rma_clspt_srf(srf, Triple(*centre), 0, m_x->uv(side));
    }
  }

  bool solve() {
    nq_surface* srfs[2];
    const int o0 = zs_msf_get_fsrf(m_x->srf0, nullptr, &srfs[0]);
    const int o1 = zs_msf_get_fsrf(m_x->srf1, nullptr, &srfs[1]);
    const Triple Q(m_Q), T(m_T);
    const int type = m_header->chordType;
    const int steps =
        zs_msf_is_chordType_chordal(type)
            ? zs_msf_srf_srf_chordal_pl(type, m_x->r, Q, T, srfs[0], o0, srfs[1], o1, m_x)
            : zs_msf_osrf_osrf_pl(m_x->r, Q, T, srfs[0], o0, srfs[1], o1, m_x);
    return steps > 0;
  }

  const zs_msf_header* m_header;
  zs_msf_xsection* m_x;
  double m_place;   // on the rail
  Vector m_Q, m_T;  // its point and derivative
};

// The curvature in the middle of a G2 section with even legs, for a ball of radius 1 between planes
// that meet as the sides do near Q.
std::optional<double> zs_msf_xse_centralK_scale(const zs_msf_header* header, const Vector& Q) {
  Vector normals[2];
  for (int side : {0, 1}) {
    zs_msf_multiSrf_srf* entry;
    double uv[2];
    const double reach = 2 * header->radius;
    const auto finds = [&](double tol) {
      return zs_msf_pt_to_multiSrf(header, side, Triple(Q), tol, reach, 0, &entry, uv);
    };
    // The true foot comes first: the edge of a neighbouring surface would make the radius jump.
    if (!finds(header->dist_tol) && !finds(reach)) return std::nullopt;
    normals[side] = orientedNormal(entry, uv).value_or(Vector());
  }
  zs_msf_xsection x;
  x.deg = zs_msf_deg_from_xsectType(header);
  SectionFrame frame;
  for (int side : {0, 1}) {
    store(-normals[side], x.point(side));
    frame.ends[side].N = normals[side];
    frame.ends[side].T = across(-normals[!side], normals[side]);
    if (!makeUnit(frame.ends[side].T)) return std::nullopt;
  }
  const int selection = header->xsect_mode == kShapedG3 ? g3Selection(header->xsectType) : kNoG3;
  zs_msf_xse_G2_shape(selection, &x, header->centralK[0], frame, {1, 1});
  return zs_msf_xse_signed_curvature(&x, 0.5, {});
}

// The radius or chord; not positive when there is none.
double sizeAt(const zs_msf_header* header, double u) {
  if (zs_msf_is_chordType_chordal(header->chordType) && !header->radius_law) return header->chord;
  double r;
  return zs_msf_get_r(header, placeOnLaw(header, u), &r, nullptr) == 0 ? r : 0;
}

// The result of zs_msf_xse_calc_u, for the contacts alone.
int findContacts(const zs_msf_header* header, zs_msf_multiSrf_srf* const (&only)[2],
                 const zs_msf_xsection* before, const zs_msf_xsection* behind, zs_msf_xsection* x) {
  Triple Q, T;
  const double place = placeOnRail(header, x->u);
  const zs_msf_cenRail_piece* piece = zs_msf_find_railpiece_u(header, place, Q, T, nullptr);
  if (!piece) return 0;
  // The radius asked for is that of the section's middle, and the ball's follows from it.
  const bool byCentralRadius = modeInForce(header) && header->xsect_mode_opt == kByRadius;
  if (byCentralRadius)
    x->r *= zs_msf_xse_centralK_scale(header, Vector(Q.xyz)).value_or(0) * header->centralK[0];
  if (!(x->r > 0) || !std::isfinite(x->r)) return 0;
  if (header->chordType == kSetbackByArcs) {
    const Vector ahead = unit(Vector(T.xyz));
    return zs_msf_xse_calc_setback(header, x->r, Q, Triple(ahead), contactTolerance(), x) ||
           (before && behind && bridgeSetback(header, Vector(Q.xyz), ahead, before, x));
  }
  ContactSearch search(header, x, place, Vector(Q.xyz), Vector(T.xyz));
  if (byCentralRadius) return search.onAnyPair(piece, {nullptr, nullptr});
  const bool between = !only[0] && !only[1] && search.fromBetween(before, behind);
  if (between && (search.isOnlyPair(piece) || search.liesInFaces())) return 2;
  // From a section that is not so near after all, the way to the contacts may be lost.
  if (before && !behind && search.onAnyPair(piece, only, before)) return 1;
  if (search.onAnyPair(piece, only)) return 1;
  // The fillet bridges a hole or notch between two sections, and is to do so on the surface.
  return between && search.fromBetween(before, behind) ? 2 : 0;
}

}  // namespace

OwnedSection sectionAt(zs_msf_header* header, double u, const zs_msf_xsection* before,
                       const zs_msf_xsection* behind) {
  zs_msf_xsection* x;
  zs_msf_xse_calc_u(header, nullptr, nullptr, u, kOwnSize, 0, before, behind, &x);
  return OwnedSection(x);
}

}  // namespace msf

int zs_msf_xse_calc_u(zs_msf_header* header, zs_msf_multiSrf_srf* only_srf0,
                      zs_msf_multiSrf_srf* only_srf1, double u, int mode, double r_given,
                      const zs_msf_xsection* prev_xse, const zs_msf_xsection* next_xse,
                      zs_msf_xsection** out) {
  using namespace msf;
  *out = nullptr;
  if (!header || !std::isfinite(u)) return 0;
  if (header->fillet_kind == kRailWall) return zs_msf_xse_calc_u_railWall(header, u, out);
  if (header->fillet_kind == kPanelGap)
    return zs_msf_xse_calc_u_panelGap(header, u, only_srf0, prev_xse, next_xse, out);
  const bool rolls = header->rail_mode == kCentreRail;
  if (rolls && header->chordType == kSymmetricRail)
    return zs_msf_xse_calc_u_symm_rail(header, u, out, 1);

  OwnedSection x = newSection(header, u);
  if (!x) return 0;
  int result = 1;
  if (rolls && mode != kNoContacts) {
    x->r = mode == kOwnSize ? sizeAt(header, u) : r_given;
    result = findContacts(header, {only_srf0, only_srf1}, prev_xse, next_xse, x.get());
  }
  if (!result || !shapeSection(header, x.get())) return 0;
  *out = x.release();
  return result;
}
