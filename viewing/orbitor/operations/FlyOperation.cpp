/*
 * Turns the pointer's offset from the press into a turn and a move for the time that has passed,
 * and picks the matching cursor. Perform first brings the wrap offsets up to date, because the
 * rates and the side tests are measured with them taken out. The dead-zone test works from the raw
 * positions instead, so it can decide when those offsets change.
 */
#include "viewing/orbitor/operations/FlyOperation.h"

#include <cstdlib>

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {
namespace {

// Within this angle of straight up (down, when upside down), a walker's forward is turned round:
// the way that the top of the picture points.
constexpr double kSteepRadians = 0.65;

Vector3 walkingDirection(const CameraParameters& camera, const WorldFrame& world) {
  const Vector3 forward = camera.ToTarget().Normalized();
  Vector3 direction = world.Horizontal(forward);
  if (direction == Vector3::Zero) direction = camera.up.Normalized();
  const double upright = world.up.Dot(camera.up), rise = world.up.Dot(forward);
  const double steep = std::cos(kSteepRadians);
  // A view 60 degrees above the horizon has a rise of 0.87, above cos(0.65) = 0.80, so the walk
  // goes against the view's heading.
  const bool reversed =
      (upright > kEpsilon && rise > steep) || (upright < -kEpsilon && rise < -steep);
  return reversed ? -direction : direction;
}

// The remainder is brought into 1 to size, so negative positions work too: with a size of 800 and
// a press at 790, -10 gives -10 - 790 + 800 = 0.
int wrappedOffset(int current, int start, int size) {
  const int wrapped = current % size;
  return wrapped - start + (wrapped < 1 ? size : 0);
}

}  // namespace

std::atomic<bool> FlyOperation::sAlternateCursors = false;

// Eases in to 1 over FlyRampUpRadius beyond the dead zone, and grows evenly from there.
double FlyOperation::Rate(int offset, double viewportSize) const {
  const int beyond = std::abs(offset) - Parameters().FlyDeadZoneRadius;
  if (beyond <= 0) return 0;
  // With a viewport of 1000, a dead zone of 10 and a ramp of 0.25, an offset of 135 gives t = 0.5
  // and one of 510 gives 2.
  const double t = beyond / viewportSize / Parameters().FlyRampUpRadius;
  return (t < 1 ? Math::EaseClamp(t, 0, 1) : t) * (offset > 0 ? 1 : -1);
}

void FlyOperation::Perform(double elapsedSeconds, CameraParameters& camera) {
  UpdateWrapOffsets(IsInsideDeadZone());
  ApplicationParameters& parameters = Parameters();
  const Vector2 viewport = ViewportSize();
  double angle = Rate(OffsetX(), viewport.x) * elapsedSeconds * parameters.FlyTurnMultiplier;
  const double way = -Rate(OffsetY(), viewport.y) * elapsedSeconds *
                     parameters.GetFlyMoveMultiplier() * parameters.TranslationScale;

  Vector3 direction = camera.ToTarget().Normalized(), axis = camera.up.Normalized();
  if (parameters.FlyPlanarMotion) {
    const WorldFrame world = m_owner->GetWorldFrame();
    direction = walkingDirection(camera, world);
    axis = world.up;
    if (turnsAppearReversed(camera, axis)) angle = -angle;
  }
  // Rising keeps pace with the motion forward or back, and takes a set step when there is none;
  // both keys together cancel out.
  const double rise =
      (m_keyUp - m_keyDown) * (way != 0 ? std::abs(way) : parameters.FlyUpDownSensitivity);
  if (angle == 0 && way == 0 && rise == 0) return;  // rounding would stir a camera at rest

  const Matrix3 turn = Math::Rotation(angle, axis);
  // Taken before the position moves, since the vector to the target depends on it.
  const Vector3 view = Math::Rotate(turn, camera.ToTarget());
  camera.position += direction * way + axis * rise;
  camera.target = camera.position + view;
  camera.up = Math::Rotate(turn, camera.up).Normalized();
}

bool FlyOperation::IsInsideDeadZone() const {
  const Vector2 viewport = Parameters().GetViewportSize();
  const int radius = Parameters().FlyDeadZoneRadius;
  return std::abs(wrappedOffset(m_currentX, m_startX, int(viewport.x))) < radius &&
         std::abs(wrappedOffset(m_currentY, m_startY, int(viewport.y))) < radius;
}

CursorID FlyOperation::GetCursorID() const {
  using enum CursorID;
  static constexpr CursorID kArrows[3][3] = {{FlyForwardLeft, FlyForward, FlyForwardRight},
                                             {FlyLeft, Walk, FlyRight},
                                             {FlyBackLeft, FlyBack, FlyBackRight}};
  if (IsInsideDeadZone()) return Walk;
  const int row = IsPointerAbove() ? 0 : IsPointerBelow() ? 2 : 1;
  const int column = IsPointerRight() ? 2 : IsPointerLeft() ? 0 : 1;
  const CursorID arrow = kArrows[row][column];
  if (arrow == Walk || !sAlternateCursors) return arrow;
  // Works only while both sets of arrows stand in the same order in CursorID.
  return CursorID{int(arrow) - int(FlyForward) + int(AlternateFlyForward)};
}

void FlyOperation::SplitWraps(int& x, int& y, int& wrapsX, int& wrapsY) const {
  const Vector2 viewport = Parameters().GetViewportSize();
  // The division rounds towards zero: with a press at 100 and a width of 800, 1750 gives 2 wraps
  // and becomes 150.
  wrapsX = (x - m_startX) / int(viewport.x);
  wrapsY = (y - m_startY) / int(viewport.y);
  x -= wrapsX * int(viewport.x);
  y -= wrapsY * int(viewport.y);
}

void FlyOperation::UpdateWrapOffsets(bool inside) {
  if (inside && !m_insideDeadZone) {
    // Pushed outwards across the dead zone, so that a wrap that is nearly whole counts.
    const int push = 2 * Parameters().FlyDeadZoneRadius;
    // With a press at 400, a width of 800 and a radius of 10, 1195 is pushed to 1215 and counts as
    // one wrap; unpushed, its 795 would count as none.
    int x = m_currentX + (m_currentX < m_startX ? -push : push);
    int y = m_currentY + (m_currentY < m_startY ? -push : push);
    int wrapsX, wrapsY;
    SplitWraps(x, y, wrapsX, wrapsY);
    const Vector2 viewport = Parameters().GetViewportSize();
    m_wrapOffsetX = wrapsX * int(viewport.x);
    m_wrapOffsetY = wrapsY * int(viewport.y);
  }
  m_insideDeadZone = inside;
}

}  // namespace Orbitor
