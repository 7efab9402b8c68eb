#include "viewing/hud/TextImages.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace krViewing {

using krText::Font;
using krText::Image;
using krText::Size;

namespace {

constexpr Size kWrappedArea{128, 24};  // lines wrap at its width; no such text gets less
constexpr int kLineWidth = 600;        // where the other texts wrap

// A text with the area that it takes.
struct Block {
  std::u16string_view text;
  Font font;
  int wrap = kLineWidth;
  Size size = krText::measure(text, font, wrap);

  Size area() const {
    if (wrap == kLineWidth) return size;
    return {std::max(size.width, kWrappedArea.width), std::max(size.height, kWrappedArea.height)};
  }
  Image blankImage(int margin) const {
    return {area().width + 2 * margin, area().height + 2 * margin};
  }
  // The text begins at a whole pixel, which keeps its letters sharp.
  void drawCentered(Image& image, std::uint32_t argb, float dx = 0, float dy = 0) const {
    krText::draw(image, text, font, argb, (image.width - size.width) / 2 + dx,
                 (image.height - size.height) / 2 + dy, wrap);
  }
};

Image panel(const Block& block) {
  Image image = block.blankImage(3), ground = block.blankImage(2);
  krText::fillBox(ground, 0, 0x80000000);
  krText::put(image, ground, 1, 1, true);
  block.drawCentered(image, 0xFFFFFFFF);
  krText::drawBox(image, 2, 0x33FFFFFF);
  return image;
}

// The text again and again, faintly, along a spiral with one turn for each pixel of the radius.
void drawHalo(Image& image, const Block& block, int radius, std::uint32_t argb) {
  constexpr int kStepsPerTurn = 40;
  constexpr double kStrideGrowth = 0.0038484510006474965;  // a turn ends about a pixel further out
  double x = 0, y = 0;
  for (int step = 1; step <= kStepsPerTurn * radius; ++step) {
    const double angle = step * 2 * std::numbers::pi / kStepsPerTurn;
    x += std::cos(angle) * step * kStrideGrowth;
    y += std::sin(angle) * step * kStrideGrowth;
    block.drawCentered(image, argb, float(x + 0.2), float(y + 0.2));
  }
}

}  // namespace

Image tooltipImage(std::u16string_view text) {
  return panel({text, {u"Tahoma", 11}, kWrappedArea.width});
}

Image pointerLabelImage(std::u16string_view text) { return panel({text, {u"Tahoma", 14}}); }

Image messageImage(std::u16string_view text) { return panel({text, {u"Tahoma", 13}}); }

Image pivotLabelImage(std::u16string_view text) {
  const Block block{text, {u"MS Shell Dlg 2", 11, true}, kWrappedArea.width};
  Image image = block.blankImage(0);
  block.drawCentered(image, 0xFF80FF80);
  return image;
}

Image miniWheelLabelImage(std::u16string_view text) {
  constexpr int kHalo = 3, kSide = 128, kLabelBottom = 101;
  const Block block{text, {u"MS Shell Dlg 2", 10, true}};
  Image label = block.blankImage(kHalo), image(kSide, kSide);
  drawHalo(label, block, kHalo, 0x08FFFFFF);
  block.drawCentered(label, 0xFF000000);
  krText::put(image, label, (kSide - label.width) / 2, kLabelBottom - label.height, false);
  return image;
}

Image labelImage(std::u16string_view text, float fontSize, Size box) {
  constexpr int kMargin = 1;
  const Font font{u"MS Shell Dlg", fontSize};
  const bool boxed = box.width > 0 && box.height > 0;
  const std::u16string shown =
      boxed ? krText::shorten(text, font, box.width - 2 * kMargin) : std::u16string(text);
  const Block block{shown, font};
  Image image = boxed ? Image(box.width, box.height) : block.blankImage(kMargin);
  block.drawCentered(image, 0xFFDADFE9);
  return image;
}

}  // namespace krViewing
