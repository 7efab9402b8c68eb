/*
 * Follows values, captions and cancellation through up to three nested progresses, with a listener
 * on the outermost one that records what reaches it. Later tests destroy the whole before its
 * phase and let two threads fill one progress.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <thread>

#include "krUtil/Progress.h"

namespace krUtil {
namespace {

struct Listener : krRTB::SignalClient {
  explicit Listener(Progress& progress) {
    auto connect = [&](auto& signal, auto function) {
      signal.addCallback(new krRTB::FunctionArgMember<Progress&, Listener>(this, function), *this);
    };
    connect(progress.updateSignal(), &Listener::update);
    connect(progress.checkCancelSignal(), &Listener::check);
    connect(progress.captionSignal(), &Listener::caption);
    connect(progress.destroySignal(), &Listener::end);
  }
  void update(Progress& progress) { value = progress.get(), ++updates; }
  void check(Progress& progress) {
    if (value >= cancelAt) progress.cancel();
  }
  void caption(Progress& progress) { text = progress.getCaption(); }
  void end(Progress&) { ended = true; }

  // A value never exceeds 1, so with 2 the listener doesn't cancel until a test lowers the limit.
  double value = 0, cancelAt = 2;
  int updates = 0;
  krString::IString text;
  bool ended = false;
};

TEST(Progress, PhasesFillTheirShares) {
  Progress whole, phase, part;
  Listener listener(whole);
  whole.subPhase(0.5, phase);
  phase.subPhase(0.5, part);
  part.set(1);
  EXPECT_DOUBLE_EQ(phase.get(), 0.5);
  // Scaled by both shares: 1 * 0.5 * 0.5.
  EXPECT_DOUBLE_EQ(listener.value, 0.25);
  // Reusing the handle starts a new phase at 0; the 0.5 that the old one gave to its parent stays.
  phase.subPhase(0.5, part);
  EXPECT_EQ(part.get(), 0);
  // Too large a value is cut to 1, and NaN changes nothing.
  part.set(7);
  part.set(NAN);
  EXPECT_EQ(part.get(), 1);
  EXPECT_DOUBLE_EQ(whole.get(), 0.5);
  whole.subPhase(0.5, phase);
  phase.set(0.5);
  // 0.5 from the first phase plus 0.5 * 0.5 from the second.
  EXPECT_DOUBLE_EQ(listener.value, 0.75);
  part.set(0);  // its phase has ended
  EXPECT_DOUBLE_EQ(whole.get(), 0.75);
  part.setCaption("nobody");
  phase.setCaption("caf\u00E9");
  EXPECT_EQ(listener.text, u"caf\u00E9");
}

TEST(Progress, CancellationReachesAllPhases) {
  Progress whole, phase, part;
  Listener listener(whole);
  whole.subPhase(1, phase);
  phase.subPhase(1, part);
  EXPECT_FALSE(part.cancelled());
  listener.cancelAt = 0.5;
  part.set(0.6);
  // The value 0.6 alone cancels nothing: the listener does so when asked here, and marks the
  // whole, which the part finds through its parents.
  EXPECT_TRUE(part.cancelled());
  EXPECT_TRUE(whole.cancelled());

  Progress other, inner;
  other.subPhase(1, inner);
  inner.cancel();
  EXPECT_TRUE(inner.cancelled());
  // A cancel reaches inwards only.
  EXPECT_FALSE(other.cancelled());
}

TEST(Progress, APhaseMayOutliveTheWhole) {
  auto whole = std::make_unique<Progress>();
  Progress phase;
  Listener listener(*whole);
  whole->subPhase(1, phase);
  whole.reset();
  EXPECT_TRUE(listener.ended);
  // The phase is its own root now, and nobody listens there.
  phase.set(0.5);
  EXPECT_EQ(listener.updates, 0);
  EXPECT_FALSE(phase.cancelled());
}

TEST(Progress, ThreadsShareIt) {
  Progress whole;
  Listener listener(whole);
  auto work = [&whole] {
    Progress phase;
    whole.subPhase(0.5, phase);
    for (int i = 1; i <= 1000 && !phase.cancelled(); ++i) phase.set(i / 1000.0);
  };
  std::thread first(work), second(work);
  first.join();
  second.join();
  EXPECT_NEAR(whole.get(), 1, 1e-9);
  // The last change must reach the listener, even when the other thread was inside it at that
  // moment.
  EXPECT_EQ(listener.value, whole.get());
}

}  // namespace
}  // namespace krUtil
