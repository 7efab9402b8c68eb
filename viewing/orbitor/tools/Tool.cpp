/*
 * Keeps the input state that derived tools build on, and draws their hints and cursor. The mouse
 * and key handlers just record positions, the button and the modifiers; overrides call them first
 * and then read that state through the getters. OnDraw places the mouse hint by the last recorded
 * position.
 */
#include "viewing/orbitor/tools/Tool.h"

#include <atomic>
#include <cstdlib>

#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/hud/RenderPass.h"

namespace Orbitor {
namespace {

// Far enough below the pointer to clear the largest cursor.
constexpr int kMouseHUDDrop = 64;

// Each viewer may set and read it on a thread of its own.
std::atomic<double> sViewHUDOffsetX = 0, sViewHUDOffsetY = 0;

}  // namespace

void Tool::SetViewHUDOffsetAll(const Vector2& offset) {
  sViewHUDOffsetX = offset.x;
  sViewHUDOffsetY = offset.y;
}

void Tool::OnDraw() {
  // Also holds back the cursor, so an idle tool of this kind makes no request for one.
  if (!m_operating && m_drawOnlyWhileOperating) return;
  if ((m_mouseHUD || m_viewportHUD) && IsConnected()) DrawHUDs();
  if (m_cursor != CursorID::NoRequest && m_renderer) m_renderer->SetCursorID(m_cursor);
}

void Tool::DrawHUDs() {
  const Vector2 size = m_orbitor->GetApplicationParameters().GetViewportSize();
  // The pointer may have run over an edge: in a width of 800, 810 becomes 10 and -10 becomes 790.
  if (m_mouseHUD)
    m_mouseHUD->SetPosition(Vector2(wrapIntoViewport(m_mouseX, int(size.x)),
                                    wrapIntoViewport(m_mouseY, int(size.y)) - kMouseHUDDrop));
  if (m_viewportHUD)
    m_viewportHUD->SetPosition(Vector2(size.x / 2, m_viewportHUD->GetHeight()) + m_viewHUDOffset +
                               Vector2(sViewHUDOffsetX, sViewHUDOffsetY));
  if (const RenderPass pass{*m_renderer, *m_orbitor}) {
    for (DynamicIcon2D* icon : {m_mouseHUD, m_viewportHUD})
      if (icon) m_renderer->RenderDynamicIcon2D(icon);
  }
}

bool Tool::OnMouseMove(int x, int y) {
  m_mouseX = x;
  m_mouseY = y;
  // The distance counts per axis and must exceed the dead zone. Once set, the flag stays even if
  // the pointer comes back.
  if (m_mouseDown &&
      std::max(std::abs(x - m_mouseDownX), std::abs(y - m_mouseDownY)) > m_dragDeadZone)
    m_mouseDragged = true;
  return m_animating;
}

bool Tool::OnMouseWheel(int x, int y, int) {
  m_mouseX = x;
  m_mouseY = y;
  return m_animating;
}

bool Tool::OnMouseDown(int x, int y) {
  m_mouseX = m_mouseDownX = x;
  m_mouseY = m_mouseDownY = y;
  m_mouseDown = true;
  m_mouseDragged = false;
  return m_animating;
}

bool Tool::OnMouseUp(int x, int y) {
  m_mouseX = x;
  m_mouseY = y;
  // The dragged flag is left alone, so that an override can still tell a drag from a click.
  m_mouseDown = false;
  return m_animating;
}

bool Tool::OnKeyDown(KeyID key) {
  if (key == KeyID::Shift) m_shiftDown = true;
  if (key == KeyID::Ctrl) m_ctrlDown = true;
  return false;
}

bool Tool::OnKeyUp(KeyID key) {
  if (key == KeyID::Shift) m_shiftDown = false;
  if (key == KeyID::Ctrl) m_ctrlDown = false;
  return false;
}

int Tool::FlipY(int y) const {
  // In a view 600 high, 0 becomes 599 and 599 becomes 0.
  return int(m_orbitor->GetApplicationParameters().GetViewportSize().y) - 1 - y;
}

void Tool::PickPivot(int x, int y, PickRay ray) {
  m_orbitor->PlacePivot(pickScene(*m_orbitor, *m_renderer, x, y, ray).point);
}

void Tool::ShowPivotBall() {
  if (m_pivotBall) m_pivotBall->ShowAtPivot(m_orbitor->GetCameraParameters());
}

void Tool::HidePivotBall() {
  if (m_pivotBall) m_pivotBall->SetVisible(false);
}

}  // namespace Orbitor
