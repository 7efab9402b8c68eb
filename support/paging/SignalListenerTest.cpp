#include <gtest/gtest.h>

#include <functional>

#include "support/paging/GeometryData.h"
#include "support/paging/SignalListener.h"

namespace krSupport {
namespace {

struct Bell : Signaller<Bell> {
  bool loud = true;
};

struct Ear : SignalListener<Bell> {
  using SignalListener::SignalListener;

  void onSignalCallback(Bell*) override {
    ++heard;
    if (const auto act = reaction) act();
  }
  kr::Reference<Signal<Bell>> getSignal(const Bell& bell) override { return bell.getSignal(); }
  bool invokeCallback(Bell& bell) const override { return bell.loud; }

  int heard = 0;
  std::function<void()> reaction;
};

TEST(SignalListener, HearsUntilItCancelsOrEnds) {
  Bell a, b;
  {
    Ear ear(false);
    EXPECT_TRUE(ear.monitorSignal(a) && ear.monitorSignal(b));
    EXPECT_FALSE(ear.monitorSignal(a));
    a.sendSignal(false);
    a.sendSignal(false);
    EXPECT_TRUE(ear.cancelMonitoredSignal(a));
    EXPECT_FALSE(ear.cancelMonitoredSignal(a));
    a.sendSignal(false);
    EXPECT_EQ(ear.heard, 2);
  }
  EXPECT_FALSE(b.getSignal()->isConnected());
}

TEST(SignalListener, AOneShotIsUsedUpByTheFirstCallThatItTakes) {
  Bell bell;
  Ear ear(true);
  ear.monitorSignal(bell);
  bell.loud = false;
  bell.sendSignal(false);
  EXPECT_EQ(ear.getMonitoredSignalCount(), 1);
  bell.loud = true;
  const auto first = bell.getSignal();
  bell.sendSignal(true);
  EXPECT_EQ(ear.heard, 1);
  EXPECT_EQ(ear.getMonitoredSignalCount(), 0);
  EXPECT_NE(bell.getSignal(), first);
}

TEST(SignalListener, AHandlerUnderTheScriptLockMayDeleteItsListener) {
  Bell bell;
  Ear other(false);
  other.monitorSignal(bell);
  auto ear = std::make_unique<Ear>(false, true);
  ear->reaction = [&] { ear.reset(); };
  ear->monitorSignal(bell);
  bell.sendSignal(false);
  EXPECT_FALSE(ear);
  EXPECT_EQ(other.heard, 1);
  std::thread([] { krPython::Tunnel::Lock{krPython::Tunnel(u"")}; }).join();  // it was given back
}

TEST(DeletionSignalListener, LearnsTheAddressOfWhatEnds) {
  struct Mourner : DeletionSignalListener<GeometryData> {
    void onDeleted(GeometryData* data) override { deleted = data; }
    const void* deleted = nullptr;
  } mourner;
  kr::Reference<GeometryData> data = new GeometryData;
  const void* address = data.get();
  mourner.monitorDeletion(*data);
  data.reset();
  EXPECT_EQ(mourner.deleted, address);
  EXPECT_EQ(mourner.getMonitoredDeletionCount(), 0);
}

}  // namespace
}  // namespace krSupport
