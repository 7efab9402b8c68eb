/*
 * Hands objects from one thread to another. send() appends to the receiver's pending list under
 * its lock and wakes it, wait() sleeps until that list holds something, and dispatch() takes the
 * list out and then runs it. Senders and receivers point at each other, so the destructor of
 * either parts them. PollingThread loops on its own thread and then posts a closing message, which
 * finds it through a shared Link that can outlive it.
 */
#include "krThread/Message.h"

#include <exception>
#include <utility>

namespace krThread {

namespace {

// Held while senders and receivers are tied or parted. Locks are taken in the order: this one, a
// sender's, a receiver's.
Mutex& connections() {
  // Never destroyed, so that static senders and receivers can still part while the program exits.
  static Mutex& mutex = *new Mutex;
  return mutex;
}

// What a message throws is thrown on only when all are dispatched, as nobody else has them.
int dispatchAll(const kr::vector<Message*>& messages) {
  std::exception_ptr thrown;
  for (Message* message : messages) {
    try {
      message->dispatch();
    } catch (...) {
      // When several messages throw, the last exception is the one kept.
      thrown = std::current_exception();
    }
    delete message;
  }
  if (thrown) std::rethrow_exception(thrown);
  return messages.size();
}

}  // namespace

void AsyncSignalMessage::dispatch() {
  krRTB::AsyncSignal* const signal = std::exchange(m_signal, nullptr);
  if (signal) signal->emit();
  delete signal;
}

void MessageSender::connect(MessageReceiver& receiver) {
  const Lock lockAll(connections());
  // Takes connections() a second time, which the recursive mutex allows. Holding it over both
  // steps keeps another connect() from coming in between.
  disconnect();
  const Lock lockThis(m_mutex);
  const Lock lockReceiver(receiver.m_condition.getMutex());
  receiver.m_senders.insert(this);
  m_receiver = &receiver;
}

void MessageSender::disconnect() {
  const Lock lockAll(connections());
  const Lock lockThis(m_mutex);
  if (!m_receiver) return;
  const Lock lockReceiver(m_receiver->m_condition.getMutex());
  m_receiver->m_senders.eraseMatching(this);
  m_receiver = nullptr;
}

void MessageSender::send(Message* message) {
  if (!message) return;
  {
    const Lock lockThis(m_mutex);
    if (m_receiver) {
      // The receiver can't go away here, since its destructor needs m_mutex to part from this
      // sender.
      const Lock lockReceiver(m_receiver->m_condition.getMutex());
      m_receiver->m_pending.append(message);
      m_receiver->m_condition.signal();
      m_receiver->onMessageReceived();
      return;
    }
  }
  delete message;
}

void MessageSender::sendAsyncSignal(krRTB::AsyncSignal* signal) {
  send(new AsyncSignalMessage(signal));
}

MessageReceiver::~MessageReceiver() {
  {
    // Keeps a sender from vanishing between begin() and disconnect(), as its destructor needs this
    // lock too. Each disconnect() shrinks the set, so the loop ends.
    const Lock lockAll(connections());
    while (!m_senders.isEmpty()) (*m_senders.begin())->disconnect();
  }
  dispatchAll(takePending());
}

kr::vector<Message*> MessageReceiver::takePending() {
  const Lock lock(m_condition.getMutex());
  // What arrives during a dispatch lands in the new, empty list and stays for the next call.
  return std::exchange(m_pending, {});
}

void MessageReceiver::wait() {
  const Lock lock(m_condition.getMutex());
  while (m_pending.isEmpty()) m_condition.wait(krUtil::Interval());
}

int MessageReceiver::dispatch() { return dispatchAll(takePending()); }

// Lets the last message find out whether the polling thread is still there.
class PollingThread::Link : public ReferenceCount {
 public:
  explicit Link(PollingThread* owner) : m_owner(owner) {}

  // Waits while another thread is in sendTerminated(), so the owner isn't destroyed under its
  // slots.
  void clear() {
    const Lock lock(m_mutex);
    m_owner = nullptr;
  }
  void sendTerminated() {
    const Lock lock(m_mutex);
    if (m_owner) m_owner->m_sigTerminated.send(m_owner);
  }

 private:
  Mutex m_mutex;  // a slot may destroy the polling thread, so the holder locks again
  PollingThread* m_owner;
};

class PollingThread::Terminated : public krRTB::AsyncSignal {
 public:
  explicit Terminated(const kr::Reference<Link>& link) : m_link(link) {}
  void emit() override { m_link->sendTerminated(); }

 private:
  kr::Reference<Link> m_link;
};

PollingThread::PollingThread() : m_link(new Link(this)) {}

PollingThread::~PollingThread() {
  stop();
  m_link->clear();
  delete m_thread;
}

krUtil::Error PollingThread::start(MessageReceiver& receiver) {
  if (m_thread) return krUtil::Error(1, "Object started already");
  m_sender.connect(receiver);
  m_thread = new Thread;
  m_thread->getSignal().addCallback(
      new krRTB::FunctionVoidMember<PollingThread>(this, &PollingThread::loop));
  const krUtil::Error error = m_thread->start();
  if (error.num() != 0) {
    m_sender.disconnect();
    delete std::exchange(m_thread, nullptr);
  }
  return error;
}

void PollingThread::loop() {
  // The flag is read before each poll(), so after an early terminateAsync() none runs, yet the
  // message below is still sent.
  while (!m_terminate && poll()) {
  }
  m_sender.sendAsyncSignal(new Terminated(m_link));
}

void PollingThread::terminateAsync() { m_terminate = true; }

void PollingThread::stop() {
  terminateAsync();
  if (m_thread) m_thread->wait();
}

}  // namespace krThread
