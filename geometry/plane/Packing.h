#pragma once

#include "kr/vector.h"
#include "krLinear/Range.h"

namespace krGeom {

// Places rectangles without overlap in the unit square, in their order and at their size. False
// when one finds no room; those before it have been placed.
bool pack(kr::vector<krLinear::Range2d>& items);

// Places all of them, the largest first, shrinking them together until they fit; `steps` attempts
// halve them, so more steps leave them larger. The result fills the unit square. Items that have no
// finite size stay as they are, as all do when steps is not positive or nothing has an extent.
void pack(kr::vector<krLinear::Range2d>& items, int steps);

}  // namespace krGeom
