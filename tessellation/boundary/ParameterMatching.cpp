// Points of side A are matched to their feet on side B, found by Brent's method in one scan along
// the edge. Both sides' corners are among the places, since each may turn at a parameter of its
// own. If the feet don't advance, equal shares of the arc length are matched instead.
#include "tessellation/boundary/ParameterMatching.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "krLinear/solve.h"
#include "krNQ/functions.h"
#include "krOS/AppOutput.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

using krLinear::Point;
using krLinear::Vector;
using Parameters = kr::vector<double>;

namespace {

// The derivative of the squared distance from the target.
double slopeAt(const Point& point, const Vector& derivative, const Point& target) {
  return -2 * (derivative * (target - point));
}

// A place on a side. At a corner the derivatives before and behind it differ.
struct Station {
  Station(const EdgeFaceSide& side, double t) : t(t) {
    side.evaluateBeside(t, false, before);
    point = side.evaluateBeside(t, true, behind);
  }

  // Whether the distance from the target falls (-1) or grows (1) there, or a Newton step would be a
  // negligible share of the interval (0).
  int trend(const Vector& derivative, const Point& target, double interval) const {
    constexpr double kNegligibleShare = 1e-6;
    const double slope = slopeAt(point, derivative, target);
    const double noise = 2 * derivative.length2() * interval * kNegligibleShare;
    return (slope > noise) - (slope < -noise);
  }
  bool isFoot(const Point& target, double interval) const {
    return trend(before, target, interval) <= 0 && trend(behind, target, interval) >= 0;
  }

  double t;
  Point point;
  Vector before, behind;
};

// On the way to a station.
struct SlopeFunction : krLinear::evalFunction {
  SlopeFunction(const EdgeFaceSide& side, const Point& target, double end)
      : side(side), target(target), end(end) {}
  double eval(double t) override {
    Vector derivative;
    const Point point = side.evaluateBeside(t, t < end, derivative);
    return slopeAt(point, derivative, target);
  }

