#include "modeldefn/surfalign/curve/CurveAlign.h"

#include <numbers>

#include "modeldefn/surfalign/curve/ArmShaping.h"
#include "modeldefn/surfalign/curve/ThirdOrder.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/LineSearch.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"
#include "modeldefn/surfalign/rows/RowBlend.h"

// The end follows a path on the master, given by its derivatives in the parameter plane. A master
// curve is first made an edge of a surface.

using namespace surfalign;

namespace {

constexpr int kBadInput = 1, kFailed = 2;
constexpr double kLeastTurnDegrees = 0.1;

struct EndRequest {
  int continuity;  // at most 2
  int rule;
  const nq_ob* uvCurve;
  double uvCurveParameter;
  Vec slide;
  int* sense;
  double angleDegrees;
  int curvatureMode;
  zs_alignSlider& options;
};

struct Path {
  Vec step, step2;
};

class EndAligner {
 public:
  EndAligner(const nq_spline* curve, const MasterPoint& master, const EndRequest& request)
      : m_master(master), m_request(request), m_factors(curve), m_before(firstColumnOf(curve)) {}

  std::optional<Column> run() const {
    if (m_request.continuity == 0) return Column{{m_master.P}};
    if (m_request.rule == kSlideAlongVector) return slid();
    std::optional<Path> path = choosePath();
    if (path && std::abs(m_request.angleDegrees) > kLeastTurnDegrees) path = turned(*path);
    return path ? following(*path) : std::nullopt;
  }

 private:
  Vec ownTangent() const { return unit(m_before.arm(1)); }

  std::optional<Path> choosePath() const {
    switch (m_request.rule) {
      case kAlongU:
      case kAlongV:
        return alongParameter(m_request.rule == kAlongU);
      case kAlongNearerParameter:
        return alongParameter(std::abs(ownTangent() * unit(m_master.Su)) >
                              std::abs(ownTangent() * unit(m_master.Sv)));
      case kAlongUvCurve:
        return alongUvCurve();
      case kOwnTangentProjected:
        if (const auto step = m_master.stepFor(unit(across(ownTangent(), m_master.N))))
          return Path{*step, {}};
    }
    return std::nullopt;
  }

  std::optional<Path> alongParameter(bool u) const {
    const Vec step = u ? Vec(1, 0, 0) : Vec(0, 1, 0);
    int& sense = *m_request.sense;
    if (sense == kChooseSense)
      sense =
          ownTangent() * unit(m_master.tangentFor(step)) > -kTenthOfADegree ? kForward : kBackward;
    if (sense != kForward && sense != kBackward) return std::nullopt;
    return Path{sense == kForward ? step : -step, {}};
  }

  Path alongUvCurve() const {
    Triple place, step, step2;
    nq_eval1_2(m_request.uvCurveParameter, m_request.uvCurve, place, step, step2);
    int& sense = *m_request.sense;
    const double agreement = ownTangent() * unit(m_master.tangentFor(Vec(step.xyz)));
    if (sense == kChooseSense && std::abs(agreement) >= kTenthOfADegree)
      sense = agreement < 0 ? kBackward : kForward;
    if (sense != kBackward) return {Vec(step.xyz), Vec(step2.xyz)};
    zs_vec_flip_along_part(step2, step, 2);
    return {-Vec(step.xyz), Vec(step2.xyz)};
  }

  std::optional<Path> turned(const Path& path) const {
    const auto turn = [&](const Vec& V) {
      Triple result;
      nq_V_rotate_3d(Triple(V), Triple(m_master.N), m_request.angleDegrees * std::numbers::pi / 180,
                     result);
      return Vec(result.xyz);
    };
    const auto step = m_master.stepFor(turn(m_master.tangentFor(path.step)));
    if (!step) return std::nullopt;
    const Vec acceleration = turn(m_master.accelerationFor(path.step, path.step2));
    return Path{*step,
                m_master.stepFor(acceleration - m_master.accelerationFor(*step)).value_or(Vec())};
  }

