/*
 * Checks the event queue with real threads, wakes and a client, and then the way of a message from
 * sender to dispatcher. Waits without a limit serve as checks themselves: a lost notification
 * would show as a test that hangs.
 */
#include <gtest/gtest.h>

#include <optional>
#include <thread>
#include <vector>

#include "krInput/Input.h"

namespace krInput {
namespace {

TEST(EventQueue, KeepsTheOrderOfEachOfFourThreads) {
  constexpr unsigned kEach = 5000;
  EventQueue queue;
  std::vector<std::jthread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      // The type tells the thread, 1 to 4, and the button counts that thread's events. Threads may
      // mix, but each one's numbers must come out as 0, 1, 2 and so on.
      for (unsigned i = 0; i < kEach; ++i) queue.queueEvent(new Event(EventType(t + 1), i));
    });
  unsigned next[5] = {};
  EventList events;
  for (unsigned taken = 0; taken < 4 * kEach; taken += events.size()) {
    queue.wait(0);
    queue.swap(events);
    for (const auto& event : events) ASSERT_EQ(event->button, next[event->type]++);
  }
  EXPECT_EQ(queue.getLastType(), kNoEvent);
}

TEST(EventQueue, AWakeIsNeverLost) {
  EventQueue queue;
  queue.wake();
  queue.wait(0);
  std::jthread waker([&] { queue.wake(); });
  queue.wait(0);
  // Both wakes are used up, so only the time limit ends this wait; 0 would block forever.
  queue.wait(0.001);
}

TEST(EventQueue, TellsItsClient) {
  struct : EventQueueClient {
    void userActivity(EventQueue&) override { ++calls; }
    int calls = 0;
  } client;
  EventQueue queue;
  queue.setClient(&client);
  queue.queueEvent(new Event(kMotion, 0));
  queue.setClient(nullptr);
  queue.queueEvent(new Event(kRedraw, 0));
  EXPECT_EQ(client.calls, 1);
  EXPECT_EQ(queue.getLastType(), kRedraw);
}

TEST(MessageEvent, ReachesTheHostOfTheNewestBinding) {
  struct : EventDispatcher {
    void dispatch(Event& event) override { heard += event.name + event.arguments; }
    krString::IString heard;
  } host;
  EventQueue first, second;
  // No binding lives yet, so this reaches neither queue.
  MessageEvent::send("dropped", true);
  const MessageEvent older(first);
  std::optional<MessageEvent> newer(std::in_place, second);
  MessageEvent::send("other", true);
  // Makes the older binding the newest again, so the next message goes to the first queue.
  newer.reset();
  MessageEvent::send("Größe", "(1,)", true);

  EventList events;
  first.swap(events);
  host.dispatchAll(events, true);
  EXPECT_EQ(host.heard, u"Größe(1,)");
  EXPECT_TRUE(host.isMessageDispatched());
  // Nothing new waits, so the list comes back empty and dispatching it resets the flag.
  first.swap(events);
  host.dispatchAll(events, true);
  EXPECT_FALSE(host.isMessageDispatched());
  EXPECT_EQ(second.getLastType(), kMessage);
}

}  // namespace
}  // namespace krInput
