#pragma once

#include <numbers>

namespace Orbitor {

// The tolerance of all navigation code: the precision of a float, in which cameras are drawn.
inline constexpr double kEpsilon = 0x1p-23;
// Its square root: a shorter length vanishes when squared lengths are compared with kEpsilon.
inline constexpr double kRootEpsilon = 3.4526698300124393e-4;

inline constexpr double kPi = std::numbers::pi;
inline constexpr double kRadiansPerDegree = kPi / 180;

}  // namespace Orbitor
