#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace krSupport {

// Appends the row in PackBits code: a byte n from 0 to 127 has n + 1 bytes follow as they are, one
// from -1 to -127 repeats the next 1 - n times. An odd length is filled up with -128, which means
// nothing.
void appendPackBits(std::span<const std::uint8_t> row, std::vector<std::uint8_t>& out);

}  // namespace krSupport
