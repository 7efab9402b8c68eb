#pragma once

#include "support/navigation/NavigatorBase.h"

namespace krSupport {

// The camera of a walker: it moves level with the ground, as far as the constraint lets it, and
// turns about the eye.
class GroundPlaneNavigator : public NavigatorBase {
 public:
  static constexpr Vector sDollyDirection{0, 1, 0};

  GroundPlaneNavigator() { reset(); }
  GroundPlaneNavigator(const GroundPlaneNavigator&) = default;
  GroundPlaneNavigator& operator=(const GroundPlaneNavigator&) = default;
  ~GroundPlaneNavigator() override { leaveDistributor(); }

  void setView(const Point& eye, const Point& lookAt) override;  // a move like any other
  void lookAbsoluteAE(double azimuth, double elevation) override { lookAround(azimuth, elevation); }

  double getHeight() const { return getViewPosition().z; }
  void setHeightAbsolute(double z);
  void setHeightRelative(double dz) { setHeightAbsolute(getHeight() + dz); }

  const Vector& dollyDirection() const override { return sDollyDirection; }
  void advance(double dt, const Vector& move) override;    // right, ahead, up
  void advance2(double dt, const Vector& move2) override;  // turns left by x, down by z
};

}  // namespace krSupport
