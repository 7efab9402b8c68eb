#pragma once

namespace Orbitor {

// The settings of the wheels. Sizes, opacities and the walk speed take effect at the next
// Helmdial::UpdateSettings, the switches when they are next read.
struct HelmdialParameters {
  static constexpr int SIZE_MINI_SMALL = 32, SIZE_MINI_NORMAL = 64, SIZE_MINI_LARGE = 128,
                       SIZE_MINI_EXTRA = 256;
  static constexpr int SIZE_LARGE_SMALL = 64, SIZE_LARGE_NORMAL = 128, SIZE_LARGE_LARGE = 256;
  // The pictures are translucent, and an opacity above 1 draws them several times over.
  static constexpr double OPACITY_25 = 0.5, OPACITY_50 = 1, OPACITY_75 = 2, OPACITY_100 = 3;
  static constexpr double minimumSpeedFactor = 0.1, maximumSpeedFactor = 50;

  // The welcome menu; read by Helmdial::Create.
  bool alwaysShowWelcome = false;  // even when it has been seen
  bool welcomeSeen = false;
  bool welcomeFamiliar = true;  // it starts in its form for those who know the wheels
  bool suppressWelcome = false;

  int miniWheelSize = SIZE_MINI_NORMAL, largeWheelSize = SIZE_LARGE_NORMAL;  // pixels
  double largeWheelOpacity = OPACITY_50, miniWheelOpacity = OPACITY_50;
  // The two basic wheels show their hints in any case.
  bool showMessages = true, showTooltips = true, showCursorLabels = true;

  bool invertLookVertical = false;
  double walkSpeed = 1;
  bool clickToZoom = false;            // the basic wheels always do
  bool keepSceneUpright = true;        // without it, Shift turns Orbit into Roll
  double walkRewindInterval = 5;       // seconds of a walk for each element of the history
  bool lookAtWithModifier = true;      // Shift turns Look into Look at
  bool windowZoomWithModifier = true;  // Shift turns Zoom into a zoom to a rectangle
};

}  // namespace Orbitor