  std::optional<Column> following(const Path& path) const {
    const Vec tangent = m_master.tangentFor(path.step);
    const double armLength = m_factors.k11 * tangent.length();
    if (!(armLength >= NQ_tol_mach10)) return std::nullopt;
    const double speed = m_before.tangentLength() / armLength;
    const Column exact =
        m_factors.pointsFor({m_master.P, speed * tangent,
                             speed * speed * m_master.accelerationFor(path.step, path.step2)});

    Column column = m_before;
    column.translate(m_master.P - m_before[0]);
    const Vec carried = std::exchange(column[1], exact[1]);
    if (m_request.continuity == 1) {
      shape(column);
      return column;
    }
    const auto curvaturePoint = zs_align_rotate_and_scale_CV2(false, m_master.N, column, carried);
    if (!curvaturePoint) return std::nullopt;
    column[2] = *curvaturePoint;
    bend(column, exact);
    return column;
  }

  void bend(Column& column, const Column& exact) const {
    const int mode = m_request.curvatureMode;
    if (mode < kNormalCurvature || mode > kPathCurvature) return;
    const Vec &N = m_master.N, tangent = unit(column.arm(1));
    column[2] = mode == kPathCurvature ? exact[2] : column[2] + ((exact[2] - column[2]) * N) * N;
    column[2] += (m_before.curvatureLength() - column.curvatureLength()) * tangent;
    shape(column);
    if (mode == kNormalSection) column[2] = column[0] + across(column.arm(2), cross(N, tangent));
  }

  void shape(Column& column) const {
    zs_align_slider_adjust_end_CVs(m_request.options, 0, m_factors, m_request.continuity,
                                   std::nullopt, column);
  }

  std::optional<Column> slid() const {
    const Vec &N = m_master.N, &V = m_request.slide;
    if (!(std::abs(V * N) >= NQ_tol_mach10)) return std::nullopt;
    Column column = m_before;
    column[0] = m_master.P;
    column[1] -= column.arm(1) * N / (V * N) * V;
    const Vec arm = column.arm(1);
    const double height = m_factors.heightFor(m_master.curvatureAlong(arm), arm);
    column[2] += (height - column.arm(2) * N) / (V * N) * V;
    return column;
  }

  const MasterPoint& m_master;
  const EndRequest& m_request;
  EndFactors m_factors;
  Column m_before;
};

std::optional<Vec> findPlace(const nq_surface* master, const Vec& point, EndRequest& request) {
  if (request.rule == kSlideAlongVector) {
    Triple uv;
    if (zs_srf_project_pt_along_dir(Triple(point), Triple(request.slide), master, NQ_tol_dist, uv))
      return std::nullopt;
    return Vec(uv.xyz);
  }
  const std::optional<Vec> place = closestPlace(master, point);
  if (!place || request.rule != kAlongUvCurve) return place;
  request.uvCurveParameter = closestParameter(request.uvCurve, *place);
  return pointAt(request.uvCurve, request.uvCurveParameter);
}

// The rows of a surface are blended, so the curve becomes its cross direction for a while.
void blend(const nq_spline* before, nq_spline* aligned, int continuity, const zs_alignSlider& o) {
  const auto swept = [](const nq_spline* curve) {
    OwnedSurface surface(nq_srf_extr_bs(curve, Triple({0, 0, 1}), 1, 0, 1));
    nq_srf_trns(surface);
    return surface;
  };
  const OwnedSurface blended = swept(before);
  zs_align_update_CVs_then_blend(blended, swept(aligned), o.blendOn, o.blendRows, o.blendKeepRows,
                                 o.blendPower, continuity, 0, nullptr, nullptr);
  setControlPoints(aligned, ControlNet(blended).points());  // the first column comes first
}

// A straight line in the parameter plane bends sideways in space. Pressed into a plane it would
// leave the surface in the third order, so the path gets no acceleration within the tangent plane.
void followNormalSection(nq_spline* curve, const nq_surface* surface, const MasterPoint& master) {
  const auto step = master.stepFor(unit(firstColumnOf(curve).arm(1)));
  const auto step2 = step ? master.stepFor(-master.accelerationFor(*step)) : std::nullopt;
  if (step2)
    zs_crv_align_crv_or_srf_G3(curve, 0, nullptr, 0, surface, Triple(master.uv), Triple(*step),
                               Triple(*step2), nullptr, kFollowInPlane, Triple(master.N));
}

bool isSpaceCurve(const nq_spline* curve) { return isSound(curve) && curve->dim == 3; }

OwnedSurface sweptSideways(const nq_spline* master, const Vec& tangent) {
  int least = 2;  // the axis that is farthest from the tangent
  for (int c : {1, 0})
    if (std::abs(tangent[c]) < std::abs(tangent[least])) least = c;
  Vec axis;
  axis[least] = 1;
  const Vec side = tangent == Vec() ? axis : unit(cross(axis, tangent));
  return OwnedSurface(nq_srf_extr_bs(master, Triple(side), 1, 0, 1));
}

}  // namespace

