#pragma once

// How the corners and sides of a four-sided face are numbered. Sides 0 and 2 run with u, sides 1
// and 3 with v, each from 0 to 1.
//
//      3 ----2---> 2
//      ^           ^
//      3           1      v
//      |           |      |
//      0 ----0---> 1      +-- u

namespace krModeling {

enum class CNetEnd { kStart, kEnd };

namespace surfacing {

inline constexpr CNetEnd kBothEnds[] = {CNetEnd::kStart, CNetEnd::kEnd};
inline constexpr int kCornerU[4] = {0, 1, 1, 0}, kCornerV[4] = {0, 0, 1, 1};

struct SideEnd {
  int side;
  CNetEnd end;
};

// The two sides at each corner, in counter-clockwise order.
inline constexpr SideEnd kCornerSides[4][2] = {{{0, CNetEnd::kStart}, {3, CNetEnd::kStart}},
                                               {{1, CNetEnd::kStart}, {0, CNetEnd::kEnd}},
                                               {{2, CNetEnd::kEnd}, {1, CNetEnd::kEnd}},
                                               {{3, CNetEnd::kEnd}, {2, CNetEnd::kStart}}};

inline int cornerAt(int side, CNetEnd end) {
  constexpr int kCorners[4][2] = {{0, 1}, {1, 2}, {3, 2}, {0, 3}};
  return kCorners[side][int(end)];
}

// The value of the parameter that is constant along a side.
inline int levelOf(int side) { return side == 1 || side == 2; }
inline int oppositeSide(int side) { return (side + 2) % 4; }

// The index of the control point that lies some steps inside a boundary at 0 or at 1.
inline int inwardIndex(int boundary, int steps, int degree) {
  return boundary ? degree - steps : steps;
}
inline double inwardSign(int boundary) { return boundary ? -1 : 1; }

}  // namespace surfacing
}  // namespace krModeling
