#pragma once

#include <xcb/xcb.h>

#include <array>
#include <cstdint>
#include <vector>

namespace krWindow {

// The keyboard layouts of a display.
class X11Keys {
 public:
  void read(xcb_connection_t* connection);

  // By what the key gives without Shift in the layout that is in use; 0 for one that has no virtual
  // key. `state` is that of the key's event.
  int virtualKey(xcb_keycode_t code, unsigned state) const;
  bool isRightControl(xcb_keycode_t code) const;

 private:
  using VirtualKeys = std::array<std::uint8_t, 256>;  // by key code

  xcb_keysym_t symbol(xcb_keycode_t code, int column) const;
  VirtualKeys readLayout(int firstColumn) const;

  std::vector<xcb_keysym_t> m_symbols;
  int m_firstCode = 0, m_perCode = 0;
  VirtualKeys m_first{}, m_second{};
};

}  // namespace krWindow
