#pragma once

#include <vector>

#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSurface.h"

namespace show {

using Solid = krNQ::NQSharedHandle<nq_shell>;
// Of loose surfaces. They should face outwards: baked light is that of the side of their normals.
using Shape = std::vector<krNQ::nqCompactSurface>;

struct Kettle {
  Kettle();

  Solid base;
  Shape body, collar, handle, spout, lid, knob;
};

}  // namespace show
