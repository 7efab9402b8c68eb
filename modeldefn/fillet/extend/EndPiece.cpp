#include "modeldefn/fillet/extend/EndPiece.h"

#include "modeldefn/fillet/extend/EndSections.h"
#include "modeldefn/fillet/extend/Resample.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/tube/TubeCrossings.h"
#include "nq/nq_surface.h"

// A step grows a ruled strip from the end's edge, finds by bisection where each of its edges runs
// off its side, and fits sections drawn onto the sides up to there. While both edges were on their
// sides, a second step follows for the one that goes farther.

namespace msf {
namespace {

using krNQ::OwnedSurface;

constexpr int kSteps = 20, kHalvings = 20;
constexpr int kMostSections = 1000;
constexpr double kLargestTurn = 60 * kDegree;  // of the normals; beyond it a piece is a guess

// The width of a column with arms of a third of its chord, whatever shape the section has.
double zs_msf_srf_cv_len(const nq_surface* srf) {
  double sum = 0;
  for (const nq_snd* first = srf->first; first; first = first->nu) {
    const nq_snd* last = first;
    while (last->nv) last = last->nv;
    const Vector A(first->crd), B(last->crd);
    Vector a = Vector(first->nv->crd) - A, b = Vector(last->pv->crd) - B;
    const double third = distance(A, B) / 3;
    const bool hasArms =
        srf->degv + srf->nsv > 3 && makeUnit(a, NQ_tol_dist) && makeUnit(b, NQ_tol_dist);
    sum += hasArms ? 2 * third + distance(A + third * a, B + third * b) : 3 * third;
  }
  return sum / (srf->degu + srf->nsu);
}

double zs_msf_srf_u_normal_turn(const nq_surface* srf) {
  const auto [u, v] = surfaceDomainOf(srf);
  double largest = 0;
  for (double edge : {v.t0, v.t1}) {
    Triple M, N;
    if (nq_eval2_0normal(u.t0, edge, srf, 1, nullptr, M) != 0 ||
        nq_eval2_0normal(u.t1, edge, srf, 1, nullptr, N) != 0)
      return std::numbers::pi;
    largest = std::max(largest, radiansBetween(Vector(M.xyz), Vector(N.xyz)));
  }
  return largest;
}

// The point of the edge along a side.
Vector edgePoint(const nq_surface* srf, double u, int wall) {
  Triple P;
  nq_eval2_0(u, surfaceDomainOf(srf).v.at(wall), srf, P);
  return Vector(P.xyz);
}

// One step on from the surface S.
class Step {
 public:
  Step(const zs_msf_header* header, const nq_surface* S, int side, int xtype, double ext)
      : m_header(header),
        m_S(S),
        m_side(side),
        m_xtype(xtype),
        m_ext(ext),
        m_junction(surfaceDomainOf(S).u.at(side)) {}

  bool asksForMore() const { return m_more; }

  OwnedSurface zs_msf_xtd_endSrf_piece() {
    m_strip = zs_msf_xtd_edge_piece();
    while (m_strip && m_strip->degu < m_S->degu) nq_srf_deg_up_u(m_strip);
    if (!m_strip || m_header->fillet_kind == kTube) return std::move(m_strip);
    const std::optional<double> reach[] = {
        zs_msf_xtd_contact_end_u(0),
        m_header->fillet_kind == kPanelGap ? 0 : zs_msf_xtd_contact_end_u(1)};
    if (m_xtype == kExactLength && !(reach[0] && reach[1])) {
      const bool oneGoesOn = reach[0].value_or(0) + reach[1].value_or(0) > m_header->dist_tol;
      return oneGoesOn ? OwnedSurface() : std::move(m_strip);
    }
    const double least = std::max(std::min(0.01 * width(), m_header->dist_tol), NQ_tol_dist);
    const auto counted = [&](int wall) {
      return reach[wall].value_or(0) >= least ? *reach[wall] : 0;
    };
    if (counted(0) == 0 && counted(1) == 0)
      return m_xtype == kExactLength ? std::move(m_strip) : OwnedSurface();
    return fitAlongWalls(counted(0), counted(1));
  }

 private:
  double outwards(double by) const { return m_side ? m_junction + by : m_junction - by; }
  Interval rangeOf(double length) const {
    return m_side ? Interval{m_junction, outwards(length)} : Interval{outwards(length), m_junction};
  }
  double width() const {
    return distance(edgePoint(m_S, m_junction, 0), edgePoint(m_S, m_junction, 1));
  }

  // A straight strip that continues the fillet; its parameter is its length.
  OwnedSurface straight(double length) const {
    OwnedSurface strip(nq_srf_edge_dir(m_S, m_side ? 1 : 3, length));
    if (nq_srf_chv_lnu(strip, rangeOf(length).t0, rangeOf(length).t1) != 0) return {};
    return strip;
  }

  OwnedSurface zs_msf_xtd_edge_piece() const {
    if (m_xtype == kExactLength) return straight(m_ext);
    const bool plainRail = m_header->cenRail && m_header->cenRail->kind == kPlainRail;
    double widest = 0;
    for (const nq_srfs* member : members(m_header->filSrf))
      widest = std::max(widest, plainRail ? zs_msf_srf_cv_len(member->srf) : widthOf(member->srf));
    if (m_header->rail_mode == kFreeRails)
      return upToBoundary(m_xtype == kUpToLength ? std::min(m_ext, widest) : widest);
    return pastBothWalls(m_xtype == kUpToLength ? m_ext
                                                : std::max(widest, lengthOf(m_header->filSrf) / 2));
  }

