#pragma once

#include "support/navigation/NavigatorBase.h"

namespace krSupport {

// The camera for looking at an object: it circles the center of interest and dollies towards it.
// In an orthographic view it tracks sideways instead of circling.
class OrbitNavigator : public NavigatorBase {
 public:
  static constexpr Vector sDollyDirection{0, 0, 1};

  OrbitNavigator();
  OrbitNavigator(const OrbitNavigator&) = default;
  OrbitNavigator& operator=(const OrbitNavigator&) = default;
  ~OrbitNavigator() override { leaveDistributor(); }

  void setView(const Point& eye, const Point& lookAt) override;
  // Both circle the center of interest, without regard to the look speed.
  void lookRelativeAE(double left, double down) override { tumble(left, down); }
  void lookAbsoluteAE(double azimuth, double elevation) override;
  // The transform follows these two only with the next time step that moves.
  void lookAbsoluteAED(double azimuth, double elevation, double distance);
  void lookRelativeAED(double left, double down, double further);

  const Vector& dollyDirection() const override { return sDollyDirection; }
  void setMoveDirection(double around, double dolly, double over) override;
  void setMove2Direction(double around, double dolly, double over, double right, double ahead,
                         double up) override;
  void advance(double dt, const Vector& move) override;    // around, over, dolly
  void advance2(double dt, const Vector& move2) override;  // walks
  void initializeForwardBackwardNavigation() override;     // fits the dolly rate to the distance

  double distance() const { return m_distance; }  // from the eye to the look-at point
  // Rates that aren't positive are ignored.
  double rotationRate() const { return m_rotationRate; }  // the time of a full turn
  void setRotationRate(double time);
  double COINotVisibleDollyRate() const { return m_dollyRate; }
  void setCOINotVisibleDollyRate(double rate);
  void setOrthoDisplacementRates(double x, double y) { m_trackRates = {x, y}; }

  virtual Point rotateViewAroundArbitraryAxis(double angle, const krLinear::Normal& axis,
                                              const Point& point) const;  // through the origin
  virtual double getOrbitSpeed() const { return getSpeed(); }
  virtual double getDollySpeed() const { return getSpeed(); }
  virtual double getWalkSpeed() const { return getSpeed(); }
  virtual double walkRate() const { return 200; }
  virtual double heightScale() const { return 0.2; }

 protected:
  void calculateMatrix() override;

  void advanceToTimeTumbleAroundCOI(double dt, Vector move);
  void advanceToTimeDollyTowardsCOI(double dt, Vector move);
  void advanceToTimeDollyTowardsView(double dt, Vector move);
  void advanceToTimeOrthoTrack(double dt, Vector move);

 private:
  static double getMinimumDollyRate() { return 10; }
  static double dollyRate(const Point& a, const Point& b);

  void tumble(double around, double over);
  double allowedTilt(double over) const;
  Point dollyTarget() const;
  void shiftView(const Vector& shift) { setView(getViewPosition() + shift, m_lookAt + shift); }

  double m_minimumDistance;
  double m_distance = 10;
  double m_rotationRate = 10;
  double m_dollyRate = 200;  // along the view, while the center of interest is not visible
  krLinear::Vector2 m_trackRates{1, 1};
  bool m_viewVertical = false;
};

}  // namespace krSupport
