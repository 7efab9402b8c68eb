#include "krWindow/X11Window.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "krOS/AppOutput.h"
#include "krOS/BrokenPipe.h"
#include "krWindow/X11Reply.h"

#define explicit isExplicit  // a field of this C header
#include <xcb/xkb.h>
#undef explicit

namespace krWindow {
namespace {

constexpr std::uint32_t kEvents = XCB_EVENT_MASK_KEY_PRESS | XCB_EVENT_MASK_KEY_RELEASE |
                                  XCB_EVENT_MASK_BUTTON_PRESS | XCB_EVENT_MASK_BUTTON_RELEASE |
                                  XCB_EVENT_MASK_POINTER_MOTION | XCB_EVENT_MASK_LEAVE_WINDOW |
                                  XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY |
                                  XCB_EVENT_MASK_FOCUS_CHANGE | XCB_EVENT_MASK_KEYMAP_STATE;

// What desktops take for a double click.
constexpr std::uint32_t kDoubleClickMilliseconds = 500;
constexpr int kDoubleClickPixels = 4;

constexpr int kCodeOffset = 8;  // X11 counts keys from 8

std::int16_t coordinate(int value) { return std::int16_t(std::clamp(value, -32768, 32767)); }

std::u8string toUtf8(const char16_t* text) {
  try {
    return std::filesystem::path(text ? text : u"").u8string();
  } catch (const std::filesystem::filesystem_error&) {  // half of a surrogate pair
    return {};
  }
}

template <class Event>
const Event& as(const xcb_generic_event_t& event) {
  return reinterpret_cast<const Event&>(event);
}

}  // namespace

std::unique_ptr<X11Window> X11Window::connect() {
  const char* name = std::getenv("DISPLAY");
  if (!name || !*name) return nullptr;
  int number = 0;
  xcb_connection_t* connection = xcb_connect(name, &number);
  if (xcb_connection_has_error(connection)) {
    xcb_disconnect(connection);
    return nullptr;
  }
  auto screens = xcb_setup_roots_iterator(xcb_get_setup(connection));
  for (int i = 0; i < number; ++i) xcb_screen_next(&screens);
  return std::unique_ptr<X11Window>(new X11Window(name, connection, *screens.data));
}

X11Window::X11Window(const char* displayName, xcb_connection_t* connection,
                     const xcb_screen_t& screen)
    : m_displayName(displayName),
      m_connection(connection),
      m_screen(screen),
      m_wakeUp(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

// The window ends with its connection.
X11Window::~X11Window() {
  const int reason = errno;  // of a failed `open`
  xcb_disconnect(m_connection);
  if (m_wakeUp >= 0) close(m_wakeUp);
  errno = reason;
}

bool X11Window::open(int x, int y, int width, int height, unsigned long parent) {
  if (m_wakeUp < 0) return false;
  if (parent) {
    const auto size = ask(m_connection, xcb_get_geometry, xcb_get_geometry_reply, parent);
    if (size) x = y = 0, width = size->width, height = size->height;
  }
  // No background, so that nothing flashes before a frame. The screen's own visual, whatever the
  // parent has: a window with alpha would be transparent where the frame is.
  const std::uint32_t values[] = {m_screen.black_pixel, kEvents, m_screen.default_colormap};
  m_id = xcb_generate_id(m_connection);
  const xcb_void_cookie_t request = xcb_create_window_checked(
      m_connection, m_screen.root_depth, m_id, parent ? parent : m_screen.root, coordinate(x),
      coordinate(y), width, height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, m_screen.root_visual,
      XCB_CW_BORDER_PIXEL | XCB_CW_EVENT_MASK | XCB_CW_COLORMAP, values);
  const X11Reply<xcb_generic_error_t> error(xcb_request_check(m_connection, request));
  if (error || !area(x, y, width, height)) {
    errno = error ? EINVAL : ECONNRESET;
    return false;
  }
  m_toldPlace = packed(x, y), m_toldSize = packed(width, height);
  introduceToWindowManager();
  askForKeysWithoutRepeatedReleases();
  m_keys.read(m_connection);
  flush();
  return true;
}

void X11Window::introduceToWindowManager() {
  m_protocolsAtom = atomNamed(m_connection, "WM_PROTOCOLS");
  m_closeAtom = atomNamed(m_connection, "WM_DELETE_WINDOW");
  xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_id, m_protocolsAtom, XCB_ATOM_ATOM, 32,
                      1, &m_closeAtom);
  constexpr char kClass[] = "KR_VIEWER\0KR_VIEWER";
  xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_id, XCB_ATOM_WM_CLASS, XCB_ATOM_STRING,
                      8, sizeof kClass, kClass);

