// Who gets an event: the widgets are asked in a fixed order, until one takes it.
#include <functional>
#include <utility>

#include "viewing/orbitor/bar/NavigationBar.h"
#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/controller/Cam3DController.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/tools/dragTools.h"
#include "viewing/orbitor/tools/zoomTools.h"

namespace Orbitor {

// Where the pointer is

bool ViewManager::IsMouseInRibbonRegion() const {
  return m_ribbonVisible && m_mouse.x < m_ribbonWidth && m_mouse.y >= m_height - m_ribbonHeight;
}

bool ViewManager::IsMouseInToolbarRegion() const {
  return std::ranges::any_of(m_toolbars, &Toolbar::IsMouseInRegion);
}

bool ViewManager::IsStoryboardBusy() const {
  return m_storyboard &&
         (m_storyboard->IsMouseInRegion() || m_storyboard->DraggingStoryBoardItem());
}

bool ViewManager::IsStoryboardMovingCamera() const {
  return m_storyboard && (m_storyboard->IsPlayingBack() || m_storyboard->IsRecordingWalk());
}

bool ViewManager::WantActiveToolEnabled() {
  if (IsStoryboardMovingCamera()) return false;
  if (m_gyrobox && (m_gyrobox->IsMouseOnCompassPart() || m_gyrobox->IsMouseOnGeometryPart()))
    return false;
  // The cube refuses a press while it turns the view. A second click on it must not end the turn.
  if (m_gyrobox && m_gyrobox->IsMouseInRegion() && m_orbitor && m_orbitor->IsShotActive())
    return false;
  if (m_helmdial && (m_helmdial->GetEnabled() || m_helmdial->IsOverWelcome())) return false;
  if (m_storyboard && (m_storyboard->IsMouseInRegion() || m_playreelPlaying)) return false;
  if (m_bar && m_bar->IsMouseInRegion()) return false;
  return !IsMouseInRibbonRegion() && !IsMouseInToolbarRegion();
}

bool ViewManager::WantCam3DControllerEnabled() {
  return !(m_gyrobox && m_gyrobox->IsDragActive()) && !(m_storyboard && m_playreelPlaying);
}

bool ViewManager::WantHelmdialEnabled() {
  if (IsStoryboardMovingCamera()) return false;  // it is hidden then
  if (m_gyrobox && m_gyrobox->IsMouseInRegion() && m_gyrobox->GetParameters().enabled) return false;
  if (IsStoryboardBusy() || (m_bar && m_bar->IsMouseInRegion())) return false;
  return !IsMouseInRibbonRegion() && !IsMouseInToolbarRegion();
}

bool ViewManager::WantHelmdialVisible() {
  if (m_gyrobox && m_gyrobox->IsDragActive()) return false;
  if (IsStoryboardMovingCamera() || (m_storyboard && m_storyboard->DraggingStoryBoardItem()))
    return false;
  return !(m_bar && m_bar->IsMouseDownOnItem()) && m_mouseNavigation == MouseNavigation::None;
}

bool ViewManager::WantGyroboxEnabled() {
  if (IsStoryboardBusy()) return false;
  return !IsMouseInRibbonRegion() || !m_gyrobox || m_gyrobox->IsDragActive();
}

// Shared steps

// The flag tells host and widgets that something is being dragged.
bool ViewManager::IsInteracting() const {
  return m_orbitor && m_orbitor->GetApplicationParameters().DisableWheelNavigation;
}

void ViewManager::SetInteracting(bool interacting) {
  if (!m_orbitor || IsInteracting() == interacting) return;
  m_orbitor->GetApplicationParameters().DisableWheelNavigation = interacting;
  RequestUpdate();
}

void ViewManager::UpdateControllerEnabled() {
  if (m_controller) m_controller->SetEnabled(WantCam3DControllerEnabled());
}

bool ViewManager::OfferToBars(bool (NavigationBar::*barHandler)(int, int),
                              bool (Toolbar::*handler)(int, int)) {
  const auto [x, y] = m_mouse;
  if (m_bar && !m_cleanScreen && (m_bar->*barHandler)(x, y)) return true;
  for (std::size_t i = 0; i < m_toolbars.size(); ++i)  // a toolbar's observer may change the list
    if (Toolbar* toolbar = m_toolbars[i]; (toolbar->*handler)(x, y)) return true;
  return false;
}

bool ViewManager::OnSetCursor() {
  return m_renderer && m_renderer->GetCursorID() != CursorID::NoRequest &&
         m_renderer->SetCursorID(m_renderer->GetCursorID());
}

// Moves the camera by the piece of a drag that no frame has seen yet, before the drag ends or turns
// into another. In slow frames that is most of it. A walker and a 3D mouse move on in each frame,
// and stop where the user sees them.
void ViewManager::CatchUp() {
  using enum OperationType;
  if (m_orbitor && m_orbitor->IsOperationActive(AllOperations) &&
      !m_orbitor->IsOperationActive(Fly) && !m_orbitor->IsOperationActive(Cam3DController))
    m_orbitor->PerformOperations();
}

// The left button

bool ViewManager::OnLeftMouseDown(int x, int y) {
  // Zooming by the mouse wheel would swallow the moves of this drag, and then end its operation.
  if (m_mouseNavigation == MouseNavigation::Zooming) {
    CatchUp();
    EndMiddleMouseNavigation();
    OnMouseMove(x, y);
  }
  m_leftDown = true;
  m_mouse = m_leftPress = {x, y};
  if (m_middleDown || m_rightDown) return false;

  m_wrapCursor = false;
  if (m_controller) m_controller->SetEnabled(false);
  const bool handled = RouteLeftDown(x, y);
  if (!handled) UpdateControllerEnabled();
  m_leftRouted = true;
  return handled;
}

bool ViewManager::RouteLeftDown(int x, int y) {
  if (OfferToBars(&NavigationBar::OnLeftMouseDown, &Toolbar::OnLeftMouseDown)) return true;
  if (!m_cleanScreen) {
    if (IsRibbonVisible() && IsMouseInRibbonRegion()) return true;
    if (m_gyrobox && m_gyrobox->OnLeftMouseDown(x, y)) {
      m_wrapCursor = true;
      return true;
    }
    if (m_helmdial && m_helmdial->OnLeftMouseDown(x, y)) {
      m_wrapCursor = m_helmdial->WantCursorWrapping();
      return true;
    }
  }
  if (m_storyboard && m_storyboard->OnLeftMouseDown(x, y)) return true;
  if (!m_activeTool || !WantActiveToolEnabled() || !m_activeTool->OnMouseDown(x, y)) return false;
  m_wrapCursor = m_activeTool->WantCursorWrapping();
  return true;
}

bool ViewManager::OnLeftMouseUp(int x, int y) {
  m_leftDown = false;
  m_mouse = {x, y};
  bool handled = false;
  if (std::exchange(m_leftRouted, false)) {
    m_wrapCursor = false;
    CatchUp();
    TellBarOfGyrobox();
    handled = RouteLeftUp(x, y);
  }
  if (std::exchange(m_gyroboxDragShown, false)) EndGyroboxDrag();
  SetInteracting(false);
  UpdateControllerEnabled();
  return handled;
}

// Also to those that the screen has been cleaned of since the press, which would else keep it.
bool ViewManager::RouteLeftUp(int x, int y) {
  const auto release = [&](auto* widget) { return widget && widget->OnLeftMouseUp(x, y); };
  const bool handled = (m_cleanScreen && release(m_bar)) ||
                       OfferToBars(&NavigationBar::OnLeftMouseUp, &Toolbar::OnLeftMouseUp) ||
                       release(m_gyrobox) || release(m_helmdial) || release(m_storyboard) ||
                       (m_activeTool && m_activeTool->OnMouseUp(x, y));
  // Whoever has taken the release, no drag outlasts the button. These two ignore a second release.
  release(m_gyrobox);
  release(m_storyboard);
  if (m_helmdial && m_helmdial->IsMousePressed()) release(m_helmdial);
  if (m_activeTool && m_activeTool->IsMouseDown()) m_activeTool->OnMouseUp(x, y);
  return handled;
}

// A pointer that has left the cube goes back to where the drag began.
void ViewManager::EndGyroboxDrag() {
  if (m_pivotBall) m_pivotBall->SetVisible(false);
  if (!m_gyrobox) return;
  if (m_pointerLeftGyrobox && m_renderer) {
    const auto [x, y] = m_leftPress;
    m_renderer->SetMousePosition(x, y);
    m_renderer->SetCursorID(CursorID::Arrow);
    if (m_helmdial) m_helmdial->OnMouseMove(x, y);
    m_gyrobox->OnMouseMove(x, y);
    m_gyrobox->SetViewportMousePosition(x, m_height - y - 1);
  }
  if (!m_helmdial) return;
  m_helmdial->SetEnabled(!m_gyrobox->IsMouseInRegion());
  m_helmdial->SetVisible(!m_gyrobox->IsDragActive());
}

// Moves

bool ViewManager::OnMouseMove(int x, int y) {
  if (m_leftDown && m_mouse == Pixel{x, y} && m_leftPress == m_mouse) return false;
  const bool wasInRibbon = IsMouseInRibbonRegion();
  m_mouse = {x, y};
  bool dragging = false;
  const bool handled = RouteMove(x, y, dragging);
  SetInteracting(dragging);
  if (IsMouseInRibbonRegion() != wasInRibbon) RequestUpdate();
  return handled;
}

bool ViewManager::RouteMove(int x, int y, bool& dragging) {
  const auto offer = [&](auto* widget, auto isDragging) {
    if (!widget) return false;
    const bool handled = widget->OnMouseMove(x, y);
    dragging |= std::invoke(isDragging, widget);
    return handled;
  };
  const auto offerToTool = [&](Tool* tool) { return offer(tool, &Tool::IsMouseDragging); };

  if (offerToTool(m_orbitTool.get()) || offerToTool(m_panTool.get()) ||
      offerToTool(m_zoomTool.get()) || (m_bar && m_bar->OnMouseMove(x, y)))
    return true;
  for (std::size_t i = 0; i < m_toolbars.size(); ++i)
    if (m_toolbars[i]->OnMouseMove(x, y)) return true;
  if (m_gyrobox) {
    const bool handled = MoveOverGyrobox(x, y);
    dragging |= m_gyrobox->IsDragActive();
    if (handled) return true;
  }
  return offer(m_helmdial, &Helmdial::IsDragActive) || offerToTool(m_activeTool) ||
         offer(m_storyboard, &Storyboard::DraggingStoryBoardItem);
}

bool ViewManager::MoveOverGyrobox(int x, int y) {
  const bool handled = m_gyrobox->OnMouseMove(x, y);
  m_gyrobox->SetViewportMousePosition(x, m_height - y - 1);
  if (!m_gyrobox->IsDragActive()) return handled;

  if (std::exchange(m_gyroboxDragShown, true)) {
    m_pointerLeftGyrobox |= !m_gyrobox->IsMouseInRegion();
    return handled;
  }
  m_pointerLeftGyrobox = false;
  if (m_pivotBall) {
    const CameraParameters& camera = m_orbitor->GetCameraParameters();
    m_pivotBall->SetPosition(camera.pivot);
    m_pivotBall->UpdateSize(camera);
    m_pivotBall->SetLabel(StringID::PivotLabel);
    m_pivotBall->SetVisible(true);
  }
  return handled;
}

// The right button: its release opens a menu.

bool ViewManager::OnRightMouseDown(int x, int y) {
  m_rightDown = true;
  m_mouse = {x, y};
  if (m_leftDown || m_middleDown) return false;
  if (m_controller) m_controller->SetEnabled(false);
  m_rightRouted = true;
  const bool handled = RouteRightDown();
  if (!handled) UpdateControllerEnabled();
  return handled;
}

bool ViewManager::RouteRightDown() {
  if (m_storyboard && m_storyboard->IsPlayingBack()) return true;
  if (OfferToBars(&NavigationBar::OnRightMouseDown, &Toolbar::OnRightMouseDown)) return true;
  if (m_gyrobox && (m_gyroboxDragShown || m_gyrobox->IsMouseOnCompassPart() ||
                    m_gyrobox->IsMouseOnGeometryPart() || m_gyrobox->IsMouseOnOverlayPart()))
    return true;
  return m_helmdial && m_helmdial->GetEnabled() && m_helmdial->GetActiveTrackMenu();
}

bool ViewManager::OnRightMouseUp(int x, int y) {
  m_mouse = {x, y};
  m_rightDown = false;
  if (!std::exchange(m_rightRouted, false)) return false;
  if (m_storyboard && m_storyboard->IsPlayingBack()) return true;
  const bool handled = OfferToBars(&NavigationBar::OnRightMouseUp, &Toolbar::OnRightMouseUp) ||
                       (m_gyrobox && !m_cleanScreen && m_gyrobox->OpenMenu()) ||
                       (m_helmdial && !m_cleanScreen && m_helmdial->OpenMenu()) ||
                       (m_storyboard && m_storyboard->OpenMenu());
  UpdateControllerEnabled();
  return handled;
}

// Keys

bool ViewManager::OnKeyDown(KeyID key) {
  CatchUp();  // a key may swap what the drag does
  m_shiftDown |= key == KeyID::Shift;
  m_ctrlDown |= key == KeyID::Ctrl;
  if (key == KeyID::Shift && EndPanningWithMouse()) BeginOrbitingWithMouse();
  return RouteKey(key, true);
}

bool ViewManager::OnKeyUp(KeyID key) {
  CatchUp();
  m_shiftDown &= key != KeyID::Shift;
  m_ctrlDown &= key != KeyID::Ctrl;
  if (key == KeyID::Shift && EndOrbitingWithMouse()) BeginPanningWithMouse();
  return RouteKey(key, false);
}

bool ViewManager::RouteKey(KeyID key, bool down) {
  const auto offer = [&](auto* widget) {
    return widget && (down ? widget->OnKeyDown(key) : widget->OnKeyUp(key));
  };
  const auto offerWithWrapping = [&](auto* widget) {
    const bool handled = offer(widget);
    if (widget) m_wrapCursor = handled && widget->WantCursorWrapping();
    return handled;
  };
  const bool wouldPlayInDrag = down && key == Storyboard::kPlayKey && m_leftDown;
  return offerWithWrapping(m_helmdial) || (!wouldPlayInDrag && offer(m_storyboard)) ||
         offerWithWrapping(m_activeTool);
}

}  // namespace Orbitor
