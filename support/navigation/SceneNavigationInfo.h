#pragma once

#include "krLinear/Point.h"

namespace krSupport {

class Navigator;  // the host's; only passed along

// Through this a host hears of moves and may steer them. Unless overridden it leaves them alone.
class SceneNavigationInfo {
 public:
  virtual ~SceneNavigationInfo() = default;

  virtual void smartAdvance(const krLinear::Point& /*from*/, const krLinear::Point& /*to*/,
                            Navigator&) {}
  virtual krLinear::Vector adjustDirection(const krLinear::Point& /*from*/,
                                           const krLinear::Point& /*to*/, Navigator&) {
    return {};
  }
};

}  // namespace krSupport
