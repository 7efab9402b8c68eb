#include "modeldefn/fillet/gap/GapSection.h"

#include <array>

#include "modeldefn/fillet/gap/GapData.h"
#include "modeldefn/fillet/gap/GapDistance.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/ArcSections.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/ContactSolve.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/sections/SectionCurve.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "nq/nq_curve.h"

// Across a gap, the contact slides along the other panel, away from the primary's contact, until
// the two outlines are the wanted width apart: a bracket in that offset, closed by regula falsi.

namespace msf {
namespace {

using Side = zs_msf_panelGap_side;
using UV = std::array<double, 2>;
using std::numbers::pi;

constexpr double kWidestBlend = 175.1 * kDegree;  // beyond, its end tangents hardly meet
constexpr int kSeededSteps = 10;

bool zs_msf_q_arc_xsectType(int type) {
  return type == kCubicArc || isFittedArc(type) || type == kSepticArc;
}
bool isG2(const zs_msf_header* header) {
  return header->xsectType == kG2OnBothSides || header->xsectType == kG2OnSide0;
}

// The angle at u in radians; not a number when the parting line is not known.
double zs_msf_panelGap_angle_at_u(const zs_msf_header* header, double u) {
  const zs_msf_panelGap_data* gap = header->panelGap_data;
  if (gap->angle_mode != kToPartingLine)
    return lawOr(gap->angle, gap->angle_law, u, railDomain(header)) * kDegree;
  const double inside = domainOf(gap->partingLineFun).clamp(u);
  double degrees, slope;
  if (nq_eval1_1(inside, gap->partingLineFun, &degrees, &slope) != 0) return NAN;
  return (degrees + (u - inside) * slope) * kDegree;
}

double closeOutLength(const zs_msf_panelGap_data* gap, double u) {
  if (!gap || !gap->closeOut) return 0;
  const Interval range{gap->primary_u0, gap->primary_u1};
  return std::max(lawOr(gap->closeOut_len, gap->closeOut_law, u, range), 0.0);
}

// Newton's method for the point where the line through P along D meets the surface, from uv.
// Returns how far along D that is.
std::optional<double> zs_msf_line_srf_it(const Vector& P, const Vector& D, const nq_surface* srf,
                                         UV& uv) {
  constexpr int kMostSteps = 16;
  const SurfaceDomain domain = surfaceDomainOf(srf);
  for (int step = 0; step < kMostSteps; ++step) {
    const auto S = evalSurface(srf, uv.data(), 1);
    const Vector N = S ? unit(cross(unit(S->Su), unit(S->Sv))) : Vector();
    if (std::abs(N * D) < NQ_tol_mach10) break;
    const double t = (S->P - P) * N / (D * N);
    const Vector miss = P + t * D - S->P;
    if (miss.length() < contactTolerance() / 10) return t;
    double duv[2];
    if (!S->stepFor(miss, duv)) break;
    uv = {domain.u.clamp(uv[0] + duv[0]), domain.v.clamp(uv[1] + duv[1])};
  }
  return std::nullopt;
}

struct Contact {
  UV uv;
  double theta;  // how far the section turns from there
};

class GapSection {
 public:
  GapSection(zs_msf_header* header, double u)
      : m_header(header),
        m_gap(header->panelGap_data),
        m_u(u),
        m_acrossGap(m_gap->mode == kAcrossGap),
        m_exact(m_acrossGap && (isG2(header) || isG2(m_gap->primary))),
        m_angle(zs_msf_panelGap_angle_at_u(header, u)),
        m_width(std::max(lawOr(m_gap->width, m_gap->width_law, u, railDomain(header)),
                         5 * NQ_tol_dist)) {}

  // What holds for all surfaces. False when there can be no section.
  bool prepare() {
    const Interval range = railDomain(m_header);
    const double u = m_gap->u_reversed ? range.clamp(range.t0 + range.t1 - m_u) : m_u;
    const OwnedSection x = sectionAt(m_gap->primary, u);
    return x && std::isfinite(m_angle) && zs_msf_panelGap_side_from_xse(x.get()) && findRadius();
  }

