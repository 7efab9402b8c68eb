#include "modeldefn/fillet/sections/SectionFrame.h"

#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "nq/nq_curve.h"

namespace msf {
namespace {

// Values of a free rail's side code.
enum : int { kTowardsChord = 0, kLeft, kRight, kIsoLeft, kIsoRight, kByAngleLaw, kInOneDirection };

// The contacts of a half circle lie in many planes. Its own is across the rail or, without one,
// the plane that it lies in so far.
Vector planeOfHalfCircle(const zs_msf_header* header, const zs_msf_xsection* x, const Vector& N0) {
  Triple tangent;
  if (header->rail_mode == kCentreRail &&
      zs_msf_find_railpiece_u(header, placeOnRail(header, x->u), nullptr, tangent, nullptr))
    return (header->cenRail->kind == kSymmetricReversed ? -1 : 1) * across(Vector(tangent.xyz), N0);
  return cross(N0, cv(x, 0, 1) - cv(x, 0));
}

std::optional<SectionFrame> circularFrame(const zs_msf_header* header, const zs_msf_xsection* x) {
  if (!(x->r > 0)) return std::nullopt;
  SectionFrame frame;
  auto& [start, end] = frame.ends;
  for (int side : {0, 1}) frame.ends[side].N = unit(Vector(x->centre) - cv(x, side));
  if (isPoint(x)) return frame;
  Vector axis = cross(end.N, start.N);
  if (start.N * end.N < 0 && axis.length() < NQ_tol_machsqrt)
    axis = planeOfHalfCircle(header, x, start.N);
  if (!makeUnit(axis)) return std::nullopt;
  start.T = cross(axis, start.N);
  end.T = cross(end.N, axis);
  frame.halfTurnCosine = start.T * unit(chordOf(x));
  return frame;
}

std::optional<SectionFrame> chordalFrame(const zs_msf_xsection* x) {
  SectionFrame frame;
  frame.kind = SectionFrame::kChordal;
  for (int side : {0, 1}) {
    const auto N = orientedNormal(x->srf(side), x->uv(side));
    if (!N) return std::nullopt;
    const Vector T = unit(cross(Vector(x->centre), *N));
    frame.ends[side].N = *N;
    frame.ends[side].T = T * (cv(x, !side) - cv(x, side)) < 0 ? -T : T;
  }
  frame.halfTurnCosine = std::sqrt(std::max(frame.ends[0].N * frame.ends[1].N + 1, 0.0) / 2);
  return frame;
}

double lawAt(const nq_spline* law, double u) {
  double value[4] = {};
  nq_eval1_0(domainOf(law).clamp(u), law, value);
  return value[0];
}

// One end of a section between two free rails.
class RailEnd {
 public:
  RailEnd(const zs_msf_header* header, int side, double u, const RailFrame& rail)
      : m_header(header), m_side(side), m_code(header->freeRail->side(side)), m_u(u), m_at(rail) {}

  // Turns the normal towards the other rail, and goes on beyond the end of the own.
  void settle(const Vector& otherPoint, zs_msf_xsection* x, SectionEnd& end) {
    const Vector toOther = otherPoint - m_at.P, chord = m_side ? -toOther : toOther;
    end.flipped = (m_code == kByAngleLaw ? cross(chord, m_at.dP) : toOther) * m_at.N < 0;
    if (end.flipped) {
      m_at.N = -m_at.N;
      if (m_code >= kLeft && m_code <= kIsoRight) m_code += m_code % 2 ? 1 : -1;
    }
    const zs_msf_freeRail* rails = m_header->freeRail;
    const nq_spline* curvatureLaw = m_side ? rails->align_law1 : rails->align_law0;
    if (m_code == kByAngleLaw && curvatureLaw) {
      end.railwards = lawAt(curvatureLaw, angleLaw() ? domainOf(angleLaw()).clamp(m_u) : m_u);
      end.railTangent = unit(m_at.dP);
    }
    if (m_at.beyond) {
      end.railEnd = m_at.u;
      continueRail();
    }
    end.N = m_at.N;
    store(m_at.P, x->point(m_side));
    x->srf(m_side) = m_at.beyond ? nullptr : m_at.piece->srf_entry;
    std::ranges::copy(m_at.uv, x->uv(m_side));
  }

  // The section's tangent at the rail, of any length; zero when there is none.
  Vector tangent(const Vector& toOther, const Vector& otherNormal) const {
    const Vector left = cross(m_at.N, m_at.dP);
    switch (m_code) {
      case kLeft:
        return left;
      case kRight:
        return -left;
      case kIsoLeft:
      case kIsoRight: {
        const Vector iso = isoTangent();
        return (iso * left < 0) == (m_code == kIsoLeft) ? -iso : iso;
      }
      case kByAngleLaw:
        return tangentAtAngle(toOther, otherNormal);
      case kInOneDirection:
        return across(Vector(m_header->freeRail->away[m_side]), m_at.N);
    }
    return across(toOther, m_at.N);
  }

 private:
  const nq_spline* angleLaw() const {
    return m_side ? m_header->freeRail->align_crv1 : m_header->freeRail->align_crv0;
  }

  void continueRail() {
    Triple P, dP, d2P, N;
    zs_msf_extend_eval(m_at.u, m_u, 1, Triple(m_at.P), Triple(m_at.dP), Triple(m_at.d2P),
                       Triple(m_at.N), P, dP, d2P, N);
    m_at.P = Vector(P.xyz), m_at.dP = Vector(dP.xyz), m_at.N = Vector(N.xyz);
  }

