#pragma once

#include <atomic>
#include <optional>

#include "krInput/Input.h"
#include "viewing/window/NativeEventTranslator.h"

namespace krViewing {

class OrbitorInterface;

// The window thread of a viewer: turns the window's messages into input events, keeps the
// process's KeyboardState, and holds the pointer inside the window while the user navigates.
// The setters and `clearButtonState` may be called from any thread: the keyboard state's mutex
// guards this object too.
//
// Virtual coordinates run from -1 at the left and bottom edge to 1, normalised ones from 0 to 1.
class KREventTranslator : public NativeEventTranslator, public krInput::EventGenerator {
 public:
  // At an edge the pointer goes on, jumps to the centre, or comes in at the opposite edge.
  enum MouseMode : int { kMouseNormal, kMouseRecentre, kMouseWrap };

  explicit KREventTranslator(krInput::EventQueue& queue);
  ~KREventTranslator() override;

  // Back in normal mode, the pointer returns to where it was when that mode was left.
  void setMouseMode(MouseMode mode);
  // Whether moving the pointer over the window takes the keyboard from the host's other windows.
  void setStealFocus(bool steal) { m_stealFocus = steal; }
  void setFullScreen(bool) {}  // the host places the window
  // The messages of its 3D mouse become kNative events. Borrowed until it is replaced, or null.
  void setOrbitorInterface(OrbitorInterface* adapter);
  // Queues a release for all that is held down.
  void clearButtonState();

  // 1 for a message that it knows, else 0. A close request is a kShutdown event: the host decides.
  long event(const krInput::NativeEvent& message) override;

 protected:
  // Places are virtual; buttons are 1 left, 2 middle, 3 right.
  virtual void mouseScroll(int turn);
  virtual void mouseMotion(float x, float y);
  virtual void mouseWarp(float x, float y);
  virtual void mouseLeave();
  virtual void buttonPress(float x, float y, unsigned button);
  virtual void doubleButtonPress(float x, float y, unsigned button);
  virtual void buttonRelease(float x, float y, unsigned button);
  virtual void keyPress(krInput::Event::Button key);
  virtual void keyRelease(krInput::Event::Button key);
  virtual void windowConfig(int x, int y, int width, int height);
  virtual void shutdown();
  virtual void setFocus();
  virtual void killFocus();
  virtual void redraw();

  void windowToVirtual(short x, short y);
  void updateWindowArea();
  // Gives the event its position and the way that the pointer has gone since the last one.
  void computeCoordinates(krInput::Event* event, float x, float y);
  // Both take normalised coordinates.
  void requestPointerWarp(float x, float y);
  void checkForPointerWarp(float x, float y, bool afterLeave);

 private:
  struct Place {
    float x, y;
  };

  void unrealizeWindow() override;
  bool windowMessage(const krInput::NativeEvent& message);
  bool keyMessage(const krInput::NativeEvent& message);
  bool pointerMessage(const krInput::NativeEvent& message);
  bool buttonMessage(const krInput::NativeEvent& message);
  bool spaceMouseMessage(const krInput::NativeEvent& message);
  void noticeIgnoredWarp(Place pointer);
  void refreshKeyboardState();
  void queuePlain(krInput::EventType type);
  void queueWithState(krInput::Event* event);
  void queueInPlace(krInput::EventType type, krInput::Event::Button code);
  void queueMoved(krInput::EventType type, krInput::Event::Button code, float x, float y);
  krWindow::Window* window();  // null unless it is realized
  bool isFocused();

  krInput::KeyboardState& m_keyboard;
  OrbitorInterface* m_orbitor = nullptr;
  MouseMode m_mouseMode = kMouseNormal;
  Place m_pointer{0.5f, 0.5f}, m_savedPointer{0, 0}, m_warpTarget{0, 0};  // normalised
  Place m_virtualPointer{0.5f, 0.5f};
  std::optional<Place> m_beforeWarp;  // until the hand has moved on from there or from the target
  int m_x = 0, m_y = 0, m_width = 0, m_height = 0;
  bool m_motionReset = false;  // the next pointer event carries no delta
  bool m_firstPointerEvent = true, m_warpPending = false, m_leaveTracked = false;
  std::atomic<bool> m_stealFocus = true;
};

}  // namespace krViewing
