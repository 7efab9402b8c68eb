/*
 * Turns input and requested views into a pose held as a look-at point, two angles and a distance,
 * from which the eye is derived. A time step enters through advance, which turns or tracks first
 * and dollies second; these parts hand a turned or shifted eye and look-at point to setView. There
 * the eye is admitted or refused, and the angles and the distance are worked out anew.
 * calculateMatrix then rebuilds the transform from them, so code that changes the angles or the
 * distance directly has to call it before it reads the eye again.
 */
#include "support/navigation/OrbitNavigator.h"

#include "krLinear/operations.h"
#include "support/application/InternalUnit.h"

namespace krSupport {
namespace {

using krLinear::epsilonTol;
using krLinear::Normal;

constexpr double kMinimumDistanceCm = 0.1;
constexpr double kDistanceWithoutDirection = 10;
constexpr double kDollyDecay = 1.7;     // a unit of time leaves e^-1.7 of the way, about a fifth
constexpr double kNearestDolly = 1e-7;  // from 0 no dolly could back away again

}  // namespace

OrbitNavigator::OrbitNavigator()
    : m_minimumDistance(InternalUnit::instance().cm(kMinimumDistanceCm)) {
  reset();
}

void OrbitNavigator::setView(const Point& eye, const Point& lookAt) {
  const std::optional<Point> admitted = admit(eye);
  if (!admitted) return;
  const Point wanted = eye;  // may be the look-at point
  setDirtyNavigatorTransform(true);
  m_lookAt = lookAt;
  const Sight sight(*admitted, m_lookAt);
  if (sight.hasDirection) m_viewVertical = sight.isVertical;
  m_lookDistance = sight.length;
  if (getWalkingHint()) return moveAbsoluteXYZ(wanted.x, wanted.y, wanted.z);
  // The eye is rebuilt from these values, not stored. An eye that coincides with the look-at point
  // therefore ends up 10 behind it: both at (1, 1, 1) give an eye at (1, -9, 1).
  lookAbsoluteAED(sight.azimuth, sight.elevation,
                  sight.hasDirection ? sight.length : kDistanceWithoutDirection);
  calculateMatrix();
}

void OrbitNavigator::lookAbsoluteAE(double azimuth, double elevation) {
  // A positive tilt raises the eye and so lowers the elevation, hence the reversed second
  // difference.
  tumble(azimuth - getAzimuth(), getElevation() - elevation);
}

void OrbitNavigator::lookAbsoluteAED(double azimuth, double elevation, double distance) {
  setAzimElev(azimuth, elevation);
  m_distance = std::max(distance, m_minimumDistance);
}

void OrbitNavigator::lookRelativeAED(double left, double down, double further) {
  lookAbsoluteAED(getAzimuth() + left, getElevation() - down, m_distance + further);
}

void OrbitNavigator::setMoveDirection(double around, double dolly, double over) {
  // The dolly is kept in z to agree with dollyDirection, so an input of (0, 1, 0) is stored as (0,
  // 0, 1).
  m_move = {around, over, dolly};
}

void OrbitNavigator::setMove2Direction(double around, double dolly, double over, double right,
                                       double ahead, double up) {
  m_move = {around, over, dolly};
  m_move2 = {right, ahead, up};
}

void OrbitNavigator::setRotationRate(double time) {
  if (time > 0) m_rotationRate = time;
}

void OrbitNavigator::setCOINotVisibleDollyRate(double rate) {
  if (rate > 0) m_dollyRate = rate;
}

void OrbitNavigator::initializeForwardBackwardNavigation() {
  m_dollyRate = dollyRate(getViewPosition(), getCOIPoint());
}

double OrbitNavigator::dollyRate(const Point& a, const Point& b) {
  // The lower limit keeps the rate from dropping to 0 when the eye is at the center.
  return std::max((a - b).length(), getMinimumDollyRate());
}

OrbitNavigator::Point OrbitNavigator::rotateViewAroundArbitraryAxis(double angle,
                                                                    const Normal& axis,
                                                                    const Point& point) const {
  return Point::origin + rotate(point.asVector(), axis, angle);
}

void OrbitNavigator::calculateMatrix() {
  // The view vector is read from the rotation rows, so these must be current before the eye is
  // placed.
  calculateMatrixRotations();
  setEye(m_lookAt - getViewVector() * m_distance);
}

double OrbitNavigator::allowedTilt(double over) const {
  if (isCollisionDetectionOn() && over < 0) {  // no further down than to the lowest height
    const Point eye = getViewPosition();
    over = std::max(over, -angle(Normal(eye.asVector()), Normal(eye.x, eye.y, getHeightMin())));
  }
  const double elevation = getElevation() - over;
  // A tilt that would reach or pass the vertical is dropped whole, not shortened: from a level
  // view, 108 degrees over gives 0.
  return elevation <= kElevationMin || elevation >= kElevationMax ? 0 : over;
}

void OrbitNavigator::tumble(double around, double over) {
  // The limit comes first, since a tilt that it reduces to 0 must leave the roll alone.
  over = allowedTilt(over);
  // Looking straight up or down, a roll is a heading; it becomes one when the view tilts away.
  if (m_viewVertical && std::abs(getRoll()) >= epsilonTol && over != 0) {
    lookAbsoluteAED(getRoll(), getElevation(), m_distance);
    setRoll(0);
    // The eye is read from the transform below, which has to match the new heading by then.
    calculateMatrix();
  }
  // This axis is level and points to the viewer's left. It belongs to the heading before the turn,
  // which is why points are tilted first and turned about z second.
  const Normal tiltAxis(-std::cos(getAzimuth()), -std::sin(getAzimuth()), 0);
  const Vector center = getCOIPoint().asVector();
  const auto turned = [&](const Point& point) {
    const Point tilted = rotateViewAroundArbitraryAxis(over, tiltAxis, point - center);
    return rotateViewAroundArbitraryAxis(around, Normal::zAxis, tilted) + center;
  };
  setView(turned(getViewPosition()), turned(m_lookAt));
}

void OrbitNavigator::advance(double dt, const Vector& move) {
  if (!isMoving(dt, move)) return;
  if (isOrtho())
    advanceToTimeOrthoTrack(dt, move);
  else
    advanceToTimeTumbleAroundCOI(dt, move);
  if (isOrtho() || isCOIVisible())
    advanceToTimeDollyTowardsCOI(dt, move);
  else
    advanceToTimeDollyTowardsView(dt, move);
  calculateMatrix();
}

void OrbitNavigator::advance2(double dt, const Vector& move2) {
  walk(dt, move2, sceneScale() * walkRate() * getWalkSpeed() * dt, heightScale());
}

void OrbitNavigator::advanceToTimeTumbleAroundCOI(double dt, Vector move) {
  // With a speed of 1 and a rotation rate of 10, a dt of 2.5 gives a quarter turn.
  const double turn = getOrbitSpeed() * 2 * std::numbers::pi / m_rotationRate * dt;
  tumble(move.x * turn, move.y * turn);
}

void OrbitNavigator::advanceToTimeDollyTowardsView(double dt, Vector move) {
  // Eye and look-at point shift together, so their distance stays. With a scale of 2, a speed of
  // 1, a rate of 200 and a dt of 0.1, an input of 1 moves them by 40.
  shiftView(getViewVector() * (sceneScale() * getDollySpeed() * move.z * m_dollyRate * dt));
  setDirtyNavigatorTransform(true);
}

OrbitNavigator::Point OrbitNavigator::dollyTarget() const {
  if (!isOrtho()) return getCOIPoint();
  const Point& center = getOrthoProjectedCOIPoint();
  // Projected onto the line of sight, the center draws the eye straight ahead without a sideways
  // drift.
  return isCOIVisible() ? center : project(center, krLinear::Line(getViewPosition(), m_lookAt));
}

// The way that is left shrinks exponentially. It ends where the target meets the near plane.
void OrbitNavigator::advanceToTimeDollyTowardsCOI(double dt, Vector move) {
  const Vector toTarget = dollyTarget() - getViewPosition();
  const double whole = toTarget.length();
  const double way = whole >= getNearClip() ? whole - getNearClip() : whole;
  // With a target 10 away, a near clip of 2, and speed, input and dt of 1, the way is 8 and about
  // 1.46 of it is left. A negative input makes this larger than the way, which backs the eye off.
  const double left =
      std::max(way * std::exp(-getDollySpeed() * move.z * kDollyDecay * dt), kNearestDolly);
  shiftView(Normal(toTarget) * (way - left));
  if (std::abs(left - m_distance) >= epsilonTol) setDirtyNavigatorTransform(true);
}

void OrbitNavigator::advanceToTimeOrthoTrack(double dt, Vector move) {
  const double reach = sceneScale() * getOrthoSpeed() * dt;
  if (std::abs(reach) < epsilonTol) return;
  // The camera goes against the input, so the picture follows it: with a reach of 1 and rates of
  // (2, 3), an input of (1, 1) shifts it 2 to the left and 3 down.
  shiftView(-reach * (getSideVector() * (move.x * m_trackRates.x) +
                      getUpVector() * (move.y * m_trackRates.y)));
}

}  // namespace krSupport
