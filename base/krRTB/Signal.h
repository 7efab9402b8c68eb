#pragma once

#include "kr/core.h"
#include "krRTB/Function.h"

// Signals call the slots that are connected to them, the newest first. A slot may disconnect
// itself or others, connect new ones, which the next emission calls, or destroy the signal. A
// signal and its clients belong to one thread at a time.
namespace krRTB {

// The receiver's side: its end is the end of every connection made with it. Copies start empty.
class SignalClient {
 public:
  SignalClient() = default;
  SignalClient(const SignalClient&) {}
  SignalClient& operator=(const SignalClient&) { return *this; }
  ~SignalClient();

 private:
  friend SignalBase;

  Connection* m_first = nullptr;
};

// Copies start without connections.
class SignalBase {
 public:
  SignalBase() = default;
  SignalBase(const SignalBase&) {}
  SignalBase& operator=(const SignalBase&) { return *this; }
  ~SignalBase() {
    if (m_first) disconnectAll();
  }

  // The signal owns the function from now on.
  Connection* addCallback(FunctionBase* function);
  Connection* addCallback(FunctionBase* function, SignalClient& client);
  void disconnect(Connection* connection);
  void disconnectInstance(const void* object);  // all whose slot tells isInstance(object)
  void disconnectAll();

  bool isConnected() const { return numConnections() > 0; }
  int numConnections() const;

 protected:
  template <class... Arguments>
  void emit(Arguments... arguments) {
    for (Connection* connection = m_first; connection;) {
      const Connection::Pin pin(*connection);
      if (!connection->m_blocked && !connection->m_ended) {
        KR_CHECK(dynamic_cast<Function<Arguments...>*>(connection));
        static_cast<Function<Arguments...>*>(connection)->call(arguments...);
      }
      connection = connection->m_ofSignal.next;  // null when the signal is gone
    }
  }

 private:
  Connection* m_first = nullptr;
};

template <class... Arguments>
class Signal : public SignalBase {
 public:
  void send(Arguments... arguments) { emit<Arguments...>(arguments...); }
};

using SignalVoid = Signal<>;
template <class T>
using SignalArg = Signal<T>;
template <class A, class B>
using Signal2Args = Signal<A, B>;
template <class A, class B, class C>
using Signal3Args = Signal<A, B, C>;

}  // namespace krRTB
