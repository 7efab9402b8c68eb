// Points of side A are matched to their feet on side B, found by Brent's method in one scan along
// the edge. If the feet don't advance, equal shares of the arc length are matched instead.
#include "tessellation/boundary/ParameterMatching.h"

#include <algorithm>
#include <cmath>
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

struct Station {
  Point point;
  Vector derivative;

  // The derivative of the squared distance from the target.
  double slope(const Point& target) const { return -2 * (derivative * (target - point)); }
};

Station stationAt(const EdgeFaceSide& side, double t) {
  Station station;
  station.point = side.evaluate(t, &station.derivative).point;
  return station;
}

kr::vector<Station> stationsAt(const EdgeFaceSide& side, const Parameters& parameters) {
  kr::vector<Station> stations;
  stations.reserve(parameters.size());
  for (double t : parameters) stations.append(stationAt(side, t));
  return stations;
}

struct DerivativeFunction : krLinear::evalFunction {
  DerivativeFunction(const EdgeFaceSide& side, const Point& target) : side(side), target(target) {}
  double eval(double t) override { return stationAt(side, t).slope(target); }

  const EdgeFaceSide& side;
  const Point& target;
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

// Most edges have the same parameters on both sides. One Newton step shows that without a search.
bool isFoot(const Station& station, const Point& target, double interval) {
  constexpr double kNegligibleShare = 1e-6;
  return std::abs(station.slope(target)) <=
         2 * station.derivative.length2() * interval * kNegligibleShare;
}

std::optional<Parameters> matchFeet(const Parameters& t, const kr::vector<Station>& a,
                                    const kr::vector<Station>& b, const EdgeFaceSide& sideB) {
  constexpr double kFullPrecision = 1e-16;
  const int n = t.size();
  Parameters feet{t.front()};
  for (int i = 1, j = 1; i < n - 1; ++i) {
    const Point& target = a[i].point;
    double foot = t[i];
    if (isFoot(b[i], target, std::min(t[i] - t[i - 1], t[i + 1] - t[i]))) {
      j = std::max(i, j);
    } else {
      while (j < n && (b[j - 1].slope(target) > 0 || b[j].slope(target) < 0)) ++j;
      if (j == n) return std::nullopt;
      DerivativeFunction slope(sideB, target);
      int status;
      foot = krLinear::brentsIteration(slope, t[j - 1], t[j], kFullPrecision, status);
      if (status == 1) return std::nullopt;
    }
    if (!(foot > feet.back() && foot < t.back())) return std::nullopt;
    feet.append(foot);
  }
  feet.append(t.back());
  return feet;
}

// From 0 to 1, by chords. Speeds would not do: an end that was moved over a tiny span has a huge
// one.
Parameters lengthShares(const kr::vector<Station>& stations) {
  const int n = stations.size();
  Parameters shares(n);
  for (int i = 1; i < n; ++i)
    shares[i] = shares[i - 1] + (stations[i].point - stations[i - 1].point).length();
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

Parameters matchLengths(const Parameters& t, const kr::vector<Station>& a,
                        const kr::vector<Station>& b) {
  const Parameters sharesOfB = lengthShares(b);
  Parameters matched;
  for (double share : lengthShares(a)) matched.append(interpolated(sharesOfB, t, share));
  matched.back() = t.back();
  return matched;
}

}  // namespace

ParameterMatching::ParameterMatching(const krNQ::nqCompactSpline& curve, const EdgeFaceSide& a,
                                     const EdgeFaceSide& b)
    : m_onA(refinedKnots(curve)) {
  if (m_onA.size() <= 2) {
    m_onB = m_onA;
    return;
  }
  const kr::vector<Station> onA = stationsAt(a, m_onA), onB = stationsAt(b, m_onA);
  if (std::optional<Parameters> feet = matchFeet(m_onA, onA, onB, b)) {
    m_onB = std::move(*feet);
    return;
  }
  krOS::AppOutput::getInstance().info(
      2,
      "Failing to find a precise matching for twinned shell edge parameters. A loose "
      "approximation will be used.\n");
  m_onB = matchLengths(m_onA, onA, onB);
}

double ParameterMatching::operator()(double t) const { return interpolated(m_onA, m_onB, t); }

}  // namespace krTess
