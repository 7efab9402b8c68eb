#pragma once

#include "support/services/krQTPAttr.h"

// The vocabulary of usage reports: waypoints hold states, and states hold attributes.
namespace krSupport {

struct QTPItemInfo {
  int index;
  int parent;  // -1 for a waypoint
  QTPAttrType kind;
  const char16_t* key;
};

inline constexpr int kQTPItemCount = 95;
extern const QTPItemInfo sQTPItems[kQTPItemCount];  // by index

enum QTPWaypoint : short {
  kQTPStartup,
  kQTPScene,
  kQTPImport,
  kQTPSession,
  kQTPHelp,
  kQTPShutdown,
  kQTPWaypointCount
};

// The attributes that the libraries set themselves. All others are the host's.
enum QTPItem : int {
  kQTPBuild = 21,
  kQTPProductName = 22,
  kQTPLanguage = 23,
  kQTPVideoProcessor = 24,
  kQTPProcessor = 25,
  kQTPMemorySize = 26,
  kQTPOperatingSystem = 30,
  kQTP3GBSwitch = 31,
  kQTPPresentationMode = 32,
  kQTPDisplayDevice = 33,
  kQTPPlugIns = 34,
  kQTPUsingMeasuredMaterials = 48,
  kQTPStereo = 57,
};

}  // namespace krSupport