  // With any gravity but static, the frame that the manager adds would shift the client area.
  constexpr std::uint32_t kHasPlace = 1, kHasSize = 2, kHasGravity = 512;
  std::array<std::uint32_t, 18> hints{kHasPlace | kHasSize | kHasGravity};
  hints.back() = XCB_GRAVITY_STATIC;
  xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_id, XCB_ATOM_WM_NORMAL_HINTS,
                      XCB_ATOM_WM_SIZE_HINTS, 32, hints.size(), hints.data());
}

// Else a held key looks like many presses. A client of this extension hears of a new layout only
// through it.
void X11Window::askForKeysWithoutRepeatedReleases() {
  const auto* extension = xcb_get_extension_data(m_connection, &xcb_xkb_id);
  if (!extension || !extension->present) return;
  ask(m_connection, xcb_xkb_use_extension, xcb_xkb_use_extension_reply, 1, 0);
  constexpr auto kFlag = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
  ask(m_connection, xcb_xkb_per_client_flags, xcb_xkb_per_client_flags_reply,
      XCB_XKB_ID_USE_CORE_KBD, kFlag, kFlag, 0, 0, 0);
  constexpr auto kLayout = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
  constexpr auto kSymbols = XCB_XKB_MAP_PART_KEY_SYMS;
  xcb_xkb_select_events(m_connection, XCB_XKB_ID_USE_CORE_KBD, kLayout, 0, kLayout, kSymbols,
                        kSymbols, nullptr);
  m_layoutEvent = extension->first_event;
}

void X11Window::wake() const { eventfd_write(m_wakeUp, 1); }

// Ends each call that may come from another thread. Such a call can read events into the
// connection's own queue, where the `poll` of the window's thread doesn't see them.
void X11Window::flush() const {
  const krOS::BrokenPipeIgnored guard;
  xcb_flush(m_connection);
  wake();
}

void X11Window::show(bool visible) {
  (visible ? xcb_map_window : xcb_unmap_window)(m_connection, m_id);
  flush();
}

void X11Window::title(const char16_t* text) {
  const std::u8string bytes = toUtf8(text);
  const xcb_atom_t type = atomNamed(m_connection, "UTF8_STRING");
  for (xcb_atom_t name : {xcb_atom_t(XCB_ATOM_WM_NAME), atomNamed(m_connection, "_NET_WM_NAME")})
    xcb_change_property(m_connection, XCB_PROP_MODE_REPLACE, m_id, name, type, 8, bytes.size(),
                        bytes.data());
  flush();
}

void X11Window::resize(int width, int height) {
  const int values[] = {width, height};
  xcb_configure_window(m_connection, m_id, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT,
                       values);
  flush();
}

void X11Window::moveAndResize(int x, int y, int width, int height) {
  const int values[] = {coordinate(x), coordinate(y), width, height};
  xcb_configure_window(m_connection, m_id,
                       XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH |
                           XCB_CONFIG_WINDOW_HEIGHT,
                       values);
  flush();
}

bool X11Window::area(int& x, int& y, int& width, int& height) const {
  const auto size = ask(m_connection, xcb_get_geometry, xcb_get_geometry_reply, m_id);
  const auto corner = ask(m_connection, xcb_translate_coordinates, xcb_translate_coordinates_reply,
                          m_id, m_screen.root, 0, 0);
  flush();
  if (!size || !corner) return false;
  x = corner->dst_x, y = corner->dst_y, width = size->width, height = size->height;
  return true;
}

xcb_window_t X11Window::focusWindow() const {
  const auto reply = ask(m_connection, xcb_get_input_focus, xcb_get_input_focus_reply);
  flush();
  return reply ? reply->focus : xcb_window_t(XCB_WINDOW_NONE);
}

// The release of a quick click can come before the news of the focus that its press took.
bool X11Window::focused() const { return m_hasFocus || focusWindow() == m_id; }

xcb_window_t X11Window::topLevelOf(xcb_window_t window) const {
  while (const auto tree = ask(m_connection, xcb_query_tree, xcb_query_tree_reply, window)) {
    if (tree->parent == tree->root || tree->parent == XCB_WINDOW_NONE) break;
    window = tree->parent;
  }
  flush();
  return window;
}

