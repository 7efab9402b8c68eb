/*
 * Finds the v at which a tube's outward normal reaches a wanted angle, for one u or as a curve for
 * each surface of a list. The angle is first turned into a direction and a level, and the place
 * sought is where the normal's part along the direction equals the level. So aimAt must succeed
 * before the scan or the estimate of the lacking angle is used. The list version samples each
 * surface through the single-point one and fits a curve only if all samples were found.
 */
#include "modeldefn/fillet/services/AngleCurves.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/Laws.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_fit.h"
#include "nq/nq_surface.h"

// The normal's part along a direction is scanned round the tube for a change of sign, which is then
// narrowed by bisection. Of a circle's two such places the one counts where the tube runs along the
// direction.

using namespace msf;

namespace {

// Worse results are smaller, so std::min merges them.
enum : int { kFound = 0, kTooNarrow = -1, kFailed = -2 };

constexpr int kScanSteps = 20, kHalvings = 20, kCurveSteps = 40;

struct TubePoint {
  Vector P, T, N;  // the unit direction round the tube, and the unit normal
};

class AngleSearch {
 public:
  AngleSearch(const nq_surface* tube, double u)
      : m_tube(tube), m_u(u), m_v(surfaceDomainOf(tube).v) {}

  bool aimAt(int mode, double radians, const double* pull) {
    auto start = pointAt(0);
    const auto inner = pointAt((-m_v.t0 <= m_v.t1 ? m_v.t1 : m_v.t0) / 2);
    Vector direction = pull ? Vector(pull) : Vector();
    if (!start || !inner || (mode && !makeUnit(direction))) return false;
    // A tube bends away from its outward normal, so an inner point on the normal's side shows that
    // the normal points inwards. `start` was read while m_sign was still 1 and gets the sign by
    // hand.
    m_sign = (inner->P - start->P) * start->N > 0 ? -1 : 1;
    const Vector N = m_sign * start->N;
    if (mode) {
      m_direction = (direction * N > 0 ? -1 : 1) * direction;
      // An angle of 30 asks for a part of -0.5 along the pull, and 0 for a normal square to it.
      m_level = -std::sin(radians);
    } else {
      // On a circle the normal at angle p has the part sin(p - a) along this direction. It is zero
      // at p = a, and at a + 180, where the tube runs against the direction and the scan ignores
      // it.
      m_direction = std::cos(radians) * start->T - std::sin(radians) * N;
    }
    return true;
  }

  std::optional<double> zs_msf_v_at_angle_solve() const {
    double before = 0;  // its error, when the tube ran along the direction there
    for (int i = 0; i <= kScanSteps; ++i) {
      const double v = m_v.clamp(m_v.at(double(i) / kScanSteps));
      const auto point = pointAt(v);
      if (!point) return std::nullopt;
      const bool along = point->T * m_direction > 0;
      const double error = errorOf(*point);
      if (along && std::abs(error) < NQ_tol_mach10) return v;
      // As `before` is 0 unless the tube ran along the direction at the last step, both ends of a
      // bracket do so.
      if (along && before * error < 0) return bisect({v - m_v.length() / kScanSteps, v}, before);
      before = along ? error : 0;
    }
    return std::nullopt;
  }

  // The angle that the tube lacks, in degrees, if it went on as a circle.
  std::optional<double> angleLacking() const {
    const auto end = pointAt(m_v.t1);
    if (!end) return std::nullopt;
    // After a further turn p the normal's part would be length * cos(p - towards), which meets the
    // level at towards ± half. In mode 0, with 90 wanted and a circular tube that ends at 60,
    // towards is 120 and half is 90, so 30 is lacking.
    const double x = m_direction * end->N, y = m_direction * end->T, length = std::hypot(x, y);
    if (!(length >= NQ_tol_mach10) || m_level / length > 1 - NQ_tol_mach10) return std::nullopt;
    const double towards = std::atan2(y, x) / kDegree;
    const double half = std::acos(std::max(m_level / length, -1.0)) / kDegree;
    return std::min(std::fmod(towards - half + 720, 360), std::fmod(towards + half + 720, 360));
  }

 private:
  std::optional<TubePoint> pointAt(double v) const {
    Triple P, Su, Sv, N;
    if (nq_eval2_1normal(m_u, v, m_tube, 1, P, Su, Sv, N) != 0) return std::nullopt;
    return TubePoint{Vector(P.xyz), unit(Vector(Sv.xyz)), m_sign * Vector(N.xyz)};
  }
  double errorOf(const TubePoint& point) const { return point.N * m_direction - m_level; }

  std::optional<double> bisect(Interval bracket, double atLower) const {
    // atLower needs no update: the lower end never moves to a place where the error has the
    // opposite sign.
    for (int i = 0; i < kHalvings; ++i) {
      const auto point = pointAt(bracket.middle());
      if (!point) return std::nullopt;
      if (std::abs(errorOf(*point)) < NQ_tol_mach10) break;
      (errorOf(*point) * atLower < 0 ? bracket.t1 : bracket.t0) = bracket.middle();
    }
    return bracket.middle();
  }

