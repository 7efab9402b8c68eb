#pragma once

namespace krViewing {

// How pixels are read back: four bytes, three mantissas and their exponent (RGBE), or four floats.
enum HdrFormat : int { kLowDynamicRange, kSharedExponent, kFloatChannels };

}  // namespace krViewing
