#pragma once

#include <xcb/xcb.h>

#include <map>
#include <memory>
#include <string>

#include "krWindow/Window.h"
#include "krWindow/X11Keys.h"

namespace krWindow {

// A window with a connection of its own to the display. It speaks XCB, not Xlib, whose error
// handlers belong to the whole process and end it when the display goes away.
class X11Window final : public Window {
 public:
  static std::unique_ptr<X11Window> connect();  // null without a display
  ~X11Window() override;
  bool open(int x, int y, int width, int height, unsigned long parent);

  const char* displayName() const { return m_displayName.c_str(); }
  xcb_window_t id() const { return m_id; }

  void show(bool visible) override;
  void title(const char16_t* text) override;
  bool area(int& x, int& y, int& width, int& height) const override;
  bool focused() const override;
  bool familyFocused() const override;
  void takeFocus() override;
  void movePointer(int x, int y) override;

 private:
  struct Key {
    int number;
    std::int64_t details;
  };

  X11Window(const char* displayName, xcb_connection_t* connection, const xcb_screen_t& screen);

  bool wait() override;
  void wake() const override;
  void resize(int width, int height) override;
  void moveAndResize(int x, int y, int width, int height) override;

  void flush() const;
  void introduceToWindowManager();
  void askForKeysWithoutRepeatedReleases();
  xcb_window_t focusWindow() const;
  xcb_window_t topLevelOf(xcb_window_t window) const;

  void translate(const xcb_generic_event_t& event);
  void translateConfiguration();
  void translateFocus(const xcb_focus_in_event_t& event, bool gained);
  void translateKey(const xcb_key_press_event_t& event, bool pressed);
  void releaseUnheard(const xcb_keymap_notify_event_t& event);
  void translateButton(const xcb_button_press_event_t& event, bool pressed, bool beforeWarp);
  bool completesDoubleClick(const xcb_button_press_event_t& press);
  bool precedesWarp(const xcb_generic_event_t& event);
  void followHeld(unsigned mask);
  void announceEnd();

  const std::string m_displayName;
  xcb_connection_t* const m_connection;
  const xcb_screen_t m_screen;
  const int m_wakeUp;  // an eventfd
  xcb_window_t m_id = XCB_WINDOW_NONE;
  xcb_atom_t m_protocolsAtom = 0, m_closeAtom = 0;
  std::atomic<bool> m_hasFocus = false;  // as of the last event

  // The last warp, until an event comes that is newer.
  std::mutex m_warpMutex;
  bool m_warping = false;
  std::uint32_t m_warpRequest = 0;
  std::atomic<std::int64_t> m_warpTarget = 0;

  // Of the window's thread alone.
  X11Keys m_keys;
  std::map<int, Key> m_pressed;  // as they were told, by key code
  int m_layoutEvent = -1;
  xcb_button_press_event_t m_firstClick{};
  std::int64_t m_toldPlace = 0, m_toldSize = 0;
  bool m_ended = false;
};

}  // namespace krWindow
