#pragma once

#include <cstdint>
#include <memory>

#include "krString/IString.h"
#include "support/objects/Thing.h"

namespace krDrawBridge {

// Draws a line of scene text into pixels for a texture. The text layer finds and keeps the fonts;
// a face that isn't installed gives the default one.
class FontRenderer : public kr::Thing {
 public:
  enum Alignment : unsigned { kLeft = 0, kCentred = 1, kRight = 2 };

  static int getFontHeight() { return 27; }  // pixels

  // A picture of `*width` x `*height` pixels, both powers of two up to 8192, the bottom row first.
  // A pixel's bytes are the three colour values (0 to 255) in the order given, multiplied by
  // alpha, then alpha. The picture is as wide as the text, or, for a box with both sides above 0,
  // at least as wide as the box at the font's height. The line stands on the bottom edge and is cut
  // with "..." where it is too long.
  std::unique_ptr<std::uint8_t[]> renderText(int boxWidth, int boxHeight, int* width, int* height,
                                             const krString::IString& text,
                                             const krString::IString& faceName, const int colour[3],
                                             unsigned alignment) const;
};

}  // namespace krDrawBridge
