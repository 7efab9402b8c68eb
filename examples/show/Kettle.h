#pragma once

#include <vector>

#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSurface.h"

namespace show {

using Solid = krNQ::NQSharedHandle<nq_shell>;
using Shape = std::vector<krNQ::nqCompactSurface>;  // of loose surfaces

struct Kettle {
  Kettle();

  Solid base;
  Shape body, collar, handle, spout, lid, knob;
};

}  // namespace show
