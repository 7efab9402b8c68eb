#pragma once

#include <cstdio>

#include "kr/ReferenceCount.h"
#include "krString/CString.h"

namespace kr {

// A counted object that is also part of a process-wide total of live objects, by which a host or
// a test finds leaks. Any thread may make and destroy things.
class Thing : public ReferenceCount {
 public:
  Thing(const Thing& other);
  Thing& operator=(const Thing&) { return *this; }

  // The qualified name of the most derived class, such as "krSupport::ValueParameterGroup".
  void getTypeName(krString::CString& out) const;

  static int getNumberOfActiveThings();
  // Takes a thing that is meant to live for ever out of the total. Never goes below 0.
  static void decrementNumberOfActiveThings();

  // Hooks of a host's leak tracker. Single things are not tracked, so the two settings are only
  // kept and the reports are empty.
  static bool captureStackTraces(bool on);  // returns the setting before
  static void registerInfoCallback(void (*callback)(const Thing*));
  static void printActiveThings(const krString::CString&) {}
  static void printActiveThingsSummary() {}
  static void printActiveThingsSummaryFile(std::FILE*) {}
  static void pushThingTracker() {}
  static void popThingTracker(bool, bool) {}

 protected:
  Thing();
  ~Thing() override;
};

}  // namespace kr
