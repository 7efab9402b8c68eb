#include "modeldefn/fillet/sections/SectionCurve.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/profile/ProfileSection.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/RailEval.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/ArcSections.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "modeldefn/fillet/sections/CornerSections.h"
#include "modeldefn/fillet/sections/G2Shaping.h"
#include "modeldefn/fillet/sections/NeighbourMatch.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "nq/nq_surface.h"

// Every type starts as the cubic that is nearest to an arc between the contacts. Its arms are
// scaled, its degree is raised, and then the ends get their curvature and its rate, one control
// point for each order.

namespace msf {
namespace {

enum Outcome { kFailed = 0, kShaped = 1, kMatched = 2, kIsPoint };

// Keeps the contacts only.
void setDegree(zs_msf_xsection* x, int degree) {
  if (x->deg == degree) return;
  const Vector contact = cv(x, 1);
  std::fill(x->ctl + 3, std::end(x->ctl), 0);
  x->deg = degree;
  store(contact, x->point(1));
}

class SectionShaper {
 public:
  SectionShaper(zs_msf_header* header, zs_msf_xsection* x, const SectionFrame& frame)
      : m_header(header), m_x(x), m_frame(frame), m_type(header->xsectType), m_degree(x->deg) {}

  // First what needs no more than the base curve: beside another fillet a cubic takes that one's
  // tangents instead of any shape, and the corner of a section is sought on the arc. Then arms
  // before curvatures, which are imposed on arms of a given length, and these before the middle,
  // whose shape starts from finished ends.
  Outcome run() {
    setBaseCurve();
    if (m_degree == 2) return kShaped;
    if (m_degree == 3 && continuesNeighbour(m_header) && hasPlainVariant()) {
      zs_msf_xse_match_filSrf_tangents(m_header, m_x);
      return kMatched;
    }
    if (m_type == kFlattenedArc) return flatten() ? kShaped : kFailed;
    const std::optional<Corner> corner = cornerOf(m_header, m_x);
    if (zs_msf_q_freeform_xsectType(m_type) && !scaleFreeformArms()) return kFailed;
    raiseToStage();
    if (!imposeCurvatures()) return kFailed;
    finishG3();
    if (modeInForce(m_header) && !isG3FreeformOrRail())
      zs_msf_xse_shape_by_mode(m_header, flatSideSelection(), m_x, m_frame);
    if (corner) pullIntoCorner(m_header, m_x, m_frame, *corner);
    return kShaped;
  }

 private:
  bool isCircular() const { return m_frame.kind == SectionFrame::kCircular; }
  bool isPanelGap() const { return m_header->fillet_kind == kPanelGap; }
  bool isG0(int side) const { return zs_msf_q_G0_freeform_xsectType_side(side, m_type); }
  bool isG3(int side) const { return zs_msf_q_G3_freeform_xsectType_side(side, m_type); }
  double turn() const { return 2 * std::acos(std::clamp(m_frame.halfTurnCosine, -1.0, 1.0)); }

  bool isAlignment() const {
    return m_header->rail_mode == kFreeRails && m_header->freeRail &&
           m_header->freeRail->has_ext_opt;
  }
  // The neighbour is a rolling fillet.
  bool hasPlainVariant() const {
    const int source = m_header->freeRail->src_kind;
    return source == kFromEvenBall || source == kFromUnevenBall;
  }
  bool isG3ByMode() const {
    return m_type == kG2OnBothSides && m_header->xsect_mode == kG3Ends && m_x->srf0 && m_x->srf1;
  }
  bool isG3FreeformOrRail() const {
    return (isG3(0) && isG3(1) && m_x->srf0 && m_x->srf1) ||
           (isG3ByMode() && isAlignment() && m_header->freeRail->src_kind == kFromEvenBall);
  }
  // Sections that are G3 on both sides are laid out as quintics.
  bool isG3OnBothSides() const {
    return isG3FreeformOrRail() || (isG3ByMode() && m_header->rail_mode == kCentreRail);
  }
  int flatSideSelection() const {
    return isAlignment() && hasPlainVariant() && modeInForce(m_header) >= kShapedG3
               ? g3Selection(m_type)
               : kNoG3;
  }

  void setArm(int side, double length) {
    store(cv(m_x, side) + length * m_frame.ends[side].T, m_x->point(side, 1));
  }
  Vector arm(int side) const { return cv(m_x, side, 1) - cv(m_x, side); }
  void scaleArm(int side, double factor) {
    store(cv(m_x, side) + factor * arm(side), m_x->point(side, 1));
  }

