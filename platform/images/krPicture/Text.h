#pragma once

#include <string>
#include <string_view>

// UTF-8 and UTF-16. Nothing gets lost on the way there and back: bytes that aren't UTF-8 become the
// code units 0xDC80 ... 0xDCFF and turn into the same bytes again.
namespace krPicture {

std::string toUtf8(std::u16string_view text);
std::u16string toUtf16(std::string_view text);

}  // namespace krPicture
