#pragma once

#include "support/navigation/OrbitNavigator.h"

namespace krSupport {

// An orbit navigator whose look operations turn the view about the eye. Only its walking follows
// the navigation speed.
class EgocentricNavigator : public OrbitNavigator {
 public:
  EgocentricNavigator() = default;
  EgocentricNavigator(const EgocentricNavigator&) = default;
  EgocentricNavigator& operator=(const EgocentricNavigator&) = default;
  ~EgocentricNavigator() override { leaveDistributor(); }

  void lookRelativeAE(double left, double down) override {
    NavigatorBase::lookRelativeAE(left, down);
  }
  void lookAbsoluteAE(double azimuth, double elevation) override { lookAround(azimuth, elevation); }

  void setMoveDirection(double around, double over, double) override { m_move = {around, over, 0}; }
  // In an orthographic view `around` and `up` track, and nothing walks.
  void setMove2Direction(double around, double over, double up, double right, double ahead,
                         double) override {
    m_move = {around, isOrtho() ? up : over, 0};
    m_move2 = isOrtho() ? Vector() : Vector(right, ahead, up);
  }

  double getOrbitSpeed() const override { return 1; }
  double getDollySpeed() const override { return 1; }
  double walkRate() const override { return 2; }

 protected:
  double getOrthoSpeed() const override { return 1; }
};

}  // namespace krSupport
