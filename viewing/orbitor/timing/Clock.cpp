/*
 * Supplies time from the steady clock and timers from krWindow, and lets one process-wide pointer
 * divert callers of Current to another clock.
 */
#include "viewing/orbitor/timing/Clock.h"

#include <chrono>

#include "krWindow/Window.h"

namespace Orbitor {
namespace {

Clock* sInstalled = nullptr;

}  // namespace

// Steady time doesn't jump when the wall clock is set, so differences between reads stay
// meaningful.
double Clock::Now() {
  return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

Clock::TimerId Clock::StartTimer(unsigned milliseconds, void (*expired)(TimerId)) {
  return krWindow::startTimer(milliseconds, expired);
}

void Clock::StopTimer(TimerId id) { krWindow::stopTimer(id); }

Clock& Clock::Current() {
  if (sInstalled) return *sInstalled;
  static Clock& system = *new Clock;  // outlives static objects that stop their timers
  return system;
}

void Clock::Install(Clock* clock) { sInstalled = clock; }

}  // namespace Orbitor
