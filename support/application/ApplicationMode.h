#pragma once

#include <atomic>

#include "support/objects/Singleton.h"

namespace krSupport {

// Whether the user may change the presentation, as at first, or only look at it.
class ApplicationMode : public Singleton<ApplicationMode> {
 public:
  enum Mode { kAuthoring, kViewing };

  bool isAuthoringMode() const { return m_mode == kAuthoring; }
  bool isViewingMode() const { return m_mode == kViewing; }

  // These tell whether the mode changed. Any number but kAuthoring means viewing.
  bool setMode(int mode) {
    const Mode wanted = mode == kAuthoring ? kAuthoring : kViewing;
    return m_mode.exchange(wanted) != wanted;
  }
  bool setAuthoringMode() { return setMode(kAuthoring); }
  bool setViewingMode() { return setMode(kViewing); }

 private:
  friend Singleton;

  ApplicationMode() = default;
  ~ApplicationMode() = default;

  std::atomic<Mode> m_mode = kAuthoring;
};

}  // namespace krSupport