  const EdgeFaceSide& side;
  const Point& target;
  double end;
};

// The knots, and more between them the higher the degree.
Parameters refinedKnots(const krNQ::nqCompactSpline& curve) {
  Parameters knots, refined;
  kr::vector<int> multiplicities;
  krNQ::getKnotMults(curve, knots, multiplicities);
  const int parts = curve.deg / 2 + 1;
  for (int i = 0; i + 1 < knots.size(); ++i)
    for (int k = 0; k < parts; ++k)
      refined.append(std::lerp(knots[i], knots[i + 1], double(k) / parts));
  refined.append(knots.back());
  return refined;
}

// The places, and between them the corners of the side. The tiniest steps would be lost in
// rounding.
Parameters withCorners(const Parameters& places, const EdgeFaceSide& side) {
  constexpr double kLeastShare = 1e-6;
  const double least = kLeastShare * (places.back() - places.front());
  const Parameters corners = side.getCorners();
  Parameters all;
  int next = 0;
  for (double place : places) {
    for (; next < corners.size() && corners[next] < place - least; ++next)
      if (!all.isEmpty() && corners[next] > all.back() + least) all.append(corners[next]);
    all.append(place);
  }
  return all;
}

// Goes on from the last foot to the first place from which the distance grows again and that isn't
// farther away than `farthest`, a squared distance.
std::optional<Station> nextFoot(const EdgeFaceSide& side, const kr::vector<Station>& stations,
                                Station last, const Point& target, double farthest) {
  constexpr double kFullPrecision = 1e-16;
  auto end = std::ranges::upper_bound(stations, last.t, {}, &Station::t);
  for (; end != stations.end(); last = *end++) {
    const double interval = end->t - (end - 1)->t;
    if (last.trend(last.behind, target, interval) > 0) continue;
    Station foot = *end;
    if (!end->isFoot(target, interval)) {
      if (end->trend(end->before, target, interval) <= 0) continue;
      SlopeFunction slope(side, target, end->t);
      int status;
      const double t = krLinear::brentsIteration(slope, last.t, end->t, kFullPrecision, status);
      if (status == 1) return std::nullopt;
      foot = Station(side, t);
    }
    if ((foot.point - target).length2() <= farthest) return foot;
  }
  return std::nullopt;
}

std::optional<Parameters> matchFeet(const Parameters& t, const kr::vector<Point>& a,
                                    const kr::vector<Station>& b, const EdgeFaceSide& sideB) {
  const int n = t.size();
  Parameters feet{t.front()};
  Station last = b.front();
  for (int i = 1; i < n - 1; ++i) {
    const Point& target = a[i];
    const auto distance2 = [&](const Station& s) { return (s.point - target).length2(); };
    const Station& same = *std::ranges::lower_bound(b, t[i], {}, &Station::t);
    std::optional<Station> foot;
    // Most edges have the same parameters on both sides, which needs no search.
    if (same.isFoot(target, std::min(t[i] - t[i - 1], t[i + 1] - t[i]))) {
      foot = same;
    } else {
      // Behind a square corner the side before it has a foot, too: at the corner, far away.
      const double farthest =
          same.t > last.t ? distance2(same) : std::numeric_limits<double>::infinity();
      foot = nextFoot(sideB, b, last, target, farthest);
    }
    // What is farther than the last foot lies on another part of an edge that turns back.
    if (!foot || !(foot->t > last.t && foot->t < t.back()) || distance2(*foot) > distance2(last))
      return std::nullopt;
    last = *foot;
    feet.append(last.t);
  }
  feet.append(t.back());
  return feet;
}

// From 0 to 1, by chords. Speeds would not do: an end that was moved over a tiny span has a huge
// one.
Parameters lengthShares(const kr::vector<Point>& points) {
  const int n = points.size();
  Parameters shares(n);
  for (int i = 1; i < n; ++i) shares[i] = shares[i - 1] + (points[i] - points[i - 1]).length();
  const double total = shares.back();
  for (int i = 0; i < n; ++i)
    shares[i] = total > 0 && std::isfinite(total) ? shares[i] / total : i / (n - 1.0);
  return shares;
}

double interpolated(const Parameters& keys, const Parameters& values, double key) {
  const int high = int(std::ranges::lower_bound(keys, key) - keys.begin());
  if (high == keys.size()) return values.back();
  if (high == 0 || keys[high] == key) return values[high];
  return reparametrize(key, keys[high - 1], keys[high], values[high - 1], values[high]);
}

Parameters matchLengths(const kr::vector<Point>& a, const kr::vector<Station>& b) {
  Parameters parametersOfB;
  kr::vector<Point> pointsOfB;
  for (const Station& station : b) {
    parametersOfB.append(station.t);
    pointsOfB.append(station.point);
  }
  const Parameters sharesOfB = lengthShares(pointsOfB);
  Parameters matched;
  for (double share : lengthShares(a))
    matched.append(interpolated(sharesOfB, parametersOfB, share));
  matched.back() = parametersOfB.back();
  return matched;
}

}  // namespace

ParameterMatching::ParameterMatching(const krNQ::nqCompactSpline& curve, const EdgeFaceSide& a,
                                     const EdgeFaceSide& b)
    : m_onA(withCorners(refinedKnots(curve), a)) {
  if (m_onA.size() <= 2) {
    m_onB = m_onA;
    return;
  }
  kr::vector<Point> onA;
  kr::vector<Station> onB;
  for (double t : m_onA) onA.append(a.evaluate(t).point);
  for (double t : withCorners(m_onA, b)) onB.append(Station(b, t));
  if (std::optional<Parameters> feet = matchFeet(m_onA, onA, onB, b)) {
    m_onB = std::move(*feet);
    return;
  }
  krOS::AppOutput::getInstance().info(
      2,
      "Failing to find a precise matching for twinned shell edge parameters. A loose "
      "approximation will be used.\n");
  m_onB = matchLengths(onA, onB);
}

double ParameterMatching::operator()(double t) const { return interpolated(m_onA, m_onB, t); }

}  // namespace krTess