  void setBaseCurve() {
    if (isG0(0) || isG0(1)) {
      const int side = isG0(0);  // the tangent one
      setDegree(m_x, 2);
      setArm(side, (cv(m_x, !side) - cv(m_x, side)) * m_frame.ends[side].T / 2);
      zs_msf_xse_Bez_raise_deg(m_x, std::min(m_degree, 3));
      return;
    }
    // On a circle the second is 4/3 r tan(turn / 4).
    const double length = isPanelGap()
                              ? turn() * m_x->r / 3
                              : 2.0 / 3 * chordOf(m_x).length() / (m_frame.halfTurnCosine + 1);
    setDegree(m_x, 3);
    for (int side : {0, 1}) setArm(side, length);
  }

  // Arms for a radius in the middle of centralK times the arc's. With arms of x chords at an angle
  // of cosine c to the chord, a cubic has that radius when 3 (1 - c x)² = 4 a x. The smaller root
  // is x = 3 / (a root²), and the arms so far are 2 / (3 (1 + c)) chords long.
  bool flatten() {
    const double c = m_frame.halfTurnCosine;
    // At the bound the arms meet in the corner.
    const double a = std::max(m_header->centralK[0], isCircular() ? 0.375 * c : 0);
    if (!(a > 0)) return false;
    const double root = 1 + std::sqrt(std::max(3 * c / a + 1, 0.0));
    double factor = 4.5 * (1 + c) / (a * root * root);
    const Vector chord = chordOf(m_x);
    for (int side : {0, 1}) {
      if (isCircular()) break;
      // Each arm stays just short of the chord's middle.
      const double reach = (side ? -1 : 1) * (arm(side) * chord);
      factor = std::min(factor, reach > NQ_tol_mach10 ? 0.495 * chord.length2() / reach : 1);
    }
    for (int side : {0, 1}) scaleArm(side, factor);
    return true;
  }

  // False when a side that the section is to be tangent to would get no arm.
  bool scaleFreeformArms() {
    if (zs_msf_q_freeform_shoulder_mode(m_type, m_header->xsect_mode))
      zs_msf_Bez_cubic_to_shoulder(Triple(m_frame.ends[0].N), Triple(m_frame.ends[1].N),
                                   m_x->point(0), m_x->point(0, 1), m_x->point(1, 1),
                                   m_x->point(1));
    for (int side : {0, 1}) scaleArm(side, m_header->centralK[side]);
    const auto hasArm = [&](int side) { return differs(m_header->centralK[side], 0); };
    return (isG0(0) || hasArm(0)) && (isG0(1) || hasArm(1));
  }

  void raiseToStage() {
    const SectionEnd& start = m_frame.ends[0];
    if (isFittedArc(m_type)) return fitCircle();
    zs_msf_xse_Bez_raise_deg(m_x, isG3OnBothSides() ? 5 : m_degree);
    if (m_type != kSepticArc || !isCircular()) return;
    const Vector contacts[] = {cv(m_x, 0), cv(m_x, 1)};
    zs_msf_bez_arc(m_header, 7, m_x->centre, Triple(-start.N), Triple(start.T), m_x->r, m_x->ctl,
                   turn());
    for (int side : {0, 1}) store(contacts[side], m_x->point(side));
  }

  // Each degree starts from the fit of the one below.
  void fitCircle() {
    auto& [start, end] = m_frame.ends;
    const Triple T0(start.T), T1(end.T), N0(start.N), N1(end.N);
    const int circular = isCircular(), chordal = m_frame.kind == SectionFrame::kChordal;
    const int plain = !circular && !chordal, mode = modeInForce(m_header);
    const double c = m_frame.halfTurnCosine;
    for (int n = 4; n <= m_degree; ++n) {
      zs_msf_xse_Bez_raise_deg(m_x, n);
      if (n < m_degree && !circular) continue;
      if (n == 4)
        zs_msf_xse_fit_circle_deg4(circular, chordal, plain, m_x, T0, T1, N0, N1, c);
      else
        (n == 5 ? zs_msf_xse_fit_circle_deg5 : zs_msf_xse_fit_circle_deg6)(
            circular, chordal, plain, m_x, T0, T1, N0, N1, c, &start.curvature, &end.curvature,
            mode, m_header->centralK[0]);
    }
    if (!mode && continuesNeighbour(m_header)) zs_msf_xse_blend_filSrf_isos(m_header, m_x);
  }

