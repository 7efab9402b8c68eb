/*
 * Checks who gets a message, in which order, and what becomes of those that nobody gets. Letters
 * leave a trace in a string, so one comparison shows both dispatch and loss. The polling tests run
 * a real thread and let the test's own thread act as the receiver.
 */
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "krThread/Message.h"

namespace krThread {
namespace {

// Writes its letter when it is dispatched and "~" when it is destroyed without that.
class Letter : public Message {
 public:
  Letter(std::string& text, char letter) : m_text(text), m_letter(letter) {}
  ~Letter() override {
    if (m_letter) m_text += '~';
  }
  // Leaves 0 behind, so the destructor adds no "~" after a dispatch.
  void dispatch() override { m_text += std::exchange(m_letter, 0); }

 private:
  std::string& m_text;
  char m_letter;
};

TEST(MessageSender, ReachesOneReceiverAtATime) {
  // Declared first and so destroyed last, since letters write to it until the receivers are gone.
  std::string text;
  MessageSender sender, other;
  MessageReceiver first, second;
  sender.send(new Letter(text, 'x'));  // nobody is there
  sender.send(nullptr);
  sender.connect(first);
  other.connect(first);
  sender.send(new Letter(text, 'a'));
  other.send(new Letter(text, 'b'));
  // Moves the sender over, while 'a' stays with the first receiver. That one then has 'a' and 'b',
  // the second only 'c'.
  second.connect(sender);
  sender.send(new Letter(text, 'c'));
  first.wait();
  EXPECT_EQ(first.dispatch(), 2);
  EXPECT_EQ(first.dispatch(), 0);
  EXPECT_EQ(second.dispatch(), 1);
  EXPECT_EQ(text, "~abc");
}

TEST(MessageReceiver, DispatchesWhatIsLeftAtItsEnd) {
  std::string text;
  MessageSender sender;
  {
    MessageReceiver receiver;
    sender.connect(receiver);
    sender.send(new Letter(text, 'a'));
    sender.send(new Letter(text, 'b'));
  }
  // The receiver's destructor has cut the connection, so this letter is destroyed at once and adds
  // the "~".
  sender.send(new Letter(text, 'c'));
  EXPECT_EQ(text, "ab~");
}

TEST(MessageReceiver, DispatchesAlsoWhatFollowsAMessageThatThrows) {
  struct Thrower : Message {
    void dispatch() override { throw 1; }
  };
  std::string text;
  MessageSender sender;
  MessageReceiver receiver;
  sender.connect(receiver);
  sender.send(new Thrower);
  sender.send(new Letter(text, 'a'));
  EXPECT_THROW(receiver.dispatch(), int);
  EXPECT_EQ(text, "a");
}

class Countdown : public PollingThread {
 public:
  explicit Countdown(int steps) : left(steps) {}
  // Must come before left and this poll() are gone, as the thread uses both.
  ~Countdown() override { stop(); }
  bool poll() override { return --left != 0; }
  std::atomic<int> left;
};

struct Listener {
  PollingThread* terminated = nullptr;
  void set(PollingThread* thread) { terminated = thread; }
};

TEST(PollingThread, PollsUntilItIsDoneAndTellsTheReceiver) {
  MessageReceiver receiver;
  Listener listener;
  // poll() leaves 2, 1 and 0, and the third call returns false.
  Countdown thread(3);
  thread.getSigTerminated().addCallback(
      new krRTB::FunctionArgMember<PollingThread*, Listener>(&listener, &Listener::set));
  EXPECT_EQ(thread.start(receiver).num(), 0);
  EXPECT_STREQ(thread.start(receiver).message(), "Object started already");
  receiver.wait();
  EXPECT_EQ(listener.terminated, nullptr);
  EXPECT_EQ(receiver.dispatch(), 1);
  EXPECT_EQ(listener.terminated, &thread);
  EXPECT_EQ(thread.left, 0);
}

TEST(PollingThread, MayGoBeforeItsLastMessageArrives) {
  MessageReceiver receiver;
  {
    // Counts from -2 away from zero, so it is stop() in the destructor that ends the loop.
    Countdown endless(-1);
    endless.start(receiver);
  }
  // The message is still counted, but its link has no owner by now and sends nothing.
  EXPECT_EQ(receiver.dispatch(), 1);
}

}  // namespace
}  // namespace krThread
