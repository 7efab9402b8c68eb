#pragma once

#include "krRTB/Signal.h"
#include "support/objects/Thing.h"

// Signals that carry their sender and that are made only when somebody listens. They are counted,
// so that a listener's hold on one may outlast the sender. Like all signals they belong to one
// thread at a time.
namespace krSupport {

template <class T>
class Signal : public krRTB::SignalArg<T*>, public kr::Thing {
 public:
  Signal() = default;

 protected:
  ~Signal() override = default;
};

// A base of T that gives it one signal. Copies share the signal.
template <class T>
class Signaller {
 public:
  kr::Reference<Signal<T>> getSignal() const {
    if (!m_signal) m_signal = new Signal<T>;
    return m_signal;
  }

  // Does nothing while nobody listens. After `release`, getSignal() begins a new signal.
  void sendSignal(bool release) {
    if (!m_signal || !m_signal->isConnected()) return;
    const kr::Reference<Signal<T>> signal = m_signal;
    signal->send(sender());
    if (release) m_signal.reset();
  }

 private:
  // Only the address is worked out: T may have ended already.
  __attribute__((no_sanitize("vptr"))) T* sender() { return static_cast<T*>(this); }

  mutable kr::Reference<Signal<T>> m_signal;
};

// Its signal announces the end of the T. By then only the address means anything, unless the
// destructor of T sends the signal itself.
template <class T>
class DeletionSignaller : public Signaller<T> {
 public:
  DeletionSignaller() = default;
  DeletionSignaller(const DeletionSignaller&) = default;
  DeletionSignaller& operator=(const DeletionSignaller&) = default;
  ~DeletionSignaller() { sendDeletionSignal(); }

  kr::Reference<Signal<T>> getDeletionSignal() const { return this->getSignal(); }
  void sendDeletionSignal() { this->sendSignal(true); }
};

}  // namespace krSupport
