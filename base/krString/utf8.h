#pragma once

#include <cstddef>

namespace krString {

// What becomes of bad UTF-8, and of surrogates without a partner on the way back.
enum Encoding {
  kMultibyte = 0,  // a bad byte b is the code unit 0xDC00 + b, so that file names survive
  kUTF8 = 1        // each longest bad sequence is U+FFFD
};

// Number of code units at the start of the text that are ASCII.
std::size_t asciiPrefix(const char16_t* text, std::size_t n);

// Both return the number of units written and set `ok` to false when something was bad.
// Decoding writes at most n code units, encoding at most 3 n bytes.
std::size_t decode(const char* bytes, std::size_t n, char16_t* out, Encoding, bool& ok);
std::size_t encode(const char16_t* text, std::size_t n, char* out, Encoding, bool& ok);

}  // namespace krString
