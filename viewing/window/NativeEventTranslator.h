#pragma once

#include <atomic>
#include <memory>

#include "krInput/Input.h"
#include "support/objects/Thread.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing {

// The window thread: it makes the viewer's window and hands each of its messages to `event`. One
// other thread at a time, the client, controls it, and the two meet three times:
//
//   runMessageLoop(true);  // returns when the window is made, or can't be
//   ... make a device on the window ...
//   ready();               // the window is shown and its messages flow
//   requestStop();
//   ... end the device ...
//   ready();               // the window may go
//   join();
class NativeEventTranslator : public krSupport::Thread {
 public:
  NativeEventTranslator();
  ~NativeEventTranslator() override;

  // Unless `asynchronous`, the loop runs on the calling thread and this returns when it ends.
  virtual void runMessageLoop(bool asynchronous);
  // Returns at once if the window thread has no meeting left.
  virtual void ready();
  // Nothing unless the window is realized. Any thread may call it.
  virtual void requestStop();
  void join() override;

  // It lives as long as the translator, its handle until the last `ready`.
  virtual NativeWindow* getWindow();
  // An X11 window of the host, or 0. It counts when the window is realized.
  void setParentWindow(unsigned long parent) { m_parent = parent; }
  unsigned long getParentWindow() const { return m_parent; }

  bool isRealized() const { return m_window.isRealized(); }
  bool isRunning() const { return !m_stopRequested && isRealized(); }

  virtual long event(const krInput::NativeEvent&) { return 0; }

 protected:
  void run() override;
  virtual void postRealizeInit() { synchronizeWithClient(); }
  virtual bool realizeWindow();
  virtual void unrealizeWindow();

  // Does what the client has left undone of the steps above. The destructor of each class that
  // overrides `event` begins with it.
  void finish();

 private:
  void synchronizeWithClient();

  NativeWindow m_window;
  std::unique_ptr<krThread::Barrier> m_clientBarrier;  // only with a thread
  int m_meetingsLeft = 0;                              // of the client
  std::atomic<bool> m_stopRequested = false;
  unsigned long m_parent = 0;
};

// Keeps a window open that does nothing but what the desktop expects: it closes on request.
class DefaultEventTranslator : public NativeEventTranslator {
 public:
  ~DefaultEventTranslator() override { finish(); }
  long event(const krInput::NativeEvent& message) override;
};

}  // namespace krViewing
