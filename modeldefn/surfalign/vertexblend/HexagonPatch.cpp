#include "modeldefn/surfalign/vertexblend/HexagonPatch.h"

#include <numbers>
#include <optional>

#include "modeldefn/nqvalues/UsualTolerance.h"

// The Charrot-Gregory patch: a convex blend of six corner patches, each the Boolean sum of the two
// ribbons that meet there. An evaluation costs one short foot point search for each side.

namespace surfalign {
namespace {

using Number = Jet<double>;

constexpr double kSixth = std::numbers::pi / 3;
constexpr int kSeedSteps = 16, kFootSteps = 10;
constexpr double kSameParameter = 1e-13;  // rounding errors only
constexpr double kAtCorner = 1e-9;        // nearer than this in (s, t) the twists cannot be blended
constexpr double kNoWeight = 1e-13;  // what rounding leaves of a corner's on the sides far from it

struct Derivatives {
  Derivatives(const nq_spline* curve, double t) {
    double d[3][3] = {};
    nq_eval1_2(t, curve, d[0], d[1], d[2]);
    value = Vec(d[0]), first = Vec(d[1]), second = Vec(d[2]);
  }
  Vec value, first, second;
};

// The derivative of the unit normal when the point moves by `tangent`.
Vec normalRate(const SurfacePoint& S, const Vec& normal, const Vec& tangent) {
  const double area = cross(S.Su, S.Sv) * normal;
  if (!(std::abs(area) > NQ_tol_mach10)) return {};
  const double du = cross(tangent, S.Sv) * normal / area, dv = cross(S.Su, tangent) * normal / area;
  return across(cross(du * S.Suu + dv * S.Suv, S.Sv) + cross(S.Su, du * S.Suv + dv * S.Svv),
                normal) /
         area;
}

// Each foot is searched from the one before, and on the whole neighbour unless that ends at the
// point itself.
std::vector<std::array<double, 2>> seedsAlong(const HexagonSide& side) {
  const double onNeighbour = 10 * usualTolerance();  // as near as the patches are fitted
  std::vector<std::array<double, 2>> seeds;
  std::array<double, 2> uv{};
  for (double s : Interval{}.divide(kSeedSteps)) {
    double P[3];
    store(pointAt(side.boundary, s), P);
    if (seeds.empty() || rma_clspt_srf(side.neighbour, P, kFootSteps, uv.data()) != 0 ||
        (pointAt(side.neighbour, uv[0], uv[1]) - Vec(P)).length() > onNeighbour)
      rma_clspt_srf(side.neighbour, P, 0, uv.data());
    seeds.push_back(uv);
  }
  return seeds;
}

Vec changeOf(const nq_spline* function) { return pointAt(function, 1) - pointAt(function, 0); }

// Falls smoothly from 1 on a side to 0 at the centre.
Number nearness(const Number& t) {
  const double r = std::max(1 - 2 * t.value, 0.0);
  return compose(r * r, -4 * r, r > 0 ? 8.0 : 0.0, t);
}

}  // namespace

HexagonPatch::HexagonPatch(std::array<HexagonSide, kSides> sides) : m_sides(std::move(sides)) {
  for (int k = 0; k < kSides; ++k) m_seeds[k] = seedsAlong(m_sides[k]);
  for (int k = 0; k < kSides; ++k) {
    const int j = sideAfter(k, -1);
    const Ribbon side = ribbon(k, {0, 1}), before = ribbon(j, {1, -1});
    m_corners[k] = {
        .point = pointAt(m_sides[k].boundary, 0),
        .ahead = before.crossAtEnd.value,
        .back = side.crossAtStart.value,
        .twist = (changeOf(m_sides[k].crossAtStart) - changeOf(m_sides[j].crossAtEnd)) / 2,
        .twistOfAhead = before.crossAtEnd.u,
        .twistOfBack = side.crossAtStart.u};
  }
}

Vec HexagonPatch::middleOfSide(int k) {
  static const std::array<Vec, kSides> middles = [] {
    std::array<Vec, kSides> all;
    for (int i = 0; i < kSides; ++i) all[i] = {std::cos(i * kSixth), std::sin(i * kSixth), 0};
    return all;
  }();
  return middles[k];
}

Vec HexagonPatch::endOfSide(int k) {
  return (middleOfSide(k) + middleOfSide(sideAfter(k, 1))) / 1.5;
}

HexagonPatch::Uv HexagonPatch::footOnNeighbour(int k, double s, const Vec& point) const {
  double P[3];
  store(point, P);
  const int before = s > 0 ? std::min(int(s * kSeedSteps), kSeedSteps - 1) : 0;
  const double f = s * kSeedSteps - before;
  Uv uv;
  for (int dir : {0, 1}) {
    const Interval step{m_seeds[k][before][dir], m_seeds[k][before + 1][dir]};
    // A leap may be across a seam; the nearer seed is the better start then.
    const bool leaps = std::abs(step.length()) > domainOf(m_sides[k].neighbour, dir).length() / 4;
    uv[dir] = step.at(leaps ? std::round(f) : f);
  }
  if (rma_clspt_srf(m_sides[k].neighbour, P, kFootSteps, uv.data()) != 0)
    rma_clspt_srf(m_sides[k].neighbour, P, 0, uv.data());
  return uv;
}

HexagonPatch::Ribbon HexagonPatch::ribbon(int k, const Number& s) const {
  const HexagonSide& side = m_sides[k];
  const double at = std::clamp(s.value, 0.0, 1.0);
  const Derivatives boundary(side.boundary, at);
  const auto [u, v] = footOnNeighbour(k, at, boundary.value);
  const SurfacePoint S = nqv::evaluate(side.neighbour, u, v, 2);
  Vec normal = unit(cross(S.Su, S.Sv));
  if (normal == Vec()) normal = normalAt(side.neighbour, u, v);
  const Vec tangent = across(boundary.first, normal), rate = normalRate(S, normal, tangent);

  // Second derivatives go in as they are: they reach only the twists of the fitted patches.
  const auto flattened = [&](const nq_spline* function) {
    const Derivatives f(function, at);
    const Vec first =
        across(f.first, normal) - (f.value * rate) * normal - (f.value * normal) * rate;
    return compose(across(f.value, normal), first, f.second, s);
  };
  return {compose(S.P, tangent, boundary.second, s), flattened(side.crossAtStart),
          flattened(side.crossAtEnd)};
}

// Samples along the hexagon's sides and spokes come back to the same few parameters again and
// again.
HexagonPatch::Ribbon HexagonPatch::rememberedRibbon(int k, const Number& s) const {
  const auto [entry, isNew] = m_known[k].try_emplace(std::lround(s.value / kSameParameter));
  Ribbon& known = entry->second;
  if (isNew) known = ribbon(k, {s.value, 1, 1, 0});  // `u` is the first derivative, `uv` the second
  const auto along = [&](const Jet<Vec>& f) { return compose(f.value, f.u, f.uv, s); };
  return {along(known.point), along(known.crossAtStart), along(known.crossAtEnd)};
}

// The mean twist shapes the inside well, but the two ribbons as a rule disagree with it and with
// each other, which would tilt the patch along both sides by some degrees. So towards each side the
// twist becomes the one that this side needs (Gregory's rational twist).
Jet<Vec> HexagonPatch::Corner::twistAt(const Number& s, const Number& t) const {
  if (s.value + t.value < kAtCorner) return constant(mix(twistOfAhead, twistOfBack, 0.5));
  return constant(twist) + inverse(s + t) * (s * nearness(t) * constant(twistOfAhead - twist) +
                                             t * nearness(s) * constant(twistOfBack - twist));
}

Jet<Vec> HexagonPatch::cornerPatch(int k, const Ribbon& side, const Ribbon& before, const Number& s,
                                   const Number& t) const {
  const Corner& corner = m_corners[k];
  return side.point + before.point - constant(corner.point) +
         t * (side.crossAtStart - constant(corner.back)) +
         s * (before.crossAtEnd - constant(corner.ahead)) - (s * t) * corner.twistAt(s, t);
}

Jet<Vec> HexagonPatch::evaluate(const Number& x, const Number& y) const {
  const Number one = constant(1.0);
  std::array<Number, kSides> distance, along;
  for (int k = 0; k < kSides; ++k)
    distance[k] = one - constant(middleOfSide(k).x) * x - constant(middleOfSide(k).y) * y;
  for (int k = 0; k < kSides; ++k) {
    const Number& fromStart = distance[sideAfter(k, -1)];
    along[k] = fromStart * inverse(fromStart + distance[sideAfter(k, 1)]);
  }
  std::array<std::optional<Ribbon>, kSides> ribbons;
  const auto ribbonOf = [&](int k) -> const Ribbon& {
    if (!ribbons[k]) ribbons[k] = rememberedRibbon(k, along[k]);
    return *ribbons[k];
  };

  Jet<Vec> sum;
  Number weights;
  for (int k = 0; k < kSides; ++k) {
    Number far = one;  // 0 on the four sides that do not touch the corner
    for (int steps = 1; steps <= 4; ++steps) far = far * distance[sideAfter(k, steps)];
    const Number weight = far * far;
    if (weight.value < kNoWeight * kNoWeight && std::abs(weight.uv) < kNoWeight) continue;
    const int j = sideAfter(k, -1);
    sum = sum + weight * cornerPatch(k, ribbonOf(k), ribbonOf(j), along[k], one - along[j]);
    weights = weights + weight;
  }
  return inverse(weights) * sum;
}

}  // namespace surfalign
