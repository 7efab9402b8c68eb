/*
 * Turns the input of a 3D controller into a camera operation that begins with the first input that
 * is not zero, is fed by those that follow and ends with an all-zero one. While it runs, some host
 * parameters are overridden in the name of this object. A change of mode, disabling and a mapped
 * key all end it first. Keys then start a shot, step through the rewind history or switch the
 * mode. Shots begun through RecordShot become steps of that history, closed by an observer when
 * the shot ends.
 */
#include "viewing/orbitor/controller/Cam3DController.h"

#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/rewind/RewindHistory.h"

namespace Orbitor {
namespace {

constexpr double kMessageSeconds = 0.5;
constexpr double kAlignSeconds = 0.4;
constexpr double kTransitionSeconds = 0.5;

bool isFirstPerson(Cam3DNavigationMode mode) {
  return mode == Cam3DNavigationMode::Walk || mode == Cam3DNavigationMode::Fly;
}

}  // namespace

void Cam3DHideHUDTimer::OnTimer() {
  // Clearing the pointer does not change what is already on the screen, so a new frame is
  // requested as well.
  m_controller->SetHUDMessage(nullptr);
  if (CameraOperations* orbitor = m_controller->GetOrbitor()) orbitor->RequestApplicationUpdate();
}

void Cam3DControllerRewindShotObserver::OnShotEnd(Shot*, const CameraParameters& camera) {
  // RecordShot begins a step without ending it; the step is closed here, with the camera that the
  // shot reports at its end.
  if (RewindHistory* history = m_controller->GetRewindHistory()) history->EndElementRecord(camera);
}

bool Cam3DController::Create() {
  if (!m_renderer) return false;
  // A texture already held is not fetched again, so Create may be called repeatedly.
  if (!m_walkMessage) m_walkMessage = m_renderer->GetStringTexture(StringID::WalkNeedsPerspective);
  if (!m_flyMessage) m_flyMessage = m_renderer->GetStringTexture(StringID::FlyNeedsPerspective);
  return true;
}

bool Cam3DController::Destroy() {
  if (!m_renderer) return false;
  // Draw would otherwise go on using a texture that is released below.
  if (m_hudMessage == m_walkMessage || m_hudMessage == m_flyMessage) m_hudMessage = nullptr;
  if (m_walkMessage)
    m_walkMessage = m_renderer->ReleaseStringTexture(StringID::WalkNeedsPerspective);
  if (m_flyMessage) m_flyMessage = m_renderer->ReleaseStringTexture(StringID::FlyNeedsPerspective);
  return true;
}

void Cam3DController::Draw() {
  if (!m_hudMessage || !m_orbitor || !m_renderer) return;
  const Vector2 size = m_orbitor->GetApplicationParameters().GetViewportSize();
  m_hudMessage->SetPosition({size.x / 2, m_hudMessage->GetHeight()});
  if (const RenderPass pass{*m_renderer, *m_orbitor}) m_renderer->RenderDynamicIcon2D(m_hudMessage);
}

void Cam3DController::SetEnabled(bool enabled) {
  // A disabled controller ignores input, even the zero input that would end the operation, so it
  // has to end here.
  if (!enabled) End3DControllerOperation();
  m_enabled = enabled;
}

void Cam3DController::SetNavigationMode(NavigationMode mode) {
  if (mode == GetNavigationMode()) return;
  // Kept only on the way into Pan, so that Toggle2DNavigationMode can go back: from Walk it leads
  // to Pan, and the next time to Walk again.
  if (mode == NavigationMode::Pan) m_previousMode = GetNavigationMode();
  // The overrides of a running operation hold the old mode. It ends before the mode changes, and a
  // later input begins another with the new one.
  End3DControllerOperation();
  m_parameters.SetNavigationMode(mode);
  m_observers.Notify(&Cam3DControllerObserver::OnNavigationModeChanged, mode);
}

void Cam3DController::Toggle2DNavigationMode() {
  SetNavigationMode(GetNavigationMode() == NavigationMode::Pan ? m_previousMode
                                                               : NavigationMode::Pan);
}

bool Cam3DController::GetSelectionSensitivity() const {
  // The setting lives in the orbitor's parameters. Without an orbitor it reads as false, and
  // setting it has no effect.
  return m_orbitor && m_orbitor->GetApplicationParameters().ToolSelectionSensitivity;
}

void Cam3DController::SetSelectionSensitivity(bool sensitive) {
  if (m_orbitor) m_orbitor->GetApplicationParameters().ToolSelectionSensitivity = sensitive;
}

bool Cam3DController::IsValidMode() const {
  // Modes other than Walk and Fly accept any camera, and even a missing orbitor.
  if (!isFirstPerson(GetNavigationMode())) return true;
  if (!m_orbitor) return false;
  const CameraParameters& camera = m_orbitor->RefreshCamera();
  return !camera.IsOrthographic() && !camera.inShot;
}

bool Cam3DController::ShouldKeepSceneUpright() const {
  // Only Object mode leaves the choice to the setting; the others keep the scene upright
  // regardless.
  return GetNavigationMode() != NavigationMode::Object || GetKeepSceneUpright();
}

void Cam3DController::AdjustInputParameter(double scale, double threshold, double& value) {
  // Subtracting the threshold lets the motion grow from zero instead of jumping. With threshold
  // 0.1 and scale 2, -0.5 becomes -0.8 and 0.05 becomes 0.
  const double beyond = std::abs(value) - threshold;
  value = beyond > 0 ? (value > 0 ? beyond : -beyond) * scale : 0;
}

void Cam3DController::AdjustInput(Vector3& translation, Vector3& rotation) const {
  // Factors that are not filled in stay 0 and turn their input into zero. With translation and
  // rotation both disabled, any input therefore counts as an all-zero one and ends the operation.
  double translationFactors[3] = {}, rotationFactors[3] = {};  // Pan leaves the latter at 0
  if (GetEnableTranslation()) GetTranslationMultipliers(GetNavigationMode(), translationFactors);
  if (GetEnableRotation()) GetRotationMultipliers(GetNavigationMode(), rotationFactors);
  for (int i = 0; i < 3; ++i) {
    AdjustInputParameter(GetSensitivity() * translationFactors[i], GetInputThreshold(),
                         translation[i]);
    AdjustInputParameter(GetSensitivity() * rotationFactors[i], GetInputThreshold(), rotation[i]);
  }
}

bool Cam3DController::On3DControllerInput(Vector3& translation, Vector3& rotation) {
  if (!GetEnabled() || !m_orbitor) return false;
  // Adjusts the caller's vectors in place, and the observers get the adjusted values too. An input
  // that begins an operation does not move the camera itself; motion starts with the next one.
  // Where the mode cannot be made valid, the answer is still true but the observers hear nothing.
  AdjustInput(translation, rotation);
  if (translation == Vector3::Zero && rotation == Vector3::Zero)
    End3DControllerOperation();
  else if (m_operating)
    Perform3DControllerOperation(translation, rotation);
  else if (IsValidMode() || MakeModeValid())
    Begin3DControllerOperation();
  else
    return true;
  m_observers.Notify(&Cam3DControllerObserver::OnInput, translation.x, translation.y, translation.z,
                     rotation.x, rotation.y, rotation.z);
  return true;
}

// Switches to perspective if that is allowed, and otherwise tells the user that it is needed.
bool Cam3DController::MakeModeValid() {
  if (!m_orbitor->GetApplicationParameters().AutoSwitchProjection) {
    m_hudMessage = GetNavigationMode() == NavigationMode::Walk ? m_walkMessage : m_flyMessage;
    m_hideHUDTimer.Start(kMessageSeconds, false);
    m_orbitor->RequestApplicationUpdate();
    return false;
  }
  CameraParameters camera = m_orbitor->GetCameraParameters();
  // IsValidMode asks for both perspective and a cleared `inShot`, so both are set before the
  // camera is placed.
  camera.projection = CameraParameters::Perspective;
  camera.inShot = false;
  m_orbitor->PlaceCamera(camera);
  m_hudMessage = nullptr;
  m_hideHUDTimer.Stop();
  return true;
}

bool Cam3DController::SetApplicationParameters() {
  if (!m_orbitor) return false;
  ParameterOverrides& overrides = m_orbitor->GetParameterOverrides();
  // `this` is the key by which RestoreApplicationParameters finds these three entries again.
  overrides.Set(this, &ApplicationParameters::Cam3DControllerMode, GetNavigationMode());
  overrides.Set(this, &ApplicationParameters::PreserveOrbitUpDirection, ShouldKeepSceneUpright());
  overrides.Set(this, &ApplicationParameters::AlignOrbitUpDirection, ShouldKeepSceneUpright());
  return true;
}

void Cam3DController::RestoreApplicationParameters() {
  if (m_orbitor) m_orbitor->GetParameterOverrides().Restore(this);
}

bool Cam3DController::Begin3DControllerOperation() {
  // During a shot m_operating stays false, so further inputs try again until the shot is over.
  if (!m_orbitor || m_orbitor->IsShotActive()) return false;
  // The overrides come before BeginOperation, so that the operation starts with them in force.
  SetApplicationParameters();
  Step().Begin();
  m_operating = true;
  m_rotationInputCount = 0;
  m_pivotBallTimer.Reset();
  m_orbitor->BeginOperation(OperationType::Cam3DController, 0, 0);
  return true;
}

bool Cam3DController::Perform3DControllerOperation(const Vector3& translation, Vector3 rotation) {
  if (!m_operating || !m_orbitor) return false;
  if (isFirstPerson(GetNavigationMode())) rotation = -rotation;  // the head turns, not the model
  // Counts rotating inputs in a row; a single one without rotation sets it back to 0.
  m_rotationInputCount = rotation == Vector3::Zero ? 0 : m_rotationInputCount + 1;
  if (PivotBall* ball = GetPivotBall()) UpdatePivotBall(*ball);
  m_orbitor->UpdateOperationParams(translation, rotation, OperationType::Cam3DController);
  return true;
}

void Cam3DController::UpdatePivotBall(PivotBall& ball) {
  // With a threshold of 3 the ball appears at the fourth rotating input in a row, and only in
  // Object mode.
  if (m_rotationInputCount > GetPivotBallThreshold() &&
      GetNavigationMode() == NavigationMode::Object) {
    if (!ball.IsVisible()) {
      // Placed and sized only as it appears, so a visible ball is not moved here.
      ball.SetPosition(m_orbitor->GetCameraParameters().pivot);
      ball.UpdateSize(m_orbitor->GetCameraParameters());
      ball.SetLabel(StringID::PivotLabel);
    }
    ball.SetVisible(true);
    m_pivotBallTimer.Reset();
  } else if (m_rotationInputCount == 0 && ball.IsVisible()) {
    m_pivotBallTimer.End();
    // An interval of 0 is taken to mean that the timer has not started. The first input without
    // rotation starts it, and later ones compare the time with the hide delay. This is checked
    // only when input arrives.
    if (m_pivotBallTimer.interval == 0) {
      m_pivotBallTimer.Start();
    } else if (m_pivotBallTimer.interval > m_parameters.GetPivotBallHideDelay()) {
      ball.SetVisible(false);
      m_pivotBallTimer.Reset();
    }
  }
}

bool Cam3DController::End3DControllerOperation() {
  // Answers false when no operation is running, so callers need not ask first.
  if (!m_operating || !m_orbitor) return false;
  RestoreApplicationParameters();
  Step().End();
  // Cleared before the calls into the orbitor, so that a nested call of this method returns at
  // once.
  m_operating = false;
  // The last update carries no motion, so the operation does not end on the previous input.
  m_orbitor->UpdateOperationParams(Vector3::Zero, Vector3::Zero, OperationType::Cam3DController);
  m_orbitor->EndOperation(OperationType::Cam3DController);
  if (PivotBall* ball = GetPivotBall()) ball->SetVisible(false);
  return true;
}

bool Cam3DController::MapKey(int button, Cam3DControllerKeyID key) {
  // Keys past the last one are refused; mapping a button again replaces its key.
  if (key > Cam3DControllerKeyID::Toggle2D) return false;
  m_keyMap[button] = key;
  return true;
}

bool Cam3DController::On3DControllerKeyDown(int button) {
  const auto mapped = m_keyMap.find(button);
  if (!GetEnabled() || !m_orbitor || m_orbitor->IsShotActive() || mapped == m_keyMap.end())
    return false;
  const Cam3DControllerKeyID key = mapped->second;
  SetEnabled(false);  // ends the operation
  ActOnKey(key);
  // The controller was enabled on entry, so this brings back its former state. Input that arrives
  // while the key acts is ignored.
  SetEnabled(true);
  m_observers.Notify(&Cam3DControllerObserver::OnKeyDown, key);
  return true;
}

bool Cam3DController::On3DControllerKeyUp(int button) {
  const auto mapped = m_keyMap.find(button);
  // Unlike a press, a release is reported during a shot as well, since the press itself may have
  // started that shot.
  if (!GetEnabled() || mapped == m_keyMap.end()) return false;
  m_observers.Notify(&Cam3DControllerObserver::OnKeyUp, mapped->second);
  return true;
}

void Cam3DController::ActOnKey(Cam3DControllerKeyID key) {
  using Key = Cam3DControllerKeyID;
  using Side = ViewAlignShotParameters;
  switch (key) {
    case Key::Top:
      AlignToView(Side::PlusUp);
      break;
    case Key::Bottom:
      AlignToView(Side::MinusUp);
      break;
    case Key::MinusSide:
      AlignToView(Side::MinusSide);
      break;
    case Key::PlusSide:
      AlignToView(Side::PlusSide);
      break;
    case Key::MinusFront:
      AlignToView(Side::MinusFront);
      break;
    case Key::PlusFront:
      AlignToView(Side::PlusFront);
      break;
    case Key::Home:
      GoToHomeView();
      break;
    case Key::RollBack:
      RotateView(-90);
      break;
    case Key::RollOn:
      RotateView(90);
      break;
    case Key::HistoryForward:
    case Key::HistoryBack:
      StepHistory(key == Key::HistoryForward);
      break;
    case Key::Fit:
      FitToView();
      break;
    case Key::Toggle2D:
      Toggle2DNavigationMode();
      break;
    default:
      // A key without a case does nothing here, but On3DControllerKeyDown still reports it to the
      // observers.
      break;
  }
}

int Cam3DController::GetAlignDir() const {
  if (!m_orbitor) return -1;
  const WorldFrame world = m_orbitor->GetWorldFrame();
  // Points from the target to the eye, so a camera in front of the model that looks straight back
  // at it gives 0.
  const Vector3 side = -m_orbitor->RefreshCamera().ToTarget().Normalized();
  // The index is passed on to BeginAlignShot, so this order has to agree with that of
  // ViewAlignShotParameters::directions.
  const Vector3 sides[] = {world.front, -world.front, world.up, -world.up, world.side, -world.side};
  for (int direction = 0; direction < 6; ++direction)
    if (std::abs(1 - side.Dot(sides[direction])) < kEpsilon) return direction;
  return -1;
}

template <class Begin>
bool Cam3DController::RecordShot(Begin begin) {
  // The observer belongs to the active shot and can only be attached after `begin` has started
  // one. The answer tells whether there is an orbitor, not whether the shot began.
  if (!m_orbitor) return false;
  Step().Begin();
  begin();
  if (m_rewindHistory) m_orbitor->SetActiveShotObserver(&m_rewindShotObserver);
  return true;
}

bool Cam3DController::BeginAlignShot(int direction, double rollDegrees) {
  ViewAlignShotParameters shot{
      .duration = kAlignSeconds, .rollAngle = rollDegrees, .keepWorldUp = ShouldKeepSceneUpright()};
  // As an unsigned number -1 is larger than any index here, so no direction is set and only the
  // roll remains.
  if (unsigned(direction) < shot.directions.size()) shot.directions[direction] = true;
  return RecordShot([&] { m_orbitor->BeginShot(shot); });
}

bool Cam3DController::AlignToView(ViewAlignShotParameters::CameraDirection direction) {
  return BeginAlignShot(direction, 0);
}

bool Cam3DController::RotateView(double degrees) {
  // A shot's directions are the primary ones; those of a UCS would send it to another side.
  const bool primary = m_orbitor && m_orbitor->GetApplicationParameters().UsePrimaryDirections;
  // A camera looking straight down from the world's up gives 2 and keeps that side while it rolls.
  // An oblique one gives -1.
  return BeginAlignShot(primary ? GetAlignDir() : -1, degrees);
}

bool Cam3DController::GoToHomeView() {
  return RecordShot([&] {
    m_orbitor->BeginShot(
        TransitionShotParameters{m_orbitor->GetHomeCamera(), 1, kTransitionSeconds});
  });
}

bool Cam3DController::StepHistory(bool forward) {
  if (!m_orbitor || !m_rewindHistory) return false;
  RewindHistory& history = *m_rewindHistory;
  CameraParameters camera;
  // The history moves first, and the camera is then read from the element it arrived at. Without
  // an element in that direction no shot starts.
  if (!(forward ? history.ShiftForwardOneElement() : history.ShiftBackOneElement()) ||
      !history.GetTransitionCamera(camera))
    return false;
  if (ShouldKeepSceneUpright())
    AlignCameraToUpDirection(camera, m_orbitor->GetApplicationParameters().WorldUpDirection);
  // Begun without RecordShot, so that moving through the history does not add a step to it.
  return m_orbitor->BeginShot(TransitionShotParameters{camera, 1, kTransitionSeconds});
}

bool Cam3DController::FitToView() {
  if (!RecordShot([&] { m_orbitor->FitAllToView(); })) return false;
  if (PivotBall* ball = GetPivotBall()) {
    // UpdatePivotBall leaves a visible ball where it is, so it is moved to the camera's pivot
    // here.
    ball->SetPosition(m_orbitor->GetCameraParameters().pivot);
    ball->UpdateSize(m_orbitor->GetCameraParameters());
  }
  return true;
}

}  // namespace Orbitor
