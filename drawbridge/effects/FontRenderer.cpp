/*
 * Turns one line of text into a new buffer of premultiplied four-byte pixels. The text is
 * flattened to a single line and measured, then the box or that measure sets the texture width. A
 * line that is still too wide is shortened before it is drawn and copied out. No state is kept
 * between calls, and the caller owns the buffer.
 */
#include "drawbridge/effects/FontRenderer.h"

#include <algorithm>
#include <string>

#include "krText/Text.h"
#include "krUtil/pack.h"

namespace krDrawBridge {
namespace {

constexpr std::int64_t kMaxSide = 8192;  // of a texture on any device

// Clamps before narrowing to int: a box of INT_MAX by 1 asks for 27 * 2147483647 pixels, which
// only fits in 64 bits.
int textureSide(std::int64_t pixels) {
  return krUtil::ceilPowerOfTwo(int(std::min(pixels, kMaxSide)));
}

std::u16string asOneLine(const krString::IString& text) {
  std::u16string line = text.asWChar();
  std::ranges::replace(line, u'\n', u' ');
  std::ranges::replace(line, u'\r', u' ');
  return line;
}

}  // namespace

std::unique_ptr<std::uint8_t[]> FontRenderer::renderText(int boxWidth, int boxHeight, int* width,
                                                         int* height, const krString::IString& text,
                                                         const krString::IString& faceName,
                                                         const int colour[3],
                                                         unsigned alignment) const {
  const krText::Font font{faceName.asWChar(), float(getFontHeight())};
  std::u16string line = asOneLine(text);
  krText::Size size = krText::measure(line, font);
  // Also keeps a zero boxHeight out of the division below.
  const bool hasBox = boxWidth > 0 && boxHeight > 0;
  *width = textureSide(hasBox ? std::int64_t(getFontHeight()) * boxWidth / boxHeight : size.width);
  *height = textureSide(size.height);
  // The shortened line is measured again because the alignment offset depends on its new width.
  if (size.width > *width) {
    line = krText::shorten(line, font, *width);
    size.width = krText::measure(line, font).width;
  }

  krText::Image cover(*width, *height);
  const int spare = *width - size.width;
  // An alignment value outside the enum is treated as left.
  const int left = alignment == kCentred ? spare / 2 : alignment == kRight ? spare : 0;
  krText::draw(cover, line, font, 0xFFFFFFFF, float(left), float(*height - size.height));

  auto pixels = std::make_unique_for_overwrite<std::uint8_t[]>(4 * cover.pixels.size());
  std::uint8_t* out = pixels.get();
  for (int y = cover.height - 1; y >= 0; --y)
    for (int x = 0; x < cover.width; ++x) {
      // Dividing by 256 rounds down, so a colour value of 255 at full alpha comes out as 254.
      const unsigned alpha = cover.pixels[std::size_t(y) * cover.width + x] >> 24;
      for (int channel = 0; channel < 3; ++channel) *out++ = (colour[channel] & 255) * alpha / 256;
      *out++ = alpha;
    }
  return pixels;
}

}  // namespace krDrawBridge
