#include "krWindow/X11Keys.h"

#include <X11/keysym.h>

#include <algorithm>
#include <string_view>

#include "krWindow/Messages.h"
#include "krWindow/X11Reply.h"

namespace krWindow {
namespace {

// `count` symbols in a row are as many virtual keys in a row.
constexpr struct {
  xcb_keysym_t symbol;
  int key;
  unsigned count = 1;
} kKeys[] = {
    // clang-format off
    {XK_a, 'A', 26}, {XK_A, 'A', 26}, {XK_0, '0', 10}, {XK_F1, 0x70, 12}, {XK_KP_0, 0x60, 10},
    {XK_grave, 0xC0}, {XK_minus, 0xBD}, {XK_equal, 0xBB}, {XK_bracketleft, 0xDB},
    {XK_bracketright, 0xDD}, {XK_backslash, 0xDC}, {XK_semicolon, 0xBA}, {XK_apostrophe, 0xDE},
    {XK_comma, 0xBC}, {XK_period, 0xBE}, {XK_slash, 0xBF},
    {XK_KP_Multiply, 0x6A}, {XK_KP_Add, 0x6B}, {XK_KP_Subtract, 0x6D}, {XK_KP_Decimal, 0x6E},
    {XK_KP_Separator, 0x6E}, {XK_KP_Divide, 0x6F}, {XK_plus, 0xBB},
    {XK_BackSpace, 0x08}, {XK_Tab, 0x09}, {XK_Clear, 0x0C}, {XK_KP_Begin, 0x0C},
    {XK_Return, 0x0D}, {XK_KP_Enter, 0x0D},
    {XK_Shift_L, kShiftKey}, {XK_Shift_R, kShiftKey}, {XK_Control_L, kControlKey},
    {XK_Control_R, kControlKey}, {XK_Alt_L, kAltKey}, {XK_Alt_R, kAltKey},
    {XK_Pause, 0x13}, {XK_Caps_Lock, 0x14}, {XK_Escape, 0x1B}, {XK_space, 0x20},
    {XK_Prior, 0x21, 3}, {XK_KP_Prior, 0x21, 3},  // page up, page down, end
    {XK_Home, 0x24, 5}, {XK_KP_Home, 0x24, 5},    // home, left, up, right, down
    {XK_Print, 0x2A}, {XK_Insert, 0x2D}, {XK_KP_Insert, 0x2D}, {XK_Delete, 0x2E},
    {XK_KP_Delete, 0x2E}, {XK_Super_L, 0x5B, 2}, {XK_Menu, 0x5D}, {XK_Num_Lock, 0x90},
    {XK_Scroll_Lock, 0x91},
    // clang-format on
};

// What the keys of an American keyboard give, in the order of their codes, from that of 1 on.
// Others lie between them.
constexpr std::string_view kAmerican = R"(1234567890-=  QWERTYUIOP[]  ASDFGHJKL;'` \ZXCVBNM,./)";
constexpr int kCodeOfOne = 10;

bool isLetter(int key) { return key >= 'A' && key <= 'Z'; }
bool isLetterOrDigit(int key) { return isLetter(key) || (key >= '0' && key <= '9'); }

int keyOf(xcb_keysym_t symbol) {
  for (const auto& row : kKeys)
    if (symbol - row.symbol < row.count) return row.key + int(symbol - row.symbol);
  return 0;
}

}  // namespace

void X11Keys::read(xcb_connection_t* connection) {
  const xcb_setup_t* setup = xcb_get_setup(connection);
  if (!setup) return;
  const auto reply = ask(connection, xcb_get_keyboard_mapping, xcb_get_keyboard_mapping_reply,
                         setup->min_keycode, setup->max_keycode - setup->min_keycode + 1);
  if (!reply) return;
  const xcb_keysym_t* symbols = xcb_get_keyboard_mapping_keysyms(reply.get());
  m_symbols.assign(symbols, symbols + xcb_get_keyboard_mapping_keysyms_length(reply.get()));
  m_firstCode = setup->min_keycode;
  m_perCode = reply->keysyms_per_keycode;
  m_first = readLayout(0);
  m_second = readLayout(2);
}

xcb_keysym_t X11Keys::symbol(xcb_keycode_t code, int column) const {
  const int index = (code - m_firstCode) * m_perCode + column;
  return column < m_perCode && index >= 0 && index < int(m_symbols.size()) ? m_symbols[index] : 0;
}

// A layout without Latin letters counts as American. In others a key that gives nothing, such as ü,
// has what an American one gives at its place, unless another key gives that. A letter or digit
// also goes before other signs there: French digits need Shift.
X11Keys::VirtualKeys X11Keys::readLayout(int firstColumn) const {
  VirtualKeys given;
  for (int code = 0; code < int(given.size()); ++code)
    given[code] = keyOf(symbol(code, firstColumn));
  const bool isLatin = std::ranges::any_of(given, isLetter);
  VirtualKeys keys = given;
  for (int i = 0; i < int(kAmerican.size()); ++i) {
    if (kAmerican[i] == ' ') continue;
    const int american = keyOf(kAmerican[i]);
    std::uint8_t& key = keys[kCodeOfOne + i];
    const bool isFree = key == 0 || (isLetterOrDigit(american) && !isLetterOrDigit(key));
    if (!isLatin || (isFree && std::ranges::count(given, american) == 0)) key = american;
  }
  return keys;
}

int X11Keys::virtualKey(xcb_keycode_t code, unsigned state) const {
  constexpr unsigned kNumLock = XCB_MOD_MASK_2;
  const xcb_keysym_t second = symbol(code, 1);
  if (state & kNumLock && second >= XK_KP_Space && second <= XK_KP_9) return keyOf(second);
  const unsigned layout = state >> 13 & 3;  // a third and a fourth, if any, count as the first
  return (layout == 1 ? m_second : m_first)[code];
}

bool X11Keys::isRightControl(xcb_keycode_t code) const { return symbol(code, 0) == XK_Control_R; }

}  // namespace krWindow
