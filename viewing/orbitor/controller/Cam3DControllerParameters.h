/*
 * Holds the filter values, switches, pivot ball timing and factors per mode by which the input of
 * a 3D mouse becomes camera motion. A mode is used directly as the index into the factor arrays,
 * so the enumerators have to run Object, Walk, Fly, Pan from 0. Two range checks protect these
 * indices: all four modes translate, but Pan has no rotation factors. The other setters store what
 * they get, without clamping.
 */
#pragma once

#include <array>

#include "viewing/orbitor/camera/ApplicationParameters.h"

namespace Orbitor {

// The settings of a 3D mouse. A mode that has no such value is ignored by setters and getters.
class Cam3DControllerParameters {
 public:
  using NavigationMode = Cam3DNavigationMode;
  using enum Cam3DNavigationMode;

  // Factors for x, y and z, applied after threshold and sensitivity: a raw x of 105 in mode Object
  // gives (105 - 5) * 0.0009 * 0.6 = 0.054.
  static constexpr double m_defaultObjectTranslationMultipliers[3] = {0.6, 0.5, 0.8};
  static constexpr double m_defaultWalkTranslationMultipliers[3] = {0.3, 0.1, 0.4};
  static constexpr double m_defaultFlyTranslationMultipliers[3] = {0.5, 0.5, 0.5};
  static constexpr double m_defaultPanTranslationMultipliers[3] = {0.8, 0.8, 1};
  static constexpr double m_defaultObjectRotationMultipliers[3] = {1, 1, 1};
  static constexpr double m_defaultWalkRotationMultipliers[3] = {0.2, 0.2, 0.2};
  static constexpr double m_defaultFlyRotationMultipliers[3] = {0.2, 0.2, 0.2};

  NavigationMode GetNavigationMode() const { return m_navigationMode; }
  void SetNavigationMode(NavigationMode mode) {
    if (Translates(mode)) m_navigationMode = mode;
  }
  // The factor on what a raw value has beyond the threshold.
  double GetSensitivity() const { return m_sensitivity; }
  void SetSensitivity(double sensitivity) { m_sensitivity = sensitivity; }
  double GetInputThreshold() const { return m_inputThreshold; }
  void SetInputThreshold(double threshold) { m_inputThreshold = threshold; }
  // The ball shows after more rotating inputs in a row than this, and hides after these seconds
  // without any.
  int GetPivotBallThreshold() const { return m_pivotBallThreshold; }
  void SetPivotBallThreshold(int inputs) { m_pivotBallThreshold = inputs; }
  double GetPivotBallHideDelay() const { return m_pivotBallHideDelay; }
  void SetPivotBallHideDelay(double seconds) { m_pivotBallHideDelay = seconds; }
  bool GetEnableRotation() const { return m_enableRotation; }
  void SetEnableRotation(bool enable) { m_enableRotation = enable; }
  bool GetEnableTranslation() const { return m_enableTranslation; }
  void SetEnableTranslation(bool enable) { m_enableTranslation = enable; }
  // Counts in mode Object only: the others always do.
  bool GetKeepSceneUpright() const { return m_keepSceneUpright; }
  void SetKeepSceneUpright(bool keep) { m_keepSceneUpright = keep; }

  // Three factors, for x, y and z.
  void SetTranslationMultipliers(NavigationMode mode, const double* factors) {
    // Reads three values, so for a valid mode `factors` must point to that many.
    if (Translates(mode)) m_translationMultipliers[int(mode)] = Vector3(factors);
  }
  void GetTranslationMultipliers(NavigationMode mode, double* factors) const {
    if (Translates(mode)) m_translationMultipliers[int(mode)].ToArray(factors);
  }
  void SetRotationMultipliers(NavigationMode mode, const double* factors) {
    if (Rotates(mode)) m_rotationMultipliers[int(mode)] = Vector3(factors);
  }
  // For mode Pan the caller's array stays as it was, so give it values first if the mode may be
  // Pan.
  void GetRotationMultipliers(NavigationMode mode, double* factors) const {
    if (Rotates(mode)) m_rotationMultipliers[int(mode)].ToArray(factors);
  }

 private:
  // The cast turns a negative mode into a huge number, so one comparison rejects both ends of the
  // range.
  static bool Translates(NavigationMode mode) { return unsigned(mode) <= unsigned(Pan); }
  static bool Rotates(NavigationMode mode) { return unsigned(mode) <= unsigned(Fly); }

  NavigationMode m_navigationMode = Object;
  double m_sensitivity = 0.0009;
  // Raw values up to this size count as rest: 5 gives 0, and 6 gives 1 times the sensitivity.
  double m_inputThreshold = 5;
  // With 3, the fourth rotating input in a row shows the ball.
  int m_pivotBallThreshold = 3;
  double m_pivotBallHideDelay = 0.5;
  bool m_enableRotation = true, m_enableTranslation = true, m_keepSceneUpright = true;
  std::array<Vector3, 4> m_translationMultipliers{
      Vector3(m_defaultObjectTranslationMultipliers), Vector3(m_defaultWalkTranslationMultipliers),
      Vector3(m_defaultFlyTranslationMultipliers), Vector3(m_defaultPanTranslationMultipliers)};
  // One entry fewer than the translations: index 3, that of Pan, would lie past the end, which is
  // why Rotates stops at Fly.
  std::array<Vector3, 3> m_rotationMultipliers{Vector3(m_defaultObjectRotationMultipliers),
                                               Vector3(m_defaultWalkRotationMultipliers),
                                               Vector3(m_defaultFlyRotationMultipliers)};
};

}  // namespace Orbitor
