#include "viewing/orbitor/wheel/toolListeners.h"

#include <utility>

#include "viewing/orbitor/operations/FlyOperation.h"
#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {
namespace {

constexpr StringID kLookMoveMessage{28}, kWalkMessage{34}, kWalkWarning{36}, kUpDownMessage{38};
constexpr StringID kLookLabel{49}, kZoomLabel{55}, kWindowZoomLabel{56}, kLookAtLabel{57};
constexpr KeyID kSlower{9}, kFaster{10};

constexpr double kHintFadeSeconds = 0.8, kSlowDownSeconds = 0.5;

bool isFading(DynamicIcon2D* hint) {
  if (!hint) return false;
  hint->GetOpacity();  // only reading it moves it on
  return hint->GetChangingInTimeOpacity().IsChangingInTime();
}

}  // namespace

void ToolRegionListener::OnLeftMouseDown(int x, int y) {
  RegionListener::OnLeftMouseDown(x, y);
  if (IsBusy()) return;
  HideMenu();
  Prepare();
  SetUp(GetTool());
  GetTool().OnMouseDown(x, y);
}

// A pointer that only passes over the wedge is nothing to the tool.
void ToolRegionListener::OnMouseMove(int x, int y) {
  RegionListener::OnMouseMove(x, y);
  if (GetTool().IsOperating()) GetTool().OnMouseMove(x, y);
}

void ToolRegionListener::OnLeftMouseUp(int x, int y) {
  RegionListener::OnLeftMouseUp(x, y);
  GetTool().OnMouseUp(x, y);
  ShowMenu();
}

void ToolRegionListener::OnDraw() {
  if (GetTool().IsOperating() || GetTool().IsAnimating()) GetTool().OnDraw();
}

void ToolRegionListener::Abort() {
  RegionListener::Abort();
  SetUp(GetTool());  // a borrowed pivot ball may have been taken back
  GetTool().Abort();
  GetTool().SetViewportHUD(nullptr);
}

void ToolRegionListener::ResumeMenuWhenIdle() {
  if (!GetTool().IsOperating() && !GetTool().IsAnimating() && !IsMouseDown()) ResumeMenu();
}

void ToolRegionListener::SetPivotLabel(StringID label) const {
  if (PivotBall* ball = m_wheel->GetPivotBall()) ball->SetLabel(label);
}

void LookRegionListener::Prepare() {
  m_tool.SetInvertVerticalAxis(Parameters().invertLookVertical);
}

void OrbitRegionListener::Prepare() {
  SetPivotLabel(m_pivotLabel);
  const bool upright = m_alwaysKeepUp || Parameters().keepSceneUpright;
  m_tool.SetPreserveSceneUp(upright);
  m_tool.SetViewportHUD(Parameters().showMessages && !upright ? m_message : nullptr);
}

void CenterRegionListener::Prepare() {
  SuspendMenu();
  m_tool.SetOffModelHUD(WantMessages() ? m_message : nullptr);
}

void CenterRegionListener::OnDraw() {
  ToolRegionListener::OnDraw();
  ResumeMenuWhenIdle();
}

void LookMoveRegionListener::HoldResources() {
  m_message = Hold(kLookMoveMessage);
  m_lookLabel = Hold(kLookLabel);
  m_lookAtLabel = Hold(kLookAtLabel);
}

void LookMoveRegionListener::Prepare() {
  SuspendMenu();
  const HelmdialParameters& parameters = Parameters();
  m_lookingAt = m_allowLookAt && parameters.lookAtWithModifier && m_menu->IsModifierADown();
  TrackMenu::Region& region = *m_menu->GetActiveRegion();
  region.wrapCursor = !m_lookingAt;
  region.cursorLabelTexture = m_lookingAt ? m_lookAtLabel : m_lookLabel;
  region.cursorId = GetTool().GetCursorID();
  m_lookTool.SetInvertVerticalAxis(parameters.invertLookVertical);
  m_lookTool.SetAlignUpDirection(parameters.keepSceneUpright);
  m_lookTool.SetViewportHUD(WantMessages() ? m_message : nullptr);
}

