/*
 * Gives splines, kernel curves and curves on surfaces one way to be evaluated and searched for the
 * point nearest to another. A curve on a surface is evaluated in the parameter plane first and
 * then carried into space; its search goes the other way, from space to the surface, then to the
 * plane, with optional steps in space at the end. For runs of neighbouring points, a tracker
 * starts each search at the last foot and falls back on the search of the whole curve when the
 * distance found would matter. Entities and walkers borrow their curves, which must outlive them.
 */
#include "modeldefn/surfalign/rows/CurveEntity.h"

using namespace surfalign;

namespace {

constexpr int kFollowSteps = 10;  // two or three do unless the point is far away
// A foot has settled when the point lies so little along the tangent: this share of its distance,
// which leaves eight digits of that right, or the rounding error of its coordinates.
constexpr double kSettled = 1e-4, kRounding = 1e-14;
constexpr int kMostTurns =
    100;  // of a curve about a surface; a bound for input that makes no sense

// Null for an unknown kind as well as for a pointer that was not set, so one test of the result
// covers both.
const nq_ob* curveOf(const zs_crvEntity& entity) {
  switch (entity.kind) {
    case zs_crvEntity::kSpline:
      return entity.bs;
    case zs_crvEntity::kCurve:
      return entity.crv;
    case zs_crvEntity::kOnSurface:
      return entity.pcrv;
    default:
      return nullptr;
  }
}

int evaluateCurve(const nq_ob* curve, double t, int derivatives, double* P, double* D1,
                  double* D2) {
  switch (derivatives) {
    case 0:
      return nq_eval1_0(t, curve, P);
    case 1:
      return nq_eval1_1(t, curve, P, D1);
    case 2:
      return nq_eval1_2(t, curve, P, D1, D2);
    default:
      return 0;
  }
}

int evaluateOnSurface(const zs_crvEntity& entity, double t, int derivatives, double* P, double* D1,
                      double* D2) {
  if (derivatives < 0 || derivatives > 2 || !entity.srf) return -1;
  // Zeros to begin with, so that the sums below have defined terms even when an evaluation fails;
  // the failure is reported at the end.
  double uv[3] = {}, d1[3] = {}, d2[3] = {}, S[5][3] = {};
  const int onCurve = evaluateCurve(entity.pcrv, t, derivatives, uv, d1, d2);
  // The path may run on past the seam of a closed surface, so its place goes through withinSeams
  // before the surface is evaluated. The derivatives of the path are used as they are.
  store(withinSeams(entity.srf, Vec(uv)), uv);
  const int onSurface = derivatives == 0 ? nq_eval2_0(uv[0], uv[1], entity.srf, P)
                        : derivatives == 1
                            ? nq_eval2_1(uv[0], uv[1], entity.srf, P, S[0], S[1])
                            : nq_eval2_2(uv[0], uv[1], entity.srf, P, S[0], S[1], S[2], S[3], S[4]);
  // The chain rule in space. For a straight path with du = 1 and dv = 2 the second derivative is
  // Suu + 4 Svv + 4 Suv; a bent path adds its own second derivative along Su and Sv.
  const Vec Su(S[0]), Sv(S[1]), Suu(S[2]), Suv(S[3]), Svv(S[4]);
  const double du = d1[0], dv = d1[1];
  if (derivatives >= 1) store(du * Su + dv * Sv, D1);
  if (derivatives == 2)
    store(d2[0] * Su + d2[1] * Sv + du * du * Suu + dv * dv * Svv + 2 * du * dv * Suv, D2);
  return onCurve == -1 || onSurface == -1 ? -1 : 0;
}

// A place and, on a closed surface, its repetitions up to half a period beside the curve.
std::vector<Vec> imagesBeside(const zs_crvEntity& entity, const Vec& place) {
  std::vector<Vec> images{place};
  const int forms[] = {entity.srf->formu, entity.srf->formv};
  for (int dir : {0, 1}) {
    if (forms[dir] <= 0) continue;
    // Starts inside out, so the first control point sets both ends. The control points enclose the
    // curve, which makes the range wide enough without a search.
    Interval range{HUGE_VAL, -HUGE_VAL};
    const nq_spline* piece = entity.pcrv->first;
    for (int i = 0; i < entity.pcrv->n; ++i, piece = piece->next)
      for (const Vec& point : controlPoints(piece))
        range = {std::min(range.t0, point[dir]), std::max(range.t1, point[dir])};
    const double period = domainOf(entity.srf, dir).length();
    // Whole periods that bring the place to within half a period of the range. With period 1,
    // range 0.4 to 1.3 and place 0.1, first is 0 and last is 1, giving 0.1 and 1.1. The widened
    // range is at least one period long, so a finite one holds at least one image.
    const double first = std::ceil((range.t0 - place[dir]) / period - 0.5);
    const double last = std::floor((range.t1 - place[dir]) / period + 0.5);
    std::vector<Vec> repeated;
    for (int turn = 0; turn < kMostTurns && first + turn <= last; ++turn)
      for (Vec image : images) {
        image[dir] += (first + turn) * period;
        repeated.push_back(image);
      }
    // The second direction repeats what the first has produced, so two images in u and three in v
    // make six.
    images = std::move(repeated);
  }
  return images;
}

// Searches the path once for each image and keeps the nearest result, the earlier one on a tie.
// Distances are those in the parameter plane. One failed search fails the whole.
bool closestOverSeams(const zs_crvEntity& entity, const Vec& place, double* t) {
  double least = HUGE_VAL;
  for (const Vec& image : imagesBeside(entity, place)) {
    double P[3], at = 0;
    store(image, P);
    if (rma_clspt_crv(entity.pcrv, P, 0, &at) != 0) return false;
    const double distance = (pointAt(entity.pcrv, at) - image).length();
    if (distance < least) *t = at, least = distance;
  }
  return true;
}

// Leaves the second derivative at 0, which turns nextParameter into a plain step along the
// tangent.
Foot footAt(const zs_crvEntity& entity, const Vec& point, double t) {
  const CurvePoint at = evaluate(entity, t);
  return {at, t, (at.point - point).length()};
}

// Where the curve comes nearest to the point, as its derivatives at a foot tell. The second one
// saves half of the steps.
double nextParameter(const Foot& foot, const Vec& point) {
  // A curve that hardly moves here gives no direction to step in, so the parameter stays; the
  // negated test catches NaN too.
  const double speed2 = foot.derivative.length2();
  if (!(speed2 > NQ_tol_mach10)) return foot.t;
  const Vec gap = foot.point - point;
  // The foot on the tangent line. At (0, 0) with derivative (2, 0) and the point (3, 1), the step
  // is 6 / 4 = 1.5, which lands at (3, 0).
  const double step = -(gap * foot.derivative) / speed2;
  const Vec bend = step * foot.second;
  // The correction holds only while the derivative changes by less than a quarter of its length
  // over the step. This also keeps `slope` away from 0.
  if (!(16 * bend.length2() < speed2)) return foot.t + step;
  const Vec slope = foot.derivative + bend;
  // Gap and derivative as expected after the step, without another evaluation; one Newton step
  // from there follows. The steepness falls to 0 or below when the point lies at or beyond the
  // centre of curvature, so half the squared slope bounds the divisor from below.
  const Vec there = gap + step * (foot.derivative + bend / 2);
  const double steepness = slope.length2() + there * foot.second;
  return foot.t + step - there * slope / std::max(steepness, slope.length2() / 2);
}

// The loop behind both refineFoot overloads. Each parameter is clamped before it is evaluated, so
// at an end of the range the next one equals the last, the way is 0 and the loop stops.
template <class FootAt>
Foot searchFoot(const FootAt& footAt, const Vec& point, double t, const Interval& range,
                int steps) {
  const Foot start = footAt(range.clamp(t));
  const double noise = kRounding * point.length();
  Foot foot = start;
  for (int step = 0; step < steps; ++step) {
    const double next = range.clamp(nextParameter(foot, point));
    const double way = std::abs(next - foot.t) * foot.derivative.length();
    if (!(way > kSettled * foot.distance + noise)) break;
    foot = footAt(next);
  }
  // Steps can lead to a farther place on a strongly bent curve; then the start is the answer.
  return foot.distance <= start.distance ? foot : start;
}

}  // namespace

