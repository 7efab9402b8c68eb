/*
 * Zooms about a pivot by dragging, by a click and by the mouse wheel. BeginZoom opens the step,
 * picks or constrains the pivot and starts the operation, and UpdateZoom feeds it positions.
 * EndZoom closes the step or, after a click, begins a shot that keeps it open until OnDraw sees
 * the shot end. The wheel tool goes through the same three calls, with a made-up drag and an idle
 * timer in place of the release. Between zooms the pointer can carry the pivot over the model,
 * with the pick left to the next draw.
 */
#include "viewing/orbitor/tools/zoomTools.h"

#include <algorithm>
#include <utility>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/operations/zoomOperations.h"

namespace Orbitor {
namespace {

constexpr double kClickSeconds = 0.5;
// How far a click zooms, in shares of the distance to the pivot; the one step undoes the other.
constexpr double kClickInShare = 1.0 / 3, kClickOutShare = 0.5;

constexpr int kWheelDeltaPerPixel = 30;  // a notch is 120
constexpr double kWheelIdleSeconds = 0.5;

}  // namespace

bool ZoomTool::OnMouseDown(int x, int y) {
  if (Tool::OnMouseDown(x, y)) return true;
  return BeginZoom(x, y);
}

bool ZoomTool::BeginZoom(int x, int y) {
  if (IsOperating() || !IsConnected()) return false;
  SetOperating(true);
  // A hover still waiting for the next draw would move the pivot in mid-zoom.
  m_hoverPending = false;
  GetOrbitor()->EndShotForDrag();
  Step().Begin();
  if (m_constrainZoom) LimitZoom();
  if (m_useCurrentPivotPoint)
    GetOrbitor()->ConstrainPivotToViewport();
  else
    PickPivot(x, y, PickRay::OfHost);
  ShowPivotBall();
  GetOrbitor()->BeginOperation(OperationType::Zoom, x, FlipY(y));
  return true;
}

// In perspective the camera may go back until the scene takes half of the view.
void ZoomTool::LimitZoom() {
  CameraOperations& orbitor = *GetOrbitor();
  orbitor.RecalculateSceneBounds();
  const ApplicationParameters& parameters = orbitor.GetApplicationParameters();
  const CameraParameters& camera = orbitor.RefreshCamera();
  const Vector2 size = perspectiveSize(camera, 1);
  // The scene is 2 radii wide, so it takes half of a view 4 radii wide, and the view at distance d
  // is d * size. With a radius of 4 and a size of 2 the reach is 8, so a camera 5 from the centre
  // may go back 3.
  const double reach =
      parameters.SceneBoundingRadius * (camera.IsOrthographic() ? 8 : 4 / std::min(size.x, size.y));
  // Measured along the view, so it is negative for a scene centre behind the camera, which then
  // has farther to go back.
  const double depth = camera.ToTarget().Normalized().Dot(parameters.SceneCenter - camera.position);
  ParameterOverrides& overrides = orbitor.GetParameterOverrides();
  overrides.Set(this, &ApplicationParameters::ZoomBackDistance, std::max(0.0, reach - depth));
  overrides.Set(this, &ApplicationParameters::ZoomMinLimitMotion, false);
}

bool ZoomTool::OnMouseMove(int x, int y) {
  if (Tool::OnMouseMove(x, y)) return true;
  if (WasMouseDragged()) return UpdateZoom(x, y);
  // The pick is left to OnDraw, so several moves between two draws cost only one.
  m_hoverPending = IsConnected() && !IsOperating() && !m_useCurrentPivotPoint;
  if (m_hoverPending) GetOrbitor()->RequestApplicationUpdate();
  return false;
}

bool ZoomTool::UpdateZoom(int x, int y) {
  if (!IsOperating() || !GetOrbitor()) return false;
  GetOrbitor()->UpdateOperationParams(x, FlipY(y), OperationType::Zoom);
  return true;
}

bool ZoomTool::OnMouseUp(int x, int y) { return Tool::OnMouseUp(x, y) || EndZoom(); }

bool ZoomTool::EndZoom() {
  if (!IsOperating()) return false;
  EndOperation();
  if (!m_clickZoomEnabled || WasMouseDragged() || !GetOrbitor()) {
    Finish();
    return true;
  }
  // In leaves two thirds of the distance and out adds half: 6 becomes 4, and 4 becomes 6 again.
  const bool out = IsShiftKeyDown();
  GetOrbitor()->BeginShot(
      ZoomShotParameters{.direction = out ? ZoomShotParameters::Out : ZoomShotParameters::In,
                         .duration = kClickSeconds,
                         .amount = out ? kClickOutShare : kClickInShare});
  SetAnimating(true);
  return true;
}

void ZoomTool::EndOperation() {
  SetOperating(false);
  if (m_constrainZoom) SetViewportHUD(nullptr);
  if (!GetOrbitor()) return;
  GetOrbitor()->GetParameterOverrides().Restore(this);
  GetOrbitor()->EndOperation(OperationType::Zoom);
}

void ZoomTool::Finish() {
  SetAnimating(false);
  HidePivotBall();
  Step().End();
}

void ZoomTool::Deactivate() {
  m_hoverPending = false;
  // A zoom still operating is left to its release; otherwise Abort closes the step of a click shot
  // that is still running.
  if (!IsOperating()) Abort();
  HidePivotBall();
}

void ZoomTool::Abort() {
  Tool::Abort();
  if (!IsOperating() && !IsAnimating()) return;
  if (IsOperating()) EndOperation();
  Finish();
}

DynamicIcon2D* ZoomTool::LimitHUD() const {
  const auto* zoom =
      dynamic_cast<const ZoomOperation*>(GetOrbitor()->GetActiveOperation(OperationType::Zoom));
  if (!zoom) return nullptr;
  const bool canGoBack = GetOrbitor()->GetApplicationParameters().ZoomBackDistance > 0;
  // The progress is -1 at the back limit and 1 at the front. With no room to go back, 0 is already
  // the back limit.
  if (zoom->GetLimitProgress() == (canGoBack ? -1 : 0)) return m_maxZoomOutHUD;
  return zoom->GetLimitProgress() == 1 ? m_maxZoomInHUD : nullptr;
}

// Off the model the pivot stays. Else the pointer would carry it to the cube or the bar, and the
// next orbit would swing about that place.
void ZoomTool::Hover() {
  const ScenePick pick =
      pickScene(*GetOrbitor(), *GetRenderer(), GetMouseX(), GetMouseY(), PickRay::OfHost);
  pick.onModel&& GetOrbitor()->PlacePivot(pick.point) ? ShowPivotBall() : HidePivotBall();
  GetOrbitor()->RequestApplicationUpdate();
}

void ZoomTool::OnDraw() {
  if (!IsConnected()) return;
  if (std::exchange(m_hoverPending, false)) Hover();
  if (IsOperating() && m_constrainZoom) SetViewportHUD(LimitHUD());
  // Comes before Continue, so a step that has just ended isn't continued.
  if (IsAnimating() && !GetOrbitor()->IsShotActive()) Finish();
  if (IsOperating() || IsAnimating()) Step().Continue();
  Tool::OnDraw();
}

bool MouseWheelZoomTool::OnMouseWheel(int x, int y, int delta) {
  if (Tool::OnMouseWheel(x, y, delta)) return true;
  // True only for the first step after a rest, so later ones keep its anchor and add to its sum.
  if (BeginZoom(x, y)) {
    m_anchorX = x;
    m_anchorY = y;
    m_accumulatedDelta = 0;
  }
  m_idleTimer.Start();
  m_accumulatedDelta += delta;
  // The sum is divided, not each delta, so small ones aren't lost: three of 10 make a pixel, where
  // 10 / 30 alone is 0.
  return UpdateZoom(m_anchorX, m_anchorY + m_accumulatedDelta / kWheelDeltaPerPixel);
}

void MouseWheelZoomTool::OnDraw() {
  m_idleTimer.End();
  // This also holds on draws between zooms, where EndZoom does nothing because the tool isn't
  // operating.
  if (m_idleTimer.interval >= kWheelIdleSeconds) EndZoom();
  ZoomTool::OnDraw();
}

}  // namespace Orbitor
