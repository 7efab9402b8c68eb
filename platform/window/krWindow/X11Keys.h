#pragma once

#include <xcb/xcb.h>

#include <vector>

namespace krWindow {

// The keyboard layout of a display.
class X11Keys {
 public:
  void read(xcb_connection_t* connection);

  // By what the key gives without Shift; 0 for one that has no virtual key.
  int virtualKey(xcb_keycode_t code, bool numLock) const;
  bool isRightControl(xcb_keycode_t code) const;

 private:
  xcb_keysym_t symbol(xcb_keycode_t code, int level) const;

  std::vector<xcb_keysym_t> m_symbols;
  int m_firstCode = 0, m_perCode = 0;
};

}  // namespace krWindow