// Overwrites the whole entity, so refineSteps is 0 afterwards and has to be set after this call.
// The same goes for the two functions below.
int zs_crvEntity_from_bs(zs_crvEntity* entity, const nq_spline* bs) {
  *entity = entityOf(bs);
  return 0;
}

int zs_crvEntity_from_crv(zs_crvEntity* entity, const nq_curve* crv) {
  *entity = {.kind = zs_crvEntity::kCurve, .crv = crv};
  return 0;
}

int zs_crvEntity_from_COS(zs_crvEntity* entity, const nq_curve* pcrv, const nq_surface* srf) {
  *entity = entityOf(pcrv, srf);
  return 0;
}

void zs_crvEntity_domain(const zs_crvEntity* entity, double domain[2]) {
  nq_domain(curveOf(*entity), domain);
}

int zs_crvEntity_eval(const zs_crvEntity* entity, double t, int derivatives, double* P, double* D1,
                      double* D2) {
  const nq_ob* curve = curveOf(*entity);
  if (!curve) return -1;
  if (entity->kind == zs_crvEntity::kOnSurface)
    return evaluateOnSurface(*entity, t, derivatives, P, D1, D2);
  return evaluateCurve(curve, t, derivatives, P, D1, D2) == -1 ? -1 : 0;
}

