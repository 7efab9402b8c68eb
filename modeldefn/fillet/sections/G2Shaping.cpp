#include "modeldefn/fillet/sections/G2Shaping.h"

#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/sections/NeighbourMatch.h"

// The end legs grow until the curvature in the middle is right. For each length, one side's legs
// are traded against the other's so that the curvature has its extreme there. All of it changes as
// steadily as the sides do, since neighbouring sections make one surface.

namespace msf {
namespace {

constexpr double kPrecision = 1e-4;         // of the target
constexpr Interval kApexShares{0.1, 0.75};  // beyond these the legs cross, or the middle goes flat

class MiddleShaper {
 public:
  MiddleShaper(int selection, zs_msf_xsection* x, const SectionFrame& frame,
               const TangentCorner& corner)
      : m_selection(selection), m_x(x), m_frame(frame), m_corner(corner) {}

  double apexDistance() const {
    return (distance(m_corner.apex, cv(m_x, 0)) + distance(m_corner.apex, cv(m_x, 1))) / 2;
  }

  void byApexDistance(double asked) {
    const double a = kApexShares.clamp(asked);
    // Fades in between turns of 5 and 7 degrees, and out towards a share of 1.
    const double turn = sineBetween(m_frame.ends[0].T, m_frame.ends[1].T) / kDegree;
    const double weight =
        std::clamp((turn - 5) / 2, 0.0, 1.0) * std::clamp((1 - asked) / (1 - a), 0.0, 1.0);
    if (turn < 5 || apexDistance() * a < NQ_tol_dist) return;
    const zs_msf_xsection before = *m_x;
    const double arm = distance(cv(m_x, 0, 1), cv(m_x, 0));
    const double reach = (cv(m_x, 0, 2) - cv(m_x, 0)) * m_corner.heights[0];
    if (!(reach > 0)) return;
    const auto build = [&](double growth, PerSide skew) {
      zs_msf_xse_G2_legs(m_selection, m_x, a, m_frame, m_corner,
                         {growth * skew[0] * arm, growth * skew[1] * arm}, growth * reach);
    };
    const double most = greatestGrowth(m_x, m_frame, m_corner, {arm, arm}, reach);
    searchCurvature({1, std::max(most, 1.0)}, 1 / (apexDistance() * a), build);
    if (weight < 1) blendWith(before, weight);
  }

  void byRadius(double a, double radius) {
    if (!leansTowardsChord() || !(radius * a >= NQ_tol_dist)) return;
    searchCurvature({0.2, 1.25}, 1 / (radius * a), [&](double scale, PerSide skew) {
      zs_msf_xse_G2_shape(m_selection, m_x, a, m_frame, {scale * skew[0], scale * skew[1]});
    });
  }

  void byLegs(double a, bool balanced) {
    if (!leansTowardsChord()) return;
    const auto build = [&](PerSide skew) {
      zs_msf_xse_G2_shape(m_selection, m_x, a, m_frame, skew);
    };
    if (balanced)
      balance(kPrecision / apexDistance(), build);
    else
      build({1, 1});
  }

 private:
  double curvatureAt(double t) const {
    return zs_msf_xse_signed_curvature(m_x, t, m_corner.centre);
  }

  bool leansTowardsChord() const {
    const Vector chord = unit(chordOf(m_x));
    return m_frame.ends[0].T * chord >= NQ_tol_dist && m_frame.ends[1].T * chord <= -NQ_tol_dist;
  }

  // One step of Newton's method towards a curvature without slope in the middle. The damping keeps
  // the trade below half of the legs, and small where it hardly changes the slope: a flat section
  // would leap to a far extreme.
  template <class Build>
  void balance(double tol, Build build) {
    constexpr double kTrial = 0.01, kDamping = 3;
    const auto slopeWith = [&](double skew) {
      build(PerSide{1 + skew, 1 - skew});
      return (curvatureAt(0.51) - curvatureAt(0.49)) / 0.02;
    };
    const double slope = slopeWith(0);
    if (std::abs(slope) < tol) return;
    const double damping = std::hypot(kDamping * curvatureAt(0.5), slope);
    const double rate = (slopeWith(kTrial) - slope) / kTrial;
    slopeWith(-slope * rate / (rate * rate + damping * damping));
  }