// The speed counts only when a key changes the slide.
void LookMoveRegionListener::OnKeyDown(KeyID key) {
  m_lookTool.SetSpeedFactor(Parameters().walkSpeed);
  GetTool().OnKeyDown(key);
}

void LookMoveRegionListener::OnKeyUp(KeyID key) {
  m_lookTool.SetSpeedFactor(Parameters().walkSpeed);
  GetTool().OnKeyUp(key);
}

void LookMoveRegionListener::OnDraw() {
  ToolRegionListener::OnDraw();
  ResumeMenuWhenIdle();
}

ZoomRegionListener::ZoomRegionListener(TrackMenu* menu, Helmdial* wheel, StringID pivotLabel,
                                       StringID zoomInLimit, StringID zoomOutLimit,
                                       bool constrainZoom, bool allowWindowZoom)
    : ToolRegionListener(menu, wheel),
      m_pivotLabel(pivotLabel),
      m_zoomInLimit(zoomInLimit),
      m_zoomOutLimit(zoomOutLimit),
      m_allowWindowZoom(allowWindowZoom) {
  m_zoomTool.SetConstrainZoom(constrainZoom);
}

void ZoomRegionListener::HoldResources() {
  m_zoomTool.SetMaxZoomInHUD(Hold(m_zoomInLimit));
  m_zoomTool.SetMaxZoomOutHUD(Hold(m_zoomOutLimit));
  m_zoomLabel = Hold(kZoomLabel);
  m_windowLabel = Hold(kWindowZoomLabel);
}

void ZoomRegionListener::ChooseTool(bool windowZoom) {
  m_windowZoom = windowZoom;
  TrackMenu::Region& region = *m_menu->GetActiveRegion();
  region.wrapCursor = !windowZoom;
  region.cursorLabelTexture = windowZoom ? m_windowLabel : m_zoomLabel;
}

void ZoomRegionListener::Prepare() {
  SuspendMenu();
  // The tools have missed the keys that changed over other wedges.
  const bool shift = m_menu->IsModifierADown(), ctrl = m_menu->IsModifierBDown();
  shift ? OnKeyDown(KeyID::Shift) : OnKeyUp(KeyID::Shift);
  ctrl ? OnKeyDown(KeyID::Ctrl) : OnKeyUp(KeyID::Ctrl);
  SetPivotLabel(m_pivotLabel);
  m_zoomTool.SetClickZoomEnabled(IsOnBasicWheel() || Parameters().clickToZoom);
  m_zoomTool.SetUseCurrentPivotPoint(IsOnBasicWheel() || ctrl);
  ChooseTool(shift && m_allowWindowZoom && Parameters().windowZoomWithModifier);
}

void ZoomRegionListener::OnMouseMove(int x, int y) {
  if (m_menu->IsModifierADown() && m_zoomTool.IsOperating() && !IsMouseDrag()) {
    m_zoomTool.Abort();  // Shift may have come after the press
    OnLeftMouseDown(m_mouseDownX, m_mouseDownY);
  }
  ToolRegionListener::OnMouseMove(x, y);
}

void ZoomRegionListener::OnLeftMouseUp(int x, int y) {
  // A click is no rectangle; with Shift it zooms out.
  if (m_windowTool.IsOperating() && !IsMouseDrag() && m_menu->IsModifierADown()) {
    m_windowTool.Abort();
    ChooseTool(false);
    SetUp(m_zoomTool);
    m_zoomTool.OnMouseDown(x, y);
  }
  ToolRegionListener::OnLeftMouseUp(x, y);
}

void ZoomRegionListener::OnKeyDown(KeyID key) {
  m_zoomTool.OnKeyDown(key);
  m_windowTool.OnKeyDown(key);
}

void ZoomRegionListener::OnKeyUp(KeyID key) {
  m_zoomTool.OnKeyUp(key);
  m_windowTool.OnKeyUp(key);
}

void ZoomRegionListener::OnDraw() {
  ToolRegionListener::OnDraw();
  ResumeMenuWhenIdle();
}

