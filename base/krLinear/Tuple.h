#pragma once

namespace krLinear {

// Plain numbers with no point or vector meaning.
struct Tuple2 {
  double x = 0, y = 0;
  friend constexpr bool operator==(const Tuple2&, const Tuple2&) = default;
};
struct Tuple3 {
  double x = 0, y = 0, z = 0;
  friend constexpr bool operator==(const Tuple3&, const Tuple3&) = default;
};
struct Tuple4 {
  double x = 0, y = 0, z = 0, w = 0;
  friend constexpr bool operator==(const Tuple4&, const Tuple4&) = default;
};

}  // namespace krLinear