  OwnedSection zs_msf_panelGap_xse_on_entry(zs_msf_multiSrf_srf* entry, std::optional<UV> guess) {
    nq_face* face;
    if (!zs_msf_get_fsrf(entry, &face, &m_srf)) return nullptr;
    m_entry = entry;
    const auto contact = m_acrossGap ? zs_msf_panelGap_solve_offset(guess) : primaryContact(guess);
    if (!contact || (face && !zs_msf_f_uv_act(face, contact->uv.data(), m_header->dist_tol)))
      return nullptr;
    const auto side = zs_msf_panelGap_side_on_srf(contact->uv, false);
    return side ? sectionAlong(*side, contact->uv, contact->theta) : nullptr;
  }

 private:
  // ---- The primary

  bool zs_msf_panelGap_side_from_xse(const zs_msf_xsection* x) {
    const int near = m_gap->primary_end == kEndOfTube;
    m_first.centre = Vector(x->centre);
    m_first.r = x->r;
    m_first.radial = cv(x, near) - m_first.centre;
    if (!makeUnit(m_first.radial)) return false;
    m_first.tangent = across(cv(x, near, 1) - cv(x, near), m_first.radial);
    if (!makeUnit(m_first.tangent)) return false;
    m_first.theta = m_first.angleOf(cv(x, !near) - m_first.centre);
    if (std::abs(std::sin(m_first.theta)) < 0.1 * kDegree)  // a half or a whole turn
      m_first.theta = std::cos(m_first.theta) < 0 ? pi : 2 * pi;
    if (m_acrossGap) m_first.ext_len = closeOutLength(m_gap->primary->panelGap_data, x->u);
    if (m_exact) m_first.crv.reset(nq_crv_bs(zs_msf_bs_from_xse(m_gap->primary, x)));
    return true;
  }

  // How far the section is to turn, as a guess before the contact is known.
  double expectedTurn() const {
    return m_gap->angle_mode == kAgainstPrimary ? pi - m_first.theta : m_angle;
  }

  bool findRadius() {
    m_r = m_first.r;
    if (m_acrossGap && zs_msf_get_r(m_header, m_u, &m_r, nullptr) != 0) return false;
    // The radius asked for is that of the section's middle, and the arc's follows from it.
    if (m_header->xsect_mode != kUnshaped && m_header->xsect_mode_opt == kByRadius &&
        (m_acrossGap || m_gap->primary->fillet_kind == kTube)) {
      double curvature, reach;
      zs_msf_unit_arc_mid(m_header, expectedTurn(), &curvature, &reach);
      m_r *= curvature * m_header->centralK[0];
    }
    return m_r > 0 && std::isfinite(m_r) && expectedTurn() >= 0;
  }

  std::optional<Contact> primaryContact(const std::optional<UV>& guess) const {
    UV uv = guess.value_or(UV{});
    rma_clspt_srf(m_srf, Triple(m_first.start()), guess ? kSeededSteps : 0, uv.data());
    const auto S = evalSurface(m_srf, uv.data(), 0);
    if (!S || !(distance(S->P, m_first.start()) < NQ_tol_dist)) return std::nullopt;
    return Contact{uv, m_angle};
  }

  // ---- The section at a contact

  // The section's arc at a contact, `inPlane` as seen in the plane of the primary's.
  std::optional<Side> zs_msf_panelGap_side_on_srf(const UV& uv, bool inPlane) const {
    const auto S = evalSurface(m_srf, uv.data(), 0);
    const auto N = orientedNormal(m_entry, uv.data());
    if (!S || !N) return std::nullopt;
    const Vector flatten = inPlane ? m_first.normal() : Vector();
    Side side;
    side.r = m_r;
    side.radial = across(-*N, flatten);
    if (!makeUnit(side.radial)) return std::nullopt;
    side.centre = m_first.centre + across(S->P - m_first.centre, flatten) - m_r * side.radial;
    side.tangent =
        across(m_acrossGap ? m_first.centre - side.centre : m_first.tangent, side.radial);
    if (!makeUnit(side.tangent)) return std::nullopt;
    side.theta = m_gap->angle_mode == kAgainstPrimary
                     ? side.angleOf(-m_first.radialAt(m_first.theta + m_angle))
                     : m_angle;
    side.ext_len = closeOutLength(m_gap, m_u);
    return side;
  }

