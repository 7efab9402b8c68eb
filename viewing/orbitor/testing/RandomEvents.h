#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <string>
#include <vector>

#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/testing/TestHost.h"

namespace Orbitor {

// For tests: plays events in a seeded random order, and after each asks for a usable camera. Now
// and then the user lets go of everything; no operation, shot or overridden parameter may outlast
// that. It brings the host's own events; a tool or widget adds its events with Add, and with
// OnLetGo the releases that end its drags. With --gtest_shuffle --gtest_repeat=100 each round has
// events of its own.
class RandomEvents {
 public:
  RandomEvents(TestHost& host, unsigned seed)
      : m_host(host), m_random(seed + 1000 * testing::UnitTest::GetInstance()->random_seed()) {
    AddHostEvents();
  }

  // An event comes `weight` times as often as a resize.
  void Add(const std::string& name, int weight, const std::function<void()>& play) {
    m_events.insert(m_events.end(), weight, {name, play});
  }
  void OnLetGo(std::function<void()> release) { m_releases.push_back(std::move(release)); }

  void Run(int count) {
    const CameraParameters start = m_host.camera;
    for (int i = 1; i <= count; ++i) {
      const Event& event = m_events[Int(0, m_events.size() - 1)];
      event.play();
      ASSERT_TRUE(isUsable(m_host.camera)) << "event " << i << ": " << event.name;
      if (i % kEventsPerRound != 0 && i != count) continue;
      for (const auto& release : m_releases) release();
      m_host.Settle();
      ASSERT_FALSE(m_host.IsOperationActive(OperationType::AllOperations)) << "event " << i;
      ASSERT_FALSE(m_host.IsShotActive()) << "event " << i;
      ASSERT_TRUE(m_host.GetParameterOverrides().IsEmpty()) << "event " << i;
      if (Chance(0.5)) m_host.camera = start;  // or it would spend most of its time lost in space
    }
  }

  int Int(int lowest, int highest) { return lowest + int(m_random() % (highest - lowest + 1)); }
  double Real(double lowest, double highest) {
    return std::lerp(lowest, highest, m_random() * 0x1p-32);
  }
  bool Chance(double probability) { return Real(0, 1) < probability; }
  Vector3 Vector(double reach) {
    return {Real(-reach, reach), Real(-reach, reach), Real(-reach, reach)};
  }

  // The pointer takes a small step or a leap, which may leave the viewport.
  void MovePointer() {
    const bool leap = Chance(0.1);
    x = leap ? Int(-200, 1200) : x + Int(-15, 15);
    y = leap ? Int(-200, 1000) : y + Int(-15, 15);
  }
  int x = 0, y = 0;

 private:
  static constexpr int kEventsPerRound = 400;
  struct Event {
    std::string name;
    std::function<void()> play;
  };

  void AddHostEvents() {
    Add("frame", 25, [this] { m_host.Frame(Chance(0.05) ? Real(0, 2) : Real(0, 0.03)); });
    Add("timers", 3, [this] { m_host.clock.Advance(Real(0, 0.7)); });
    Add("resize", 1, [this] {
      const bool tiny = Chance(0.3);
      m_host.Parameters().ViewportWidth = tiny ? Int(0, 2) : Int(200, 1200);
      m_host.Parameters().ViewportHeight = tiny ? Int(0, 2) : Int(200, 1000);
    });
    Add("projection", 1, [this] { m_host.camera.projection = Int(0, 1); });
    Add("setting", 2, [this] {
      ApplicationParameters& p = m_host.Parameters();
      bool* switches[] = {
          &p.DoSnapOrbit,          &p.FlyPlanarMotion,      &p.UseProjectionTransitions,
          &p.AutoSwitchProjection, &p.UsePrimaryDirections, &m_host.marksShots};
      *switches[Int(0, std::size(switches) - 1)] ^= true;
    });
  }

  TestHost& m_host;
  std::mt19937 m_random;
  std::vector<Event> m_events;
  std::vector<std::function<void()>> m_releases;
};

}  // namespace Orbitor
