#include "krString/utf8.h"

#include <cstdint>
#include <cstring>

namespace krString {
namespace {

constexpr char16_t kReplacement = 0xFFFD;

// Sixteen units at a time; the compiler makes vector instructions of these.
constexpr std::size_t kLanes = 16;
using Bytes [[gnu::vector_size(kLanes), gnu::aligned(1), gnu::may_alias]] = std::uint8_t;
using Units [[gnu::vector_size(2 * kLanes), gnu::aligned(1), gnu::may_alias]] = std::uint16_t;
static_assert(alignof(Bytes) == 1 && alignof(Units) == 1);  // texts begin anywhere

template <class Vector>
bool allZero(Vector lanes) {
  std::uint64_t words[sizeof(Vector) / 8], any = 0;
  std::memcpy(words, &lanes, sizeof(Vector));
  for (std::uint64_t word : words) any |= word;
  return !any;
}

bool isContinuation(unsigned char byte) { return (byte & 0xC0) == 0x80; }
bool isSurrogate(char32_t c) { return c >> 11 == 0xD800 >> 11; }

struct Character {
  int bytes;       // 1 to 4
  char32_t value;  // kBad for a sequence that no longer text could complete
};
constexpr char32_t kBad = 0xFFFFFFFF;

// The character that begins with a byte above 0x7F. Overlong forms, surrogates and values past
// U+10FFFF show in the second byte.
Character decodeSequence(const unsigned char* p, std::size_t n) {
  const unsigned char lead = p[0];
  const int bytes = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
  if (lead < 0xC2 || lead > 0xF4 || n < 2) return {1, kBad};
  const unsigned char least = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  const unsigned char most = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  if (p[1] < least || p[1] > most) return {1, kBad};
  char32_t value = (lead & (0x7F >> bytes)) << 6 | (p[1] & 0x3F);
  for (int i = 2; i < bytes; ++i) {
    if (static_cast<std::size_t>(i) >= n || !isContinuation(p[i])) return {i, kBad};
    value = value << 6 | (p[i] & 0x3F);
  }
  return {bytes, value};
}

// The sequences that most text consists of; all others, good or bad, take the general way. A
// continuation byte becomes less than 0x40 when its highest bit is turned.
bool isCommonPair(const unsigned char* p) { return p[0] - 0xC2u < 30 && (p[1] ^ 0x80u) < 0x40; }
bool isCommonTriple(const unsigned char* p) {
  return p[0] - 0xE1u < 12 && ((p[1] ^ 0x80u) | (p[2] ^ 0x80u)) < 0x40;
}

// The code units of a character that was decoded from the bytes at p.
char16_t* putUnits(char16_t* out, const Character& c, const unsigned char* p, Encoding encoding) {
  if (c.value == kBad && encoding == kMultibyte) {
    for (int i = 0; i < c.bytes; ++i) *out++ = 0xDC00 + p[i];
  } else if (c.value == kBad) {
    *out++ = kReplacement;
  } else if (c.value < 0x10000) {
    *out++ = c.value;
  } else {
    *out++ = 0xD7C0 + (c.value >> 10);
    *out++ = 0xDC00 + (c.value & 0x3FF);
  }
  return out;
}

char32_t takeCharacter(const char16_t*& text, const char16_t* end) {
  const char32_t c = *text++;
  if ((c & 0xFC00) != 0xD800 || text == end || (*text & 0xFC00) != 0xDC00) return c;
  return 0x10000 + ((c & 0x3FF) << 10 | (*text++ & 0x3FF));
}

// The two to four bytes of a character above 0x7F.
char* putBytes(char* out, char32_t c) {
  if (c < 0x800) {
    *out++ = 0xC0 | c >> 6;
  } else {
    if (c < 0x10000) {
      *out++ = 0xE0 | c >> 12;
    } else {
      *out++ = 0xF0 | c >> 18;
      *out++ = 0x80 | (c >> 12 & 0x3F);
    }
    *out++ = 0x80 | (c >> 6 & 0x3F);
  }
  *out++ = 0x80 | (c & 0x3F);
  return out;
}

}  // namespace

std::size_t asciiPrefix(const char16_t* text, std::size_t n) {
  std::size_t i = 0;
  for (; i + kLanes <= n; i += kLanes) {
    if (!allZero(*reinterpret_cast<const Units*>(text + i) & 0xFF80)) break;
  }
  while (i < n && text[i] < 0x80) ++i;
  return i;
}

std::size_t decode(const char* bytes, std::size_t n, char16_t* out, Encoding encoding, bool& ok) {
  const auto* p = reinterpret_cast<const unsigned char*>(bytes);
  const unsigned char* const end = p + n;
  char16_t* const start = out;
  while (p < end) {
    while (end - p >= static_cast<std::ptrdiff_t>(kLanes)) {
      const Bytes lanes = *reinterpret_cast<const Bytes*>(p);
      if (!allZero(lanes & 0x80)) break;
      *reinterpret_cast<Units*>(out) = __builtin_convertvector(lanes, Units);
      p += kLanes;
      out += kLanes;
    }
    while (p < end && *p < 0x80) *out++ = *p++;
    while (p < end && *p >= 0x80) {
      for (; end - p >= 3 && isCommonTriple(p); p += 3)
        *out++ = p[0] << 12 | (p[1] & 0x3F) << 6 | (p[2] & 0x3F);
      for (; end - p >= 2 && isCommonPair(p); p += 2) *out++ = (p[0] & 0x1F) << 6 | (p[1] & 0x3F);
      if (p == end || *p < 0x80) break;
      const Character c = decodeSequence(p, end - p);
      ok &= c.value != kBad;
      out = putUnits(out, c, p, encoding);
      p += c.bytes;
    }
  }
  return out - start;
}

std::size_t encode(const char16_t* text, std::size_t n, char* out, Encoding encoding, bool& ok) {
  const char16_t* const end = text + n;
  char* const start = out;
  while (text < end) {
    while (end - text >= static_cast<std::ptrdiff_t>(kLanes)) {
      const Units lanes = *reinterpret_cast<const Units*>(text);
      if (!allZero(lanes & 0xFF80)) break;
      *reinterpret_cast<Bytes*>(out) = __builtin_convertvector(lanes, Bytes);
      text += kLanes;
      out += kLanes;
    }
    while (text < end && *text < 0x80) *out++ = *text++;
    while (text < end && *text >= 0x80) {
      char32_t c = takeCharacter(text, end);
      if (isSurrogate(c)) {  // without a partner
        if (encoding == kMultibyte && c >= 0xDC80 && c <= 0xDCFF) {
          *out++ = c - 0xDC00;
          continue;
        }
        ok = false;
        c = kReplacement;
      }
      out = putBytes(out, c);
    }
  }
  return out - start;
}

}  // namespace krString
