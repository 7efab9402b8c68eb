#pragma once

#include "krWindow/Window.h"

namespace krAbsent {

struct SpaceMouseEvent {
  int type = 0;
  int pressed = 0, released = 0;  // the numbers of buttons
  int motion[6] = {};             // along, then about x, y and z
  int operation = 0, item = 0;    // of an event that synchronizes settings
};

// The driver of a 3D mouse. This platform has none, so the built-in one fails to start and the
// viewer works without; a host or a test may install one of its own. For the viewer's thread.
class SpaceMouseDriver {
 public:
  static constexpr int kOk = 0, kFailed = 1, kIsEvent = 5;

  virtual ~SpaceMouseDriver() = default;

  static SpaceMouseDriver& instance();
  static void install(SpaceMouseDriver* driver);  // borrowed; null: the built-in one

  virtual int SiInitialize() { return kFailed; }
  virtual void SiTerminate() {}
  virtual void* SiOpen(const char* /*name*/, void* /*window*/) { return nullptr; }
  virtual void SiClose(void* /*device*/) {}
  // kIsEvent when the message was the device's, and the event has been filled in.
  virtual int SiGetEvent(void*, const krWindow::Message&, SpaceMouseEvent&) { return 0; }

  virtual int SiSyncSendQuery(void*) { return kFailed; }
  virtual int SiSyncGetFilter(void*, int /*filter*/) { return 0; }  // its value
  virtual int SiSyncSetFilter(void*, int /*filter*/, int /*value*/) { return kFailed; }
  virtual int SiSyncGetAxesState(void*, int& /*axes*/) { return kFailed; }
  virtual int SiSyncSetAxesState(void*, int /*axes*/) { return kFailed; }
};

}  // namespace krAbsent
