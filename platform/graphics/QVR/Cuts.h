#pragma once

#include <vector>

#include "QVR/Effects.h"

namespace QVR::Devices {

// A part of the world where an item isn't drawn: the inside of all these planes, whose normals are
// of length 1.
using Cut = std::vector<vec4<double>>;

// Tells what isn't there: a selection stage, as its argument "Cuts", not to hit it, and strokes, as
// an attachment of the draw context, not to draw its lines.
class ICuts {
 public:
  static UString* Name();  // of the attachment
  virtual ~ICuts() = default;
  virtual std::vector<Cut> Of(const IRenderItem& item) const = 0;
};

}  // namespace QVR::Devices
