#pragma once

#include <vector>

#include "QVR/Effects.h"

namespace QVR::Devices {

// A part of the world where an item isn't drawn: the inside of all these planes, whose normals are
// of length 1.
using Cut = std::vector<vec4<double>>;

// Tells a selection stage, as its argument "Cuts", what isn't there to be hit.
class ICuts {
 public:
  virtual ~ICuts() = default;
  virtual std::vector<Cut> Of(const IRenderItem& item) const = 0;
};

}  // namespace QVR::Devices
