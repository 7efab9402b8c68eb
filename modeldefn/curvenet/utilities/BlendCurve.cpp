#include "modeldefn/curvenet/utilities/BlendCurve.h"

#include <numeric>

#include "modeldefn/curvenet/utilities/BlendTargets.h"
#include "modeldefn/curvenet/utilities/CurveSystem.h"
#include "modeldefn/nqvalues/Geometry.h"

// A minimum-energy spline. Geometric continuity is not linear in the control points, but that of
// order k is once the derivatives below k are known. So the curve is solved once for each order,
// keeping what the pass before has found. Each pass is linear in the number of points.

namespace krModeling {
namespace {

using blend::Derivatives;
using nqv::Vec;
using Chain = std::span<BlendPoint>;

int orderOf(const BlendPoint& point) {
  return point.kind == BlendPoint::kAttached ? point.order : 0;
}

bool hasFreeTangent(const BlendPoint& point) {
  return point.kind == BlendPoint::kFree && point.tangentMode != BlendPoint::kNoTangent;
}

void reset(BlendPoint& point) {
  std::fill_n(point.adjust, 3, 0.0);
  std::fill_n(point.pointWeight, 3, 0.0);
  if (point.kind == BlendPoint::kAttached && !point.curve && !point.surface)
    point.kind = BlendPoint::kFree;
  point.order = std::clamp(orderOf(point), 0, BlendPoint::kHighestOrder);
}

// ---- Parameters and knots

// One knot for each condition, but for those that the clamped ends have room for. The sum, or 0
// when a point is of no known kind.
int countKnots(Chain chain, int degree) {
  int sum = 0;
  for (BlendPoint& point : chain) {
    const bool knownMode = point.tangentMode >= BlendPoint::kNoTangent &&
                           point.tangentMode <= BlendPoint::kTangentVector;
    if (point.kind != BlendPoint::kAttached && !(point.kind == BlendPoint::kFree && knownMode))
      return 0;
    point.knotCount = 1 + (hasFreeTangent(point) ? 1 : point.order);
    if (&point == &chain.front() || &point == &chain.back())
      point.knotCount = std::max(point.knotCount - (degree - 1) / 2, 1);
    sum += point.knotCount;
  }
  return sum;
}

double measureChords(Chain chain) {
  chain[0].param = 0;
  for (size_t i = 1; i < chain.size(); ++i)
    chain[i].param = chain[i - 1].param + nq_v_dist(chain[i - 1].position, chain[i].position, 3);
  return chain.back().param;
}

void separate(Chain chain, double gap) {
  double shift = 0;
  for (size_t i = 1; i < chain.size(); ++i) {
    if (chain[i].param - chain[i - 1].param < gap) shift += gap;
    chain[i].param += shift;
  }
}

// Each point's knots lie around it, within the nearer half of the way to its neighbours.
std::vector<double> placeBreaks(Chain chain) {
  std::vector<double> breaks;
  for (size_t k = 0; k < chain.size(); ++k) {
    const bool first = k == 0, last = k + 1 == chain.size();
    const int count = chain[k].knotCount, aside = first || last ? count - 1 : count / 2;
    const double t = chain[k].param, steps = 2 * aside + 1;
    for (int i = aside; i > 0 && !first; --i)
      breaks.push_back(t - i * (t - chain[k - 1].param) / steps);
    if (first || last || count % 2) breaks.push_back(t);
    for (int i = 1; i <= aside && !last; ++i)
      breaks.push_back(t + i * (chain[k + 1].param - t) / steps);
  }
  return breaks;
}

std::vector<double> subdivide(const std::vector<double>& breaks, int pieces) {
  std::vector<double> finer{breaks.front()};
  for (size_t k = 1; k < breaks.size(); ++k)
    for (int i = 1; i <= pieces; ++i)
      finer.push_back(nqv::Interval{breaks[k - 1], breaks[k]}.at(i, pieces));
  return finer;
}

// Breaks become 0, 1, 2 ...; a point between two of them goes to the middle.
void makeUniform(Chain chain, std::vector<double>& breaks, double tolerance) {
  for (BlendPoint& point : chain) {
    const auto at = std::lower_bound(breaks.begin(), breaks.end() - 1, point.param - tolerance);
    point.param = double(at - breaks.begin()) - (*at - point.param > tolerance ? 0.5 : 0);
  }
  std::iota(breaks.begin(), breaks.end(), 0.0);
}

krNQ::OwnedSpline layOut(const Blend_Geom_Curve& settings, Chain chain) {
  constexpr int kMostDivisions = 6;
  constexpr double kLeastShare = 0.001;  // of the mean span, between two points
  const int knots = countKnots(chain, settings.degree),
            divisions = std::max(settings.spanDivisions, 1);
  const double length = measureChords(chain);
  if (!knots || !(length > NQ_tol_knot) || !std::isfinite(length)) return {};
  const double gap = kLeastShare * length / divisions / (knots - 1);
  separate(chain, gap);
  std::vector<double> breaks = subdivide(placeBreaks(chain), std::min(divisions, kMostDivisions));
  if (settings.uniformParams == 1) makeUniform(chain, breaks, gap / (divisions + 100.0));

  const int spans = int(breaks.size()) - 1;
  std::vector<double> clamped;
  for (int i = 1 - settings.degree; i < spans + settings.degree; ++i)
    clamped.push_back(breaks[std::clamp(i, 0, spans)]);
  return krNQ::OwnedSpline(nq_bs_array(settings.degree, spans, clamped.data(), 3));
}

// ---- Conditions

// The line along which the curve is to run there, whatever its speed; zero where none is asked for.
Vec askedDirection(const BlendPoint& point) {
  if (point.tangentMode == BlendPoint::kTangentVector) return {};
  if (point.kind == BlendPoint::kFree) return hasFreeTangent(point) ? Vec(point.tangent) : Vec();
  return orderOf(point) > 0 && !blend::choosesDirection(point) ? Vec(point.targetDerivs[1]) : Vec();
}

void requireTangent(CurveSystem& system, const BlendPoint& point) {
  if (!hasFreeTangent(point) && orderOf(point) == 0) return;
  if (point.tangentMode == BlendPoint::kTangentVector)
    system.require(point.param, 1, Vec(point.tangent));
  else if (point.kind == BlendPoint::kAttached && blend::choosesDirection(point))
    system.requireComponent(point.param, 1, Vec(point.surfaceNormal), 0);
  else
    system.requireParallel(point.param, askedDirection(point));
}

struct Neighbours {
  explicit Neighbours(const BlendPoint& point)
      : a(point.prev ? *point.prev : point), b(point.next ? *point.next : point) {}
  Vec chord() const { return Vec(b.position) - Vec(a.position); }
  const BlendPoint &a, &b;  // the point itself at an end of the chain
};

// The speed at a point along the chords to its neighbours: 1, but for uniform parameters.
double chordSpeedAt(const BlendPoint& point) {
  const auto [a, b] = Neighbours(point);
  return (nq_v_dist(a.position, point.position, 3) + nq_v_dist(point.position, b.position, 3)) /
         (b.param - a.param);
}

// 1 at the end of the curve that the point is attached to, -1 at its start, else 0.
int endOfTarget(const BlendPoint& point) {
  const nq_spline* target = point.surface ? point.uvCurve : point.curve;
  if (point.kind != BlendPoint::kAttached || !target) return 0;
  const nqv::Interval domain = nqv::domainOf(target);
  return (point.curveParam >= domain.t1 - NQ_tol_knot) -
         (point.curveParam <= domain.t0 + NQ_tol_knot);
}

// The unit direction in which the curve is to pass a point that leaves it the speed; zero if all
// will do. A chain that begins or ends at the end of a curve leads on from there, others to their
// next point.
Vec wayOn(const BlendPoint& point) {
  const Vec chord = Neighbours(point).chord();
  if (orderOf(point) > 0 && blend::choosesDirection(point))
    return nqv::unit(nqv::across(chord, Vec(point.surfaceNormal)));
  const Vec line = nqv::unit(askedDirection(point));
  const int end = point.prev && point.next ? 0 : endOfTarget(point);
  const double along = end ? (point.prev ? -end : end) : line * chord;
  return along < 0 ? -line : line;
}

// Derivative k of the target, but for a part along its tangent, when the target is run through so
// that its lower derivatives are those of the curve.
Vec targetDerivative(const BlendPoint& point, const Derivatives& curve, int k) {
  Derivatives d;
  for (int i = 1; i <= k; ++i) d[i] = Vec(point.targetDerivs[i]);
  const double s1 = curve[1] * d[1];
  const Vec t2 = s1 * s1 * d[2];
  if (k == 2) return t2;
  const double s2 = (curve[2] - t2) * d[1];
  const Vec t3 = std::pow(s1, 3) * d[3] + 3 * s1 * s2 * d[2];
  if (k == 3) return t3;
  const double s3 = (curve[3] - t3) * d[1];
  const Vec t4 =
      std::pow(s1, 4) * d[4] + 6 * s1 * s1 * s2 * d[3] + (3 * s2 * s2 + 4 * s1 * s3) * d[2];
  if (k == 4) return t4;
  const double s4 = (curve[4] - t4) * d[1];
  return std::pow(s1, 5) * d[5] + 10 * std::pow(s1, 3) * s2 * d[4] +
         (15 * s1 * s2 * s2 + 10 * s1 * s1 * s3) * d[3] + (10 * s2 * s3 + 5 * s1 * s4) * d[2];
}

// Keeps the derivatives up to `order`, the last of them adjusted, and asks for continuity one order
// higher where the point wants that.
void requireNextOrder(CurveSystem& system, const nq_spline* spline, const BlendPoint& point,
                      int order) {
  const int kept = hasFreeTangent(point) ? 1 : std::min(orderOf(point), order);
  if (kept == 0) return;
  Derivatives curve = blend::derivativesOf(spline, point.param, kept);
  if (kept == order) curve[order] += point.adjust[order - 1] * curve[1];
  for (int k = 1; k <= kept; ++k) system.require(point.param, k, curve[k]);
  if (orderOf(point) <= order) return;
  const Vec target = targetDerivative(point, curve, order + 1);
  for (const double* normal : point.targetNormals)
    system.requireComponent(point.param, order + 1, Vec(normal), Vec(normal) * target);
}

// The fairest curve through all points under what addConditions(system, point) asks.
template <class F>
bool solve(const Blend_Geom_Curve& settings, Chain chain, nq_spline* spline, F addConditions) {
  constexpr double kLeastWeight = 1e-10;  // leaves no freedom undecided
  CurveSystem system(spline);
  for (const BlendPoint& point : chain) {
    system.require(point.param, 0, Vec(point.position));
    addConditions(system, point);
  }
  const double weights[] = {settings.weightD1, settings.weightD2, settings.weightD3};
  nq_haze gaussPoints;
  nq_haze_bs_init(spline, settings.degree, 1, &gaussPoints);
  for (double t, share; nq_haze_bs(&gaussPoints, &t, &share);)
    for (int k = 1; k <= std::min(settings.degree, 3); ++k)
      system.wish(t, k, Vec::zero, share * (weights[k - 1] + kLeastWeight));
  return system.solve();
}

// The fairest curve may meet a direction by coming almost to a stop, and run on as if nothing had
// been asked, by a start backwards, or by a wide loop. Such points get the way on at the speed of
// the chords.
bool solveTangents(const Blend_Geom_Curve& settings, Chain chain, nq_spline* spline) {
  constexpr double kLeastSpeed = 0.1, kMostSpeed = 4;  // of the chords'; arcs need no more than 2
  std::vector<bool> hasSpeed(chain.size());
  for (bool changed = true; changed;) {
    const bool solved =
        solve(settings, chain, spline, [&](CurveSystem& system, const BlendPoint& point) {
          if (hasSpeed[&point - chain.data()])
            system.require(point.param, 1, chordSpeedAt(point) * wayOn(point));
          else
            requireTangent(system, point);
        });
    if (!solved) return false;
    changed = false;
    for (size_t k = 0; k < chain.size(); ++k) {
      const Vec way = wayOn(chain[k]);
      if (hasSpeed[k] || way == Vec::zero) continue;
      const double speed =
          nqv::evaluate(spline, chain[k].param).derivative * way / chordSpeedAt(chain[k]);
      hasSpeed[k] = speed < kLeastSpeed || speed > kMostSpeed;
      changed = changed || hasSpeed[k];
    }
  }
  return true;
}

}  // namespace

void Blend_Geom_Curve::allocPoints(int n) {
  numPoints = std::max(n, 0);
  m_records = std::make_unique<BlendPoint[]>(numPoints);
  points = numPoints ? m_records.get() : nullptr;
  for (int i = 1; i < numPoints; ++i) {
    points[i - 1].next = &points[i];
    points[i].prev = &points[i - 1];
  }
}

nq_spline* Blend_Geom_Curve::calculate() {
  if (!points || numPoints < 2 || degree < 1) return nullptr;
  const Chain chain(points, numPoints);
  std::ranges::for_each(chain, reset);
  krNQ::OwnedSpline spline = layOut(*this, chain);
  if (!spline) return nullptr;
  for (BlendPoint& point : chain)
    if (orderOf(point) > 0) blend::findTargets(point);
  if (!solveTangents(*this, chain, spline)) return nullptr;

  int highest = 0;
  for (BlendPoint& point : chain) {
    if (orderOf(point) > 1 && blend::choosesDirection(point))
      blend::findTargetsOnSurface(point, point.surfaceMode == BlendPoint::kPlaneSection
                                             ? Vec(point.tangent)
                                             : nqv::evaluate(spline, point.param).derivative);
    highest = std::max(highest, orderOf(point));
  }
  // The highest derivative has a pass of its own only to be adjusted.
  const bool adjusted = highest > 0 && std::ranges::any_of(chain, [&](const BlendPoint& point) {
                          return point.adjust[highest - 1] != 0;
                        });
  for (int order = 1; order < highest + adjusted; ++order) {
    const auto nextOrder = [&](CurveSystem& system, const BlendPoint& point) {
      requireNextOrder(system, spline, point, order);
    };
    if (!solve(*this, chain, spline, nextOrder)) return nullptr;
  }
  nq_set_form_bs(spline);
  return spline.release();
}

}  // namespace krModeling