// Without a window manager the keyboard belongs to whatever is under the pointer.
bool X11Window::familyFocused() const {
  const xcb_window_t focus = focusWindow();
  if (focus == XCB_WINDOW_NONE) return false;
  return focus == XCB_INPUT_FOCUS_POINTER_ROOT || topLevelOf(focus) == topLevelOf(m_id);
}

// A hidden window can't have the focus; that error is of no interest.
void X11Window::takeFocus() {
  const xcb_void_cookie_t request =
      xcb_set_input_focus_checked(m_connection, XCB_INPUT_FOCUS_PARENT, m_id, XCB_CURRENT_TIME);
  xcb_discard_reply(m_connection, request.sequence);
  flush();
}

void X11Window::movePointer(int x, int y) {
  std::lock_guard lock(m_warpMutex);
  m_warping = true;
  m_warpTarget = packed(coordinate(x), coordinate(y));
  m_warpRequest = xcb_warp_pointer(m_connection, XCB_WINDOW_NONE, m_id, 0, 0, 0, 0, coordinate(x),
                                   coordinate(y))
                      .sequence;
  flush();
}

// One event at a time, so that what is posted meanwhile comes before the next.
bool X11Window::wait() {
  if (const X11Reply<xcb_generic_event_t> event{xcb_poll_for_event(m_connection)}) {
    translate(*event);
    return true;
  }
  if (xcb_connection_has_error(m_connection)) {
    const bool isNews = !m_ended;
    announceEnd();
    return isNews;
  }
  pollfd sources[] = {{xcb_get_file_descriptor(m_connection), POLLIN, 0}, {m_wakeUp, POLLIN, 0}};
  poll(sources, std::size(sources), -1);
  eventfd_t count;
  eventfd_read(m_wakeUp, &count);
  return true;
}

void X11Window::announceEnd() {
  m_hasFocus = false;
  if (!std::exchange(m_ended, true)) append(kDestroyed);
}

void X11Window::translate(const xcb_generic_event_t& event) {
  constexpr int kError = 0, kSentByAClient = 0x80;
  const int type = event.response_type & ~kSentByAClient;
  const bool beforeWarp = precedesWarp(event);
  switch (type) {
    case kError:
      if (const auto& error = as<xcb_generic_error_t>(event); !m_ended)
        krOS::AppOutput::getInstance().error("X11 error %d in request %d\n", error.error_code,
                                             error.major_code);
      break;
    case XCB_CONFIGURE_NOTIFY:
      return translateConfiguration();
    case XCB_EXPOSE:
      if (as<xcb_expose_event_t>(event).count == 0) redraw();
      break;
    case XCB_FOCUS_IN:
    case XCB_FOCUS_OUT:
      return translateFocus(as<xcb_focus_in_event_t>(event), type == XCB_FOCUS_IN);
    case XCB_CLIENT_MESSAGE:
      if (const auto& message = as<xcb_client_message_event_t>(event);
          message.type == m_protocolsAtom && message.data.data32[0] == m_closeAtom)
        append(kCloseRequested);
      break;
    case XCB_DESTROY_NOTIFY:
      return announceEnd();
    case XCB_MOTION_NOTIFY: {
      const auto& motion = as<xcb_motion_notify_event_t>(event);
      followHeld(motion.state);
      if (!beforeWarp) append(kMouseMoved, 0, packed(motion.event_x, motion.event_y));
      break;
    }
    case XCB_BUTTON_PRESS:
    case XCB_BUTTON_RELEASE:
      return translateButton(as<xcb_button_press_event_t>(event), type == XCB_BUTTON_PRESS,
                             beforeWarp);
    case XCB_LEAVE_NOTIFY:
      if (as<xcb_leave_notify_event_t>(event).mode == XCB_NOTIFY_MODE_NORMAL &&
          m_tracksLeave.exchange(false))
        append(kMouseLeft);
      break;
    case XCB_KEY_PRESS:
    case XCB_KEY_RELEASE:
      return translateKey(as<xcb_key_press_event_t>(event), type == XCB_KEY_PRESS);
    case XCB_KEYMAP_NOTIFY:
      return releaseUnheard(as<xcb_keymap_notify_event_t>(event));
    default:
      if (type == XCB_MAPPING_NOTIFY || type == m_layoutEvent) m_keys.read(m_connection);
  }
}

// An event carries the number of the last request that the display had handled. An older place of
// the pointer would undo the warp, and a camera would jump.
bool X11Window::precedesWarp(const xcb_generic_event_t& event) {
  std::lock_guard lock(m_warpMutex);
  m_warping = m_warping && std::int32_t(event.full_sequence - m_warpRequest) < 0;
  return m_warping;
}

