#include "modeldefn/curvenet/surfacing/VertexTwists.h"

// The vertex enclosure problem. When the edge after a shared one is a E(before) + b E(shared), the
// two faces are tangent along it only if twist(after) = a twist(before) + b E''(shared). Along an
// open fan that passes one twist on to all others. Round a closed one the factors a multiply to -1
// for an odd number of faces, which leaves one solution, and to 1 for an even number, which leaves
// none unless the edges agree.

namespace krModeling::surfacing {

using namespace nqv;

namespace {

constexpr double kTenthOfDegree = 0.0017453292519943296;
const double kPerpendicular = std::sin(kTenthOfDegree), kParallel = std::cos(kTenthOfDegree);

// How a twist passes from one corner to the next: after = factor before + shift.
struct Passage {
  double factor, sharedPart;
  Vec shift;

  Vec after(const Vec& before) const { return factor * before + shift; }
};

// How the twist passes from corner k to k + 1.
std::optional<Passage> passageOf(const TwistFan& fan, size_t k) {
  const auto edge = [&](size_t i) { return fan.edges[i % fan.edges.size()]; };
  const auto next = decompose(edge(k).direction, edge(k + 1).direction, edge(k + 2).direction);
  if (!next) return {};
  return Passage{next->a, next->b, next->b * edge(k + 1).second};
}

bool isSmall(double value) { return std::abs(value) <= NQ_tol_dist; }

// Whether corners k and k + 1 mirror each other at a right angle to their shared edge.
bool isMirrored(const TwistFan& fan, int k) {
  const TwistFan::Edge &a = fan.edges[k], &c = fan.edges[k + 2];
  const Vec shared = fan.edges[k + 1].direction, normal = unit(cross(a.direction, shared));
  return std::abs(a.direction * shared) <= kPerpendicular &&
         std::abs(c.direction * shared) <= kPerpendicular &&
         a.direction * c.direction <= -kParallel &&
         normal * unit(cross(shared, c.direction)) >= kParallel &&
         isSmall((a.second - c.second) * shared) && isSmall((a.second - c.second) * normal) &&
         isSmall((a.second + c.second) * a.direction);
}

// Mirrored faces stay so if their twists run along the outer edges. Two halves of one surface may
// look mirrored by their edges, though: the rest of its twist changes sign from corner to corner,
// and stays. That of true mirror images doesn't, and leaves 0.
void keepMirrored(TwistFan& fan, int k) {
  if (!isMirrored(fan, k)) return;
  const Vec along = fan.edges[k].direction;
  Vec rest;
  double sign = 1;
  for (const Vec& twist : fan.twists) rest += sign * across(twist, along), sign = -sign;
  rest /= double(fan.twists.size());
  for (Vec& twist : fan.twists) {
    twist = (twist * along) * along + rest;
    rest = -rest;
  }
}

// Solves a fan of two corners: both twists move, by the least weighted change.
bool solvePair(TwistFan& fan) {
  const auto passage = passageOf(fan, 0);
  if (!passage) return false;
  const double heavier = std::max(fan.weights[0], fan.weights[1]), a = passage->factor;
  const double p = heavier < NQ_tol_dist ? 1 : fan.weights[0] / heavier;
  const double q = heavier < NQ_tol_dist ? 1 : fan.weights[1] / heavier;
  const Vec step = (passage->after(fan.twists[0]) - fan.twists[1]) / (a * a * q * q + p * p);
  fan.twists[0] -= a * q * q * step;
  fan.twists[1] += p * p * step;
  return true;
}

bool spreadFrom(TwistFan& fan, int fixed) {
  for (int k = fixed - 1; k >= 0; --k) {
    const auto passage = passageOf(fan, k);
    if (!passage || std::abs(passage->factor) < NQ_tol_mach10) return false;
    fan.twists[k] = (fan.twists[k + 1] - passage->shift) / passage->factor;
  }
  for (size_t k = fixed; k + 1 < fan.twists.size(); ++k) {
    const auto passage = passageOf(fan, k);
    if (!passage) return false;
    fan.twists[k + 1] = passage->after(fan.twists[k]);
  }
  return true;
}

// The twists that come back to themselves after the first `period` passages.
bool solveCycle(TwistFan& fan, std::span<const Passage> passages, size_t period) {
  constexpr double kLeastGap = 0.1;  // a product nearer to 1 is 1 but for the curves' errors
  double product = 1;
  Vec shift;
  for (const Passage& passage : passages.first(period)) {
    product *= passage.factor;
    shift = passage.after(shift);
  }
  if (!(std::abs(1 - product) > kLeastGap)) return false;
  fan.twists[0] = shift / (1 - product);
  for (size_t k = 1; k < fan.twists.size(); ++k)
    fan.twists[k] = k < period ? passages[k - 1].after(fan.twists[k - 1]) : fan.twists[k - period];
  return true;
}

// When the curves bend as if they lay on one smooth surface, any twist comes back to itself. What
// their errors leave over is shared by all four edges.
bool solveFromReference(TwistFan& fan, std::span<const Passage> passages) {
  // Of the normal along a side. A fourth of it fades before a fifth of that has built up, which is
  // well within the usual tolerance of 0.001.
  constexpr double kMostTurn = 0.01;
  const Vec normal = unit(cross(fan.edges[0].direction, fan.edges[1].direction));
  std::vector<Vec> twists = fan.twists;
  const auto goRound = [&](double lessAtEachEdge) {
    Vec twist = fan.twists[fan.reference];
    for (int i = 0; i < 4; ++i) {
      const int k = (fan.reference + i) % 4;
      lessAtEachEdge *= passages[k].factor;
      twist = passages[k].after(twist) - lessAtEachEdge * normal;
      twists[(k + 1) % 4] = twist;
    }
    return (twist - fan.twists[fan.reference]) * normal;
  };
  const double left = goRound(0);
  if (!(std::abs(left) * fan.weights[fan.reference] < kMostTurn)) return false;
  goRound(left / 4);
  twists[fan.reference] = fan.twists[fan.reference];
  fan.twists = twists;
  return true;
}

LoopResult solveFour(TwistFan& fan, std::span<const Passage> passages) {
  const auto runsThrough = [&](int k) {  // edge k into edge k + 2
    return isSmall(passages[k].sharedPart) && isSmall(passages[k + 2].sharedPart);
  };
  const bool isCross = runsThrough(0) && runsThrough(1);
  if (!isCross && solveFromReference(fan, passages)) return LoopResult::kSolved;
  if (!isCross) {
    const Vec normal = unit(cross(fan.edges[0].direction, fan.edges[1].direction));
    for (Vec& twist : fan.twists) twist = across(twist, normal);
    return LoopResult::kNeedsFlatEdges;
  }
  for (int k : {0, 1}) keepMirrored(fan, k);
  const Vec twist = fan.twists[fan.reference];
  for (int k = 0; k < 4; ++k) fan.twists[k] = (k - fan.reference) % 2 ? -twist : twist;
  return LoopResult::kSolved;
}

// Whether the second half of six corners repeats the first.
bool hasEqualHalves(const TwistFan& fan, std::span<const Passage> passages) {
  for (int k = 0; k < 3; ++k)
    if (!isSmall((fan.edges[k].second - fan.edges[k + 3].second).length()) ||
        !isSmall(passages[k].factor - passages[k + 3].factor) ||
        !isSmall(passages[k].sharedPart - passages[k + 3].sharedPart))
      return false;
  return true;
}

// Where the whole loop has no solution, runs of three and two corners are solved on their own.
bool solveInRuns(TwistFan& fan) {
  const int count = int(fan.twists.size());
  for (int start = 0, length; start < count; start += length) {
    const int left = count - start;
    length = left == 4 ? 2 : std::min(left, 3);
    TwistFan run;
    for (int i = 0; i <= length; ++i) run.edges.push_back(fan.edges[(start + i) % count]);
    run.twists.assign(fan.twists.begin() + start, fan.twists.begin() + start + length);
    run.weights.assign(length, 1);
    const int reference = fan.reference - start;
    run.reference = reference >= 0 && reference <= length ? reference % length : length == 3;
    if (!solveOpenFan(run)) return false;
    std::ranges::copy(run.twists, fan.twists.begin() + start);
  }
  return true;
}

}  // namespace

bool solveOpenFan(TwistFan& fan, const std::optional<Vec>& first, const std::optional<Vec>& last) {
  const int count = int(fan.twists.size());
  if (count == 2 && !first && !last) return solvePair(fan);
  // The first contact leads; a single corner between two takes the smaller twist.
  if (first && !(count == 1 && last && last->length() <= first->length())) {
    fan.twists.front() = *first;
    return spreadFrom(fan, 0);
  }
  if (last) fan.twists.back() = *last;
  return spreadFrom(fan, last ? count - 1 : fan.reference);
}

LoopResult solveClosedFan(TwistFan& fan) {
  const size_t count = fan.twists.size();
  if (count < 3 || count > 8) return LoopResult::kFailed;
  const auto isStraight = [](const TwistFan::Edge& edge) { return isSmall(edge.second.length()); };
  if (count == 8 && std::ranges::all_of(fan.edges, isStraight)) {
    fan.twists.assign(count, Vec());
    return LoopResult::kSolved;
  }
  std::vector<Passage> passages;
  for (size_t k = 0; k < count; ++k) {
    const auto passage = passageOf(fan, k);
    if (!passage) return LoopResult::kFailed;
    passages.push_back(*passage);
  }
  if (count == 4) return solveFour(fan, passages);
  const bool solved =
      (count == 6 && hasEqualHalves(fan, passages) && solveCycle(fan, passages, 3)) ||
      solveCycle(fan, passages, count) || (count > 3 && solveInRuns(fan));
  return solved ? LoopResult::kSolved : LoopResult::kFailed;
}

}  // namespace krModeling::surfacing
