/*
 * Turns input into level walking and turning about the eye, scaled by time, speed and scene, with
 * the base class doing the moves.
 */
#include "support/navigation/GroundPlaneNavigator.h"

namespace krSupport {
namespace {

// For a unit of input, speed and time.
constexpr double kWalkRate = 200;  // two metres, in centimetres
// One second ahead at speed and scale 1 covers 200 units, one second up 200 * 0.2 = 40.
constexpr double kHeightShare = 0.2;
constexpr double kLookRate = 0.25;

}  // namespace

void GroundPlaneNavigator::setView(const Point& eye, const Point& lookAt) {
  const std::optional<Point> admitted = admit(eye);
  if (!admitted) return;
  const Sight sight(*admitted, lookAt);
  // Set before the turn below, which places the look-at point at this distance from the moved eye.
  m_lookDistance = sight.length;
  moveAbsoluteXYZ(admitted->x, admitted->y, admitted->z);
  lookAbsoluteAE(sight.azimuth, sight.elevation);
}

void GroundPlaneNavigator::setHeightAbsolute(double z) {
  const Point eye = getViewPosition();
  moveAbsoluteXYZ(eye.x, eye.y, z);
}

void GroundPlaneNavigator::advance(double dt, const Vector& move) {
  walk(dt, move, sceneScale() * getSpeed() * dt * kWalkRate, kHeightShare);
}

void GroundPlaneNavigator::advance2(double dt, const Vector& move2) {
  const double turn = sceneScale() * getSpeed() * dt * kLookRate;
  if (isOrtho() || !isMoving(dt, move2) || std::abs(turn) < krLinear::epsilonTol) return;
  lookRelativeAE(turn * move2.x, turn * move2.z);
}

}  // namespace krSupport
