#pragma once

#include <cstdint>

#include "krInput/Input.h"

namespace krViewing {

// The input code of a key message's two parameters; 0 for a key that has none.
krInput::Event::Button translateKey(std::uint64_t virtualKey, std::int64_t lParam, bool shift);

}  // namespace krViewing
