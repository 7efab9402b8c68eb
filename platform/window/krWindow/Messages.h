#pragma once

#include <cstdint>

namespace krWindow {

struct Message {
  void* window = nullptr;
  std::uint32_t message = 0;
  std::uint64_t wParam = 0;
  std::int64_t lParam = 0;
};

// Hosts read these numbers, so they never change.
enum MessageNumber : std::uint32_t {
  kCreated = 0x01,
  kDestroyed = 0x02,
  kMoved = 0x03,    // lParam: the place on the screen
  kResized = 0x05,  // lParam: the size
  kFocusGained = 0x07,
  kFocusLost = 0x08,
  kPaint = 0x0F,
  kCloseRequested = 0x10,
  kQuit = 0x12,
  // wParam: the virtual key. lParam: the scan code in bits 16 to 23, and kExtendedKey.
  kKeyDown = 0x100,
  kKeyUp = 0x101,
  kSystemKeyDown = 0x104,
  kSystemKeyUp = 0x105,
  // lParam: the pointer in the client area, y down.
  kMouseMoved = 0x200,
  kLeftDown = 0x201,
  kLeftUp = 0x202,
  kLeftDouble = 0x203,
  kRightDown = 0x204,
  kRightUp = 0x205,
  kRightDouble = 0x206,
  kMiddleDown = 0x207,
  kMiddleUp = 0x208,
  kMiddleDouble = 0x209,
  kWheel = 0x20A,  // wParam: 120 for a step forward, in bits 16 to 31
  kMouseLeft = 0x2A3,
  kPointerWarped = 0x401,  // posted by whoever moves the pointer; lParam: where to
  kWakeUp = 0x8000         // means nothing
};

// Letters and digits are their capital ASCII codes; X11Keys.cpp has all the others.
enum VirtualKey : int {
  kLeftButton = 0x01,
  kRightButton = 0x02,
  kMiddleButton = 0x04,
  kShiftKey = 0x10,
  kControlKey = 0x11,
  kAltKey = 0x12
};

constexpr std::int64_t kExtendedKey = 1 << 24;  // the right Control key

// A point or a size as an lParam: two signed halves of 16 bits.
constexpr std::int64_t packed(int x, int y) {
  return std::int64_t(std::uint32_t(y & 0xFFFF) << 16 | std::uint32_t(x & 0xFFFF));
}
constexpr short xOf(std::int64_t lParam) { return short(lParam); }
constexpr short yOf(std::int64_t lParam) { return short(lParam >> 16); }

}  // namespace krWindow