  const nq_surface* m_tube;
  double m_u;
  Interval m_v;
  double m_sign = 1;  // makes normals point outwards
  Vector m_direction;
  double m_level = 0;
};

struct AngleRequest {
  double tol;
  int mode;
  double a;
  const nq_spline* angle_law;
  const double* pull_vec;
  const nq_spline* pull_law;
  bool reverse_v;
  Interval rail;
};

// Raises *extra. `curve` may be null.
int zs_msf_pcrv_at_angle_srf(const AngleRequest& in, const nq_surface* given, double* extra,
                             nq_curve** curve) {
  const krNQ::OwnedSurface tube(nq_srf_copy(given));
  if (!tube) return kFailed;
  const auto [us, vs] = surfaceDomainOf(tube);
  if (in.reverse_v) {
    // Reversal works on the copy, and the old v range is set again so that a result can be
    // mirrored back below.
    nq_srf_rev_dir_v(tube);
    nq_srf_chv_lnv(tube, vs.t0, vs.t1);
  }
  const krNQ::Owned<nq_cpl> points(nq_bld_cpl(nullptr, nullptr, 0, 2));
  int status = kFound;
  for (int i = 0; i <= kCurveSteps; ++i) {
    double uv[] = {us.clamp(us.at(double(i) / kCurveSteps)), 0}, pull[3], lacking;
    if (zs_msf_eval_pullVec(in.mode, uv[0], in.rail.t0, in.rail.t1, in.pull_vec, in.pull_law,
                            pull) < 0)
      return kFailed;
    const double a = lawOr(in.a, in.angle_law, uv[0], in.rail);
    // A tube that is too narrow doesn't end the loop, since a later place may lack more. Its uv[1]
    // stays 0, but no curve is fitted then.
    status = std::min(status, zs_msf_v_at_angle(tube, uv[0], in.mode, a, pull, &uv[1], &lacking));
    if (status == kFailed) return status;
    *extra = std::max(*extra, lacking);
    // Over [0, 4] a v of 1 on the reversed copy is 3 on the given surface.
    if (in.reverse_v) uv[1] = vs.t1 - (uv[1] - vs.t0);
    nq_cpl_app_pt(points, uv);
    points->last->t = uv[0];
  }
  if (status != kFound || !curve) return status;
  constexpr int kFreeEnd = 3, kOwnParameters = 3;
  // Scales the tolerance from space to v: 0.01 with v over [0, 1] and a width of 5 gives 0.001.
  const double tol = in.tol / 2 * vs.length() / widthOf(tube);
  *curve = nq_crv_cub_fit_cpl(points, tol, nullptr, kFreeEnd, nullptr, kFreeEnd, kOwnParameters);
  return *curve ? kFound : kFailed;
}

}  // namespace

int zs_msf_v_at_angle(const nq_surface* tube, double u, int mode, double a, const double* d,
                      double* v, double* extra) {
  *extra = 0;
  if (!tube || !std::isfinite(a)) return kFailed;
  const Interval along = surfaceDomainOf(tube).u;
  if (!(std::abs(along.clamp(u) - u) <= NQ_tol_knot)) return kFailed;
  AngleSearch search(tube, along.clamp(u));
  if (!search.aimAt(mode, a * kDegree, d)) return kFailed;
  if (const auto found = search.zs_msf_v_at_angle_solve()) {
    *v = *found;
    return kFound;
  }
  const auto lacking = search.angleLacking();
  *extra = lacking.value_or(0);
  return lacking ? kTooNarrow : kFailed;
}

int zs_msf_pcrvs_at_angle(const nq_srfl* tubes, double tol, int mode, double a,
                          const nq_spline* angle_law, const double* pull_vec,
                          const nq_spline* pull_law, int reverse_v, int no_curves,
                          double* max_extra, nq_crvl** curves) {
  *max_extra = -1;
  *curves = nullptr;
  if (!tubes || !tubes->first) return kFailed;
  const AngleRequest request{
      tol, mode, a, angle_law, pull_vec, pull_law, reverse_v != 0, uRangeOf(tubes)};
  int status = kFound;
  double extra = 0;
  for (const nq_srfs* member : members(tubes)) {
    nq_curve* curve = nullptr;
    status = std::min(status, zs_msf_pcrv_at_angle_srf(request, member->srf, &extra,
                                                       no_curves ? nullptr : &curve));
    // Added even when null, so that the curves stay in step with the tubes.
    if (!no_curves) zs_msf_crvl_add(curves, curve);
  }
  // At least 2.5 degrees are added before rounding up: 11 gives 15, and 13 gives 20.
  if (status != kFound) *max_extra = status == kFailed ? 0 : 5 * std::ceil((extra + 2.5) / 5);
  return status;
}
