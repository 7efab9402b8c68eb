#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <vector>

#include "krLinear/Point.h"
#include "krLinear/Range.h"

namespace krGeom {

inline double reachOf(const krLinear::Point& p) {
  return std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
}
inline double reachOf(const krLinear::Range3d& box) {
  return std::max(reachOf(box.min), reachOf(box.max));
}
// Of all that touches each box, one after the other.
std::vector<double> findTouchingReaches(std::span<const krLinear::Range3d> boxes);

struct Stretch {  // between points with these numbers
  std::array<int, 2> points;
  std::array<krLinear::Point, 2> places;
  double reach;
};
struct StretchLoop {
  std::vector<int> stretches;
  bool isNarrow;  // as good as straight, so that it encloses nothing
};
std::vector<StretchLoop> joinStretches(std::span<const Stretch> stretches);

// The lengths by which bodies are united, cut and repaired, in their order. They hang together: who
// changes one has to look at those beside it.
//
// Floats tell places only in steps, which grow with the distance from the origin. So each length is
// a number of steps, and has to be multiplied by a reach, which is a largest coordinate: that of
// all that touches a piece, one after the other (GrownPieces), and not of the whole mesh. Else what
// is small would vanish beside something far away.
namespace lengths {

constexpr double kStep = 6e-8;  // of a float

// Coordinates that become the same.
constexpr double kSame = 2 * kStep;
// By how much pieces grow. Once they are turned, flush sides are up to 3 steps apart.
constexpr double kGrowth = 5 * kStep;
// Triangles that are swapped away. With kShort for both, edges would be swapped to and fro.
constexpr double kThinTriangle = 12 * kStep;
// Pieces that are left without a thickness between bodies, and loops that enclose nothing: less
// than any body.
constexpr double kThinRest = 16 * kStep;
// Pieces that are sheets: as bodies they would go when what is short does.
constexpr double kThinBody = 25 * kStep;
// How far beside the wall of a piece it is asked what is there: within the thinnest body.
constexpr double kBeside = kThinBody;
// Points of a piece that become one: more than flush sides leave once they have grown. An edge that
// rises by less above a triangle runs along it.
constexpr double kShort = 33 * kStep;
// What pieces have in common where they share just an edge, and how far at most their growth has
// moved a line.
constexpr double kNarrow = 5 * kShort;

// How deep triangles may cross that count as touching, and how wide slits are that are closed:
// points move twice by kShort.
constexpr double kTouching = 70 * kStep;

}  // namespace lengths
}  // namespace krGeom
