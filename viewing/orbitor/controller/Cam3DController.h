#pragma once

#include <map>

#include "viewing/orbitor/common/ObserverSet.h"
#include "viewing/orbitor/controller/Cam3DControllerParameters.h"
#include "viewing/orbitor/rewind/NavigationStep.h"
#include "viewing/orbitor/shots/Shot.h"
#include "viewing/orbitor/timing/IntervalTimer.h"

namespace Orbitor {

class Cam3DController;
class DynamicIcon2D;
class PivotBall;
class Renderer;
class RewindHistory;

// The numbers up to the last that have no name are only reported to the observers.
enum class Cam3DControllerKeyID : int {
  Top = 1,
  Bottom = 2,
  MinusSide = 3,
  PlusSide = 4,
  MinusFront = 5,
  PlusFront = 6,
  Home = 7,
  RollBack = 8,
  RollOn = 9,
  HistoryForward = 10,
  HistoryBack = 11,
  Fit = 15,
  Toggle2D = 21,
};

class Cam3DControllerObserver {
 public:
  virtual ~Cam3DControllerObserver() = default;

  // Filtered and scaled.
  virtual void OnInput(double tx, double ty, double tz, double rx, double ry, double rz) = 0;
  virtual void OnKeyDown(Cam3DControllerKeyID key) = 0;
  virtual void OnKeyUp(Cam3DControllerKeyID key) = 0;
  virtual void OnNavigationModeChanged(Cam3DControllerParameters::NavigationMode mode) = 0;

 protected:
  // The owner registers it with AddObserver.
  explicit Cam3DControllerObserver(Cam3DController* controller) : m_controller(controller) {}
  Cam3DController* GetController() const { return m_controller; }

 private:
  Cam3DController* m_controller;
};

class Cam3DHideHUDTimer : public IntervalTimer {
 public:
  explicit Cam3DHideHUDTimer(Cam3DController* controller) : m_controller(controller) {}
  void OnTimer() override;

 private:
  Cam3DController* m_controller;
};

// Closes the element of the rewind history that a button has opened.
class Cam3DControllerRewindShotObserver : public ShotObserver {
 public:
  explicit Cam3DControllerRewindShotObserver(Cam3DController* controller)
      : m_controller(controller) {}
  void OnShotEnd(Shot* shot, const CameraParameters& camera) override;

 private:
  Cam3DController* m_controller;
};

// Navigation by a 3D mouse: its six axes drive one operation from the first deflection until it
// comes to rest, and its buttons begin shots. The host's driver class derives from it. All pointers
// are borrowed; it is used on the thread of the view's input. With a rewind history it observes the
// shots that it begins, so end a playing shot before deleting it.
class Cam3DController {
 public:
  using NavigationMode = Cam3DControllerParameters::NavigationMode;

  virtual ~Cam3DController() = default;

  void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  void SetRewindHistory(RewindHistory* history) { m_rewindHistory = history; }
  RewindHistory* GetRewindHistory() const { return m_rewindHistory; }
  virtual void SetPivotBall(PivotBall* ball) { m_pivotBall = ball; }
  virtual PivotBall* GetPivotBall() const { return m_pivotBall; }
  virtual void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  virtual Renderer* GetRenderer() const { return m_renderer; }

  // Take and give back the texts that say why walking or flying is refused.
  virtual bool Create();
  virtual bool Destroy();
  void SetHUDMessage(DynamicIcon2D* message) { m_hudMessage = message; }
  virtual void Draw();

  virtual bool IsOperating() const { return m_operating; }
  // Disabling and a change of mode end the operation.
  virtual void SetEnabled(bool enabled);
  virtual bool GetEnabled() const { return m_enabled; }
  virtual void SetNavigationMode(NavigationMode mode);
  NavigationMode GetNavigationMode() const { return m_parameters.GetNavigationMode(); }
  // Into mode Pan, and back to the mode before.
  virtual void Toggle2DNavigationMode();

  // The raw values are replaced by the filtered ones. The first deflection only starts the motion.
  virtual bool On3DControllerInput(Vector3& translation, Vector3& rotation);
  // False for a button without a key. A press is also refused while a shot plays.
  virtual bool On3DControllerKeyDown(int button);
  virtual bool On3DControllerKeyUp(int button);
  bool MapKey(int button, Cam3DControllerKeyID key);

