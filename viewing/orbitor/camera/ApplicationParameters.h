#pragma once

#include <algorithm>
#include <array>
#include <limits>

#include "viewing/orbitor/timing/ChangingInTimeValue.h"
#include "viewing/orbitor/values/Box3.h"
#include "viewing/orbitor/values/CameraParameters.h"
#include "viewing/orbitor/values/Vector2.h"

namespace Orbitor {

// What a 3D mouse moves; also known as Cam3DControllerParameters::NavigationMode.
enum class Cam3DNavigationMode { Object = 0, Walk = 1, Fly = 2, Pan = 3 };

// The settings, bounds and directions that navigation works with. CameraOperations owns them, the
// host fills them in, and everything reads them anew at each use.
class ApplicationParameters {
 public:
  enum BoundGeometryType { Sphere = 0, Box = 1 };

  virtual ~ApplicationParameters() = default;

  static constexpr double defaultFlyTurnMultiplier = 1;
  static constexpr int defaultFlyDeadZoneRadius = 30;
  static constexpr double defaultFlyRampUpRadius = 0.25;
  static constexpr bool defaultFlyPlanarMotion = true;
  static constexpr double defaultFlyUpDownSensitivity = 0.01;
  static constexpr double defaultPanMultiplier = 1;
  static constexpr double defaultLookMultiplier = 2;
  static constexpr double defaultOrbitMultiplier = 5;
  static constexpr double defaultDollyMultiplier = 4;
  static constexpr double defaultHeightMultiplier = 2;
  static constexpr double defaultSlideMultiplier = 1;
  static constexpr double defaultZoomSensitivity = 1.015;
  static constexpr double defaultZoomMinLimit = 0.05;
  static constexpr bool defaultZoomMinLimitMotion = true;
  static constexpr double defaultZoomMinLimitMultiplier = 1;
  static constexpr double defaultZoomBackDistance = std::numeric_limits<double>::max();
  static constexpr int defaultZoomOutSnapSize = 0;
  static constexpr int defaultZoomInSnapSize = 50;
  static constexpr bool defaultZoomSenseReversed = false;
  static constexpr double defaultLookInvertTolerance = 10;
  static constexpr bool defaultLookInvertVerticalAxis = false;
  static constexpr bool defaultUseLookAtObstructionDetection = false;
  static constexpr bool defaultPreserveOrbitUpDirection = true;
  static constexpr bool defaultAlignOrbitUpDirection = true;
  static constexpr bool defaultConstrainOrbitHorizontal = false;
  static constexpr bool defaultConstrainOrbitVertical = false;
  static constexpr bool defaultDoCustomOrbit = false;
  static constexpr bool defaultDoSnapOrbit = false;
  static constexpr double defaultSnapOrbitDeadZone = 0.045;
  static constexpr double defaultSnapOrbitThresholdH = 15 * kRadiansPerDegree;
  static constexpr double defaultSnapOrbitAccelerationAX = 1.5;
  static constexpr double defaultSnapOrbitAccelerationBX = 2;
  static constexpr double defaultSnapOrbitAccelerationPointX = 0.5;
  static constexpr double defaultSnapOrbitThresholdV = 15 * kRadiansPerDegree;
  static constexpr double defaultSnapOrbitAccelerationAY = 1.5;
  static constexpr double defaultSnapOrbitAccelerationBY = 2;
  static constexpr double defaultSnapOrbitAccelerationPointY = 0.5;
  static constexpr bool defaultLockToSelection = false;
  static constexpr bool defaultToolSelectionSensitivity = true;
  static constexpr bool defaultAutoSwitchProjection = true;
  static constexpr bool defaultUseProjectionTransitions = false;
  static constexpr double defaultFlyMoveMultiplier = 1;
  static constexpr BoundGeometryType defaultGlobalBoundGeometry = Sphere;
  static constexpr Cam3DNavigationMode defaultCam3DControllerMode = Cam3DNavigationMode::Object;

  // Flying
  double FlyTurnMultiplier = defaultFlyTurnMultiplier;
  int FlyDeadZoneRadius = defaultFlyDeadZoneRadius;  // pixels
  double FlyRampUpRadius = defaultFlyRampUpRadius;   // of the viewport
  bool FlyPlanarMotion = defaultFlyPlanarMotion;     // walk: keep the height, and the world's up
  double FlyUpDownSensitivity = defaultFlyUpDownSensitivity;
  ChangingInTimeValue FlyMoveMultiplier = defaultFlyMoveMultiplier;

  // Speeds
  double PanMultiplier = defaultPanMultiplier;
  double LookMultiplier = defaultLookMultiplier;    // radians for a drag across the viewport
  double OrbitMultiplier = defaultOrbitMultiplier;  // likewise
  double DollyMultiplier = defaultDollyMultiplier;
  double HeightMultiplier = defaultHeightMultiplier;
  double SlideMultiplier = defaultSlideMultiplier;
  double TranslationScale = 1;  // of dolly, fly and 3D mouse, in world units

