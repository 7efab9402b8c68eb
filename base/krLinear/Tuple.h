#pragma once

namespace krLinear {

// Plain numbers with no point or vector meaning.
struct Tuple2 {
  double x = 0, y = 0;
};
struct Tuple3 {
  double x = 0, y = 0, z = 0;
};
struct Tuple4 {
  double x = 0, y = 0, z = 0, w = 0;
};

}  // namespace krLinear
