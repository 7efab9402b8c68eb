#pragma once

#include "krLinear/Point.h"
#include "support/objects/Thing.h"

namespace krSupport {

// One move of the eye, before it is made.
struct NavigationStep {
  NavigationStep(const krLinear::Point& start, const krLinear::Vector& motion)
      : start(start), motion(motion), end(start + motion), requestedMotion(motion) {}

  krLinear::Point start;
  krLinear::Vector motion;
  krLinear::Point end;  // where the eye goes; a constraint may change it
  krLinear::Vector requestedMotion;
};

// Sees every step of a navigator and may shorten or redirect it, on the thread that moves.
class NavigationConstraint : public kr::Thing {
 public:
  virtual void apply(NavigationStep& step) = 0;

 protected:
  ~NavigationConstraint() override = default;
};

}  // namespace krSupport
