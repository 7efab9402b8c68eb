#include "modeldefn/surfalign/fit/UvFlow.h"

#include <functional>

#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "modeldefn/surfalign/rows/RootSearch.h"

// The spline is cut into short Bezier segments. Their knots can be moved freely without changing
// the shape, which makes the new parameter a piecewise linear function of the old one.

using namespace surfalign;

namespace {

constexpr int kFlowSegments = 25, kLengthSegments = 200;
constexpr double kNearKnot = 0.1;  // share of a segment within which a present knot serves
// A segment is halved, at most five times, while its halves differ by this share of the whole way.
constexpr double kUnevenness = 5e-5;
constexpr int kMostHalvings = 5;
constexpr double kCoordinatePrecision = 1e-13;  // share of the coordinate: a few roundings

void cutIntoSegments(nq_spline* uv, int segments) {
  nq_bs_chv_ln01(uv);
  for (int i = 1; i < segments; ++i)
    nq_bs_add_knot(double(i) / segments, 1, uv, kNearKnot / segments);
  nq_bs_Bez_spans(uv);
}

// Gives each segment a share of [0, 1] in proportion to its measure.
void spaceSegments(nq_spline* uv, const std::function<double(const Interval&)>& measure) {
  const std::vector<double> breaks = breaksOf(uv);
  std::vector<double> widths;
  double total = 0;
  for (size_t i = 1; i < breaks.size(); ++i)
    total += widths.emplace_back(std::abs(measure({breaks[i - 1], breaks[i]})));
  if (!(total > 0)) return;
  auto width = widths.begin();
  for (nq_cnd* node = uv->first; node != uv->end; node = node->next)
    if (node->kn != node->next->kn)  // a segment without measure must stay a span of its own
      *node->next->kn = *node->kn + std::max(*width++ / total, 10 * NQ_tol_knot);
  nq_bs_chv_ln01(uv);
}

void halveUneven(nq_spline* uv, int coordinate, const Interval& segment, double tolerance,
                 int depth) {
  const double middle = segment.at(0.5), value = pointAt(uv, middle)[coordinate];
  const auto way = [&](double t) { return std::abs(pointAt(uv, t)[coordinate] - value); };
  if (depth == kMostHalvings || std::abs(way(segment.t0) - way(segment.t1)) <= tolerance) return;
  nq_bs_add_knot(middle, uv->deg, uv, NQ_tol_knot);
  halveUneven(uv, coordinate, {segment.t0, middle}, tolerance, depth + 1);
  halveUneven(uv, coordinate, {middle, segment.t1}, tolerance, depth + 1);
}

bool isMonotone(const std::vector<Vec>& polygon, int coordinate) {
  const double sign = polygon[1][coordinate] > polygon[0][coordinate] ? 1 : -1;
  for (size_t i = 1; i < polygon.size(); ++i)
    if (!(sign * (polygon[i] - polygon[i - 1])[coordinate] > NQ_tol_knot)) return false;
  return true;
}

}  // namespace

void zs_classify_bsuv_monouv(nq_spline* uv, int* uClass, int* vClass) {
  *uClass = *vClass = kNotMonotone;
  if (!isSound(uv)) return;
  nq_boxdel(uv);
  const nq_mmbox* box = nq_box(uv);
  if (box->max[0] - box->min[0] < NQ_tol_knot) {
    *vClass = kIsoLine;
  } else if (box->max[1] - box->min[1] < NQ_tol_knot) {
    *uClass = kIsoLine;
  } else {
    const std::vector<Vec> polygon = controlPoints(uv);
    if (isMonotone(polygon, 0)) *uClass = kMonotone;
    if (isMonotone(polygon, 1)) *vClass = kMonotone;
  }
}

void zs_bsuv_straighten(nq_spline** uv, int straighten) {
  nq_bs_chv_ln01(*uv);
  if (!straighten) return;
  double start[3], end[3];
  store(pointAt(*uv, 0), start);
  store(pointAt(*uv, 1), end);
  nq_delete(uv);
  *uv = nq_bs_line_t2pt(0, 1, start, end, 2);
}

void zs_bsuv_to_u_or_v_flow(nq_spline** uv, int coordinate, int straighten) {
  if (!uv || !isSound(*uv)) return;
  zs_bsuv_straighten(uv, straighten);
  if (straighten) return;
  const auto way = [&](const Interval& segment) {
    return (pointAt(*uv, segment.t1) - pointAt(*uv, segment.t0))[coordinate];
  };
  cutIntoSegments(*uv, kFlowSegments);
  const std::vector<double> breaks = breaksOf(*uv);
  const double tolerance = kUnevenness * std::abs(way({0, 1}));
  for (size_t i = 1; i < breaks.size(); ++i)
    halveUneven(*uv, coordinate, {breaks[i - 1], breaks[i]}, tolerance, 0);
  spaceSegments(*uv, way);
}

void zs_bsuv_reparam_arclen_3d(nq_spline** uv, const nq_surface* srf, int degree) {
  nq_bs_chv_ln01(*uv);
  const OwnedCurve original(nq_crv_bs(nq_bs_copy(*uv)));
  const zs_crvEntity curve = entityOf(original, srf);
  const bool oneSpan = (*uv)->n == 1;
  cutIntoSegments(*uv, kLengthSegments);
  const ArcLengthMap lengths(curve, breaksOf(*uv));

  // A parabola has one inner control point and so cannot have any speed. It keeps that of a single
  // span at its start: the length is then 2 arm t (1 - t) + t² of the whole.
  double arm = 0.5;
  if (degree == 2 && oneSpan && lengths.length() > 0)
    arm = std::min(evaluate(curve, 0).derivative.length() / (2 * lengths.length()), 1.0);
  const auto parameter = [&](double t) {
    const double s = lengths.fractionAt(t);
    return s > 0 ? s / (arm + std::sqrt(std::max(arm * arm + (1 - 2 * arm) * s, 0.0))) : 0;
  };
  spaceSegments(
      *uv, [&](const Interval& segment) { return parameter(segment.t1) - parameter(segment.t0); });
}

double surfalign::parameterOfCoordinate(const nq_spline* uv, int coordinate, double value) {
  const Interval domain = domainOf(uv);
  const Interval values{pointAt(uv, domain.t0)[coordinate], pointAt(uv, domain.t1)[coordinate]};
  const double fraction = values.fractionOf(value);
  if (!(fraction > 0)) return domain.t0;
  if (fraction >= 1) return domain.t1;
  const auto miss = [&](double t) {
    const CurvePoint at = evaluate(uv, t);
    return std::pair((at.point[coordinate] - value) / values.length(),
                     at.derivative[coordinate] / values.length());
  };
  return findRoot(miss, domain, domain.at(fraction),
                  kCoordinatePrecision * (1 + std::abs(value / values.length())));
}

OwnedSpline surfalign::asOneSpline(const nq_curve* curve) {
  OwnedSpline spline(nq_bs_from_bsl(nq_bs_crv(curve)));
  nq_bs_chv_ln01(spline);
  return spline;
}
