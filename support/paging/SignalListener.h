#pragma once

#include "kr/unordered_map.h"
#include "support/application/ScriptLock.h"
#include "support/paging/Signal.h"

namespace krSupport {

// Listens to one signal of each of any number of Ts; the derived class says to which. The handler
// runs on the sender's thread and may monitor, cancel, or delete the listener.
template <class T>
class SignalListener {
 public:
  // A one-shot listener forgets an object before it handles its signal. With `useScriptLock` the
  // handler runs under the lock of the host's scripts.
  explicit SignalListener(bool oneShot = true, bool useScriptLock = false)
      : m_oneShot(oneShot), m_scriptLock(makeScriptLock(useScriptLock)) {}
  SignalListener(const SignalListener&) = delete;
  SignalListener& operator=(const SignalListener&) = delete;
  virtual ~SignalListener() = default;

  bool monitorSignal(const T& object) {  // false if it is monitored already
    const kr::Reference<Signal<T>> signal = getSignal(object);
    if (m_monitored.contains(signal)) return false;
    m_monitored.insert(signal, signal->addCallback(new Slot(*this, *signal), m_client));
    return true;
  }
  bool cancelMonitoredSignal(const T& object) { return cancel(getSignal(object)); }
  void clearMonitoredSignals() {
    for (const auto& [signal, connection] : m_monitored) signal->disconnect(connection);
    m_monitored.clear();
  }
  int getMonitoredSignalCount() const { return m_monitored.size(); }

 protected:
  virtual void onSignalCallback(T* object) = 0;
  virtual kr::Reference<Signal<T>> getSignal(const T& object) = 0;
  // False passes this call over; a one-shot listener then goes on waiting.
  virtual bool invokeCallback(T&) const { return true; }

 private:
  // Knows its signal, so that a sender that is being destroyed need not be asked for it.
  class Slot : public krRTB::Function<T*> {
   public:
    Slot(SignalListener& listener, Signal<T>& signal) : m_listener(listener), m_signal(signal) {}
    void call(T* object) override { m_listener.callback(object, &m_signal); }

   private:
    SignalListener& m_listener;
    Signal<T>& m_signal;
  };

  void callback(T* object, Signal<T>* signal) {
    if (!invokeCallback(*object)) return;
    if (m_oneShot) cancel(signal);
    const krPython::Tunnel::Lock lock(m_scriptLock.get());
    onSignalCallback(object);
  }

  bool cancel(const kr::Reference<Signal<T>>& signal) {
    const auto found = m_monitored.find(signal);
    if (found == m_monitored.end()) return false;
    signal->disconnect(found.value());
    m_monitored.erase(found);
    return true;
  }

  krRTB::SignalClient m_client;
  kr::unordered_map<kr::Reference<Signal<T>>, krRTB::Connection*> m_monitored;
  const bool m_oneShot;
  const std::unique_ptr<krPython::Tunnel> m_scriptLock;
};

// Learns of the end of Ts, which have a `getDeletionSignal`.
template <class T>
class DeletionSignalListener : public SignalListener<T> {
 public:
  explicit DeletionSignalListener(bool useScriptLock = false)
      : SignalListener<T>(true, useScriptLock) {}

  bool monitorDeletion(const T& object) { return this->monitorSignal(object); }
  bool cancelMonitoredDeletion(const T& object) { return this->cancelMonitoredSignal(object); }
  void clearMonitoredDeletions() { this->clearMonitoredSignals(); }
  int getMonitoredDeletionCount() const { return this->getMonitoredSignalCount(); }

  virtual void onDeleted(T* object) = 0;

 private:
  void onSignalCallback(T* object) override { onDeleted(object); }
  kr::Reference<Signal<T>> getSignal(const T& object) override {
    return object.getDeletionSignal();
  }
};

}  // namespace krSupport
