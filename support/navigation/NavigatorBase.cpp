/*
 * Keeps the eye, the angles of the view and the matrix built from them. Moves pass through
 * moveAbsoluteXYZ, which applies the heights and then the constraint; lookAround stores the
 * angles, rebuilds the matrix and then places the look-at point. Each time step hands the stored
 * input to advance and advance2, which derived classes turn into such moves and turns.
 */
#include "support/navigation/NavigatorBase.h"

#include "krLinear/operations.h"

namespace krSupport {
namespace {

using krLinear::epsilonTol;

constexpr double kFullTurn = 2 * std::numbers::pi;
constexpr double kLeastAngle = 1e-6;    // less than a pixel in any picture
constexpr double kSidewaysShare = 0.5;  // of the speed ahead

}  // namespace

// Tiny components become 0, so that an almost vertical sight counts as vertical. Azimuth 0 looks
// along +y and grows to the left: (-1, 0, 0) gives atan2(1, 0), a quarter turn.
NavigatorBase::Sight::Sight(const Point& eye, const Point& lookAt) {
  Vector d = lookAt - eye;
  for (int i = 0; i < 3; ++i)
    if (std::abs(d[i]) < epsilonTol) d[i] = 0;
  length = d.length();
  hasDirection = d.length2() >= epsilonTol;
  isVertical = d.x == 0 && d.y == 0;
  if (!hasDirection) return;
  elevation = std::atan2(d.z, std::hypot(d.x, d.y));
  azimuth = std::atan2(-d.x, d.y);
}

NavigatorBase::NavigatorBase(const NavigatorBase& other) : TimeDriven() {
  *this = other;
  // The copy gets its own clock: 0 makes its next advanceToTime a step of no length.
  m_time = 0;
}

void NavigatorBase::setBaseClassData(NavigatorBase& other) {
  *this = other;
  // Point(m_lookAt) makes a copy, as setView takes a reference and may change m_lookAt while it
  // still needs the old value.
  setView(getViewPosition(), Point(m_lookAt));
}

// The clock may have run for hours when a navigator is made, so the first step only takes the time.
void NavigatorBase::advanceToTime(double time) {
  const double dt = m_time == 0 ? 0 : time - m_time;
  m_time = time;
  advance(dt, m_move);
  advance2(dt, m_move2);
}

void NavigatorBase::reset() {
  m_dirty = true;
  m_transform.identity();
  m_move = m_move2 = {};
  // Virtual: called from a derived constructor, this runs that class's own setView.
  setView({0, -1, 0}, Point::origin);
  m_center = Point::origin;
  m_roll = 0;
}

void NavigatorBase::moveRelativeXYZ(double dx, double dy, double dz) {
  const Point to = getViewPosition() + Vector(dx, dy, dz);
  moveAbsoluteXYZ(to.x, to.y, to.z);
}

void NavigatorBase::moveAbsoluteXYZ(double x, double y, double z) {
  const Point from = getViewPosition(), to = withinHeights({x, y, z});
  NavigationStep step(from, to - from);
  step.end = to;  // the sum may be rounded to just outside the range of heights
  // The constraint has the last word: the heights are not applied again to the end it leaves.
  if (const auto constraint = m_constraint) constraint->apply(step);
  m_dirty = true;
  setEye(step.end);
}

void NavigatorBase::lookRelativeAE(double left, double down) {
  // Elevation grows upwards, hence the minus for `down`.
  lookAbsoluteAE(m_azimuth + m_lookSpeed * left, m_elevation - m_lookSpeed * down);
}

void NavigatorBase::setMove2Direction(double x, double y, double z, double x2, double y2,
                                      double z2) {
  m_move = {x, y, z};
  m_move2 = {x2, y2, z2};
}

// An x or y of 1 lies half the field of view off the centre: with 90 degrees and depth 10, that is
// 10 to the side. Depth is measured along the view, not along the slanted ray. The side and up
// vectors are built without roll, so it is added here.
NavigatorBase::Point NavigatorBase::mapToWorld(double x, double y, double depth, double fovH,
                                               double fovV) const {
  const krLinear::Normal view(getViewVector());
  const Vector across =
      getSideVector() * (x * std::tan(fovH / 2)) + getUpVector() * (y * std::tan(fovV / 2));
  return getViewPosition() + (view + rotate(across, view, m_roll)) * depth;
}

void NavigatorBase::setOrthoDistance(double distance) {
  m_orthoReference = getViewPosition() + getViewVector() * distance;
}

// Measures along the view, so sideways moves do not count: set to 10, it is 7 after 3 ahead.
double NavigatorBase::getOrthoDistance() const {
  return std::abs(getViewVector() * (getViewPosition() - m_orthoReference));
}

void NavigatorBase::setSceneScale(double scale) {
  if (scale > 0) m_sceneScale = scale;
}

bool NavigatorBase::isNavigatorCollided(const Point& eye) const {
  return isCollisionDetectionOn() && (eye.z < m_heightMin || eye.z > m_heightMax);
}

NavigatorBase::Point NavigatorBase::withinHeights(Point eye) const {
  // If the limits are the wrong way round, m_heightMax wins, where std::clamp would be undefined.
  if (isCollisionDetectionOn()) eye.z = std::min(std::max(eye.z, m_heightMin), m_heightMax);
  return eye;
}

// Only CollisionStop refuses an eye outside the heights; otherwise it is moved to the nearest
// limit, or left alone with detection off.
std::optional<NavigatorBase::Point> NavigatorBase::admit(const Point& eye) const {
  if (m_collision == CollisionStop && isNavigatorCollided(eye)) return std::nullopt;
  return withinHeights(eye);
}

void NavigatorBase::setAzimElev(double azimuth, double elevation) {
  // Adds or takes off a single turn, so callers must stay within one turn of the range: -0.1
  // becomes about 6.18.
  if (azimuth > kFullTurn)
    azimuth -= kFullTurn;
  else if (azimuth < 0)
    azimuth += kFullTurn;
  elevation = std::clamp(elevation, kElevationMin, kElevationMax);
  if (std::abs(m_azimuth - azimuth) > kLeastAngle ||
      std::abs(m_elevation - elevation) > kLeastAngle)
    m_dirty = true;
  m_azimuth = azimuth;
  m_elevation = elevation;
}

// With both angles 0, side is +x, up is +z and back is -y, so the view runs along +y as in Sight.
void NavigatorBase::calculateMatrixRotations() {
  const double sinA = std::sin(m_azimuth), cosA = std::cos(m_azimuth);
  const double sinE = std::sin(m_elevation), cosE = std::cos(m_elevation);
  setRow(kSide, {cosA, sinA, 0});
  setRow(kUp, {sinE * sinA, -sinE * cosA, cosE});
  setRow(kBack, {cosE * sinA, -cosE * cosA, -sinE});
}

void NavigatorBase::lookAround(double azimuth, double elevation) {
  // A view that is pushed against a limit keeps a heading to walk in.
  if (elevation < kElevationMin) elevation = kElevationMin + kLeastAngle;
  if (elevation > kElevationMax) elevation = kElevationMax - kLeastAngle;
  setAzimElev(azimuth, elevation);
  calculateMatrixRotations();
  updateLookAt();
}

void NavigatorBase::updateLookAt() {
  m_lookAt = getViewPosition() + getViewVector() * m_lookDistance;
}

bool NavigatorBase::isMoving(double dt, const Vector& move) const {
  return m_active && std::abs(dt) >= epsilonTol && move.length2() >= epsilonTol;
}

void NavigatorBase::walk(double dt, Vector move, double reach, double heightScale) {
  // Cleared before the check below, so that pure height input counts as standing still in an
  // orthographic view.
  if (m_ortho) move.z = 0;
  if (!isMoving(dt, move) || std::abs(reach) < epsilonTol) return;
  // From the side axis, as a view straight down has no heading of its own.
  const Vector side = getSideVector(), ahead(-side.y, side.x, 0);
  // With a reach of 200, full input ahead and sideways gives 200 ahead and 100 to the side.
  const Vector step = (ahead * move.y + side * (move.x * kSidewaysShare)) * reach;
  moveRelativeXYZ(step.x, step.y, heightScale * reach * move.z);
  // After the move, as the constraint may have put the eye elsewhere.
  updateLookAt();
}

}  // namespace krSupport
