#pragma once

#include <cstdint>

namespace krSupport {

// How often and how long this user has run this build, and how often it crashed. Every object is a
// view of one record, which the first reads from "DZQ.INI" in the application's data folder; each
// release has a section there. Takes no lock.
class DZQSession {
 public:
  DZQSession();
  static void destruct();  // forgets the record, so that the next use reads the file again

  // Each counts once in a process, however often it is called.
  void startSession();
  void incrementCrashCount();

  void updateTimes();
  void save();  // a failure leaves the file as it was

  unsigned crashCount() const;
  unsigned sessionStartCount() const;

  // As of the last updateTimes. The first two are sums over all sessions, in ticks of 100 ns.
  std::uint64_t uptime() const;  // processor time
  std::uint64_t calendarUptime() const;
  unsigned currentSecconLength() const;  // seconds since this process began
};

}  // namespace krSupport
