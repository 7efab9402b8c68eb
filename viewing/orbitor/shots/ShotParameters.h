#pragma once

#include <array>
#include <vector>

#include "viewing/orbitor/values/CameraParameters.h"

// What CameraOperations::BeginShot takes, a record for each kind of shot. Durations are seconds,
// angles degrees. A shot with a value outside its enumeration ends at once and moves nothing.
// `easeEnd` is the share of the duration after which the motion is over and holds still.
namespace Orbitor {

// Where in its move a shot passes the camera that it began with.
enum class TargetCamPos : int { Start = 0, Middle = 1, End = 2 };

// Moves the eye along a line.
struct TrackShotParameters {
  enum Direction : int { Right, Left, Forward, Backward };
  Direction direction = Right;
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double distance = 0;
  bool keepTarget = false;
};

// Moves the eye towards the pivot or away.
struct ZoomShotParameters {
  enum Direction : int { In, Out };
  Direction direction = In;
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double amount = 0;  // of the distance to the pivot
};

// Circles the target.
struct OrbitShotParameters {
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double yaw = 0, pitch = 0;
};

// Swings the eye along a quarter ellipse: down and forward, or up and back.
struct CraneShotParameters {
  enum Direction : int { Down, Up };
  Direction direction = Down;
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double height = 0, sideways = 0;
  double forwardRatio = 0;  // of the height
  bool keepTarget = false;
};

// Turns an upright view about the eye. The target comes to a distance of 1.
struct SpinShotParameters {
  enum Axis : int { WorldUp, Horizontal };
  Axis axis = WorldUp;
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double angle = 0;
};

// Turns the view about the eye, to the right and down.
struct LookShotParameters {
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double yaw = 0, pitch = 0;
};

// Brings a point into the middle of the view, as target and pivot.
struct CenterShotParameters {
  Vector3 point;
  double easeEnd = 1;
  double duration = 0;
};

struct PanZoomShotParameters {
  TargetCamPos anchor = TargetCamPos::Start;
  double duration = 0;
  double panRight = 0, panUp = 0, zoom = 0;  // distances
};

// Switches at once while UseProjectionTransitions is off.
struct ProjectionTransitionShotParameters {
  double easeEnd = 1;
  double duration = 0;
  int projection = CameraParameters::Perspective;
};

// Moves the eye along the axes of the view; the window follows the depth of the pivot.
struct ZoomRectShotParameters {
  int mode = 0;  // not read
  double duration = 0;
  double moveRight = 0, moveUp = 0, moveForward = 0;
};

// Flies to look squarely at a surface.
struct LookAtShotParameters {
  int mode = 0;  // not read
  double duration = 0;
  Vector3 point, normal;
  double distance = 0;
};

// Swings about the pivot to look from a side of the world's cube.
struct ViewAlignShotParameters {
  // Where the eye goes; side = front x up.
  enum CameraDirection : int { PlusFront, MinusFront, PlusUp, MinusUp, PlusSide, MinusSide };

  // Several add up to an edge or a corner. With none the view stays, but for roll and turn.
  std::array<bool, 6> directions{};
  double duration = 0;
  double rollAngle = 0, turnAngle = 0;  // afterwards, about the view and about its up
  bool fitToScene = false;
  bool keepWorldUp = false;  // otherwise the axis stays up that is most nearly up now
  // With useCustomFrame: the side as front, up and side of the world, and the frame for the up.
  Vector3 customDirection{}, customUp{}, customFront{};
  bool useCustomFrame = false;
};

// Pulls a camera that something else moves to the nearest view of the cube. Never ends by itself.
struct ClosestViewAlignShotParameters {
  bool alignUp = false;
  bool smooth = false;
  double tolerance = 0;  // on 1 - cos(angle)
};

// Flies to a camera.
struct TransitionShotParameters {
  CameraParameters camera;
  double easeEnd = 1;
  double duration = 0;
};

// Passes through cameras along straight lines, without easing.
struct KeyframeShotParameters {
  std::vector<CameraParameters> cameras;
  std::vector<double> times;  // one for each camera, rising from 0 to 1; otherwise evenly spaced
  double duration = 0;
};

}  // namespace Orbitor
