// What clicks and drags on the cube do to the camera.
#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/cube/cubeShape.h"
#include "viewing/orbitor/rewind/NavigationStep.h"

namespace Orbitor {
namespace {

double degreesOf(double sine, double cosine) {
  return std::atan2(sine, cosine) / kRadiansPerDegree;
}

// How far a camera has gone round the up of a frame.
double headingOf(const CameraParameters& camera, const WorldFrame& frame) {
  const ViewFrame view(camera);
  const auto isVertical = [&](const Vector3& v) {
    return 1 - std::abs(v.Dot(frame.up)) < kEpsilon;
  };
  if (isVertical(view.forward)) return degreesOf(view.up.Dot(frame.side), view.up.Dot(frame.front));
  if (isVertical(view.right)) {
    const Vector3 up = Gyrobox::ChangeBasis(frame.side, frame.up, view.up);
    return degreesOf(up.x, -up.z);
  }
  const Vector3 right = Gyrobox::ChangeBasis(frame.side, frame.up, view.right);
  return degreesOf(right.z, right.x);
}

void setSceneBoundsToSelection(CameraOperations& orbitor) {
  const ApplicationParameters& p = orbitor.GetApplicationParameters();
  orbitor.SetSceneBoundingSphere(p.SelectionBoundingRadius, p.SelectionCenter);
  orbitor.SetSceneBoundingBox(p.SelectionBoundingBox, p.SelectionCenter);
}

}  // namespace

void GyroboxTransitionShotObserver::OnShotEnd(Shot*, const CameraParameters&) {
  m_gyrobox->m_inTransition = false;
  m_gyrobox->OnTransitionEnded();
}

void Gyrobox::OnTransitionStarted() { NavigationStep(m_orbitor, m_rewindHistory).Begin(); }

void Gyrobox::OnTransitionEnded() { NavigationStep(m_orbitor, m_rewindHistory).End(); }

void Gyrobox::ObserveTransition() {
  m_inTransition = m_orbitor->SetActiveShotObserver(&m_transitionObserver);
  OnTransitionStarted();
}

ViewAlignShotParameters Gyrobox::AlignmentTo(int part) const {
  const GyroboxParameters& p = m_parameters;
  ViewAlignShotParameters shot{
      .duration = p.transitionDuration,
      .fitToScene = p.fitToView || IsLocked(),
      .keepWorldUp = p.useClickUprightSetting ? p.keepSceneUprightOnClick : p.keepSceneUpright};
  if (isLetter(part)) {
    shot.keepWorldUp = shot.useCustomFrame = true;
    shot.customDirection = partDirection(part);
    ConvertVectorToWorldSpace(shot.customDirection);
    shot.customUp = m_orbitor->GetWorldUpDirection();
    shot.customFront = m_orbitor->GetWorldFrontDirection();
    shot.turnAngle = p.compassNorthAngle + 90;
  } else {
    const Vector3 d = GetGeometryPartDirection(part);
    shot.directions = {(d.x > 0), (d.x < 0), (d.y > 0), (d.y < 0), (d.z > 0), (d.z < 0)};
  }
  return shot;
}

bool Gyrobox::StartTransition() {
  if (!m_orbitor) return false;
  if (IsMouseOnGeometryPart()) {
    m_orbitor->BeginShot(AlignmentTo(m_hoveredPart));
    ObserveTransition();
    m_highlightedPart = m_hoveredPart;
    return true;
  }
  const int button = GetActiveOverlayPart();
  if (button == RotateCounterClockwise || button == RotateClockwise) {
    // In two of the corners the picture of the arrows is mirrored, and with it their sense.
    const Vector2 inwards = GetAnchor().direction;
    ViewAlignShotParameters shot = AlignmentTo(m_closestPart);
    shot.rollAngle = (button == RotateCounterClockwise ? 90 : -90) * inwards.x * inwards.y;
    m_orbitor->BeginShot(shot);
    ObserveTransition();
    return true;
  }
  if (button == Home) {
    GoToHomeView();
    return true;
  }
  if (button == LockToSelection) LockToCurrentSelection(true);
  if (button == ContextMenu) OpenMenu();
  if (button == UCSMenu) OpenUCSMenu();
  if (button >= 0) Update(true);
  return false;
}

void Gyrobox::GoToHomeView() {
  if (!m_orbitor || !m_parameters.enabled) return;
  m_orbitor->BeginShot(
      TransitionShotParameters{m_orbitor->GetHomeCamera(), 1, m_parameters.transitionDuration});
  ObserveTransition();
}

void Gyrobox::LockToCurrentSelection(bool toggle) {
  if (!m_orbitor) return;
  const bool lock = !(toggle && IsLocked());
  m_orbitor->RecalculateSelectionBounds();
  if (!lock && !m_parameters.showActiveUCSOnly) {
    m_orbitor->ResetUCSBoundingSphere();
    m_orbitor->ResetUCSBoundingBox();
  }
  if (m_orbitor->IsGeometrySelected()) {
    setSceneBoundsToSelection(*m_orbitor);
  } else if (lock) {
    return;
  } else {
    m_orbitor->ResetSceneBoundingSphere();
    m_orbitor->ResetSceneBoundingBox();
  }
  m_orbitor->GetApplicationParameters().LockToSelection = lock;
}

void Gyrobox::AlignToOrbitUpDirection() {
  if (m_orbitor && m_parameters.keepSceneUpright)
    m_orbitor->AlignToSceneUpDirection(m_parameters.transitionDuration);
}

// The ring shall follow the pointer, so the sense of a drag depends on where it is held.
void Gyrobox::CalculateDirectionOfRotation() {
  if (!IsMouseOnCompassPart()) return;
  const ApplicationParameters& scene = m_orbitor->GetApplicationParameters();
  const WorldFrame ucs(scene.AlternateFrontDirection, scene.AlternateUpDirection);
  const CameraParameters& camera = m_orbitor->RefreshCamera();
  const Vector3 held = partDirection(m_hoveredPart);
  const double turn =
      degreesOf(held.x, -held.z) + m_parameters.compassNorthAngle - headingOf(camera, ucs);
  const double angle = turn - 360 * std::floor(turn / 360);

  const double rise = camera.ToTarget().Normalized().Dot(ucs.up);
  const bool upsideDown = 1 - std::abs(rise) >= kEpsilon && camera.up.Dot(ucs.up) < 0;
  m_compassDrag.reverseX = (angle < 90 || angle > 270) != upsideDown;
  m_compassDrag.reverseY = (0 < angle && angle < 180) != (upsideDown != (rise > 0));
}

void Gyrobox::BeginDrag(int x, int y) {
  using Scene = ApplicationParameters;
  m_dragActive = true;
  m_orbitor->EndOperation(OperationType::AllOperations);
  m_orbitor->EndShot();
  NavigationStep(m_orbitor, m_rewindHistory).Begin();
  m_orbitor->ConstrainPivotToViewport();
  m_observers.Notify(&GyroboxObserver::OnDragStarted, GetGyroboxPartForObserver());

  const Scene& scene = m_orbitor->GetApplicationParameters();
  const bool onCompass = IsMouseOnCompassPart(), upright = m_parameters.keepSceneUpright;
  ParameterOverrides& overrides = m_orbitor->GetParameterOverrides();
  overrides.Set(this, &Scene::OrbitMultiplier, m_parameters.dragOrbitSpeed);
  overrides.Set(this, &Scene::PreserveOrbitUpDirection, onCompass || upright);
  overrides.Set(this, &Scene::AlignOrbitUpDirection, !onCompass && upright);
  if (!onCompass) overrides.Set(this, &Scene::DoSnapOrbit, m_parameters.dragOrbitFlag);
  // The cube stands in the scene's own directions, the compass in those that are in use.
  overrides.Set(this, &Scene::DoCustomOrbit, true);
  overrides.Set(this, &Scene::CustomOrbitUp,
                onCompass ? m_orbitor->GetWorldUpDirection() : scene.WorldUpDirection);
  overrides.Set(this, &Scene::CustomOrbitFront,
                onCompass ? m_orbitor->GetWorldFrontDirection() : scene.WorldFrontDirection);
  m_lastX = x;
  m_lastY = y;
  // MoveDrag counts the way on the compass from the press, so it has to start there.
  m_orbitor->BeginOperation(OperationType::Orbit, onCompass ? m_pressX : x,
                            m_viewportHeight - 1 - (onCompass ? m_pressY : y));

  const Operation* orbit = m_orbitor->GetActiveOperation(OperationType::Orbit);
  if (orbit &&
      !m_orbitor->CheckCamerasEqual(orbit->GetStartCamera(), m_orbitor->GetCameraParameters()))
    m_orbitor->PlaceCamera(orbit->GetStartCamera());  // it has been levelled
}

void Gyrobox::MoveDrag(int x, int y) {
  if (!m_dragActive) return;
  if (IsMouseOnCompassPart()) {  // both axes of the pointer turn, and neither tilts
    m_compassDrag.x += m_compassDrag.reverseX ? m_lastX - x : x - m_lastX;
    m_compassDrag.y += m_compassDrag.reverseY ? y - m_lastY : m_lastY - y;
    m_lastX = x;
    m_lastY = y;
    x = m_pressX + (m_compassDrag.x + m_compassDrag.y) / 2;
    y = m_pressY;
  }
  m_orbitor->UpdateOperationParams(x, m_viewportHeight - 1 - y, OperationType::Orbit);
}

void Gyrobox::EndDrag() {
  m_dragActive = false;
  m_observers.Notify(&GyroboxObserver::OnDragEnded);
  m_orbitor->GetParameterOverrides().Restore(this);
  m_orbitor->EndOperation(OperationType::Orbit);
  m_orbitor->EndShot();
  NavigationStep(m_orbitor, m_rewindHistory).End();
}

}  // namespace Orbitor