  // Zooming
  double ZoomSensitivity = defaultZoomSensitivity;      // factor for each pixel
  double ZoomMinLimit = defaultZoomMinLimit;            // of the distance at the press
  bool ZoomMinLimitMotion = defaultZoomMinLimitMotion;  // go on through the pivot at that limit
  double ZoomMinLimitMultiplier = defaultZoomMinLimitMultiplier;
  double ZoomBackDistance = defaultZoomBackDistance;
  int ZoomOutSnapSize = defaultZoomOutSnapSize;  // pixels
  int ZoomInSnapSize = defaultZoomInSnapSize;    // pixels
  bool ZoomSenseReversed = defaultZoomSenseReversed;

  // Looking
  double LookInvertTolerance = defaultLookInvertTolerance;  // degrees
  bool LookInvertVerticalAxis = defaultLookInvertVerticalAxis;
  bool UseLookAtObstructionDetection = defaultUseLookAtObstructionDetection;

  // Orbiting
  bool PreserveOrbitUpDirection =
      defaultPreserveOrbitUpDirection;  // turntable; otherwise a free orbit
  bool AlignOrbitUpDirection = defaultAlignOrbitUpDirection;
  bool ConstrainOrbitHorizontal = defaultConstrainOrbitHorizontal;
  bool ConstrainOrbitVertical = defaultConstrainOrbitVertical;
  bool DoCustomOrbit = defaultDoCustomOrbit;  // about CustomOrbitUp in place of the world's up
  bool DoSnapOrbit = defaultDoSnapOrbit;      // stick to the 26 directions of a cube
  double SnapOrbitDeadZone = defaultSnapOrbitDeadZone;
  double SnapOrbitThresholdH = defaultSnapOrbitThresholdH;
  double SnapOrbitAccelerationAX = defaultSnapOrbitAccelerationAX;
  double SnapOrbitAccelerationBX = defaultSnapOrbitAccelerationBX;
  double SnapOrbitAccelerationPointX = defaultSnapOrbitAccelerationPointX;
  double SnapOrbitThresholdV = defaultSnapOrbitThresholdV;
  double SnapOrbitAccelerationAY = defaultSnapOrbitAccelerationAY;
  double SnapOrbitAccelerationBY = defaultSnapOrbitAccelerationBY;
  double SnapOrbitAccelerationPointY = defaultSnapOrbitAccelerationPointY;
  Vector3 CustomOrbitUp{0, 1, 0}, CustomOrbitFront{1, 0, 0};

  // Selection and projection
  bool LockToSelection = defaultLockToSelection;  // the scene bounds stay as they are
  bool ToolSelectionSensitivity =
      defaultToolSelectionSensitivity;  // the pivot jumps to a new selection
  bool AutoSwitchProjection =
      defaultAutoSwitchProjection;  // to perspective, for walking and flying
  bool UseProjectionTransitions = defaultUseProjectionTransitions;

  // The world's directions, and those of the user coordinate system (UCS)
  Vector3 WorldUpDirection{0, 1, 0}, WorldFrontDirection{1, 0, 0};
  Vector3 AlternateUpDirection{0, 1, 0}, AlternateFrontDirection{1, 0, 0};
  bool UsePrimaryDirections = true;

  // Bounds: the scene's, which navigation uses, are chosen among those of everything (global), of
  // the UCS and of the selection.
  BoundGeometryType GlobalBoundGeometry = defaultGlobalBoundGeometry;
  double SceneBoundingRadius = 1, GlobalBoundingRadius = 1;
  double UCSBoundingRadius = 0, SelectionBoundingRadius = 0;
  Box3 SceneBoundingBox = Box3::Empty(), GlobalBoundingBox = Box3::Empty();
  Box3 UCSBoundingBox = Box3::Empty(), SelectionBoundingBox = Box3::Empty();
  Vector3 SceneCenter, GlobalCenter, UCSCenter, SelectionCenter;

  CameraParameters HomeCamera{.position = {1, 1, 1},
                              .target = {},
                              .up = {-1, 2, -1},
                              .pivot = {},
                              .leftFov = 45,
                              .rightFov = 45,
                              .topFov = 45,
                              .bottomFov = 45,
                              .orthoWidth = 1,
                              .orthoHeight = 1};

  // The viewport in pixels
  int ViewportX = 0, ViewportY = 0;
  int ViewportWidth = 1024, ViewportHeight = 768;
  // Columns and rows of a wall of displays, then this display's column and row.
  std::array<int, 4> DisplayWall{1, 1, 0, 0};

  Cam3DNavigationMode Cam3DControllerMode = defaultCam3DControllerMode;
  bool DisableWheelNavigation = false;

  // A minimised window counts as 1 x 1, so that the size can be divided by.
  void SetViewportSize(int width, int height) {
    ViewportWidth = std::max(width, 1);
    ViewportHeight = std::max(height, 1);
  }
  Vector2 GetViewportSize() const {
    return Vector2(std::max(ViewportWidth, 1), std::max(ViewportHeight, 1));
  }

  double GetFlyMoveMultiplier() { return FlyMoveMultiplier.GetValue(); }
  void SetFlyMoveMultiplier(double value) { FlyMoveMultiplier.SetValue(value); }
  void ChangeFlyMoveMultiplierInTime(double from, double to, double seconds) {
    FlyMoveMultiplier.Start(from, to, seconds, ChangingInTimeValue::Linear);
  }
};

}  // namespace Orbitor
