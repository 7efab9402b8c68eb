#pragma once

#include <array>

namespace Orbitor {

// The settings of the orientation cube, which owns them and reads them anew at each use.
class GyroboxParameters {
 public:
  enum Size : int { Automatic, Tiny, Small, Normal, Large };
  enum Location : int { TopRight, BottomRight, TopLeft, BottomLeft };
  using Place = std::array<float, 2>;  // from the cube's corner of the viewport, in cube sizes
  using Color = std::array<float, 3>;

  GyroboxParameters(const GyroboxParameters&) = default;
  GyroboxParameters& operator=(const GyroboxParameters&) = default;

  Size size = Automatic;
  Location location = TopRight;
  float inactiveOpacity = 0.5f;  // while the pointer is away
  bool enabled = true;           // otherwise it is neither drawn nor used
  bool displayOnly = false;      // drawn, but deaf to the pointer

  // Pixels. Automatic is a fraction of the viewport's smaller side, from tiny to normal.
  int largeSize = 170, normalSize = 120, smallSize = 70, tinySize = 35;
  float automaticSizeFraction = 0.17f;

  bool showOverlayParts = true;  // the flat buttons
  bool showHome = true;
  bool showUCSMenu = false;  // the label of the user coordinate system (UCS)
  bool showFaceText = true;
  bool highlightHoveredPart = true;
  bool highlightClosestPart = true;
  bool showCompass = false;
  bool cubePartsSelectable = true;
  bool facesOnly = false;           // edges and corners can't be chosen
  bool keepOverlayVisible = false;  // also while the pointer is away
  bool dragEnabled = true;
  bool dragOrbitFlag = true;  // a drag sticks to the views of the cube
  int dragThreshold = 4;      // pixels

  // The shape, in the units of the cube's own camera
  float ringRadiusScale = 1.03f;
  float faceHalfSize = 0.06f;
  float edgeWidth = 0.035f;
  float partInset = 0;
  float arrowWidth = 0.025f;
  float arrowOffset = 0.035f;
  float shadowMargin = 0.0625f;
  float groundOffset = 0.0175f;
  float compassRingMargin = 0.2f;
  float compassLetterMargin = 0.1f;
  float compassNorthAngle = 0;  // degrees

  // The flat buttons, in cube sizes
  float rotateArrowsSize = 0.5f;
  float homeSize = 0.14f;
  Place homePosition{0.77f, 0.125f}, homePositionWithCompass{1.2f, 0.125f};
  float lockSize = 0.14f;  // it takes the place of the home button, which moves on
  Place homePositionLocked{0.91f, 0.125f}, homePositionLockedWithCompass{1.34f, 0.125f};
  float menuSize = 0.12f;
  Place menuPosition{0.125f, 0.77f}, menuPositionWithCompass{0.125f, 1.2f};
  Place ucsLabelPosition{0.45f, 0.86f}, ucsLabelPositionWithCompass{0.675f, 1.4f};

  Color cubeColor{0.89f, 0.89f, 0.89f};
  Color hoverColor{0.71f, 0.84f, 0.95f};
  Color closestColor{0.74f, 0.77f, 0.81f};
  Color edgeColor{0.44f, 0.44f, 0.44f};
  Color hoverOutlineColor{0, 0.38f, 0.75f};
  Color faceTextColor{0.14f, 0.17f, 0.21f};
  Color compassColor{225 / 255.0f, 225 / 255.0f, 225 / 255.0f};
  Color compassHoverColor{129 / 255.0f, 191 / 255.0f, 254 / 255.0f};
  float shadowOpacity = 0.5f, compassOpacity = 1, faceTextOpacity = 0.75f;

  float transitionDuration = 0.5f;  // seconds
  float dragOrbitSpeed = 10;        // radians for a drag across the viewport
  bool fitToView = true;            // with each click; always while locked to the selection
  bool keepSceneUpright = true;
  bool keepSceneUprightOnClick = false;  // holds for clicks with useClickUprightSetting
  bool useClickUprightSetting = false;
  bool showActiveUCSOnly = true;  // otherwise the label names the default UCS too

  // The cube's own camera and its square of the viewport
  float fieldOfView = 15;  // half-angle, degrees
  float cameraDistance = 0.9f;
  float horizontalInset = -0.05f, verticalInset = -0.05f;  // from the corner, in cube sizes
  float compassScale = 1.5f;
  int horizontalOffset = 0, verticalOffset = 0;  // pixels
  float opacityChangeThreshold = 0.01f;          // a smaller change is not worth a frame

 protected:
  friend class Gyrobox;
  GyroboxParameters() = default;
  virtual ~GyroboxParameters() = default;
};

}  // namespace Orbitor
