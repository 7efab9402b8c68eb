#include "viewing/window/KREventTranslator.h"

#include <cmath>
#include <utility>

#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/window/KeyCodes.h"

namespace krViewing {
namespace {

using krInput::Event;
using krWindow::xOf;
using krWindow::yOf;

Event::Button codeOfButton(unsigned button) {
  if (button == 1) return krInput::kLeftButton;
  return button == 2 ? krInput::kMiddleButton : krInput::kRightButton;
}

float normalised(float virtualCoordinate) { return (virtualCoordinate + 1) * 0.5f; }

bool isModifier(Event::Button code) {
  return code >= krInput::kFirstModifier && code <= krInput::kLastModifier;
}

}  // namespace

KREventTranslator::KREventTranslator(krInput::EventQueue& queue)
    : EventGenerator(queue), m_keyboard(*krInput::KeyboardState::instance()) {}

KREventTranslator::~KREventTranslator() { finish(); }

// The key that ended this viewer must not stay held for the next.
void KREventTranslator::unrealizeWindow() {
  std::lock_guard lock(m_keyboard.mutex);
  if (isFocused()) clearButtonState();
  NativeEventTranslator::unrealizeWindow();
}

krWindow::Window* KREventTranslator::window() {
  return isRealized() ? getWindow()->getHandle() : nullptr;
}

bool KREventTranslator::isFocused() { return window() && window()->focused(); }

long KREventTranslator::event(const krInput::NativeEvent& message) {
  std::lock_guard lock(m_keyboard.mutex);
  return windowMessage(message) || keyMessage(message) || pointerMessage(message) ||
         buttonMessage(message) || spaceMouseMessage(message);
}

void KREventTranslator::setOrbitorInterface(OrbitorInterface* adapter) {
  std::lock_guard lock(m_keyboard.mutex);
  m_orbitor = adapter;
}

bool KREventTranslator::spaceMouseMessage(const krInput::NativeEvent& message) {
  if (!m_orbitor || !m_orbitor->isSpaceMouseEvent(message)) return false;
  auto* event = new Event(krInput::kNative, 0);
  event->setNativeEvent(message);
  queueEvent(event);
  return true;
}

bool KREventTranslator::windowMessage(const krInput::NativeEvent& message) {
  switch (message.message) {
    case krWindow::kCreated:
    case krWindow::kMoved:
    case krWindow::kResized:
      updateWindowArea();
      windowConfig(m_x, m_y, m_width, m_height);
      return true;
    case krWindow::kCloseRequested:
    case krWindow::kDestroyed:
    case krWindow::kQuit:
      shutdown();
      return true;
    case krWindow::kFocusGained:
      setFocus();
      return true;
    case krWindow::kFocusLost:
      killFocus();
      return true;
    case krWindow::kPaint:
      updateWindowArea();
      redraw();
      return true;
  }
  return false;
}

bool KREventTranslator::keyMessage(const krInput::NativeEvent& message) {
  const std::uint32_t number = message.message;
  const bool pressed = number == krWindow::kKeyDown || number == krWindow::kSystemKeyDown;
  if (!pressed && number != krWindow::kKeyUp && number != krWindow::kSystemKeyUp) return false;
  if (!isFocused()) return true;
  const bool shift = m_keyboard.modifiers.testBit(krInput::kShift);
  const Event::Button key = translateKey(message.wParam, message.lParam, shift);
  if (pressed) {
    keyPress(key);
    return true;
  }
  // If Shift has changed since the press, the key is held under its other code.
  const Event::Button other = translateKey(message.wParam, message.lParam, !shift);
  if (other != key && m_keyboard.buttons.testBit(other)) {
    keyRelease(other);
    if (!m_keyboard.buttons.testBit(key)) return true;
  }
  keyRelease(key);
  return true;
}

bool KREventTranslator::pointerMessage(const krInput::NativeEvent& message) {
  switch (message.message) {
    case krWindow::kMouseMoved: {
      windowToVirtual(xOf(message.lParam), yOf(message.lParam));  // where the next key is pressed
      const bool focused = isFocused();
      if (!focused && !(m_stealFocus && window() && window()->familyFocused())) return true;
      mouseMotion(m_virtualPointer.x, m_virtualPointer.y);
      if (!focused) window()->takeFocus();
      return true;
    }
    case krWindow::kWheel:
      windowToVirtual(xOf(message.lParam), yOf(message.lParam));
      mouseScroll(std::int32_t(message.wParam));
      return true;
    case krWindow::kMouseLeft:
      mouseLeave();
      return true;
    case krWindow::kPointerWarped:
      if (isFocused()) {
        windowToVirtual(xOf(message.lParam), yOf(message.lParam));
        mouseWarp(m_virtualPointer.x, m_virtualPointer.y);
      }
      m_warpPending = false;  // also when it went unheard, or there would never be another
      return true;
  }
  return false;
}

bool KREventTranslator::buttonMessage(const krInput::NativeEvent& message) {
  if (message.message < krWindow::kLeftDown || message.message > krWindow::kMiddleDouble)
    return false;
  enum { kDown, kUp, kDouble };
  constexpr unsigned kButtons[] = {1, 3, 2};  // in the order of the messages
  const unsigned index = message.message - krWindow::kLeftDown;
  const unsigned button = kButtons[index / 3], action = index % 3;
  const bool focused = isFocused();
  if (action == kUp && !focused) return true;

  windowToVirtual(xOf(message.lParam), yOf(message.lParam));
  const auto [x, y] = m_virtualPointer;
  if (action == kDown) buttonPress(x, y, button);
  if (action == kUp) buttonRelease(x, y, button);
  if (action == kDouble) doubleButtonPress(x, y, button);
  if (!focused && window()) window()->takeFocus();
  return true;
}

void KREventTranslator::queuePlain(krInput::EventType type) { queueEvent(new Event(type, 0)); }

void KREventTranslator::queueWithState(Event* event) {
  event->setButtonState(m_keyboard.buttons);
  event->setModifierState(m_keyboard.modifiers);
  queueEvent(event);
}

void KREventTranslator::queueInPlace(krInput::EventType type, Event::Button code) {
  const kr::Reference<Event> event = new Event(type, code);
  event->positionX = m_virtualPointer.x;
  event->positionY = m_virtualPointer.y;
  queueWithState(event.get());
}

void KREventTranslator::queueMoved(krInput::EventType type, Event::Button code, float x, float y) {
  const kr::Reference<Event> event = new Event(type, code);
  computeCoordinates(event.get(), x, y);
  queueWithState(event.get());
}

void KREventTranslator::buttonPress(float x, float y, unsigned button) {
  m_keyboard.buttons.setBit(codeOfButton(button), true);
  refreshKeyboardState();
  queueMoved(krInput::kPress, codeOfButton(button), x, y);
}

void KREventTranslator::doubleButtonPress(float x, float y, unsigned button) {
  queueMoved(krInput::kDoublePress, codeOfButton(button), x, y);
}

void KREventTranslator::buttonRelease(float x, float y, unsigned button) {
  if (m_motionReset && m_mouseMode == kMouseRecentre) requestPointerWarp(0.5f, 0.5f);
  m_motionReset = false;
  m_keyboard.buttons.setBit(codeOfButton(button), false);
  queueMoved(krInput::kRelease, codeOfButton(button), x, y);
}

void KREventTranslator::mouseScroll(int turn) {
  if (turn == 0) return;
  refreshKeyboardState();
  // The moves before it went unheard if another program has the keyboard, and are none of its own.
  m_pointer = {normalised(m_virtualPointer.x), normalised(m_virtualPointer.y)};
  queueMoved(krInput::kWheel, turn > 0 ? krInput::kWheelForward : krInput::kWheelBackward,
             m_virtualPointer.x, m_virtualPointer.y);
}

void KREventTranslator::mouseMotion(float x, float y) {
  queueMoved(krInput::kMotion, 0, x, y);
  checkForPointerWarp(m_pointer.x, m_pointer.y, false);
  if (window() && !std::exchange(m_leaveTracked, true)) window()->trackLeave();
}

void KREventTranslator::mouseLeave() {
  queueInPlace(krInput::kPointerLeft, 0);
  m_leaveTracked = false;
  checkForPointerWarp(m_pointer.x, m_pointer.y, true);
}

void KREventTranslator::mouseWarp(float x, float y) {
  if (!std::exchange(m_warpPending, false)) return;
  if (!m_beforeWarp) m_beforeWarp = m_pointer;  // in a corner there are two warps
  m_pointer = m_warpTarget;
  queueMoved(krInput::kPointerWarp, 0, x, y);
}

void KREventTranslator::keyPress(Event::Button key) {
  if (key < krInput::kFirstKey || m_keyboard.buttons.testBit(key)) return;
  m_keyboard.buttons.setBit(key, true);
  // The refresh sets it again while the window says that it is down.
  if (isModifier(key)) m_keyboard.modifiers.setBit(key, false);
  refreshKeyboardState();
  queueInPlace(krInput::kPress, key);
}

void KREventTranslator::keyRelease(Event::Button key) {
  if (key < krInput::kFirstKey) return;
  m_keyboard.buttons.setBit(key, false);
  if (isModifier(key)) m_keyboard.modifiers.setBit(key, false);
  queueInPlace(krInput::kRelease, key);
}

void KREventTranslator::windowConfig(int, int, int, int) {
  m_motionReset = true;
  queuePlain(krInput::kWindowConfig);
}

void KREventTranslator::shutdown() { queuePlain(krInput::kShutdown); }

void KREventTranslator::setFocus() { queuePlain(krInput::kFocusGained); }

// What is released from now on goes to another window, and would stay held here for ever.
void KREventTranslator::killFocus() {
  clearButtonState();
  queuePlain(krInput::kFocusLost);
}

void KREventTranslator::redraw() {
  if (m_queue.getLastType() != krInput::kRedraw) queuePlain(krInput::kRedraw);
}

void KREventTranslator::clearButtonState() {
  std::lock_guard lock(m_keyboard.mutex);
  for (Event::Button code = 1; code <= krInput::kLastModifier; ++code)
    if (m_keyboard.buttons.testBit(code)) keyRelease(code);
}

void KREventTranslator::refreshKeyboardState() {
  constexpr std::pair<Event::Button, int> kFollowed[] = {
      {krInput::kLeftButton, krWindow::kLeftButton},
      {krInput::kMiddleButton, krWindow::kMiddleButton},
      {krInput::kRightButton, krWindow::kRightButton},
      {krInput::kShift, krWindow::kShiftKey},
      {krInput::kControl, krWindow::kControlKey},
      {krInput::kAlt, krWindow::kAltKey}};
  const krWindow::Window* source = window();
  if (!source) return;
  for (const auto& [code, key] : kFollowed) {
    m_keyboard.buttons.setBit(code, source->down(key));
    if (isModifier(code)) m_keyboard.modifiers.setBit(code, source->down(key));
  }
}

void KREventTranslator::updateWindowArea() { getWindow()->getArea(m_x, m_y, m_width, m_height); }

// Before the window has told its size, the pointer keeps its last place.
void KREventTranslator::windowToVirtual(short x, short y) {
  if (m_width <= 0 || m_height <= 0) return;
  m_virtualPointer = {float(x) / m_width * 2 - 1, float(m_height - y) / m_height * 2 - 1};
}

// The pointer of a tablet, a remote desktop or a virtual machine stays where the hand is, or comes
// back there at once. The way back across the window is no move.
void KREventTranslator::noticeIgnoredWarp(Place pointer) {
  if (!m_beforeWarp) return;
  const auto pixelsFrom = [&](Place place) {
    return std::hypot((pointer.x - place.x) * m_width, (pointer.y - place.y) * m_height);
  };
  const float fromTarget = pixelsFrom(m_warpTarget);
  if (fromTarget < 2) return;  // the warp itself
  if (4 * pixelsFrom(*m_beforeWarp) < fromTarget) m_pointer = *m_beforeWarp;
  m_beforeWarp.reset();
}

void KREventTranslator::computeCoordinates(Event* event, float x, float y) {
  event->positionX = x;
  event->positionY = y;
  const Place pointer{normalised(x), normalised(y)};
  noticeIgnoredWarp(pointer);
  const Place previous = std::exchange(m_pointer, pointer);
  if (m_motionReset || m_firstPointerEvent) {
    m_motionReset = m_firstPointerEvent = false;
    if (m_mouseMode == kMouseRecentre) requestPointerWarp(0.5f, 0.5f);
  } else {
    event->deltaX = previous.x - m_pointer.x;
    event->deltaY = previous.y - m_pointer.y;
  }
}

// The message comes before the move that the warp causes, so that this move has no length.
void KREventTranslator::requestPointerWarp(float x, float y) {
  if (!window()) return;
  const int column = int(m_width * x + 0.5), row = int(m_height * (1 - y) + 0.5);
  window()->post(krWindow::kPointerWarped, 0, krWindow::packed(column, row));
  window()->movePointer(column, row);
  m_warpPending = true;
  m_warpTarget = {x, y};
}

void KREventTranslator::checkForPointerWarp(float x, float y, bool afterLeave) {
  if (m_warpPending || m_mouseMode == kMouseNormal) return;
  // A fast pointer is last seen some way before the edge. It comes in just beyond the margin.
  const float low = afterLeave ? 0.05f : 0.005f, high = 1 - low;
  constexpr float kEntryLow = 0.01f, kEntryHigh = 0.99f;
  const bool beyondX = x < low || x > high, beyondY = y < low || y > high;
  if (!beyondX && !beyondY) return;
  if (m_mouseMode == kMouseRecentre)
    requestPointerWarp(0.5f, 0.5f);
  else if (beyondX)
    requestPointerWarp(x < low ? kEntryHigh : kEntryLow, y);
  else
    requestPointerWarp(x, y < low ? kEntryHigh : kEntryLow);
}

void KREventTranslator::setMouseMode(MouseMode mode) {
  std::lock_guard lock(m_keyboard.mutex);
  if (mode == kMouseRecentre || mode == kMouseWrap) {
    m_savedPointer = m_pointer;
  } else if (mode != m_mouseMode) {
    requestPointerWarp(m_savedPointer.x, m_savedPointer.y);
    m_savedPointer = {0, 0};
  }
  m_mouseMode = mode;
}

}  // namespace krViewing
