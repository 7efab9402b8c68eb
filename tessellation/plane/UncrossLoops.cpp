// Two segments that cross exchange their ends, as in the 2-opt move for tours. That shortens the
// loops, so it comes to an end. Each round finds crossings by a sweep from left to right.
#include "tessellation/plane/UncrossLoops.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "geometry/plane/predicates.h"

namespace krTess {

using krGeom::orient2d;
using krLinear::Point2;

namespace {

// Each round undoes all crossings that share no segment; boundaries of real faces need two or
// three.
constexpr int kMaxRounds = 32;

bool separates(const Point2& a, const Point2& b, const Point2& p, const Point2& q) {
  const double sideP = orient2d(a, b, p), sideQ = orient2d(a, b, q);
  return (sideP < 0 && sideQ > 0) || (sideP > 0 && sideQ < 0);
}

// The quadrangle is twisted. Of its two pairs of triangles the smaller is taken.
void appendPatch(const kr::vector<Point2>& points, int a, int b, int c, int d,
                 kr::vector<int>& patches) {
  const auto area = [&](int i, int j, int k) {
    return std::abs(orient2d(points[i], points[j], points[k]));
  };
  const bool splitAtA = area(a, b, c) + area(a, c, d) <= area(b, c, d) + area(b, d, a);
  patches.append(splitAtA ? kr::vector<int>{a, b, c, a, c, d} : kr::vector<int>{b, c, d, b, d, a});
}

bool uncrossOnce(const kr::vector<Point2>& points, kr::vector<int>& successors,
                 kr::vector<int>& patches) {
  const kr::vector<int> ends = successors;
  const auto left = [&](int i) { return std::min(points[i].x, points[ends[i]].x); };
  const auto right = [&](int i) { return std::max(points[i].x, points[ends[i]].x); };
  const auto cross = [&](int i, int j) {
    return separates(points[i], points[ends[i]], points[j], points[ends[j]]) &&
           separates(points[j], points[ends[j]], points[i], points[ends[i]]);
  };
  const auto isRewired = [&](int i) { return successors[i] != ends[i]; };

  std::vector<int> order(ends.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, left);
  for (auto i = order.begin(); i != order.end(); ++i) {
    for (auto j = i + 1; j != order.end() && !isRewired(*i) && left(*j) <= right(*i); ++j) {
      if (isRewired(*j) || !cross(*i, *j)) continue;
      appendPatch(points, *i, ends[*i], *j, ends[*j], patches);
      std::swap(successors[*i], successors[*j]);
    }
  }
  return successors != ends;
}

}  // namespace

bool uncrossLoops(const kr::vector<Point2>& points, kr::vector<int>& successors,
                  kr::vector<int>& patches) {
  for (int round = 0; round < kMaxRounds; ++round)
    if (!uncrossOnce(points, successors, patches)) return true;
  return false;
}

}  // namespace krTess
