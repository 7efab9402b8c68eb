#include "viewing/window/KeyCodes.h"

namespace krViewing {
namespace {

// `count` virtual keys in a row have as many codes in a row.
constexpr struct {
  unsigned key, code;
  unsigned shifted = code;
  unsigned count = 1;
} kKeys[] = {
    // clang-format off
    {'A', 2, 2, 26},
    {'0', 54, 84}, {'1', 55, 75}, {'2', 56, 97}, {'3', 57, 77}, {'4', 58, 78},
    {'5', 59, 79}, {'6', 60, 70}, {'7', 61, 80}, {'8', 62, 85}, {'9', 63, 83},
    {0x70, 176, 176, 12},                            // F1 to F12
    {0x60, 166, 166, 10},                            // keypad 0 to 9
    {0xC0, 74, 71}, {0xBD, 88, 72}, {0xBB, 94, 86},  // ` - =
    {0xDB, 64, 66}, {0xDD, 65, 67}, {0xDC, 68, 69},  // [ ] backslash
    {0xBA, 92, 91}, {0xDE, 81, 76},                  // ; '
    {0xBC, 87, 93}, {0xBE, 89, 95}, {0xBF, 90, 96},  // , . /
    {0x20, 103}, {0x08, 104}, {0x09, 105},           // space, backspace, tab
    {0x0D, 108}, {0x13, 109}, {0x91, 110},           // return, pause, scroll lock
    {0x1B, 112}, {0x2E, 113},                        // escape, delete
    {0x24, 114, 114, 5},                             // home, left, up, right, down
    {0x21, 120}, {0x22, 122}, {0x23, 123},           // page up, page down, end
    {0x2A, 126}, {0x2D, 128}, {0x5D, 131},           // print, insert, menu
    {0x90, 138}, {0x0C, 156}, {0x6E, 158},           // num lock, clear, keypad .
    {0x6A, 160}, {0x6B, 161}, {0x6D, 163}, {0x6F, 165},  // keypad * + - /
    {0xA0, krInput::kShift}, {0xA1, krInput::kShift},    // left and right
    {0xA2, krInput::kControl}, {0xA3, krInput::kControl},
    {krWindow::kControlKey, krInput::kControl}, {krWindow::kAltKey, krInput::kAlt},
    {0x14, 213}, {0x5B, 217}, {0x5C, 217},           // caps lock, the two Super keys
    // clang-format on
};

}  // namespace

krInput::Event::Button translateKey(std::uint64_t virtualKey, std::int64_t lParam, bool shift) {
  if (virtualKey == krWindow::kShiftKey) {
    constexpr int kLeftShift = 0x2A, kRightShift = 0x36;
    const int scanCode = lParam >> 16 & 0xFF;
    return scanCode == kLeftShift || scanCode == kRightShift ? unsigned(krInput::kShift) : 0;
  }
  for (const auto& row : kKeys)
    if (const std::uint64_t index = virtualKey - row.key; index < row.count)
      return (shift ? row.shifted : row.code) + unsigned(index);
  return 0;
}

}  // namespace krViewing
