#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Draws text and boxes into plain pictures in memory. Any thread may draw, each into images of its
// own.
namespace krText {

struct Size {
  int width = 0, height = 0;
};

struct Font {
  const char16_t* family = nullptr;  // if it is missing or lacks a character, others serve
  float size = 12;                   // pixels
  bool bold = false;
};

// Premultiplied ARGB, top row first.
struct Image {
  int width = 0, height = 0;
  std::vector<std::uint32_t> pixels;

  Image() = default;
  Image(int width, int height);  // transparent; sizes below 1 make an empty image
};

// In whole pixels, rounded up. Lines break at line ends and, with a wrap width above 0, at blanks
// beyond it; a longer word stays in one piece.
Size measure(std::u16string_view text, const Font& font, int wrap = 0);

// (x, y) is the block's upper left corner; its lines are aligned 0 left, 1 centred, 2 right.
void draw(Image& image, std::u16string_view text, const Font& font, std::uint32_t argb, float x,
          float y, int wrap = 0, int align = 1);

// The text itself when it fits the width, else cut behind a word, with "..."; a first word that is
// too long is cut where it must.
std::u16string shorten(std::u16string_view text, const Font& font, int width);

// A rectangle with rounded corners over the whole image, filled or as a line one pixel wide.
void fillBox(Image& image, float radius, std::uint32_t argb);
void drawBox(Image& image, float radius, std::uint32_t argb);

// Draws one image over the other, or copies its pixels.
void put(Image& onto, const Image& image, int x, int y, bool replace);

// Four bytes a pixel with blue or red first, colours not multiplied by alpha.
std::vector<unsigned char> bytes(const Image& image, bool redFirst);

}  // namespace krText
