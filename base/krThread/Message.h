#pragma once

#include <atomic>

#include "kr/map.h"
#include "kr/vector.h"
#include "krRTB/AsyncSignal.h"
#include "krRTB/Signal.h"
#include "krThread/Mutex.h"
#include "krThread/Thread.h"

namespace krThread {

class MessageReceiver;

// Made by one thread, dispatched and then destroyed by another.
class Message {
 public:
  virtual ~Message() = default;
  virtual void dispatch() = 0;
};

// Emits a signal on the receiving thread, once.
class AsyncSignalMessage : public Message {
 public:
  explicit AsyncSignalMessage(krRTB::AsyncSignal* signal) : m_signal(signal) {}  // takes it over
  ~AsyncSignalMessage() override { delete m_signal; }
  AsyncSignalMessage(const AsyncSignalMessage&) = delete;
  AsyncSignalMessage& operator=(const AsyncSignalMessage&) = delete;

  void dispatch() override;

 private:
  krRTB::AsyncSignal* m_signal;
};

// Posts messages to the receiver that it is connected to. Either side may be destroyed first.
class MessageSender {
 public:
  MessageSender() = default;
  ~MessageSender() { disconnect(); }
  MessageSender(const MessageSender&) = delete;
  MessageSender& operator=(const MessageSender&) = delete;

  void connect(MessageReceiver& receiver);  // leaves the former receiver
  void disconnect();                        // what was sent stays with the receiver

  // Both take the object over. Without a receiver it is destroyed unseen.
  void send(Message* message);
  void sendAsyncSignal(krRTB::AsyncSignal* signal);

 private:
  friend class MessageReceiver;

  Mutex m_mutex;
  MessageReceiver* m_receiver = nullptr;
};

// Belongs to the thread that waits for the messages and dispatches them.
class MessageReceiver {
 public:
  MessageReceiver() = default;
  virtual ~MessageReceiver();  // dispatches what is left
  MessageReceiver(const MessageReceiver&) = delete;
  MessageReceiver& operator=(const MessageReceiver&) = delete;

  void connect(MessageSender& sender) { sender.connect(*this); }
  void wait();     // until there is a message
  int dispatch();  // all that have arrived, in order; returns their number

 protected:
  // Called by the sending thread, with sender and receiver locked.
  virtual void onMessageReceived() {}

 private:
  friend class MessageSender;

  kr::vector<Message*> takePending();

  Condition m_condition;  // its mutex guards the rest
  kr::set<MessageSender*> m_senders;
  kr::vector<Message*> m_pending;
};

}  // namespace krThread

namespace krRTB {

template <class S>
class AsyncSignalArg;

// Sends a signal with the given argument. The signal must still exist then.
template <class T>
class AsyncSignalArg<SignalArg<T>> : public AsyncSignal {
 public:
  AsyncSignalArg(SignalArg<T>& signal, T argument) : m_signal(&signal), m_argument(argument) {}
  void emit() override { m_signal->send(m_argument); }

 private:
  SignalArg<T>* m_signal;
  T m_argument;
};

}  // namespace krRTB

namespace krThread {

// Calls poll() on a thread of its own, again and again, until that returns false or the thread is
// told to stop. Then the receiver's thread sends getSigTerminated(), if this object still exists.
class PollingThread {
 public:
  PollingThread();
  PollingThread(const PollingThread&) = delete;
  PollingThread& operator=(const PollingThread&) = delete;

  // Waits for the thread. A derived class must have called stop() in its own destructor, since
  // its poll() is gone by now.
  virtual ~PollingThread();

  virtual bool poll() = 0;

  krUtil::Error start(MessageReceiver& receiver);  // once
  void terminateAsync();                           // after the poll() that is running
  krRTB::SignalArg<PollingThread*>& getSigTerminated() { return m_sigTerminated; }

 protected:
  MessageSender& getSender() { return m_sender; }  // for messages from poll()
  void stop();                                     // ends the loop and waits for it

 private:
  class Link;
  class Terminated;

  void loop();

  krRTB::SignalArg<PollingThread*> m_sigTerminated;
  MessageSender m_sender;
  kr::Reference<Link> m_link;
  Thread* m_thread = nullptr;
  std::atomic<bool> m_terminate = false;
};

}  // namespace krThread
