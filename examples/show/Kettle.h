#pragma once

#include <vector>

#include "krNQ/nqCompactSurface.h"

namespace show {

using Shape = std::vector<krNQ::nqCompactSurface>;

struct Kettle {
  Kettle();

  Shape base, body, collar, handle, spout, lid, knob;
};

}  // namespace show