void WalkRegionListener::HoldResources() {
  Hold({WalkTool::kMarkTexture, WalkTool::kIdleMarkTexture});
  m_tool.SetMessageHUD(Hold(kWalkMessage));
  m_tool.SetWarningHUD(Hold(kWalkWarning));
  m_tool.SetUpDownHUD(Hold(kUpDownMessage));
}

void WalkRegionListener::Prepare() {
  m_tool.SetRewindHistoryInterval(Parameters().walkRewindInterval);
  m_tool.SetViewportHUD(nullptr);
  m_hints = Hints::Pending;
}

void WalkRegionListener::OnLeftMouseDown(int x, int y) {
  ToolRegionListener::OnLeftMouseDown(x, y);
  const std::optional<Vector2> pointer = std::exchange(m_pointerAtShift, std::nullopt);
  if (pointer && m_menu->IsHandingOverPress())
    GetRenderer().SetMousePosition(int(pointer->x), int(pointer->y));
}

void WalkRegionListener::OnLeftMouseUp(int x, int y) {
  EndBoost();
  ToolRegionListener::OnLeftMouseUp(x, y);
}

void WalkRegionListener::Abort() {
  EndBoost();
  ToolRegionListener::Abort();
}

void WalkRegionListener::OnKeyDown(KeyID key) {
  m_tool.OnKeyDown(key);
  if (!m_tool.IsOperating()) return;
  if (key == KeyID::Shift) m_pointerAtShift = Vector2(m_mouseX, m_mouseY);
  if (key == KeyID::Boost) {  // each repeat of the key goes one step faster
    if (!m_speedBeforeBoost) m_speedBeforeBoost = Parameters().walkSpeed;
    m_wheel->IncrementWalkSpeed();
  }
}

void WalkRegionListener::OnKeyUp(KeyID key) {
  m_tool.OnKeyUp(key);
  if (!m_tool.IsOperating()) return;
  if (key == kSlower) m_wheel->DecrementWalkSpeed();
  if (key == kFaster) m_wheel->IncrementWalkSpeed();
  if (key == KeyID::Boost) EndBoost();
}

void WalkRegionListener::EndBoost() {
  if (!m_speedBeforeBoost) return;
  const double speed = Parameters().walkSpeed = *std::exchange(m_speedBeforeBoost, std::nullopt);
  ApplicationParameters& parameters = GetOrbitor().GetApplicationParameters();
  parameters.ChangeFlyMoveMultiplierInTime(parameters.GetFlyMoveMultiplier(),
                                           ApplicationParameters::defaultFlyMoveMultiplier * speed,
                                           kSlowDownSeconds);
}

void WalkRegionListener::OnDraw() {
  WantMessages() ? UpdateHints() : m_tool.SetViewportHUD(nullptr);
  ToolRegionListener::OnDraw();
}

void WalkRegionListener::UpdateHints() {
  const FlyOperation* fly = m_tool.GetFlyOperation();
  if (!fly) return;
  if (fly->IsInsideDeadZone()) {
    if (m_hints != Hints::Pending) return;
    Fade(m_tool.GetMessageHUD(), 0, 1);
    m_hints = Hints::FirstShown;
  } else if (m_hints == Hints::FirstShown) {
    Fade(m_tool.GetMessageHUD(), 1, 0);
    m_hints = Hints::FirstFading;
  } else if (m_hints != Hints::Done && !isFading(m_tool.GetMessageHUD())) {
    Fade(m_tool.GetUpDownHUD(), 0, 1);
    m_hints = Hints::Done;
  }
}

void WalkRegionListener::Fade(DynamicIcon2D* hint, double from, double to) {
  m_tool.SetViewportHUD(hint);
  if (!hint) return;
  ChangingInTimeValueChain& opacity = hint->GetChangingInTimeOpacity();
  opacity.Clear();
  opacity.Add({from, to, kHintFadeSeconds, ChangingInTimeValue::Linear});
  opacity.Start();
}

}  // namespace Orbitor
