/*
 * Turns the latest 3D-mouse report into a camera step, starting from the last usable result that
 * it kept itself. The mode picks one of two chains: a turn about the pivot, then pan, then dolly
 * or a change of the window; or a look, then a move along the axes of the new view. The steps work
 * on the same camera one after the other, so their order matters. Begin has to run first, since it
 * sets the kept camera.
 */
#include "viewing/orbitor/operations/Cam3DControllerOperation.h"

#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/operations/LookOperation.h"

namespace Orbitor {
namespace {

// The way of a walker for a translation of 1, in units of TranslationScale.
constexpr double kWalkingPace = 1.25;
// Close to the model a step would otherwise shrink the window to nothing, or turn it inside out.
constexpr double kSmallestWindowFactor = 0.1;

// How many times as far from the centre the eye is as the bounds reach that way; 1 inside them.
double speedUpOutside(const ApplicationParameters& parameters, const Vector3& eye) {
  if (parameters.GlobalBoundGeometry != ApplicationParameters::Box) {
    const double radius = parameters.GlobalBoundingRadius;
    return radius > kEpsilon ? std::max((eye - parameters.GlobalCenter).Length() / radius, 1.0) : 1;
  }
  const Vector3 away = eye - parameters.GlobalBoundingBox.GetCenter();
  const Vector3& extent = parameters.GlobalBoundingBox.GetExtent();
  double times = 1;
  for (int axis = 0; axis < 3; ++axis) {
    if (std::abs(extent[axis]) <= kEpsilon) return 1;  // a flat box reaches nowhere
    // The axis that is furthest out decides: with extents of 10 and the eye 30 from the centre
    // along x, the result is 3.
    times = std::max(times, std::abs(away[axis] / extent[axis]));
  }
  return times;
}

// The axes of a walker with this view.
ViewFrame onTheGround(ViewFrame view, const WorldFrame& world,
                      const ApplicationParameters& parameters) {
  const Vector3 ahead = world.Horizontal(view.forward), cameraUp = view.up;
  view.up = world.up;
  // Looking straight up or down leaves no heading, so the picture's up stands in: looking down it
  // points ahead, looking up it points back and is negated.
  if (ahead == Vector3::Zero) {
    view.forward = world.up.Dot(view.forward) >= 0 ? -cameraUp : cameraUp;
  } else if (isTippedOver(cameraUp, world.up, parameters)) {
    view.forward = ahead;
    view.up = -world.up;
  } else {
    // An up below the horizon but still within the tolerance turns the heading round, not the up.
    view.forward = world.up.Dot(cameraUp) < 0 ? -ahead : ahead;
  }
  return view;
}

}  // namespace

Cam3DControllerOperation::Cam3DControllerOperation() {
  // The order must match the Member enum, whose values index the list.
  for (OperationType type : {OperationType::Look, OperationType::Pan, OperationType::Dolly})
    AddOperation(CreateOperation(type));
  // Comes after the members are added, because the call reaches only those already in the list.
  SetControllerDriven(true);
}

void Cam3DControllerOperation::Begin(int x, int y, CameraOperations* owner) {
  CombinedOperation::Begin(x, y, owner);
  // The look may have levelled its own start camera, so that one is taken over; otherwise the two
  // would start apart.
  if (const Operation* look = GetOperation(kLook)) m_startCamera = look->GetStartCamera();
  m_currentCamera = m_startCamera;
}

void Cam3DControllerOperation::Perform(double, CameraParameters& camera) {
  Operation *look = GetOperation(kLook), *pan = GetOperation(kPan), *dolly = GetOperation(kDolly);
  if (!look || !pan || !dolly) return;
  camera = m_currentCamera;
  using enum Cam3DNavigationMode;
  const Cam3DNavigationMode mode = Parameters().Cam3DControllerMode;
  if (mode == Object || mode == Pan) {
    RotateAboutPivot(0, camera);
    pan->Perform(0, camera);
    if (camera.IsOrthographic())
      ZoomWindow(camera);
    else
      dolly->Perform(0, camera);
  } else if (mode == Walk || mode == Fly) {
    look->Perform(0, camera);
    Translate(0, camera, mode == Walk);
  }
  // A result that fails the check is not kept, so the next frame starts again from the last good
  // one.
  if (isUsable(camera)) m_currentCamera = camera;
}

void Cam3DControllerOperation::ZoomWindow(CameraParameters& camera) const {
  const double way =
      m_lastTranslation.z * Parameters().TranslationScale * Parameters().DollyMultiplier;
  // With the target 10 away, a way of -2 leaves 0.8 of the window, while -20 would give -1 and is
  // held at 0.1.
  scaleWindow(camera, camera,
              std::max(1 + way / camera.ToTarget().Length(), kSmallestWindowFactor));
}

void Cam3DControllerOperation::RotateAboutPivot(double, CameraParameters& camera) {
  const ViewFrame frame(camera);
  const Vector3 spin = frame.ToWorld(m_lastRotation);
  Quaternion turn;
  if (Parameters().PreserveOrbitUpDirection) {
    const Vector3 worldUp = m_owner->GetWorldUpDirection().Normalized();
    turn = Math::QuaternionMultiply(Math::QuaternionFromAxisAngle(frame.right, m_lastRotation.x),
                                    Math::QuaternionFromAxisAngle(worldUp, worldUp.Dot(spin)));
  } else {
    turn = Math::QuaternionFromAxisAngle(spin.Normalized(), spin.Length());
  }
  const Matrix3 rotation = Math::QuaternionToMatrix(turn);
  // Read before the position changes, because the vector to the target depends on it. The pivot
  // vector gets the same rotation, so the pivot keeps its place in the picture.
  const Vector3 view = Math::Rotate(rotation, camera.ToTarget());
  camera.position = camera.pivot - Math::Rotate(rotation, camera.ToPivot());
  camera.target = camera.position + view;
  camera.up = Math::Rotate(rotation, frame.up);
}

void Cam3DControllerOperation::Translate(double, CameraParameters& camera, bool walk) {
  const ApplicationParameters& parameters = Parameters();
  ViewFrame axes(camera);
  if (walk) axes = onTheGround(axes, m_owner->GetWorldFrame(), parameters);
  const Vector3 move =
      axes.ToWorld(m_lastTranslation) *
      (parameters.TranslationScale * kWalkingPace * speedUpOutside(parameters, camera.position));
  camera.position += move;
  camera.target += move;
}

}  // namespace Orbitor