  OwnedSection sectionAlong(const Side& arc, const UV& uv, double theta) const {
    OwnedSection x = newSection(m_header, m_u);
    const bool isArc = zs_msf_q_arc_xsectType(m_header->xsectType);
    const bool halfCircle = x && x->deg == 7 && m_gap->angle_mode == kByAngle &&
                            !m_gap->angle_law && !differs(m_gap->angle, 180);
    if (!x || !(theta > 0) || theta > (isArc || halfCircle ? 2 * pi : kWidestBlend)) return nullptr;
    x->r = arc.r;
    x->srf0 = m_entry;
    std::ranges::copy(uv, x->uv0);
    store(arc.centre, x->centre);
    const Triple D(arc.radial), T(arc.tangent);
    if (halfCircle)
      zs_msf_bez_half_circle_7(x->centre, D, T, x->r, x->ctl);
    else
      zs_msf_bez_arc(m_header, x->deg, x->centre, D, T, x->r, x->ctl, theta);
    return isArc || halfCircle || shapeSection(m_header, x.get()) ? std::move(x) : nullptr;
  }

  // ---- The search across the gap

  struct Trial {
    double s;
    std::optional<Contact> contact = {};  // none where the panel is not
    double excess = 0;                    // of the gap over the width

    bool fits() const { return contact && std::abs(excess) < contactTolerance(); }
    bool tooNarrow() const { return contact && excess < 0; }
    bool tooWide() const { return contact && excess > 0; }
  };

  // The gap with the contact s ahead of the primary's. `seed` follows the contacts found.
  Trial zs_msf_panelGap_gap_at_offset(double s, std::optional<UV>& seed) const {
    const Vector P = m_first.start() + s * m_first.tangent;
    UV uv = seed.value_or(UV{});
    if (!seed && rma_clspt_srf(m_srf, Triple(P), 0, uv.data()) != 0) return {s};
    const auto height = zs_msf_line_srf_it(P, m_first.radial, m_srf, uv);
    if (!height || std::abs(*height) >= std::max({5 * m_first.r, 5 * m_r, std::abs(s)})) return {s};
    std::optional<Side> second = zs_msf_panelGap_side_on_srf(uv, true);
    if (!second) return {s};
    if (m_exact) {
      const OwnedSection x = sectionAlong(*second, uv, second->theta);
      if (!x) return {s};
      zs_msf_xse_to_bez_crv(x.get(), second->crv.address());
    }
    seed = uv;
    return {s, Contact{uv, second->theta}, zs_msf_panelGap_gap(m_first, *second) - m_width};
  }

  // The offsets from where the outlines still overlap to beyond the farthest that both can reach.
  Interval offsetsToSearch() const {
    const auto reach = [&](double r, double theta, double closeOut) {
      const double round = theta <= pi / 2 ? theta * r : m_exact ? 1.5 * r : r;
      return round + std::max(closeOut * std::cos(theta), 0.0);
    };
    // The other panel may be tilted, so its close-out counts in full.
    const double both = reach(m_first.r, m_first.theta, m_first.ext_len) +
                        reach(m_r, expectedTurn(), 0) + closeOutLength(m_gap, m_u);
    return {std::max(std::min(m_first.theta, 1.0) * m_first.r / 2, m_width), 1.1 * both + m_width};
  }