// The event's own place counts from the window manager's frame.
void X11Window::translateConfiguration() {
  int x, y, width, height;
  if (!area(x, y, width, height)) return;
  const std::int64_t place = packed(x, y), size = packed(width, height);
  if (std::exchange(m_toldPlace, place) != place) append(kMoved, 0, place);
  if (std::exchange(m_toldSize, size) != size) append(kResized, 0, size);
}

// A grab, as while the window is dragged by its frame, only borrows the keyboard.
void X11Window::translateFocus(const xcb_focus_in_event_t& event, bool gained) {
  if (event.mode == XCB_NOTIFY_MODE_GRAB || event.mode == XCB_NOTIFY_MODE_UNGRAB) return;
  if (event.detail == XCB_NOTIFY_DETAIL_POINTER) return;
  if (!gained) m_pressed.clear();
  if (m_hasFocus.exchange(gained) != gained) append(gained ? kFocusGained : kFocusLost);
}

// Each event tells what was held before it, also of what was pressed in another window.
void X11Window::followHeld(unsigned mask) {
  m_down[kShiftKey] = mask & XCB_MOD_MASK_SHIFT;
  m_down[kControlKey] = mask & XCB_MOD_MASK_CONTROL;
  m_down[kAltKey] = mask & XCB_MOD_MASK_1;
  m_down[kLeftButton] = mask & XCB_BUTTON_MASK_1;
  m_down[kMiddleButton] = mask & XCB_BUTTON_MASK_2;
  m_down[kRightButton] = mask & XCB_BUTTON_MASK_3;
}

void X11Window::translateKey(const xcb_key_press_event_t& event, bool pressed) {
  followHeld(event.state);
  const std::int64_t scanCode = (event.detail - kCodeOffset) & 0xFF;
  const Key now{m_keys.virtualKey(event.detail, event.state),
                scanCode << 16 | (m_keys.isRightControl(event.detail) ? kExtendedKey : 0)};
  // Until it is let go it stays the same key, even if the layout changes.
  const Key key = m_pressed.try_emplace(event.detail, now).first->second;
  if (!pressed) m_pressed.erase(event.detail);
  append(pressed ? kKeyDown : kKeyUp, key.number, key.details);
}

// Comes when the keyboard is back from a grab, such as that of a menu, which was told of releases.
void X11Window::releaseUnheard(const xcb_keymap_notify_event_t& event) {
  std::erase_if(m_pressed, [&](const auto& pressed) {
    const int index = pressed.first - kCodeOffset;
    if (event.keys[index / 8] >> index % 8 & 1) return false;
    append(kKeyUp, pressed.second.number, pressed.second.details);
    return true;
  });
}

void X11Window::translateButton(const xcb_button_press_event_t& event, bool pressed,
                                bool beforeWarp) {
  constexpr struct {
    std::uint32_t down, up, twice;
  } kButtons[] = {{kLeftDown, kLeftUp, kLeftDouble},
                  {kMiddleDown, kMiddleUp, kMiddleDouble},
                  {kRightDown, kRightUp, kRightDouble}};
  constexpr int kWheelForward = 4, kWheelBackward = 5, kWheelStep = 120 << 16;
  followHeld(event.state);
  const std::int64_t place =
      beforeWarp ? m_warpTarget.load() : packed(event.event_x, event.event_y);
  if (event.detail >= 1 && event.detail <= 3) {
    const auto& button = kButtons[event.detail - 1];
    if (pressed)
      append(completesDoubleClick(event) ? button.twice : button.down, 0, place);
    else
      append(button.up, 0, place);
  } else if (pressed && (event.detail == kWheelForward || event.detail == kWheelBackward)) {
    append(kWheel, std::uint32_t(event.detail == kWheelForward ? kWheelStep : -kWheelStep), place);
  }
}

bool X11Window::completesDoubleClick(const xcb_button_press_event_t& press) {
  const bool completes = press.detail == m_firstClick.detail &&
                         press.time - m_firstClick.time <= kDoubleClickMilliseconds &&
                         std::abs(press.event_x - m_firstClick.event_x) <= kDoubleClickPixels &&
                         std::abs(press.event_y - m_firstClick.event_y) <= kDoubleClickPixels;
  m_firstClick = completes ? xcb_button_press_event_t{} : press;
  return completes;
}

}  // namespace krWindow
