/*
 * Turns a camera to the views of a cube, either as a timed flight or as a steady pull. For the
 * flight, Prepare picks the side to look from and an up that suits it, and makes an end
 * orientation of them; WriteFrame blends towards that and derives eye, target and up from the
 * blend. The pull keeps no start camera: Advance reads the camera it is given, finds the nearest
 * snap directions and moves it a share of the way. Prepare or Begin has to run before the first
 * frame.
 */
#include "viewing/orbitor/shots/alignShots.h"

#include <algorithm>
#include <initializer_list>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"

namespace Orbitor {
namespace {

// The first of equally near ones.
Vector3 nearest(const Vector3& direction, std::initializer_list<Vector3> candidates) {
  return std::ranges::max(candidates, {}, [&](const Vector3& c) { return c.Dot(direction); });
}

Vector3 nearestAxis(const Vector3& direction, const WorldFrame& frame) {
  return nearest(direction,
                 {frame.front, -frame.front, frame.side, -frame.side, frame.up, -frame.up});
}

// Takes unit vectors. The absolute value allows for a dot product that rounding lifts above 1.
bool coincide(const Vector3& a, const Vector3& b) { return std::abs(1 - a.Dot(b)) < kEpsilon; }

// The unit direction from the target to the new eye; zero when the parameters name none.
Vector3 sideToLookFrom(const ViewAlignShotParameters& parameters, const WorldFrame& world) {
  // The components are front, up and side, in the order of CameraDirection. PlusFront with PlusUp
  // gives (1, 1, 0), an edge, and two opposite sides cancel out.
  Vector3 local = parameters.customDirection;
  if (!parameters.useCustomFrame)
    for (int axis = 0; axis < 3; ++axis)
      local[axis] = parameters.directions[2 * axis] - parameters.directions[2 * axis + 1];
  return (world.front * local.x + world.up * local.y + world.side * local.z).Normalized();
}

// The frame tipped over so that its up is the axis that the camera has most nearly up.
WorldFrame tippedToCamera(const WorldFrame& frame, const Vector3& view, const Vector3& cameraUp) {
  // The trace of the view decides between two axes that are equally near.
  const Vector3 up = nearestAxis(cameraUp - view * kEpsilon, frame);
  return {Math::RotateByQuaternion(Math::QuaternionFromTo(frame.up, up), frame.front), up};
}

Vector3 upAfterAligning(const ViewAlignShotParameters& parameters, WorldFrame frame,
                        const Vector3& side, const CameraParameters& camera) {
  const Vector3 view = camera.ToTarget().Normalized(), cameraUp = camera.up.Normalized();
  if (parameters.useCustomFrame) frame = {parameters.customFront, parameters.customUp};
  if (!parameters.keepWorldUp) frame = tippedToCamera(frame, view, cameraUp);
  if (coincide(side, frame.up) || coincide(side, -frame.up)) {
    // From above, what lay ahead comes to the top of the picture; from below, what lay behind.
    const double sign = side.Dot(frame.up) > 0 ? 1 : -1;
    // A level view along -z with y up, sent above, gives (0, 1, -1) here and so an up of -z. If
    // the view is already vertical, cameraUp decides.
    return nearest(view + cameraUp * sign, {frame.front, -frame.front, frame.side, -frame.side}) *
           sign;
  }
  // A camera that already looks from this side with an axis up, say after a quarter roll, keeps
  // that up even under keepWorldUp.
  const bool staysRolled = !parameters.useCustomFrame && coincide(view, -side) &&
                           coincide(cameraUp, nearestAxis(cameraUp, frame));
  return staysRolled ? cameraUp : frame.up;
}

void fitScene(CameraOperations& owner, const Vector3& view, Vector3& up, CameraParameters& camera) {
  owner.RecalculateSceneBounds();
  const ApplicationParameters& scene = owner.GetApplicationParameters();
  if (scene.GlobalBoundGeometry == ApplicationParameters::Sphere)
    owner.FitBoundingSphereToView(scene.SceneCenter, scene.SceneBoundingRadius, view, up, camera);
  else
    owner.FitBoundingBoxToView(scene.SceneCenter, scene.SceneBoundingBox, view, up, camera);
}

}  // namespace

void ViewAlignShot::Prepare(CameraOperations& owner) {
  const ApplicationParameters& settings = owner.GetApplicationParameters();
  const WorldFrame world(settings.WorldFrontDirection, settings.WorldUpDirection);
  Vector3 side = sideToLookFrom(m_parameters, world), up = m_start.up;
  if (side == Vector3::Zero)
    side = -m_start.ToTarget().Normalized();
  else
    up = upAfterAligning(m_parameters, world, side, m_start);

  m_end = m_start;
  m_end.position = m_start.target + side * m_start.ToTarget().Length();
  if (m_parameters.fitToScene) fitScene(owner, -side, up, m_end);
  // Stored after the fit, because fitScene gets `up` by mutable reference.
  m_end.up = up;

  m_startOrientation = orientationOf(m_start);
  m_endOrientation = orientationOf(m_end);
  // Both axes are read before either turn is applied, so the roll does not tilt the axis of the
  // turn.
  const Matrix3 axes = Math::QuaternionToMatrix(m_endOrientation);
  for (const Quaternion& turn :
       {Math::QuaternionFromAxisAngle(axes[0], -m_parameters.rollAngle * kRadiansPerDegree),
        Math::QuaternionFromAxisAngle(axes[1], m_parameters.turnAngle * kRadiansPerDegree)})
    m_endOrientation = Math::QuaternionMultiply(m_endOrientation, turn);
  Math::QuaternionNormalize(m_endOrientation);
}

bool ViewAlignShot::WriteFrame(double progress, CameraParameters& camera) {
  Quaternion orientation = Math::QuaternionSlerp(progress, m_startOrientation, m_endOrientation);
  Math::QuaternionNormalize(orientation);
  const Matrix3 axes = Math::QuaternionToMatrix(orientation);
  if (m_parameters.fitToScene) {
    const double distance =
        Math::LinearInterp(progress, m_start.ToTarget().Length(), m_end.ToTarget().Length());
    camera.pivot = camera.target = Math::LinearInterp(progress, m_start.target, m_end.target);
    camera.position = camera.target - axes[0] * distance;
  } else {
    // The rotation from the start orientation to this frame's. Turning the offset to the pivot by
    // it keeps the pivot at the same distance and in the same place in the picture.
    const Quaternion swing =
        Math::QuaternionMultiply(Math::QuaternionInverse(m_startOrientation), orientation);
    const double radius = m_start.ToPivot().Length();
    camera.pivot = m_start.pivot;
    camera.position = camera.pivot - Math::RotateByQuaternion(swing, m_start.ToPivot());
    // With the eye on the pivot, the radius would put the target onto the eye.
    camera.target =
        camera.position + axes[0] * (radius > kEpsilon ? radius : m_start.ToTarget().Length());
  }
  camera.up = axes[1];
  blendLens(camera, progress, m_start, m_end);
  return true;
}

void ClosestViewAlignShot::Begin(CameraOperations* owner) {
  if (!owner) return;
  const WorldFrame frame = owner->GetOrbitFrame();
  // Its sign has no effect in Advance, which turns it to the side of the camera's own up.
  m_up = frame.front.Cross(frame.side);
  m_directions = CubeDirections({frame.front, m_up});
}

// How far, from 0 to 1, a direction is drawn to a snap direction. `reach` widens the smooth pull.
double ClosestViewAlignShot::Pull(double cosine, double reach) const {
  constexpr double kHardShare = 0.2;  // of the tolerance
  constexpr double kFullPull = 0.75;  // the bell's top is cut off here, so that the view arrives
  const double deviation = std::abs(1 - cosine), tolerance = m_parameters.tolerance;
  if (!m_parameters.smooth) return deviation < kHardShare * tolerance ? 1 : 0;
  // With a reach of 1 the tolerance is two standard deviations of the bell. The up uses 4, so it
  // is drawn from farther away than the view.
  const double bell = Math::GaussianSampleUnit(deviation, 0, reach * tolerance / 2);
  return Math::LinearClamp(bell, 0, kFullPull);
}

bool ClosestViewAlignShot::Advance(double, CameraParameters& camera) {
  const ViewFrame now(camera);
  const Vector3 up = camera.up.Normalized();
  const Vector3 snapView = m_directions.NearestView(now.forward, false);
  const Vector3 snapUp = m_directions.NearestView(up, true);
  const double pull = Pull(snapView.Dot(now.forward), 1);
  camera.up = Math::LinearInterp(Pull(snapUp.Dot(up), 4), up, snapUp);

  // The pivot keeps its place in the picture.
  const Vector3 pivot = now.ToLocal(camera.ToPivot());
  // This needs the up already pulled above, so camera.up has to be set first.
  const Vector3 snapEye = camera.pivot - ViewFrame(snapView, camera.up).ToWorld(pivot);
  const Vector3 view = Math::LinearInterp(pull, now.forward, snapView);
  // The depth of the pivot, or the old target distance when the pivot is not in front of the eye.
  const double distance = pivot.z > kEpsilon ? pivot.z : camera.ToTarget().Length();
  camera.position = Math::LinearInterp(pull, camera.position, snapEye);
  camera.target = camera.position + view * distance;

  // Measured on the up from before the pull. A camera that is upside down stays so, and a view
  // straight along m_up is left out, since it has no upright.
  const double upright = up.Dot(m_up);
  if (m_parameters.alignUp && m_up.Cross(snapView).Length() > kEpsilon &&
      std::abs(upright) > kEpsilon)
    camera.up = ViewFrame(view, upright > 0 ? m_up : -m_up).up;
  return true;
}

}  // namespace Orbitor