int zs_crvEntity_clspt(const zs_crvEntity* entity, const double* P, double* t) {
  const nq_ob* curve = curveOf(*entity);
  if (!curve) return -1;
  if (entity->kind != zs_crvEntity::kOnSurface) return rma_clspt_crv(curve, P, 0, t) == 0 ? 0 : -1;
  // Nearest in the plane is not nearest in space when u and v are scaled differently or the
  // surface bends, so this result serves as the start for the refinement.
  double uv[3] = {};
  if (rma_clspt_srf(entity->srf, P, 0, uv) != 0 || !closestOverSeams(*entity, Vec(uv), t))
    return -1;
  if (entity->refineSteps > 0)
    *t = refineFoot(*entity, Vec(P), *t, domainOf(*entity), entity->refineSteps).t;
  return 0;
}

namespace surfalign {

zs_crvEntity entityOf(const nq_spline* spline) {
  return {.kind = zs_crvEntity::kSpline, .bs = spline};
}

zs_crvEntity entityOf(const nq_curve* uvCurve, const nq_surface* surface) {
  return {.kind = zs_crvEntity::kOnSurface, .pcrv = uvCurve, .srf = surface};
}

bool isSound(const zs_crvEntity* entity) {
  if (!entity) return false;
  if (entity->kind == zs_crvEntity::kSpline) return isSound(entity->bs);
  if (entity->kind == zs_crvEntity::kOnSurface && !isSound(entity->srf)) return false;
  const auto* curve = static_cast<const nq_curve*>(curveOf(*entity));
  if (!curve || !curve->first) return false;
  const nq_spline* piece = curve->first;
  for (int i = 0; i < curve->n; ++i, piece = piece->next)
    if (!isSound(piece)) return false;
  return true;
}

Interval domainOf(const zs_crvEntity& entity) { return domainOf(curveOf(entity)); }

// Drops the return code; an entity without a curve gives the zeros set here.
CurvePoint evaluate(const zs_crvEntity& entity, double t) {
  double P[3] = {}, D[3] = {};
  zs_crvEntity_eval(&entity, t, 1, P, D, nullptr);
  return {Vec(P), Vec(D)};
}

// Without a walker, footOf falls back on footAt, which gives no second derivative.
CurveWalker::CurveWalker(const zs_crvEntity& entity) : m_entity(entity) {
  if (entity.kind == zs_crvEntity::kSpline && krNQ::SplineWalker::canWalk(entity.bs))
    m_spline.emplace(entity.bs);
}

Foot CurveWalker::footOf(const Vec& point, double t) {
  if (!m_spline) return footAt(m_entity, point, t);
  double P[3], D1[3], D2[3];
  m_spline->evaluate(t, P, D1, D2);
  return {{Vec(P), Vec(D1)}, t, (Vec(P) - point).length(), Vec(D2)};
}

std::optional<Foot> project(const zs_crvEntity& entity, const Vec& point) {
  double P[3], t = 0;
  store(point, P);
  if (zs_crvEntity_clspt(&entity, P, &t) != 0) return std::nullopt;
  return footAt(entity, point, t);
}

Foot refineFoot(const zs_crvEntity& entity, const Vec& point, double t, const Interval& range,
                int steps) {
  return searchFoot([&](double at) { return footAt(entity, point, at); }, point, t, range, steps);
}

Foot refineFoot(CurveWalker& curve, const Vec& point, double t, const Interval& range, int steps) {
  return searchFoot([&](double at) { return curve.footOf(point, at); }, point, t, range, steps);
}

std::optional<Foot> FootTracker::follow(const Vec& point) {
  // Predicts from the last foot where the new point's foot lies, then refines; this saves an
  // evaluation at the old parameter.
  if (m_last)
    m_last = refineFoot(m_curve, point, nextParameter(*m_last, point), m_range, kFollowSteps);
  // A followed foot can only be too far away. One within the largest or the trusted distance
  // therefore cannot raise the result wrongly, and the costly search is left out.
  const bool doubtful = !m_last || m_last->distance > std::max(m_largest, m_trusted);
  if (const std::optional<Foot> projected = doubtful ? project(m_entity, point) : std::nullopt) {
    // Replaces the followed foot only by a nearer one. If the projection fails, the followed foot
    // stays; at the first point there is none.
    const auto tryFrom = [&](double t) {
      const Foot foot = refineFoot(m_curve, point, t, m_range, kFollowSteps);
      if (!m_last || foot.distance < m_last->distance) m_last = foot;
    };
    const bool isInside = m_range.clamp(projected->t) == projected->t;
    if (isInside) tryFrom(projected->t);
    // The end beyond which it lies may be the farther one, as on a curve that nearly closes.
    if (!isInside) {
      tryFrom(m_range.t0);
      tryFrom(m_range.t1);
    }
  }
  if (m_last) m_largest = std::max(m_largest, m_last->distance);
  return m_last;
}

}  // namespace surfalign