  // Searches from short legs towards the corner. A target out of reach leaves the sharpest section
  // there is.
  template <class Build>
  void searchCurvature(Interval range, double target, Build build) {
    constexpr int kSteps = 20;  // fewer leap over the narrow peaks of G3 sections
    const auto trial = [&](double x) {
      balance(kPrecision * target, [&](PerSide skew) { build(x, skew); });
      return curvatureAt(0.5);
    };
    double before = trial(range.t0);
    for (int i = 1; i <= kSteps && before < target; ++i) {
      const Interval step{range.at((i - 1.0) / kSteps), range.at(double(i) / kSteps)};
      const double next = trial(step.t1);
      if (next >= target) return meetTarget(step, {before - target, next - target}, target, trial);
      if (!(next > before)) {
        trial(step.t0);
        return;
      }
      before = next;
    }
  }

  // Meets the target by false position, kept an eighth of the bracket from its ends. The last trial
  // stays.
  template <class Trial>
  void meetTarget(Interval bracket, Interval misses, double target, Trial trial) {
    constexpr int kMostSteps = 20;
    for (int i = 0; i < kMostSteps; ++i) {
      const double x = bracket.at(std::clamp(misses.fractionOf(0), 0.125, 0.875));
      const double miss = trial(x) - target;
      if (!(std::abs(miss) >= kPrecision * target)) return;
      (miss < 0 ? bracket.t0 : bracket.t1) = x;
      (miss < 0 ? misses.t0 : misses.t1) = miss;
    }
  }

  void blendWith(const zs_msf_xsection& before, double weight) {
    for (int i = 1; i < m_x->deg; ++i)
      store((1 - weight) * cv(&before, 0, i) + weight * cv(m_x, 0, i), m_x->point(0, i));
    for (int side : {0, 1}) imposeCurvature(m_x, side, m_frame.ends[side]);
    continueLegsToMiddle(m_selection, m_x, kApexShares.t1);
  }

  int m_selection;
  zs_msf_xsection* m_x;
  const SectionFrame& m_frame;
  TangentCorner m_corner;
};

// The header whose radius counts; null for the kinds that have none.
const zs_msf_header* radiusSource(const zs_msf_header* header) {
  if (header->rail_mode == kCentreRail) return header;
  const zs_msf_panelGap_data* gap = header->panelGap_data;
  if (header->fillet_kind != kPanelGap || !gap) return nullptr;
  return gap->mode == 1 ? gap->primary : gap->mode == 2 ? header : nullptr;
}

void makeEndsG3(const zs_msf_header* header, zs_msf_xsection* x, const SectionFrame& frame) {
  for (int side : {0, 1})
    if (zs_msf_q_G2_on_side_from_xsectType(side, header->xsectType)) imposeG3(x, side);
  if (header->rail_mode == kCentreRail && header->xsectType == kG2OnBothSides && x->srf0 && x->srf1)
    smoothMiddlePair(x, frame);
}

}  // namespace

void zs_msf_xse_shape_by_mode(const zs_msf_header* header, int selection, zs_msf_xsection* x,
                              const SectionFrame& frame) {
  const double asked = header->centralK[0], a = std::clamp(asked, 0.0, 1.0);
  if (continuesNeighbour(header))
    return zs_msf_xse_match_filSrf_G2(header, kApexShares.clamp(asked), selection, x, frame);
  const bool rolls = header->rail_mode == kCentreRail || header->fillet_kind == kPanelGap;
  if (rolls && g3Selection(header->xsectType) != kNoG3) {
    if (header->xsect_mode == kG3Ends) return makeEndsG3(header, x, frame);
    if (header->xsect_mode == kShapedG3) selection = g3Selection(header->xsectType);
  }
  const auto corner = zs_msf_xse_tangent_corner(x, frame);
  if (!corner) return;
  MiddleShaper shaper(selection, x, frame, *corner);
  switch (header->xsect_mode_opt) {
    case kByApexDistance:
      return shaper.byApexDistance(asked);
    case kBalanced:
      return shaper.byLegs(a, frame.kind != SectionFrame::kChordal);
    case kUnbalanced:
      return shaper.byLegs(a, false);
    case kByRadius:
      double radius = shaper.apexDistance();
      const zs_msf_header* source = radiusSource(header);
      if (!source || zs_msf_get_r(source, placeOnLaw(source, x->u), &radius, nullptr) == 0)
        shaper.byRadius(a, radius);
  }
}

}  // namespace msf
