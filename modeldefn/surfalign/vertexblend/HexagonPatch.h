#pragma once

#include <array>
#include <unordered_map>

#include "modeldefn/surfalign/Values.h"
#include "modeldefn/surfalign/vertexblend/Jet.h"

namespace surfalign {

inline constexpr int kSides = 6;

// Side k + steps, counted round.
inline int sideAfter(int k, int steps) { return (k + steps + kSides) % kSides; }

// One side of a six-sided hole. All curves are on [0, 1].
struct HexagonSide {
  const nq_spline* boundary = nullptr;    // borrowed; it starts where the side before it ends
  const nq_surface* neighbour = nullptr;  // borrowed
  // Derivatives into the hole, one for the corner at the start and one for that at the end. At its
  // own corner each is the derivative of the other side that leaves there.
  OwnedSpline crossAtStart, crossAtEnd;
};

// A surface over the regular hexagon whose side k touches the unit circle at k times 60 degrees. It
// has the boundaries, put onto their neighbours, and the neighbours' tangent planes along them. It
// remembers what it has evaluated, so it is for one thread.
class HexagonPatch {
 public:
  explicit HexagonPatch(std::array<HexagonSide, kSides> sides);

  static Vec middleOfSide(int k);
  static Vec endOfSide(int k);
  Jet<Vec> evaluate(const Jet<double>& x, const Jet<double>& y) const;

 private:
  // A side with its cross derivatives in the neighbour's tangent plane.
  struct Ribbon {
    Jet<Vec> point, crossAtStart, crossAtEnd;
  };
  // Where side k starts: `ahead` leaves along it, `back` along the side before.
  struct Corner {
    Vec point, ahead, back;
    Vec twist, twistOfAhead, twistOfBack;  // the mean, and how each changes along the other side

    Jet<Vec> twistAt(const Jet<double>& s, const Jet<double>& t) const;
  };
  using Uv = std::array<double, 2>;

  Uv footOnNeighbour(int k, double s, const Vec& point) const;
  Ribbon ribbon(int k, const Jet<double>& s) const;
  Ribbon rememberedRibbon(int k, const Jet<double>& s) const;
  Jet<Vec> cornerPatch(int k, const Ribbon& side, const Ribbon& before, const Jet<double>& s,
                       const Jet<double>& t) const;

  std::array<HexagonSide, kSides> m_sides;
  std::array<std::vector<Uv>, kSides> m_seeds;  // feet of evenly spaced boundary points
  std::array<Corner, kSides> m_corners;
  mutable std::array<std::unordered_map<long, Ribbon>, kSides> m_known;  // by rounded parameter
};

}  // namespace surfalign
