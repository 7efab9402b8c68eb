/*
 * Runs a fly operation steered from a mark in the view and records it in the rewind history. A
 * press asks for a perspective view, moves the pointer to the mark and begins the operation; moves
 * and keys feed it, and EndWalk finishes it on release, on abort or before a new press. Operating
 * covers the whole press, but m_walking is set only if perspective was granted, so a refused press
 * still draws the idle mark.
 */
#include "viewing/orbitor/tools/WalkTool.h"

#include <utility>

#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/hud/icons.h"
#include "viewing/orbitor/operations/FlyOperation.h"

namespace Orbitor {
namespace {

// The place of the walker's mark in the viewport. It lies low, since one walks forward much more
// often than back.
constexpr Vector2 kMarkPlace(0.5, 0.2);
constexpr double kMarkOpacityWhileMoving = 0.4;
constexpr double kShortestRewindInterval = 1;

}  // namespace

void WalkTool::GetStartPosition(int& x, int& y) const {
  const Vector2 viewport = GetOrbitor()->GetApplicationParameters().GetViewportSize();
  // A viewport of 800 by 600 puts the mark at 400, 120, with y running up.
  x = int(viewport.x * kMarkPlace.x);
  y = int(viewport.y * kMarkPlace.y);
}

const FlyOperation* WalkTool::GetFlyOperation() const {
  if (!m_walking || !GetOrbitor()) return nullptr;
  return dynamic_cast<const FlyOperation*>(GetOrbitor()->GetActiveOperation(OperationType::Fly));
}

CursorID WalkTool::GetWalkCursorID() const {
  const FlyOperation* fly = GetFlyOperation();
  return fly ? fly->GetCursorID() : CursorID::Walk;
}

bool WalkTool::OnMouseDown(int x, int y) {
  Tool::OnMouseDown(x, y);
  if (!IsConnected()) return false;
  EndWalk();  // whose release never came
  SetOperating(true);
  CameraOperations& orbitor = *GetOrbitor();
  orbitor.EndShotForDrag();
  // Taken before the projection may switch, so that the history step begins with the view as it
  // was.
  const CameraParameters before = orbitor.QuerySettledCamera();
  m_walking = orbitor.AutoSwitchToPerspectiveProjection();
  if (!m_walking) {
    SetViewportHUD(m_warningHUD);
    orbitor.RequestApplicationUpdate();
    return true;
  }
  // Takes away only the warning of an earlier refusal; another hint set by the owner stays.
  if (GetViewportHUD() == m_warningHUD) SetViewportHUD(nullptr);
  Step().Begin(before);
  m_intervalTimer.Start();
  // Overwrites the press position, so that the pointer and the operation both start at the mark.
  GetStartPosition(x, y);
  GetRenderer()->SetMousePosition(x, y);
  orbitor.BeginOperation(OperationType::Fly, x, FlipY(y));
  return true;
}

bool WalkTool::OnMouseMove(int x, int y) {
  Tool::OnMouseMove(x, y);
  if (GetFlyOperation()) GetOrbitor()->UpdateOperationParams(x, FlipY(y), OperationType::Fly);
  return IsOperating();
}

bool WalkTool::OnMouseUp(int x, int y) {
  Tool::OnMouseUp(x, y);
  // Read before EndWalk clears it.
  const bool operating = IsOperating();
  EndWalk();
  return operating;
}

void WalkTool::Activate() {
  m_marks = {TextureHandle(GetRenderer(), kIdleMarkTexture), {GetRenderer(), kMarkTexture}};
  if (GetRenderer()) GetRenderer()->ApplyTextureUsage();
}

void WalkTool::Abort() {
  Tool::Abort();
  EndWalk();
}

void WalkTool::EndWalk() {
  // A release that follows Abort stops here.
  if (!IsOperating()) return;
  SetOperating(false);
  const bool walking = std::exchange(m_walking, false);
  if (!GetOrbitor()) return;
  GetOrbitor()->RequestApplicationUpdate();
  if (!walking) return;
  FlyOperation::SetAlternateCursors(false);  // the boost key may go up when nobody listens
  GetOrbitor()->EndOperation(OperationType::Fly);
  Step().End();
}

bool WalkTool::PassKey(KeyID key, bool down) {
  if (!IsOperating() || !GetOrbitor()) return false;
  // Boost just switches the cursors and is answered as unused; Up and Down go on to the operation.
  if (key == KeyID::Boost && m_walking) FlyOperation::SetAlternateCursors(down);
  if (key != KeyID::Up && key != KeyID::Down) return false;
  return GetOrbitor()->UpdateOperationParams(key, down, OperationType::AllOperations);
}

void WalkTool::OnDraw() {
  if (IsOperating() && IsConnected()) {
    DrawMark();
    // Must come before the base OnDraw, which hands the cursor to the renderer.
    SetCursorID(GetWalkCursorID());
    if (m_walking) RecordProgress();
  }
  Tool::OnDraw();
}

void WalkTool::DrawMark() {
  const ApplicationParameters& parameters = GetOrbitor()->GetApplicationParameters();
  const Vector2 viewport = parameters.GetViewportSize();
  const Box2 deadZone({viewport.x * kMarkPlace.x, viewport.y * kMarkPlace.y},
                      Vector2(parameters.FlyDeadZoneRadius));
  const FlyOperation* fly = GetFlyOperation();
  if (const RenderPass pass{*GetRenderer(), *GetOrbitor()})
    drawTexture(*GetRenderer(), m_walking ? kMarkTexture : kIdleMarkTexture, deadZone,
                fly && !fly->IsInsideDeadZone() ? kMarkOpacityWhileMoving : 1);
}

void WalkTool::RecordProgress() {
  // Below the shortest interval the whole walk stays one step, continued with each frame.
  if (m_rewindHistoryInterval < kShortestRewindInterval) return Step().Continue();
  // End leaves the start time in place, so the interval grows from frame to frame. With a setting
  // of 5, a frame at 4.9 s returns below, and the first at 5 s or later closes the step, begins
  // the next and restarts the count.
  m_intervalTimer.End();
  if (m_intervalTimer.interval < m_rewindHistoryInterval) return;
  Step().End();
  Step().Begin();
  m_intervalTimer.Start();
}

}  // namespace Orbitor
