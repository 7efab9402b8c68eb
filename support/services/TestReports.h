/*
 * Gives a test its own account and reporting state, and writes down the key of each waypoint that
 * the usage client sends. It installs itself as the facade for as long as it lives, so only one
 * should exist at a time.
 */
#pragma once

#include <string>
#include <vector>

#include "support/application/TestAccount.h"
#include "support/services/DZQSession.h"
#include "support/services/VPQSettings.h"
#include "support/services/ZRLInitialized.h"
#include "support/services/krQTPClient.h"

namespace krSupport {

// For tests: a fresh account with fresh crash and usage reporting, whose calls are noted.
class TestReports : public ZRLFacade {
 public:
  // `account` is already set up when this body runs, so settings built from here on find its
  // directories. The model year must be set before the first use of `VPQSettings`, whose
  // constructor reads it.
  TestReports() {
    forgetRecords();
    install(this);
    Product::instance().setModelYear(u"2027");
  }
  // Uninstalling comes first, so that nothing sent during the cleanup reaches an object that is
  // ending. `account` outlasts this body.
  ~TestReports() override {
    install(nullptr);
    forgetRecords();
  }

  void Initialize(const ZRLWaypoint& waypoint, const Setup&) override { note(waypoint); }
  void Uninitialize(const ZRLWaypoint& waypoint) override { note(waypoint); }
  void DisplayOptInDialog(Window owner, bool atStartUp) override {
    calls.push_back((atStartUp ? "ask " : "ask again ") + std::to_string(owner));
  }
  void WaypointReached(const ZRLWaypoint& waypoint) override {
    // Throws before anything is noted, so `calls` and `last` stay as they were.
    if (throws) throw std::runtime_error("no way out");
    note(last = waypoint);
  }
  void OnCrash(const ZRLWaypoint& waypoint, unsigned, std::uint64_t, std::uint64_t) override {
    note(waypoint);
  }

  static IString statisticsFile() {
    return krOS::Filename::join(ApplicationSettings::instance().getAppDataDirectory(), u"DZQ.INI");
  }

  TestAccount account;
  std::vector<std::string> calls;
  ZRLWaypoint last;  // that was reached
  bool throws = false;

 private:
  void note(const ZRLWaypoint& waypoint) { calls.push_back(waypoint.key.asUTF8()); }

  static void forgetRecords() {
    krQTPClient::destruct();
    ZRLSetInitialized(false);
    VPQSettings::destruct();
    DZQSession::destruct();
  }
};

}  // namespace krSupport
