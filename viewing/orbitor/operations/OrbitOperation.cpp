/*
 * Orbits the camera about its pivot by pointer or 3D mouse, and can catch it at snap views.
 * Perform cuts a frame into one or more steps, and each turns the camera either as a turntable
 * about the orbit frame's up or freely about the picture's own axes. With snapping on, a step
 * first finds the angles to the nearest snap view, which may then speed, slow, stop or hold the
 * motion on each axis. The result is kept as the current camera, from which the next snap angles
 * are measured. Begin resets this state for each drag.
 */
#include "viewing/orbitor/operations/OrbitOperation.h"

#include "viewing/orbitor/camera/CameraOperations.h"

namespace Orbitor {
namespace {

// How motion speeds up towards a snap view and slows down away from it.
struct SnapField {
  double reach;                     // radians
  double outerFactor, innerFactor;  // on the speed
  // With a reach of 0.2 and a share of 0.25, the outer part begins 0.15 from the view.
  double outerShare;                // of the reach
};

SnapField snapFieldOf(const ApplicationParameters& p, int axisIndex) {
  if (axisIndex == 0)
    return {p.SnapOrbitThresholdH, p.SnapOrbitAccelerationAX, p.SnapOrbitAccelerationBX,
            p.SnapOrbitAccelerationPointX};
  return {p.SnapOrbitThresholdV, p.SnapOrbitAccelerationAY, p.SnapOrbitAccelerationBY,
          p.SnapOrbitAccelerationPointY};
}

Vector3 partAcross(const Vector3& v, const Vector3& axis) { return v - axis * axis.Dot(v); }

// What an orbit turns as one rigid body.
struct Rig {
  Vector3 toPivot, toTarget, up;