  bool AddObserver(Cam3DControllerObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(Cam3DControllerObserver* observer) { m_observers.Remove(observer); }

  double GetSensitivity() const { return m_parameters.GetSensitivity(); }
  void SetSensitivity(double sensitivity) { m_parameters.SetSensitivity(sensitivity); }
  double GetInputThreshold() const { return m_parameters.GetInputThreshold(); }
  void SetInputThreshold(double threshold) { m_parameters.SetInputThreshold(threshold); }
  int GetPivotBallThreshold() const { return m_parameters.GetPivotBallThreshold(); }
  void SetPivotBallThreshold(int inputs) { m_parameters.SetPivotBallThreshold(inputs); }
  bool GetEnableRotation() const { return m_parameters.GetEnableRotation(); }
  void SetEnableRotation(bool enable) { m_parameters.SetEnableRotation(enable); }
  bool GetEnableTranslation() const { return m_parameters.GetEnableTranslation(); }
  void SetEnableTranslation(bool enable) { m_parameters.SetEnableTranslation(enable); }
  bool GetKeepSceneUpright() const { return m_parameters.GetKeepSceneUpright(); }
  void SetKeepSceneUpright(bool keep) { m_parameters.SetKeepSceneUpright(keep); }
  void GetTranslationMultipliers(NavigationMode mode, double* factors) const {
    m_parameters.GetTranslationMultipliers(mode, factors);
  }
  void SetTranslationMultipliers(NavigationMode mode, const double* factors) {
    m_parameters.SetTranslationMultipliers(mode, factors);
  }
  void GetRotationMultipliers(NavigationMode mode, double* factors) const {
    m_parameters.GetRotationMultipliers(mode, factors);
  }
  void SetRotationMultipliers(NavigationMode mode, const double* factors) {
    m_parameters.SetRotationMultipliers(mode, factors);
  }
  // ToolSelectionSensitivity of the camera operations.
  bool GetSelectionSensitivity() const;
  void SetSelectionSensitivity(bool sensitive);

 protected:
  virtual bool AlignToView(ViewAlignShotParameters::CameraDirection direction);
  virtual bool FitToView();
  virtual bool GoToHomeView();
  virtual bool RotateView(double degrees);
  // False at the end of the history.
  virtual bool StepHistory(bool forward);

  // Walking and flying need a perspective view that no shot is moving.
  bool IsValidMode() const;
  bool ShouldKeepSceneUpright() const;
  void AdjustInput(Vector3& translation, Vector3& rotation) const;
  // Cuts the dead zone out, so that the result starts from 0 at its edge.
  static void AdjustInputParameter(double scale, double threshold, double& value);
  bool Begin3DControllerOperation();
  bool Perform3DControllerOperation(const Vector3& translation, Vector3 rotation);
  bool End3DControllerOperation();
  bool SetApplicationParameters();
  void RestoreApplicationParameters();
  // The CameraDirection from which the camera looks, or -1.
  int GetAlignDir() const;

 private:
  bool MakeModeValid();
  void UpdatePivotBall(PivotBall& ball);
  void ActOnKey(Cam3DControllerKeyID key);
  bool BeginAlignShot(int direction, double rollDegrees);
  NavigationStep Step() const { return {m_orbitor, m_rewindHistory}; }
  template <class Begin>
  bool RecordShot(Begin begin);

  Cam3DControllerParameters m_parameters;
  ObserverSet<Cam3DControllerObserver> m_observers;
  CameraOperations* m_orbitor = nullptr;
  RewindHistory* m_rewindHistory = nullptr;
  PivotBall* m_pivotBall = nullptr;
  Renderer* m_renderer = nullptr;
  bool m_enabled = true, m_operating = false;
  NavigationMode m_previousMode = NavigationMode::Object;
  std::map<int, Cam3DControllerKeyID> m_keyMap;
  int m_rotationInputCount = 0;  // in a row
  Timer m_pivotBallTimer;        // runs while the ball shows without any rotation
  DynamicIcon2D* m_walkMessage = nullptr;
  DynamicIcon2D* m_flyMessage = nullptr;
  DynamicIcon2D* m_hudMessage = nullptr;
  Cam3DHideHUDTimer m_hideHUDTimer{this};
  Cam3DControllerRewindShotObserver m_rewindShotObserver{this};
};

}  // namespace Orbitor
