#pragma once

#include <cstdint>
#include <variant>
#include <vector>

#include "krString/IString.h"
#include "support/services/Replaceable.h"

// One fact about how the application is used.
struct ZRLAttribute {
  using Value = std::variant<krString::IString, double, bool, int>;

  static ZRLAttribute Create(const char16_t* key, Value value) { return {key, std::move(value)}; }

  krString::IString key;
  Value value;
};

// Facts that belong together.
struct ZRLState {
  static ZRLState Create(const char16_t* key) { return {key, {}}; }

  krString::IString key;
  std::vector<ZRLAttribute> attributes;
};

// A moment at which facts are reported.
struct ZRLWaypoint {
  static ZRLWaypoint Create(const char16_t* key) { return {key, {}}; }

  krString::IString key;
  std::vector<ZRLState> states;
};

enum ZP4_MODE { kZP4Release, kZP4Beta, kZP4Preview };

// Where usage reports go. This class drops them: they may name the customer's work, and nobody has
// been asked to opt in. Called on the host's thread and, after a crash, on the reporting thread.
class ZRLFacade : public krSupport::Replaceable<ZRLFacade> {
 public:
  using IString = krString::IString;
  using Window = unsigned long;

  struct Setup {
    IString configurationFile, mapFile;
    int language;  // a locale number
    ZP4_MODE mode;
  };

  virtual void Initialize(const ZRLWaypoint&, const Setup&) {}
  virtual void Uninitialize(const ZRLWaypoint&) {}
  virtual void UpdateLanguage(int /*language*/, const IString& /*resourceLibrary*/) {}
  virtual void DisplayOptInDialog(Window /*owner*/, bool /*atStartUp*/) {}
  virtual void CheckPrevCloseStatus(Window /*owner*/, const IString& /*productName*/) {}
  virtual void WaypointReached(const ZRLWaypoint&) {}
  // The times are in ticks of 100 ns.
  virtual void OnCrash(const ZRLWaypoint&, unsigned /*crashCount*/, std::uint64_t /*uptime*/,
                       std::uint64_t /*calendarUptime*/) {}
};