int zs_crv_align_srf(nq_spline* slave, int end, const nq_surface* master, int continuity,
                     int tangentRule, const nq_ob* uvCrv, const double* V, int uvGiven,
                     double uv[2], double* uvCrvParam, int* sense, double angleDegrees,
                     int curvatureMode, zs_alignSlider* options) {
  const bool onCurve = tangentRule == kAlongUvCurve, slides = tangentRule == kSlideAlongVector;
  if (!isSpaceCurve(slave) || !isSound(master) || !isSound(options) || continuity < 0 ||
      continuity > 3 || !uv || (!sense && tangentRule <= kAlongUvCurve) ||
      (onCurve && (!uvCrv || !uvCrvParam)) || (slides && !V))
    return kBadInput;
  EndRequest request{.continuity = std::min({continuity, 2, slave->deg}),
                     .rule = tangentRule,
                     .uvCurve = uvCrv,
                     .uvCurveParameter = onCurve && uvGiven ? *uvCrvParam : 0,
                     .slide = slides ? Vec(V) : Vec(),
                     .sense = sense,
                     .angleDegrees = angleDegrees,
                     .curvatureMode = curvatureMode,
                     .options = *options};
  const Vec given = uvGiven ? placeOr0(uv) : Vec();
  if (!isFinite(given + request.slide) || !std::isfinite(angleDegrees + request.uvCurveParameter))
    return kBadInput;
  forgetRecordedArms(*options);

  const CurveEnd before(slave, end);
  const auto place = uvGiven ? given : findPlace(master, firstColumnOf(before.curve())[0], request);
  if (!place) return kFailed;
  uv[0] = place->x;
  uv[1] = place->y;
  if (onCurve) *uvCrvParam = request.uvCurveParameter;

  const MasterPoint point(master, *place);
  const std::optional<Column> column = EndAligner(before.curve(), point, request).run();
  if (!column || !std::ranges::all_of(*column, isFinite)) return kFailed;
  CurveEnd aligned(slave, end);
  aligned.setPoints(*column, request.continuity);
  if (options->blendOn) blend(before.curve(), aligned.curve(), request.continuity, *options);
  if (continuity == 3) followNormalSection(aligned.curve(), master, point);
  aligned.writeTo(slave);
  return 0;
}

int zs_crv_align_crv(nq_spline* slave, int end, const nq_spline* master, double t, int continuity,
                     int mode, int* sense, zs_alignSlider* options) {
  if (!isSpaceCurve(slave) || !isSpaceCurve(master) || !sense || !std::isfinite(t) ||
      continuity > 3)
    return kBadInput;
  const OwnedSpline line = lineFromStandstill(master, t);
  if (line) master = line;
  const CurveEnd own(slave, end);
  const Vec tangent = unit(evaluate(master, t).derivative);
  const bool parallel =
      cross(unit(firstColumnOf(own.curve()).arm(1)), tangent).length() < kTenthOfADegree;
  if (mode < kContinueMaster || mode > kKeepOwnShape || (parallel && mode == kAtRightAngles))
    return kFailed;

  const bool continues = parallel || mode == kContinueMaster, square = mode == kAtRightAngles;
  const OwnedSurface surface =
      continues ? sweptSideways(master, tangent) : OwnedSurface(nq_srf_sum(master, own.curve()));
  if (!surface) return kFailed;
  setDomain(surface, domainOf(master), {});
  if (square && *sense == kChooseSense) *sense = kForward;  // the turn leads to the slave's side

  double uv[2] = {t, 0};
  const int result =
      zs_crv_align_srf(slave, end, surface, std::min(continuity, 2),
                       continues || square ? kAlongU : kAlongV, nullptr, nullptr, true, uv, nullptr,
                       sense, square ? 90 : 0, square ? kNormalCurvature : kPathCurvature, options);
  if (result == 0 && continuity == 3 && continues)
    zs_crv_align_crv_or_srf_G3(slave, end, master, t, nullptr, nullptr, nullptr, nullptr, nullptr,
                               kFollowInSpace, nullptr);
  return result;
}
