#pragma once

#include "units/NumberStyle.h"
#include "units/UnitDatabase.h"

namespace Mensura::Detail {

// Reads "5 kg/(m·s)", "5′6 1/2″", "45°30′", "N 30° E" or "20 °C" as a quantity of the given
// dimensions, which tell an angle's minutes from those of time and from feet. The result is in
// base units. A number alone counts `unitOfNumbers`; InvalidArgument when there is no such unit.
ErrorCode readQuantity(const char16_t* text, const NumberStyle& style, const Dimensions& dimensions,
                       int unitOfNumbers, double& base);

}  // namespace Mensura::Detail