  OwnedSurface upToBoundary(double length) const {
    const OwnedSurface strip = straight(length);
    const auto crossing = strip ? tubeCrossing(strip, m_header, kEitherSide, m_side) : std::nullopt;
    const double reach = crossing ? std::abs(crossing->uv[0] - m_junction) : 0;
    return reach >= NQ_tol_dist ? straight(reach) : OwnedSurface();
  }

  // Ten lengths up to about the fillet's width are tried, and ten from there to the longest.
  OwnedSurface pastBothWalls(double longest) const {
    const double shorter = std::clamp(width() / longest, 0.01, 0.5) * longest;
    for (int i = 1;; ++i) {
      const double length =
          i <= 10 ? shorter * i / 10 : Interval{shorter, longest}.at((i - 10) / 10.0);
      OwnedSurface strip = straight(length);
      const auto endsOn = [&](int wall) {
        return footOnWall(m_header, wall, edgePoint(strip, outwards(length), wall),
                          departureOver(length, m_header));
      };
      if (!strip || i == 20 || (!endsOn(0) && !endsOn(1))) return strip;
    }
  }

  double stripLength() const { return surfaceDomainOf(m_strip).u.length(); }

  // How far the strip's edge stays over its side; nothing when it does not start there.
  std::optional<double> zs_msf_xtd_contact_end_u(int wall) const {
    const auto isOver = [&](double by) {
      return footOnWall(m_header, wall, edgePoint(m_strip, outwards(by), wall),
                        departureOver(by, m_header));
    };
    if (!isOver(0)) return std::nullopt;
    // The strip is walked along, since another part of the side may lie under its far end.
    const Interval strip{0, stripLength()};
    int steps = 0;
    while (steps < kSteps && isOver(strip.at(double(steps + 1) / kSteps))) ++steps;
    if (steps == kSteps) return strip.t1;
    Interval bracket{strip.at(double(steps) / kSteps), strip.at(double(steps + 1) / kSteps)};
    for (int i = 0; i < kHalvings; ++i)
      (isOver(bracket.middle()) ? bracket.t0 : bracket.t1) = bracket.middle();
    return bracket.t0;
  }

  // How many sections a piece of this length gets: they are as dense as the fillet's own.
  int zs_msf_xtd_n_xses(double length) const {
    const int gaps = m_header->xsections ? m_header->xsections->count - 1 : 0;
    const double wanted = gaps * length / std::max(lengthOf(m_header->filSrf), NQ_tol_dist);
    return std::max(int(std::min(wanted, double(kMostSections))), m_S->degu + 1);
  }

  OwnedSurface fitAlongWalls(double reach0, double reach1) {
    const bool both = reach0 > 0 && reach1 > 0;
    const Interval range = rangeOf(both ? std::min(reach0, reach1) : std::max(reach0, reach1));
    const EndSections sections(m_header, m_strip, m_side, outwards(reach0), outwards(reach1));
    const OwnedHeader scratch =
        headerForSections(m_strip->degv, nullptr, m_header->dist_tol,
                          angleToleranceFor(m_header->xsectType, m_header->angle_tol));
    const int steps = zs_msf_xtd_n_xses(range.length());
    for (int i = 0; i <= steps; ++i) {
      const double u = range.clamp(range.at(double(i) / steps));
      zs_msf_add_xsection(scratch.get(), sections.zs_msf_xtd_xse_at_u(u).release(), nullptr);
    }
    OwnedSurface piece = fitAndTake(scratch.get(), {kSplitEvenly, 1, 0, 7, 100, m_S->degu});
    if (!piece || zs_msf_srf_u_normal_turn(piece) > kLargestTurn) return {};
    m_more = both;
    return piece;
  }

  const zs_msf_header* m_header;
  const nq_surface* m_S;
  int m_side, m_xtype;
  double m_ext, m_junction;
  OwnedSurface m_strip;
  bool m_more = false;
};

void zs_msf_xtd_reparam_u(const nq_surface* S, nq_surface* piece, int side) {
  const Interval own = surfaceDomainOf(S).u;
  const double length = lengthOf(piece) * own.length() / std::max(lengthOf(S), NQ_tol_dist);
  nq_srf_chv_lnu(piece, side ? own.t1 : own.t0 - length, side ? own.t1 + length : own.t0);
}

}  // namespace
}  // namespace msf

nq_surface* zs_msf_xtd_endSrf(const zs_msf_header* header, const nq_surface* S, int side, int xtype,
                              double ext) {
  using namespace msf;
  if (!header || !header->filSrf || !S || (side != 0 && side != 1) || !std::isfinite(ext) ||
      (header->rail_mode == kFreeRails && header->fillet_kind != kTube &&
       header->fillet_kind != kPanelGap))
    return nullptr;
  const bool exact = xtype == kExactLength;
  OwnedSurface piece;
  for (int steps = exact ? 3 : 2; steps > 0; --steps) {
    const double left = exact && piece ? ext - surfaceDomainOf(piece).u.length() : ext;
    if (exact && left < NQ_tol_knot) break;
    Step step(header, piece ? piece.get() : S, side, xtype, left);
    OwnedSurface more = step.zs_msf_xtd_endSrf_piece();
    if (zs_msf_check_abort()) return nullptr;
    if (!more || !mergeAtEnd(side, piece.address(), more.release())) break;
    if (!exact && !step.asksForMore()) break;
  }
  if (piece) zs_msf_xtd_reparam_u(S, piece, side);
  return piece.release();
}