  // The side's curvature. Beyond a rail's end, where there is no surface to ask, it stays what it
  // was at that end.
  std::optional<double> curvatureAtRailEnd(int side) const {
    const ScopedValue onlyThisSide(m_header->xsectType, side ? kG2OnSide1 : kG2OnSide0);
    const SectionEnd& end = m_frame.ends[side];
    const OwnedSection last = sectionAt(m_header, *end.railEnd);
    if (!last || isPoint(last.get())) return std::nullopt;
    const Vector bend = curvatureVector(last.get(), side);
    return std::copysign(bend.length(), bend * end.N);
  }

  std::optional<double> sideCurvature(int side) const {
    const SectionEnd& end = m_frame.ends[side];
    if (end.railEnd) return curvatureAtRailEnd(side);
    if (side == 1 && isPanelGap()) return 0;
    double k = 0;
    if (zs_msf_curva_srf_dir(end.flipped, m_x->srf(side), m_x->uv(side), m_x->point(side),
                             Triple(cv(m_x, side) + end.N), m_x->point(side, 1), &k) < 0)
      return std::nullopt;
    return k;
  }

  bool imposeCurvatures() {
    for (int side : {0, 1}) {
      if (!zs_msf_q_G2_on_side_from_xsectType(side, m_type)) continue;
      const auto k = sideCurvature(side);
      if (!k) return false;
      m_frame.ends[side].curvature = *k;
      imposeCurvature(m_x, side, m_frame.ends[side]);
    }
    return true;
  }

  void finishG3() {
    if (isG3OnBothSides()) smoothMiddlePair(m_x, m_frame);
    zs_msf_xse_Bez_raise_deg(m_x, m_degree);
    for (int side : {0, 1})
      if (isG3FreeformOrRail() || isG3(side)) imposeG3(m_x, side);
    if (isG3FreeformOrRail()) smoothMiddlePair(m_x, m_frame);
  }

