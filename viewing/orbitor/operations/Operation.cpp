/*
 * Keeps the state that operations share, such as pointer positions, keys, 3D-mouse reports and the
 * start camera, and turns it into input scaled to the viewport. Begin has to come first with an
 * owner, since settings and viewport sizes are read through it. A frame's motion is measured from
 * the previous position, so that has to be stored after the frame's step, or the same motion
 * counts again. The factory at the end makes the operation for a type.
 */
#include "viewing/orbitor/operations/Operation.h"

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/operations/Cam3DControllerOperation.h"
#include "viewing/orbitor/operations/FlyOperation.h"
#include "viewing/orbitor/operations/LookOperation.h"
#include "viewing/orbitor/operations/OrbitOperation.h"
#include "viewing/orbitor/operations/RollOperation.h"
#include "viewing/orbitor/operations/moveOperations.h"
#include "viewing/orbitor/operations/zoomOperations.h"

namespace Orbitor {

void Operation::Begin(int x, int y, CameraOperations* owner) {
  // All three positions start equal, so the first frame sees no motion until the pointer moves.
  m_currentX = m_startX = m_previousX = x;
  m_currentY = m_startY = m_previousY = y;
  m_lastTranslation = m_lastRotation = m_rotation = Vector3::Zero;
  m_owner = owner;
  if (owner) m_startCamera = owner->GetCameraParameters();
}

// The latest report replaces the one before, while the sum keeps growing until the next Begin.
void Operation::UpdateParams(const Vector3& translation, const Vector3& rotation) {
  m_lastTranslation = translation;
  m_lastRotation = rotation;
  m_rotation += rotation;
}

Vector3 Operation::GetUpDirection() const {
  if (!m_owner) return {0, 1, 0};
  return (Parameters().FlyPlanarMotion ? m_owner->GetWorldUpDirection()
                                       : m_owner->GetCameraParameters().up)
      .Normalized();
}

void Operation::SetPosition(int x, int y) {
  m_currentX = x;
  m_currentY = y;
}

void Operation::SetKey(KeyID key, bool down) {
  if (key == KeyID::Up) m_keyUp = down;
  if (key == KeyID::Down) m_keyDown = down;
}

void Operation::StorePreviousPosition() {
  m_previousX = m_currentX;
  m_previousY = m_currentY;
}

// Moving 200 pixels in a viewport 800 wide gives 0.25.
void Operation::GetViewportFractions(int dx, int dy, double& fx, double& fy) const {
  const Vector2 size = ViewportSize();
  fx = dx / size.x;
  fy = dy / size.y;
}

ApplicationParameters& Operation::Parameters() const { return m_owner->GetApplicationParameters(); }

// Chosen by the press and not by the pointer, so a drag that crosses into another viewport keeps
// its scale.
Vector2 Operation::ViewportSize() const { return m_owner->GetViewportAt(m_startX).halfSize * 2; }

Vector2 Operation::MotionSincePress() const {
  Vector2 motion;
  GetViewportFractions(m_currentX - m_startX, m_currentY - m_startY, motion.x, motion.y);
  return motion;
}

Vector2 Operation::MotionSinceLastFrame() const {
  Vector2 motion;
  GetViewportFractions(m_currentX - m_previousX, m_currentY - m_previousY, motion.x, motion.y);
  return motion;
}

Vector2 Operation::TurnInput() const {
  // A turn about the vertical axis is y in the report but sideways input here, hence the swap.
  return m_controllerDriven ? Vector2(m_lastRotation.y, m_lastRotation.x) : MotionSinceLastFrame();
}

// The first step after a rest has no time, and one that ends a drag has next to none if the drag
// before it came in the same slow frame. Then the hand is taken to have its usual pace.
double Operation::QuickFrames(double elapsedSeconds) const {
  constexpr double kQuickFrameSeconds = 0.02, kShortestFrameSeconds = 0.001;
  constexpr double kUsualPace = 10;  // in pixels for a quick frame
  // The longer of the two directions decides. A frame of 0.1 s counts as 5, and one without time
  // in which the pointer went 30 pixels counts as 3.
  const int way = std::max(std::abs(m_currentX - m_previousX), std::abs(m_currentY - m_previousY));
  return std::max(1.0, elapsedSeconds > kShortestFrameSeconds ? elapsedSeconds / kQuickFrameSeconds
                                                              : way / kUsualPace);
}

std::unique_ptr<Operation> CreateOperation(OperationType type) {
  switch (type) {
    case OperationType::Pan:
      return std::make_unique<PanOperation>();
    case OperationType::Orbit:
      return std::make_unique<OrbitOperation>();
    case OperationType::Look:
      return std::make_unique<LookOperation>();
    case OperationType::Fly:
      return std::make_unique<FlyOperation>();
    case OperationType::Dolly:
      return std::make_unique<DollyOperation>();
    case OperationType::Zoom:
      return std::make_unique<ZoomOperation>();
    case OperationType::Zoom2D:
      return std::make_unique<Zoom2DOperation>();
    case OperationType::Height:
      return std::make_unique<HeightOperation>();
    case OperationType::Slide:
      return std::make_unique<SlideOperation>();
    case OperationType::Roll:
      return std::make_unique<RollOperation>();
    case OperationType::Cam3DController:
      return std::make_unique<Cam3DControllerOperation>();
    // AllOperations ends up here too.
    default:
      return nullptr;
  }
}

}  // namespace Orbitor