  std::optional<Contact> zs_msf_panelGap_solve_offset(std::optional<UV> seed) const {
    Interval offsets = offsetsToSearch();
    const auto guessed = seed ? evalSurface(m_srf, seed->data(), 0) : std::nullopt;
    if (guessed) {
      const double s = (guessed->P - m_first.start()) * m_first.tangent;
      offsets = {0.95 * s, 1.05 * s};
    }
    Trial before = zs_msf_panelGap_gap_at_offset(offsets.t0, seed);
    if (before.fits()) return before.contact;
    if (before.tooWide() || (guessed && !before.contact)) return std::nullopt;
    const int steps = before.contact ? 1 : 3;
    for (int i = 1; i <= steps; ++i) {
      const Trial next = zs_msf_panelGap_gap_at_offset(offsets.at(double(i) / steps), seed);
      if (next.fits()) return next.contact;
      if (next.tooWide() || (before.tooNarrow() && !next.contact))
        return closeIn(before, next, seed);
      before = next;
    }
    return std::nullopt;
  }

  // The lower end is too narrow and the upper too wide, but one of them may miss the panel.
  std::optional<Contact> closeIn(Trial lower, Trial upper, std::optional<UV> seed) const {
    constexpr int kMostSteps = 29;
    for (int step = 0; step < kMostSteps; ++step) {
      const double fraction = lower.contact && upper.contact ? nextFraction(lower, upper) : 0.5;
      const Trial trial =
          zs_msf_panelGap_gap_at_offset(Interval{lower.s, upper.s}.at(fraction), seed);
      if (trial.fits()) return trial.contact;
      if (!trial.contact && lower.contact && upper.contact) break;
      (trial.tooWide() || (!trial.contact && !upper.contact) ? upper : lower) = trial;
    }
    return std::nullopt;
  }

  // Outlines that cross are 0 apart however deep, which tells nothing of the slope. It is about 1.
  double nextFraction(const Trial& lower, const Trial& upper) const {
    if (lower.excess + m_width < NQ_tol_dist)
      return std::max(1 - upper.excess / (upper.s - lower.s), 0.1);
    return lower.excess / (lower.excess - upper.excess);
  }

  zs_msf_header* m_header;
  const zs_msf_panelGap_data* m_gap;
  double m_u;
  bool m_acrossGap;
  bool m_exact;  // the outlines are the sections themselves
  double m_angle, m_width;
  Side m_first;  // the primary's outline
  double m_r = 0;
  zs_msf_multiSrf_srf* m_entry = nullptr;  // the one being tried
  nq_surface* m_srf = nullptr;
};

// A guess for the contact at u, on the surface of a.
std::optional<UV> guessFrom(const zs_msf_xsection* a, const zs_msf_xsection* b, double u) {
  if (!a || !a->srf0) return std::nullopt;
  if (!b) return std::to_array(a->uv0);
  if (a->srf0 != b->srf0 || !(b->u - a->u > NQ_tol_knot)) return std::nullopt;
  const double fraction = Interval{a->u, b->u}.fractionOf(u);
  return UV{Interval{a->uv0[0], b->uv0[0]}.at(fraction),
            Interval{a->uv0[1], b->uv0[1]}.at(fraction)};
}

}  // namespace
}  // namespace msf

int zs_msf_xse_calc_u_panelGap(zs_msf_header* header, double u, zs_msf_multiSrf_srf* entry,
                               const zs_msf_xsection* a, const zs_msf_xsection* b,
                               zs_msf_xsection** out) {
  *out = nullptr;
  if (!header || !header->panelGap_data || !header->multiSrf[0]) return 0;
  msf::GapSection section(header, u);
  if (!section.prepare()) return 0;
  msf::OwnedSection x;
  if (const auto guess = entry ? std::nullopt : msf::guessFrom(a, b, u))
    x = section.zs_msf_panelGap_xse_on_entry(a->srf0, guess);
  for (zs_msf_multiSrf_srf* tried : *header->multiSrf[0])
    if (!x && (!entry || tried == entry)) x = section.zs_msf_panelGap_xse_on_entry(tried, {});
  *out = x.release();
  return *out != nullptr;
}