  zs_msf_header* m_header;
  zs_msf_xsection* m_x;  // its degree is that of the stage reached
  SectionFrame m_frame;
  int m_type, m_degree;
};

// How much the profile behind a corner is turned from the mirror image of the one before it.
double turnAtCorner(const RailFrame& before, const RailFrame& behind) {
  const Vector mitre = unit(unit(before.dP) + unit(behind.dP));
  const Vector mirrored = before.N - 2 * (before.N * mitre) * mitre;
  return std::atan2(-(mirrored * behind.binormal()), mirrored * behind.N);
}

// Where a rail crosses a crease at a slant, its normals on either side are no mirror images, and a
// mitre would join the wrong points. So the profile turns by half of the difference towards each
// end of a piece. It does so within a few radii, as open arcs are to end on their faces.
double turnTowardsCorners(const zs_msf_header* header, const RailFrame& at, double r) {
  constexpr double kFadingRadii = 8, kSameCorner = 10;  // in tolerances
  const Interval domain = domainOf(at.piece->uv_crv);
  double turn = 0;
  for (int end : {0, 1}) {
    zs_msf_freeRail_piece* other = end ? at.piece->next : at.piece->prev;
    const auto own = pieceFrameAt(at.piece, domain.at(end));
    const auto next = pieceFrameAt(other, domainOf(other->uv_crv).at(!end));
    if (!own || !next || distance(own->P, next->P) > kSameCorner * header->dist_tol) continue;
    const double reach = std::min(kFadingRadii * r / own->dP.length(), domain.length());
    const double way = std::min(std::abs(at.u - own->u) / reach, 1.0);
    const double half = (end ? -turnAtCorner(*own, *next) : turnAtCorner(*next, *own)) / 2;
    turn += half * (1 - way) * (1 - way) * (1 + 2 * way);
  }
  return turn;
}

Outcome placeTubeProfile(const zs_msf_header* header, zs_msf_xsection* x) {
  const auto rail = railFrameAt(header, 0, x->u);
  if (!rail || zs_msf_get_r(header, x->u, &x->r, nullptr) != 0 || !(x->r > 0) ||
      !std::isfinite(x->r))
    return kFailed;
  const Vector X = -x->r * rail->N, Y = x->r * rail->binormal();
  if (Y.length2() == 0) return kFailed;
  x->srf0 = rail->beyond ? nullptr : rail->piece->srf_entry;
  x->srf1 = nullptr;
  std::ranges::copy(rail->uv, x->uv0);
  const zs_msf_tube_data* tube = header->tube_data;
  const Vector centre = rail->P - tube->w0 * X + tube->w1 * Y;
  store(centre, x->centre);
  const double turn = tube->tangent() ? 0 : turnTowardsCorners(header, *rail, x->r);
  const Vector turnedX = std::cos(turn) * X + std::sin(turn) * Y;
  const Vector turnedY = std::cos(turn) * Y - std::sin(turn) * X;
  for (int i = 0; i <= x->deg; ++i)
    store(centre + tube->tube_coef[2 * i] * turnedX + tube->tube_coef[2 * i + 1] * turnedY,
          x->point(0, i));
  return kShaped;
}

Outcome shape(zs_msf_header* header, zs_msf_xsection* x) {
  const int degree = zs_msf_deg_from_xsectType(header);
  if (degree < 1 || degree >= kMostSectionPoints) return kFailed;
  setDegree(x, degree);
  switch (header->fillet_kind) {
    case kRailWall:
      return kShaped;
    case kTube:
      return placeTubeProfile(header, x);
    case kProfile:
      return placeProfiles(header, x) ? kShaped : kFailed;
  }
  const auto frame = frameOf(header, x);
  if (!frame) return kFailed;
  if (degree == 1) return kShaped;
  if (isPoint(x)) {
    for (int i = 1; i <= degree; ++i) store(cv(x, 0), x->point(0, i));
    return kIsPoint;
  }
  const Outcome outcome = SectionShaper(header, x, *frame).run();
  zs_msf_xse_Bez_raise_deg(x, degree);  // a failure may have left it half way
  return outcome;
}

}  // namespace

OwnedSection newSection(const zs_msf_header* header, double u) {
  const int degree = zs_msf_deg_from_xsectType(header);
  if (degree < 1) return nullptr;
  return OwnedSection(
      zs_msf_new_xsection(u, -1, degree, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
}

bool shapeSection(zs_msf_header* header, zs_msf_xsection* x) { return shape(header, x) != kFailed; }

int modeInForce(const zs_msf_header* header) {
  return isShapedByMode(header->xsectType) ? header->xsect_mode : kUnshaped;
}

}  // namespace msf

int zs_msf_xse_Bez_coeffs(zs_msf_header* header, zs_msf_xsection* x) {
  const msf::Outcome outcome = msf::shape(header, x);
  return outcome == msf::kIsPoint ? 0 : outcome;
}

int zs_msf_xse_Bez_coeffs_all(zs_msf_header* header) {
  if (!header->xsections) return 0;
  int done = 0;
  for (zs_msf_xsection* x : *header->xsections) done += zs_msf_xse_Bez_coeffs(header, x) != 0;
  return done;
}

int zs_msf_unit_arc_mid(zs_msf_header* header, double phi, double* k, double* m) {
  using namespace msf;
  *k = *m = 0;
  zs_msf_xsection x;
  x.r = 1;
  x.deg = zs_msf_deg_from_xsectType(header);
  if (x.deg < 3 || x.deg >= kMostSectionPoints) return -1;
  zs_msf_bez_arc(header, x.deg, x.centre, Triple(Vector::xAxis), Triple({0, 0, 1}), 1, x.ctl, phi);

  krNQ::OwnedSurface planes[2];
  zs_msf_multiSrf_srf sides[2];
  for (int side : {0, 1}) {
    const Vector P = cv(&x, side), Y(0, 1, 0);
    planes[side].reset(nq_srf_pln(Triple(P), Triple(P + Y), Triple(P + cross(Y, P))));
    sides[side].srf = planes[side];
    x.srf(side) = &sides[side];
  }
  const ScopedValue radius(header->radius, 1);
  const ScopedValue law(header->radius_law, nullptr);
  const ScopedValue railMode(header->rail_mode, kCentreRail);
  const ScopedValue rail(header->cenRail, nullptr);
  const ScopedValue chordType(header->chordType, 0);
  if (!zs_msf_xse_Bez_coeffs(header, &x)) return -1;
  *k = curvatureVector(&x, 0.5).length();
  *m = bezierAt(x.deg, x.ctl, 0.5).length();
  return 0;
}
