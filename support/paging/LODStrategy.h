#pragma once

#include <atomic>

#include "support/objects/BoundingBox.h"
#include "support/objects/Thing.h"

namespace krSupport {

// Works out, frame by frame, how detailed geometry should be drawn, for hosts that choose the
// levels themselves: the viewer doesn't ask it, but krDrawBridge::GlobalLODStrategy.
class LODStrategy : public kr::Thing {
 public:
  LODStrategy() = default;

  virtual void updateStatistics(float distance, const krLinear::ProjMatrix& viewProjection) = 0;
  virtual void reset() {}
  virtual LODStrategy* clone() const = 0;
  virtual int getCurrentLevel() const = 0;
  virtual void setData(void*) {}
  // Switches the choice of levels on or off for all strategies; returns how it was.
  virtual bool setEnable(bool enable) { return theEnabledFlag.exchange(enable); }
  virtual bool isFramerateStable() const { return true; }

  static void preCalculate(LODStrategy* strategy) {
    if (strategy) strategy->preCalculateImpl();
  }

  static std::atomic<bool> theEnabledFlag;

 protected:
  ~LODStrategy() override = default;

  virtual void preCalculateImpl() {}

  // Grows `screen` by the projected corners of the box. The screen is the unit square at z = 0.
  static void transformToScreenSpace(const BoundingBox& box, const krLinear::ProjMatrix& projection,
                                     BoundingBox& screen);
  // The area of such a box and the distance of its centre from the screen's, each at most 1.
  static void calculateNormalizedScreenData(const BoundingBox& screen, float& size,
                                            float& distance);
};

}  // namespace krSupport
