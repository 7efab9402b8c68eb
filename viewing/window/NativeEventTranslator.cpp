/*
 * Runs a window's message loop, on the caller's thread or on one of its own. In the second case
 * the thread that makes the window also reads its messages and destroys it, and a barrier for two
 * keeps it in step with the client. The stop flag ends the loop, with a posted message to wake it.
 */
#include "viewing/window/NativeEventTranslator.h"

#include <typeinfo>

#include "krThread/Queue.h"

namespace krViewing {

NativeEventTranslator::NativeEventTranslator() : Thread("net"), m_window(u"Untitled") {}

NativeEventTranslator::~NativeEventTranslator() { finish(); }

void NativeEventTranslator::finish() {
  requestStop();
  while (m_meetingsLeft > 0) ready();
  join();
}

void NativeEventTranslator::runMessageLoop(bool asynchronous) {
  if (m_clientBarrier) return;  // it runs already
  setName(typeid(*this).name());
  m_stopRequested = false;
  if (!asynchronous) return run();
  m_clientBarrier = std::make_unique<krThread::Barrier>(2);
  start();
  // One for each wait in run: after the window is made, in postRealizeInit and after the loop. An
  // override that waits more or less often leaves one side hanging.
  m_meetingsLeft = isStarted() ? 3 : 0;
  ready();
}

void NativeEventTranslator::ready() {
  if (m_meetingsLeft == 0) return;
  --m_meetingsLeft;
  m_clientBarrier->wait();
}

void NativeEventTranslator::synchronizeWithClient() {
  if (m_clientBarrier) m_clientBarrier->wait();
}

void NativeEventTranslator::requestStop() {
  if (!isRealized()) return;
  m_stopRequested = true;
  // The flag is set first, so that the loop finds it when this message wakes it.
  m_window.post(krWindow::kWakeUp);
}

void NativeEventTranslator::join() {
  Thread::join();
  // Only now has the window thread done with the barrier.
  m_clientBarrier.reset();
}

NativeWindow* NativeEventTranslator::getWindow() {
  m_window.setParentWindow(m_parent);
  return &m_window;
}

bool NativeEventTranslator::realizeWindow() { return getWindow()->getHandle() != nullptr; }

void NativeEventTranslator::unrealizeWindow() { m_window.destroy(); }

void NativeEventTranslator::run() {
  const bool realized = realizeWindow();
  synchronizeWithClient();
  postRealizeInit();
  if (realized && !m_stopRequested) {
    m_window.show(true);
    krWindow::Window& window = *m_window.getHandle();
    for (krWindow::Message message; !m_stopRequested && window.next(message);) event(message);
  }
  // Run by the caller, the loop leaves the window in place.
  if (!m_clientBarrier) return;
  synchronizeWithClient();
  unrealizeWindow();
}

long DefaultEventTranslator::event(const krInput::NativeEvent& message) {
  if (message.message == krWindow::kCloseRequested) getWindow()->show(false);
  return 0;
}

}  // namespace krViewing
