#pragma once

#include "krGeom/ArrayOfSets.h"
#include "krGeom/Remap.h"

namespace krGeom {

// The old indices behind each new one, as far as the largest in use. False, and nothing written,
// when every entry is removed; a remap without entries gives no sets.
bool invertRemap(const Remap& remap, ArrayOfSets& inverse);

}  // namespace krGeom