  // The tangent of the iso-lines that cross the rail.
  Vector isoTangent() const {
    const auto S = evalSurface(m_at.piece->srf_entry->srf, m_at.uv, 2);
    if (!S) return {};
    const bool railInU = std::abs(m_at.duv[0]) > std::abs(m_at.duv[1]);
    const Vector base = railInU ? S->Sv : S->Su;
    if (!m_at.beyond) return base;
    return across(base + (m_u - m_at.u) * m_at.duv[railInU ? 0 : 1] * S->Suv, m_at.N);
  }

  Vector tangentAtAngle(const Vector& toOther, const Vector& otherNormal) const {
    Triple iso;
    const Vector W = !m_at.beyond && zs_msf_get_freeRail_iso_xdir(m_header, m_side, m_at.uv,
                                                                  m_at.piece->srf_entry, iso) == 0
                         ? Vector(iso.xyz)
                         : slidChord(toOther, m_at.N, otherNormal);
    const Vector V = cross(m_at.N, W);
    const double angle = angleLaw() ? lawAt(angleLaw(), m_u) : 0;
    return std::cos(angle) * W + std::sin(angle) * (V * m_at.dP < 0 ? -V : V);
  }

  const zs_msf_header* m_header;
  int m_side, m_code;
  double m_u;
  RailFrame m_at;
};

std::optional<SectionFrame> freeRailFrame(const zs_msf_header* header, zs_msf_xsection* x) {
  const std::optional<RailFrame> at[] = {railFrameAt(header, 0, x->u),
                                         railFrameAt(header, 1, x->u)};
  if (!at[0] || !at[1]) return std::nullopt;
  SectionFrame frame;
  frame.kind = SectionFrame::kOnFreeRails;
  RailEnd rails[] = {{header, 0, x->u, *at[0]}, {header, 1, x->u, *at[1]}};
  for (int side : {0, 1}) rails[side].settle(at[!side]->P, x, frame.ends[side]);
  if (isPoint(x)) return frame;
  for (int side : {0, 1}) {
    Vector& T = frame.ends[side].T;
    T = rails[side].tangent(cv(x, !side) - cv(x, side), frame.ends[!side].N);
    if (!makeUnit(T) && !zs_msf_q_G0_freeform_xsectType_side(side, header->xsectType))
      return std::nullopt;
  }
  frame.halfTurnCosine = std::sqrt(std::max(1 - frame.ends[0].T * frame.ends[1].T, 0.0) / 2);
  return frame;
}

}  // namespace

std::optional<SectionFrame> frameOf(const zs_msf_header* header, zs_msf_xsection* x) {
  if (header->rail_mode == kFreeRails && header->fillet_kind == kPlain)
    return freeRailFrame(header, x);
  if (header->rail_mode == kCentreRail && zs_msf_is_chordType_chordal(header->chordType))
    return chordalFrame(x);
  return circularFrame(header, x);
}

void imposeCurvature(zs_msf_xsection* x, int side, const SectionEnd& end) {
  double* const P[] = {x->point(side), x->point(side, 1), x->point(side, 2)};
  if (end.railwards)
    zs_msf_set_Bez_P2_kN_kR(x->deg, Triple(end.N), P[0], P[1], P[2], Triple(end.railTangent),
                            end.curvature, *end.railwards);
  else
    zs_msf_set_Bez_P2(x->deg, Triple(end.N), P[0], P[1], P[2], end.curvature);
}

void imposeG3(zs_msf_xsection* x, int side, bool flat) {
  if (!x->srf(side)) return;
  zs_msf_set_Bez_G3(x->deg, x->point(side), x->point(side, 1), x->point(side, 2), x->point(side, 3),
                    surfaceOf(x->srf(side)), x->uv(side), 0, flat);
}

void smoothMiddlePair(zs_msf_xsection* x, const SectionFrame& frame) {
  const int middle = x->deg / 2;
  zs_msf_Bez_smooth_inner_CV_pair(x->deg, Triple(frame.ends[0].N), x->point(0), x->point(0, 1),
                                  Triple(frame.ends[1].N), x->point(1), x->point(1, 1),
                                  x->point(0, middle - 1), x->point(0, middle), x->point(1, middle),
                                  x->point(1, middle - 1));
}

}  // namespace msf

int zs_msf_get_freeRail_iso_xdir(const zs_msf_header* header, int side, const double* uv,
                                 const zs_msf_multiSrf_srf* entry, double* D) {
  using namespace msf;
  if (header->rail_mode != kFreeRails || !header->freeRail || !entry ||
      (header->fillet_kind != kPlain && header->fillet_kind != kProfile))
    return -1;
  // 2 to 5 stand for -Sv, Su, Sv and -Su, which leave the surface at its edges 0 to 3.
  const int iso = header->freeRail->crv_opt(side);
  const auto S = evalSurface(entry->srf, uv, 1);
  if (iso < 2 || iso > 5 || !S) return -1;
  Vector direction = (iso == 2 || iso == 5 ? -1 : 1) * (iso % 2 ? S->Su : S->Sv);
  if (!makeUnit(direction)) return -1;
  store(direction, D);
  return 0;
}
