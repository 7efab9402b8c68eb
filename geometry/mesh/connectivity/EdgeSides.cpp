#include "geometry/mesh/connectivity/EdgeSides.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>
#include <tuple>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

constexpr double kTurn = 2 * std::numbers::pi;

}  // namespace

std::vector<double> edgeSideAngles(const krLinear::Vector& axis,
                                   const std::vector<EdgeSide>& sides) {
  constexpr double kTolerance = 1e-4;  // far above the rounding of coordinates in floats
  const krLinear::Vector u = axis.orthogonalVector();
  const krLinear::Vector v = cross(axis, u) / axis.length();  // as long as u
  std::vector<double> angles;
  std::vector<int> order(sides.size());
  for (const EdgeSide& side : sides) {
    const double angle = std::atan2(side.inward * v, side.inward * u);
    angles.push_back(!std::isfinite(angle) ? 0 : angle < -kTolerance ? angle + kTurn : angle);
  }
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int i) { return angles[i]; });
  for (std::size_t k = 1; k < order.size(); ++k) {
    const double last = angles[order[k - 1]];
    if (angles[order[k]] - last < kTolerance) angles[order[k]] = last;
  }
  return angles;
}

// Seen around the axis, a body is the wedge from a backward side to a forward one. These are like
// brackets: each forward side closes what was opened last. Of sides that lie on each other the
// forward ones come first, as if what they bound had some thickness, and the rest in an order that
// is the same from both ends of the axis.
std::vector<int> pairEdgeSides(const krLinear::Vector& axis, const std::vector<EdgeSide>& sides) {
  const int n = int(sides.size());
  const std::vector<double> angles = edgeSideAngles(axis, sides);
  std::vector<int> order(n), partners(n, -1), open;
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int i) {
    return std::tuple(angles[i], !sides[i].isForward, sides[i].isForward ? i : -i);
  });
  const auto join = [&](int i, int k) { partners[i] = k, partners[k] = i; };
  for (const bool isFirstRound : {true, false}) {  // a wedge may hold the angle 0
    for (const int i : order) {
      if (!sides[i].isForward && isFirstRound) {
        open.push_back(i);
      } else if (sides[i].isForward && partners[i] < 0 && !open.empty()) {
        join(i, open.back());
        open.pop_back();
      }
    }
  }

  // The others all pass the edge the same way. Neighbours come together, from the widest gap on.
  std::erase_if(order, [&](int i) { return partners[i] >= 0; });
  const int numLeft = int(order.size());
  int start = 0;
  double widest = 0;
  for (int k = 0; k < numLeft; ++k) {
    const double gap = angles[order[k]] - angles[order[(k + numLeft - 1) % numLeft]];
    if (const double width = k == 0 ? gap + kTurn : gap; width > widest) widest = width, start = k;
  }
  std::ranges::rotate(order, order.begin() + start);
  for (int k = 0; k + 1 < numLeft; k += 2) join(order[k], order[k + 1]);
  return partners;
}

}  // namespace krGeom
