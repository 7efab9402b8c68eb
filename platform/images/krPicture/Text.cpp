/*
 * Converts between UTF-8 and UTF-16 so that broken input survives as well. toUtf16 takes one
 * character at a time off the front and maps each byte that starts none to a lone low surrogate;
 * toUtf8 joins surrogate pairs first and turns the lone ones of that range back into bytes. This
 * works only because front() refuses surrogates written as UTF-8.
 */
#include "krPicture/Text.h"

namespace krPicture {
namespace {

bool isHigh(char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
bool isLow(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

// The character at the front and its length in bytes, or length 0 when no valid one stands there.
struct Character {
  char32_t code = 0;
  std::size_t length = 0;
};

// The text must not be empty, as its first byte is read unchecked.
Character front(std::string_view text) {
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(text[i]); };
  const unsigned first = byte(0);
  if (first < 0x80) return {first, 1};
  const std::size_t length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
  // Below 0xC2 are continuation bytes and the leads 0xC0 and 0xC1, which could only begin overlong
  // pairs; that is why `overlong` needs no test for length 2.
  if (first < 0xC2 || first > 0xF4 || text.size() < length) return {};
  char32_t code = first & (0x7F >> length);
  for (std::size_t i = 1; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return {};
    code = code << 6 | (byte(i) & 0x3F);
  }
  const bool overlong = (length == 3 && code < 0x800) || (length == 4 && code < 0x10000);
  // If ED B2 80 were accepted as 0xDC80, toUtf8 would turn it into the single byte 80.
  return overlong || isHigh(code) || isLow(code) || code > 0x10FFFF ? Character()
                                                                    : Character{code, length};
}

}  // namespace

std::string toUtf8(std::u16string_view text) {
  std::string out;
  out.reserve(text.size());
  const auto add = [&](char32_t byte) { out += static_cast<char>(byte); };
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    // 0xD83D 0xDE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. A high surrogate without a partner
    // passes on as a three-byte sequence.
    if (isHigh(c) && i + 1 < text.size() && isLow(text[i + 1]))
      c = 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00);
    if (c < 0x80 || (c >= 0xDC80 && c <= 0xDCFF)) {
      add(c & 0xFF);
      continue;
    }
    if (c < 0x800) {
      add(0xC0 | c >> 6);
    } else {
      if (c < 0x10000) {
        add(0xE0 | c >> 12);
      } else {
        add(0xF0 | c >> 18);
        add(0x80 | (c >> 12 & 0x3F));
      }
      add(0x80 | (c >> 6 & 0x3F));
    }
    add(0x80 | (c & 0x3F));
  }
  return out;
}

std::u16string toUtf16(std::string_view text) {
  std::u16string out;
  out.reserve(text.size());
  while (!text.empty()) {
    const Character c = front(text);
    if (c.length == 0) {
      out += static_cast<char16_t>(0xDC00 + static_cast<unsigned char>(text[0]));
    } else if (c.code < 0x10000) {
      out += static_cast<char16_t>(c.code);
    } else {
      out += static_cast<char16_t>(0xD800 + ((c.code - 0x10000) >> 10));
      // 0x10000 has no bits among the lowest ten, so it needn't be subtracted here.
      out += static_cast<char16_t>(0xDC00 + (c.code & 0x3FF));
    }
    // Only one byte is dropped after a failure, since a valid character may begin at the next.
    text.remove_prefix(c.length ? c.length : 1);
  }
  return out;
}

}  // namespace krPicture
