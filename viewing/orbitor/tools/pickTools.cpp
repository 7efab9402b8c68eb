/*
 * Lets the user point at the model and then flies the camera there. Both tools go through two
 * states: operating while the button is down, and animating while the shot begun at the release
 * runs. OnDraw continues the step during the shot and closes it once the orbitor reports no active
 * shot; an abort closes it early. LookAtTool asks the renderer for the face under the pointer,
 * while CenterTool moves the pivot itself during the drag and puts it back before its shot is set
 * up.
 */
#include "viewing/orbitor/tools/pickTools.h"

#include <algorithm>

#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/hud/PivotBall.h"

namespace Orbitor {
namespace {

constexpr double kLookAtSeconds = 0.75, kCenterSeconds = 0.5;
// The share of the way to an obstruction that the camera goes.
constexpr double kClearShare = 0.9;

}  // namespace

LookAtTool::LookAtTool() {
  SetCursorID(CursorID::LookAt);
  SetWrapCursor(false);
}

bool LookAtTool::OnMouseDown(int x, int y) {
  if (Tool::OnMouseDown(x, y)) return true;
  if (!IsOperating() && IsConnected() &&
      GetRenderer()->BeginMouseoverComponent(m_faceHighlighting)) {
    SetOperating(true);
    m_obstructionDetection = GetOrbitor()->GetApplicationParameters().UseLookAtObstructionDetection;
  }
  return false;
}

bool LookAtTool::OnMouseMove(int x, int y) {
  const bool animating = Tool::OnMouseMove(x, y);
  if (!IsOperating() || !IsConnected()) return animating;
  Vector3 point, normal;
  // The point and normal found here are dropped; the shot uses those found at the release.
  if (m_faceHighlighting) GetRenderer()->GetMouseoverComponent(Vector2(x, y), point, normal);
  GetOrbitor()->RequestApplicationUpdate();
  return false;
}

bool LookAtTool::OnKeyDown(KeyID key) {
  Tool::OnKeyDown(key);
  if (key == KeyID::Cancel && IsOperating()) Finish();
  return true;
}

bool LookAtTool::OnMouseUp(int x, int y) {
  const bool animating = Tool::OnMouseUp(x, y);
  if (!IsOperating()) return animating;
  Vector3 point, normal;
  if (IsConnected() && GetRenderer()->GetMouseoverComponent(Vector2(x, y), point, normal))
    BeginShot(point, normal);
  else
    Finish();
  return false;
}

// The renderer's mouseover, begun at the press, stays on while the shot flies; Finish ends it.
void LookAtTool::BeginShot(const Vector3& point, Vector3 normal) {
  CameraOperations& orbitor = *GetOrbitor();
  Step().Begin();
  orbitor.PlacePivot(point);
  ShowPivotBall();
  const Vector3 toPoint = point - orbitor.GetCameraParameters().position;
  // With the camera at (0, 0, 10), the point at the origin and a normal of (-0.6, 0, -0.8), the
  // dot product is 8: the face looks away, so the normal turns to (0.6, 0, 0.8).
  if (m_backfaceViewing && normal.Dot(toPoint) > 0) normal = -normal;

  double distance = toPoint.Length();
  if (Vector3 obstruction; m_obstructionDetection &&
                           GetRenderer()->QueryRaySceneIntersection(point, normal, obstruction)) {
    const double clear = (obstruction - point).Length();
    // For a camera 10 away, an obstruction 2 from the point gives 1.8. One farther off than the
    // camera changes nothing.
    if (clear < distance) distance = kClearShare * clear;
  }
  // The cap below needs the present radius: with a radius of 4, a distance of 10 comes down to 4.
  orbitor.RecalculateGlobalBounds();
  distance = std::min(distance, orbitor.GetApplicationParameters().GlobalBoundingRadius);
  orbitor.BeginShot(LookAtShotParameters{
      .duration = kLookAtSeconds, .point = point, .normal = normal, .distance = distance});
  SetOperating(false);
  SetAnimating(true);
}

void LookAtTool::Finish() {
  // The step was begun only with the shot, so a pointing that is cancelled or misses has none to
  // end.
  if (IsAnimating()) {
    Step().End();
    HidePivotBall();
  }
  SetOperating(false);
  SetAnimating(false);
  if (GetRenderer()) GetRenderer()->EndMouseoverComponent();
  if (GetOrbitor()) GetOrbitor()->RequestApplicationUpdate();
}

void LookAtTool::Abort() {
  Tool::Abort();
  if (IsOperating() || IsAnimating()) Finish();
}

void LookAtTool::OnDraw() {
  Tool::OnDraw();
  if (IsAnimating() && GetOrbitor()) GetOrbitor()->IsShotActive() ? Step().Continue() : Finish();
  if (GetPivotBall()) GetPivotBall()->Draw();
}

CenterTool::CenterTool(Helmdial*, TrackMenu*, StringID label) : m_label(label) {
  SetCursorID(CursorID::Arrow);
}

void CenterTool::Activate() {
  m_hint = {GetRenderer(), StringID::PointAtModel};
  m_persistentHUD = m_hint.Get();
  if (m_persistentHUD) SetViewHUDOffset({0, m_persistentHUD->GetHeight()});
  SetDrawOnlyWhileOperating(false);
}

void CenterTool::Deactivate() {
  FinishShot();
  m_hint = {};
  // After Activate the icon is the one held by m_hint, so no pointer to it may stay behind once
  // the handle is cleared.
  m_persistentHUD = nullptr;
  SetViewportHUD(nullptr);
}

void CenterTool::UpdatePivotPosition(int x, int y) {
  CameraOperations& orbitor = *GetOrbitor();
  const Vector2 viewport = orbitor.GetApplicationParameters().GetViewportSize();
  const bool inside = x >= 0 && y >= 0 && x <= viewport.x && y <= viewport.y;
  const ScenePick pick =
      inside && GetRenderer() ? pickScene(orbitor, *GetRenderer(), x, y) : ScenePick();
  // Off the model PlacePivot isn't called, so the pivot waits at its last place until the drag
  // ends.
  m_pivotValid = pick.onModel && orbitor.PlacePivot(pick.point);
  m_pivotValid ? ShowPivotBall() : HidePivotBall();
  orbitor.RequestApplicationUpdate();
}

bool CenterTool::OnMouseDown(int x, int y) {
  Tool::OnMouseDown(x, y);
  if (!GetOrbitor()) return false;
  // A second press without a release keeps the pivot saved at the first, not the one dragged
  // since.
  if (!IsOperating()) m_savedPivot = GetOrbitor()->RefreshCamera().pivot;
  SetOperating(true);
  if (GetPivotBall()) GetPivotBall()->SetLabel(m_label);
  UpdatePivotPosition(x, y);
  return true;
}

bool CenterTool::OnMouseMove(int x, int y) {
  if (!Tool::OnMouseMove(x, y) && IsOperating() && GetOrbitor()) UpdatePivotPosition(x, y);
  return true;
}

bool CenterTool::OnMouseUp(int x, int y) {
  Tool::OnMouseUp(x, y);
  if (!GetOrbitor()) return false;
  if (!IsOperating()) return true;
  // A press doesn't stop an earlier shot, so its step may still be open and has to close before
  // the new one begins.
  FinishShot();
  UpdatePivotPosition(x, y);
  // This and the centre are read before EndDrag, which clears the flag and puts the old pivot
  // back. The step then begins with the pivot from before the press.
  const bool onModel = m_pivotValid;
  const Vector3 center = GetOrbitor()->GetCameraParameters().pivot;
  EndDrag();
  if (!onModel) return true;
  Step().Begin();
  GetOrbitor()->PlacePivot(center);
  ShowPivotBall();
  GetOrbitor()->BeginShot(CenterShotParameters{.point = center, .duration = kCenterSeconds});
  SetAnimating(true);
  return true;
}

// Leaves everything as it was before the press.
void CenterTool::EndDrag() {
  SetOperating(false);
  SetCursorID(CursorID::Arrow);
  SetViewportHUD(nullptr);
  HidePivotBall();
  m_pivotValid = false;
  if (!GetOrbitor()) return;
  GetOrbitor()->PlacePivot(m_savedPivot);
  GetOrbitor()->RequestApplicationUpdate();
}

void CenterTool::FinishShot() {
  if (!IsAnimating()) return;
  SetAnimating(false);
  HidePivotBall();
  Step().End();
}

void CenterTool::Abort() {
  Tool::Abort();
  if (IsOperating()) EndDrag();
  FinishShot();
}

void CenterTool::OnDraw() {
  if (!GetOrbitor()) return;
  if (IsAnimating()) GetOrbitor()->IsShotActive() ? Step().Continue() : FinishShot();
  if (IsOperating()) {
    SetCursorID(m_pivotValid ? CursorID::Arrow : CursorID::OffModel);
    SetViewportHUD(m_pivotValid ? nullptr : m_persistentHUD ? m_persistentHUD : m_offModelHUD);
  } else if (m_persistentHUD && !IsAnimating()) {
    SetViewportHUD(m_persistentHUD);
  }
  Tool::OnDraw();
}

}  // namespace Orbitor