  void turn(const Matrix3& rotation) {
    for (Vector3* v : {&toPivot, &toTarget, &up}) *v = Math::Rotate(rotation, *v);
  }
  void place(CameraParameters& camera, const Vector3& pivot) const {
    camera.position = pivot - toPivot;
    camera.target = camera.position + toTarget;
    camera.up = up;
  }
};

}  // namespace

void OrbitOperation::Begin(int x, int y, CameraOperations* owner) {
  Operation::Begin(x, y, owner);
  const ApplicationParameters& parameters = Parameters();
  if (parameters.PreserveOrbitUpDirection && parameters.AlignOrbitUpDirection) {
    m_startCamera.up.Normalize();
    AlignCameraToUpDirection(m_startCamera, owner->GetOrbitFrame().up);
  }
  m_currentCamera = m_startCamera;
  m_axes = {};
  // Read once for the drag, so a change of the setting waits for the next press.
  m_snapEnabled = parameters.DoSnapOrbit;
  // No direction equals zero, so the first goal found counts as new.
  m_snapTarget = Vector3::Zero;
  Vector3 front, up;
  GetSnapFrame(front, up);
  m_snapDirections = CubeDirections({front, up});
}

// A snap view holds whatever step would pass it, however long. So a slow frame is taken in as many
// steps as quick ones would have made.
void OrbitOperation::Perform(double elapsedSeconds, CameraParameters& camera) {
  const int fromX = m_previousX, fromY = m_previousY, toX = m_currentX, toY = m_currentY;
  const int pixels = std::max(std::abs(toX - fromX), std::abs(toY - fromY));
  const double quickFrames = m_snapEnabled ? QuickFrames(elapsedSeconds) : 1;
  // At most one step a pixel: 60 pixels in 0.1 s make 5 steps of 12. A pointer at rest still gets
  // one step, which the 3D mouse needs.
  const int steps = std::max(1, int(std::min<double>(std::round(quickFrames), pixels)));
  for (int i = 1; i <= steps; ++i) {
    const double share = double(i) / steps;
    SetPosition(int(std::lerp(fromX, toX, share)), int(std::lerp(fromY, toY, share)));
    Turn(camera);
    StorePreviousPosition();
  }
}

void OrbitOperation::Turn(CameraParameters& camera) {
  if (Parameters().PreserveOrbitUpDirection)
    OrbitAsTurntable(camera);
  else
    OrbitFreely(camera);
  m_currentCamera = camera;
}

// The whole drag is applied to the start camera, so errors don't add up and a pointer that comes
// back to the press brings back the view.
void OrbitOperation::OrbitAsTurntable(CameraParameters& camera) {
  const ApplicationParameters& parameters = Parameters();
  const WorldFrame world = m_owner->GetOrbitFrame();
  const Vector3 axisUp = world.side.Cross(world.front);
  // Snapping needs the motion step by step, since a hold swallows part of it; the summed angle
  // then takes the place of the motion since the press.
  Vector2 input = IsIncremental() || m_snapEnabled ? TurnInput() : MotionSincePress();
  // Judged by the start camera, so the direction can't flip in the middle of a drag.
  if (turnsAppearReversed(m_startCamera, axisUp)) input.x = -input.x;
  Vector2 toSnap;
  if (m_snapEnabled) ComputeSnapAngles(axisUp, toSnap.x, toSnap.y);
  const auto angleAbout = [&](int axis) {
    double& total = m_axes[axis].totalAngle;
    if (m_snapEnabled && !IsIncremental())
      return total += SnapOrbitStep(axis, toSnap[axis], input[axis]);
    return total = input[axis] * parameters.OrbitMultiplier;
  };

  const CameraParameters& source = IsIncremental() ? m_currentCamera : m_startCamera;
  Rig rig{source.ToPivot(), source.ToTarget(), source.up};
  if (!parameters.ConstrainOrbitHorizontal) rig.turn(Math::Rotation(angleAbout(0), axisUp));
  if (!parameters.ConstrainOrbitVertical) {
    // Taken after the sideways turn, so the tilt is about the right of the view as it now stands.
    const Vector3 right = rig.toTarget.Normalized().Cross(rig.up);
    rig.turn(Math::Rotation(angleAbout(1), world.Horizontal(right)));
    rig.up.Normalize();
  }
  rig.place(camera, source.pivot);
}

void OrbitOperation::OrbitFreely(CameraParameters& camera) {
  const ApplicationParameters& parameters = Parameters();
  const ViewFrame frame(m_currentCamera);
  const Vector2 input = TurnInput();
  Vector2 toSnap;
  if (m_snapEnabled) ComputeSnapAngles(frame.up, toSnap.x, toSnap.y);
  const auto angleAbout = [&](int axis) {
    return m_snapEnabled ? SnapOrbitStep(axis, toSnap[axis], input[axis])
                         : input[axis] * parameters.OrbitMultiplier;
  };

  Rig rig{m_currentCamera.ToPivot(), m_currentCamera.ToTarget(), frame.up};
  if (!parameters.ConstrainOrbitHorizontal) rig.turn(Math::Rotation(angleAbout(0), frame.up));
  if (!parameters.ConstrainOrbitVertical) rig.turn(Math::Rotation(angleAbout(1), frame.right));
  rig.place(camera, camera.pivot);
}

void OrbitOperation::GetOrbitDeltas(double& horizontal, double& vertical) const {
  const Vector2 input = TurnInput();
  horizontal = input.x;
  vertical = input.y;
}

void OrbitOperation::GetSnapFrame(Vector3& front, Vector3& up) const {
  const ApplicationParameters& p = Parameters();
  front = p.UsePrimaryDirections ? p.AlternateFrontDirection : p.WorldFrontDirection;
  up = p.UsePrimaryDirections ? p.AlternateUpDirection : p.WorldUpDirection;
}

void OrbitOperation::ComputeSnapAngles(const Vector3& axis, double& horizontal, double& vertical) {
  const bool turntable = Parameters().PreserveOrbitUpDirection;
  const ViewFrame frame(m_currentCamera);
  const Vector3 goal = m_snapDirections.NearestView(frame.forward, false);
  if (turntable && std::abs(std::abs(axis.Dot(frame.forward)) - 1) < kEpsilon) {
    // Seen along the axis it is the picture's up that snaps.
    horizontal =
        Vector3(frame.up).FindAngleWith(m_snapDirections.NearestView(frame.up, true), axis);
    vertical = 0;
  } else {
    // Sideways comes first, measured with both directions flattened across the axis; the tilt is
    // then what is left about the right as turned.
    horizontal = partAcross(frame.forward, axis).FindAngleWith(partAcross(goal, axis), axis);
    const Matrix3 turn = Math::Rotation(horizontal, axis);
    vertical =
        Math::Rotate(turn, frame.forward).FindAngleWith(goal, Math::Rotate(turn, frame.right));
  }
  if (goal == m_snapTarget) return;
  // A turntable keeps its heading when the goal changes, and its tilt among goals of one height.
  if (!turntable) m_axes[0].held = false;
  // Between two level views the difference in height is 0, so a held tilt stays held.
  if (!turntable || std::abs(axis.Dot(goal - m_snapTarget)) > kEpsilon) m_axes[1].held = false;
  m_snapTarget = goal;
}

double OrbitOperation::SnapOrbitStep(int axisIndex, double targetAngle, double input) {
  const ApplicationParameters& parameters = Parameters();
  const SnapField field = snapFieldOf(parameters, axisIndex);
  Axis& axis = m_axes[axisIndex];
  if (axis.held) {
    // With a dead zone of 0.05, inputs of 0.03 and 0.04 give no turn and then a turn for the 0.02
    // beyond it; motion back and forth cancels out.
    axis.heldInput += input;
    const double excess = std::abs(axis.heldInput) - parameters.SnapOrbitDeadZone;
    if (excess <= 0) return 0;
    axis.held = false;
    return std::copysign(excess, axis.heldInput) * parameters.OrbitMultiplier / field.innerFactor;
  }

  double step = parameters.OrbitMultiplier * input;
  if (const double away = std::abs(targetAngle); away <= field.reach) {
    const bool outer = away > (1 - field.outerShare) * field.reach;
    const double factor = outer ? field.outerFactor : field.innerFactor;
    // A factor of 2 makes a step of 0.01 into 0.02 on the way in and 0.005 on the way out.
    step = targetAngle * input > 0 ? step * factor : step / factor;
  }
  // With the view 0.02 away, a step of 0.03 stops at 0.02 and the rest is dropped. A camera
  // exactly on the view isn't caught again, so it can leave.
  const bool passes = step * targetAngle > 0 && std::abs(step) > std::abs(targetAngle);
  if (!passes) return step;
  // Both counts start afresh, so motion gathered on the other axis before this catch doesn't help
  // to free it.
  m_axes[0].heldInput = m_axes[1].heldInput = 0;
  axis.held = true;
  return targetAngle;
}

}  // namespace Orbitor
