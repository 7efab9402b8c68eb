#pragma once

#include "krText/Text.h"

// The widgets' texts as pictures in memory, each kind in its font, colours and frame.
namespace krViewing {

// White on a dark panel. A tooltip wraps its lines, and is at least 134 x 30 pixels.
krText::Image tooltipImage(std::u16string_view text);
krText::Image pointerLabelImage(std::u16string_view text);
krText::Image messageImage(std::u16string_view text);

krText::Image pivotLabelImage(std::u16string_view text);
// 128 x 128, with the text below where the wheel is.
krText::Image miniWheelLabelImage(std::u16string_view text);
// Light, for a dark ground. It fills a box of that size, shortened if need be; without a box it is
// as large as the text.
krText::Image labelImage(std::u16string_view text, float fontSize, krText::Size box);

}  // namespace krViewing
