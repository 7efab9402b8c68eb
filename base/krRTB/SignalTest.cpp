#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <stdexcept>
#include <string>

#include "krRTB/Signal.h"

namespace krRTB {
namespace {

// A receiver that writes its name into a log and then does what the test wants.
struct Receiver : SignalClient {
  Receiver(char name, std::string& log) : name(name), log(log) {}
  void receive(int value) {
    log += name + std::to_string(value);
    if (action) action();
  }
  Connection* connectTo(SignalBase& signal) {
    return signal.addCallback(new FunctionArgMember<int, Receiver>(this, &Receiver::receive),
                              *this);
  }

  char name;
  std::string& log;
  std::function<void()> action;
};

struct SignalTest : testing::Test {
  std::string send(int value = 1) {
    log.clear();
    signal->send(value);
    return log;
  }

  std::string log;
  std::unique_ptr<SignalArg<int>> signal = std::make_unique<SignalArg<int>>();
  Receiver a{'a', log}, b{'b', log}, c{'c', log};
  Connection* toA = a.connectTo(*signal);
  Connection* toB = b.connectTo(*signal);
  Connection* toC = c.connectTo(*signal);
};

TEST_F(SignalTest, CallsTheNewestFirst) {
  EXPECT_EQ(send(7), "c7b7a7");
  toB->block(true);
  EXPECT_EQ(send(), "c1a1");
  toB->block(false);
  signal->disconnect(toC);
  EXPECT_EQ(send(), "b1a1");
  signal->disconnectInstance(&a);
  EXPECT_EQ(send(), "b1");
  EXPECT_EQ(signal->numConnections(), 1);
  EXPECT_FALSE(SignalArg<int>(*signal).isConnected());
}

TEST_F(SignalTest, EitherEndMayGoFirst) {
  {
    Receiver d('d', log), copy(d);
    d.connectTo(*signal);
    SignalArg<int> other;
    d.connectTo(other);
    EXPECT_EQ(send(), "d1c1b1a1");
  }
  EXPECT_EQ(send(), "c1b1a1");
  signal.reset();
}

TEST_F(SignalTest, SlotsMayChangeTheConnections) {
  b.action = [&] { signal->disconnect(toB), signal->disconnect(toA); };
  EXPECT_EQ(send(), "c1b1");
  EXPECT_EQ(send(), "c1");
  c.action = [&] { a.connectTo(*signal); };
  EXPECT_EQ(send(), "c1");
  c.action = nullptr;
  EXPECT_EQ(send(), "a1c1");
  a.action = [&] { signal->disconnectAll(); };
  EXPECT_EQ(send(), "a1");
  EXPECT_FALSE(signal->isConnected());
}

TEST_F(SignalTest, SlotsMayEmitAgainAndDisconnectWhatIsRunning) {
  c.action = [&] {
    c.action = [&] {
      signal->disconnect(toC);
      EXPECT_EQ(signal->numConnections(), 2);
    };
    signal->send(2);
  };
  EXPECT_EQ(send(), "c1c2b2a2b1a1");
  EXPECT_EQ(send(), "b1a1");
}

TEST_F(SignalTest, SlotsMayDestroyTheSignal) {
  b.action = [&] { signal.reset(); };
  EXPECT_EQ(send(), "c1b1");
}

TEST_F(SignalTest, ExceptionsLeaveTheConnectionUsable) {
  b.action = [] { throw std::runtime_error("slot"); };
  EXPECT_THROW(send(), std::runtime_error);
  b.action = nullptr;
  EXPECT_EQ(send(), "c1b1a1");
  signal->disconnect(toB);
  EXPECT_EQ(send(), "c1a1");
}

int sSum = 0;
void add(int a, int& b) { sSum += a + b++; }

TEST(Signal, ReachesGlobalFunctionsWithSeveralArguments) {
  Signal2Args<int, int&> signal;
  auto* function = new Function2ArgsGlobal<int, int&>(add);
  signal.addCallback(function);
  EXPECT_TRUE(function->isGlobalFunction(reinterpret_cast<void*>(add)));
  int counter = 4;
  signal.send(3, counter);
  EXPECT_EQ(sSum, 7);
  EXPECT_EQ(counter, 5);
}

}  // namespace
}  // namespace krRTB
