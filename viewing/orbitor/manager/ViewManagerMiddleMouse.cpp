// Navigation by the middle button and the mouse wheel. One kind runs at a time, and hides the
// wheel.
#include <utility>

#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/tools/dragTools.h"
#include "viewing/orbitor/tools/zoomTools.h"
#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {
namespace {

constexpr StringID kOrbitLabel{50}, kPanLabel{51}, kZoomLabel{55};

}  // namespace

bool ViewManager::OnMouseWheel(int x, int y, int delta) {
  m_mouse = {x, y};
  m_wheelDelta = delta;
  if (!m_cleanScreen) {
    if (m_mouseNavigation == MouseNavigation::Zooming) {
      if (m_zoomTool->OnMouseWheel(x, y, delta)) return true;
    } else if (m_mouseNavigation == MouseNavigation::None && WantMiddleMouseNavigation() &&
               !IsInteracting() && !m_leftDown) {
      if (BeginZoomingWithMouse()) return true;
    }
  }
  return m_activeTool && m_activeTool->OnMouseWheel(x, y, delta);
}

bool ViewManager::OnMiddleMouseDown(int x, int y) {
  m_middleDown = true;
  m_mouse = {x, y};
  if (m_leftDown || m_rightDown) return false;
  CatchUp();  // with the mouse wheel
  const bool begun = BeginMiddleMouseNavigation();
  m_wrapCursor |= begun;
  m_middleRouted = true;
  return begun;
}

bool ViewManager::OnMiddleMouseUp(int x, int y) {
  m_middleDown = false;
  m_mouse = {x, y};
  CatchUp();
  if (std::exchange(m_middleRouted, false)) m_wrapCursor = false;
  return EndMiddleMouseNavigation();
}

bool ViewManager::WantMiddleMouseNavigation() {
  if (!m_helmdial || !m_helmdial->GetEnabled() || m_leftDown || m_rightDown) return false;
  const Helmdial::WheelType wheel = m_helmdial->GetActiveWheel();
  return wheel != Helmdial::NO_WHEEL && wheel != Helmdial::TOUR_BUILDING &&
         !(m_storyboard && m_storyboard->IsPlayingBack());
}

bool ViewManager::BeginMiddleMouseNavigation() {
  if (!WantMiddleMouseNavigation()) return false;
  EndZoomingWithMouse();
  if (m_mouseNavigation != MouseNavigation::None) return false;
  if (!(m_shiftDown ? BeginOrbitingWithMouse() : BeginPanningWithMouse())) return false;
  HideHelmdial();
  return true;
}

bool ViewManager::EndMiddleMouseNavigation() {
  if (!EndPanningWithMouse() && !EndOrbitingWithMouse() && !EndZoomingWithMouse()) return false;
  RestoreHelmdialPosition();
  m_helmdial->SetVisible(true);
  if (m_renderer) m_renderer->SetCursorID(m_helmdial->GetCurrentCursor());
  SetInteracting(false);
  return true;
}

// The three kinds

bool ViewManager::BeginOrbitingWithMouse() {
  if (m_mouseNavigation == MouseNavigation::None && m_orbitTool &&
      m_orbitTool->OnMouseDown(m_mouse.x, m_mouse.y))
    Enter(MouseNavigation::Orbiting, *m_orbitTool, kOrbitLabel);
  return m_mouseNavigation == MouseNavigation::Orbiting;
}

bool ViewManager::BeginPanningWithMouse() {
  if (m_mouseNavigation == MouseNavigation::None && m_panTool &&
      m_panTool->OnMouseDown(m_mouse.x, m_mouse.y))
    Enter(MouseNavigation::Panning, *m_panTool, kPanLabel);
  return m_mouseNavigation == MouseNavigation::Panning;
}

bool ViewManager::BeginZoomingWithMouse() {
  if (m_mouseNavigation != MouseNavigation::None || !m_zoomTool)
    return m_mouseNavigation == MouseNavigation::Zooming;
  m_zoomTool->SetUseCurrentPivotPoint(
      m_ctrlDown ||
      (m_helmdial->GetEnabled() && m_helmdial->GetActiveWheel() == Helmdial::VIEW_OBJECT));
  if (!m_zoomTool->OnMouseWheel(m_mouse.x, m_mouse.y, m_wheelDelta)) return false;
  Enter(MouseNavigation::Zooming, *m_zoomTool, kZoomLabel);
  HideHelmdial();
  SetInteracting(true);
  return true;
}

bool ViewManager::EndOrbitingWithMouse() {
  if (m_mouseNavigation != MouseNavigation::Orbiting) return false;
  m_orbitTool->OnMouseUp(m_mouse.x, m_mouse.y);
  Leave(*m_orbitTool, kOrbitLabel);
  return true;
}

bool ViewManager::EndPanningWithMouse() {
  if (m_mouseNavigation != MouseNavigation::Panning) return false;
  m_panTool->OnMouseUp(m_mouse.x, m_mouse.y);
  Leave(*m_panTool, kPanLabel);
  return true;
}

bool ViewManager::EndZoomingWithMouse() {
  if (m_mouseNavigation != MouseNavigation::Zooming) return false;
  m_zoomTool->EndZoom();
  Leave(*m_zoomTool, kZoomLabel);
  return true;
}

void ViewManager::Enter(MouseNavigation navigation, Tool& tool, StringID label) {
  m_mouseNavigation = navigation;
  if (m_renderer) tool.SetMouseHUD(m_renderer->GetStringTexture(label));
  if (tool.GetPivotBall()) tool.GetPivotBall()->SetLabel(StringID::PivotLabel);
}

void ViewManager::Leave(Tool& tool, StringID label) {
  m_mouseNavigation = MouseNavigation::None;
  if (!m_renderer) return;
  tool.SetMouseHUD(m_renderer->ReleaseStringTexture(label));
  m_renderer->ApplyTextureUsage();
}

// The wheel

void ViewManager::HideHelmdial() {
  SaveHelmdialPosition();
  m_helmdial->SetVisible(false);
}

void ViewManager::SaveHelmdialPosition() {
  TrackMenu* const wheel = m_helmdial ? m_helmdial->GetActiveTrackMenu() : nullptr;
  if (!wheel || !wheel->GetRegionMap()) return;
  const Vector2 center = wheel->GetRegionMap()->GetPosition();
  m_helmdialFromMouse = {int(center.x) - m_mouse.x, int(center.y) - m_mouse.y};
}

void ViewManager::RestoreHelmdialPosition() {
  if (TrackMenu* wheel = m_helmdial ? m_helmdial->GetActiveTrackMenu() : nullptr)
    wheel->SetLocation(m_helmdialFromMouse.x + m_mouse.x, m_helmdialFromMouse.y + m_mouse.y);
}

}  // namespace Orbitor
