// Where the widgets lie, and in which order they are drawn.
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
namespace {

using enum GyroboxParameters::Location;

// As it is at this moment of its animation.
Vector2 sizeOf(const Toolbar& toolbar) {
  ChangingInTimeVector2 animated = toolbar.GetToolbarBounds().halfSize;
  const Vector2 half = animated;
  return {std::trunc(2 * half.x), std::trunc(2 * half.y)};
}

}  // namespace

// Settings

void ViewManager::SetViewportOffset(int x, int y) {
  m_offsetX = x;
  m_offsetY = y;
  if (!m_orbitor) return;
  m_orbitor->GetApplicationParameters().ViewportX = x;
  m_orbitor->GetApplicationParameters().ViewportY = y;
}

void ViewManager::SetViewportSize(int width, int height) {
  m_width = width;
  m_height = height;
  if (m_orbitor) m_orbitor->GetApplicationParameters().SetViewportSize(width, height);
  TellBarOfGyrobox();
}

bool ViewManager::IsGyroboxVisible() const {
  return m_gyrobox && m_gyrobox->GetParameters().enabled;
}

bool ViewManager::SetGyroboxVisible(bool visible) {
  if (!m_gyrobox || std::exchange(m_gyrobox->GetParameters().enabled, visible) == visible)
    return false;
  Refresh();
  return true;
}

bool ViewManager::IsNavigationBarVisible() const { return m_bar && m_bar->IsVisible(); }

bool ViewManager::SetNavigationBarVisible(bool visible) {
  if (!m_bar || m_bar->IsVisible() == visible) return false;
  m_bar->SetVisible(visible);
  Refresh();
  return true;
}

bool ViewManager::IsNavigationBarLinkedToGyrobox() const {
  return m_bar && m_bar->IsLinkedToGyrobox();
}

bool ViewManager::SetNavigationBarLinkedToGyrobox(bool linked) {
  if (!m_bar || m_bar->IsLinkedToGyrobox() == linked) return false;
  m_bar->SetLinkedToGyrobox(linked);
  Refresh();
  return true;
}

bool ViewManager::SetRibbonVisible(bool visible) {
  if (std::exchange(m_ribbonVisible, visible) == visible) return false;
  Refresh();
  return true;
}

bool ViewManager::SetRibbonSize(int width, int height) {
  if (width == m_ribbonWidth && height == m_ribbonHeight) return false;
  m_ribbonWidth = width;
  m_ribbonHeight = height;
  Refresh();
  return true;
}

void ViewManager::SetCleanScreen(bool clean) {
  if (std::exchange(m_cleanScreen, clean) != clean) Refresh();
}

void ViewManager::SetPlayreelPlaying(bool playing) {
  if (std::exchange(m_playreelPlaying, playing) == playing) return;
  if (m_gyrobox) {
    bool& displayOnly = m_gyrobox->GetParameters().displayOnly;
    if (playing) m_gyroboxOnlyShows = displayOnly;
    displayOnly = playing || m_gyroboxOnlyShows;
  }
  if (BarToolbar()) BarToolbar()->SetDisabled(playing);
}

// Measures

Toolbar* ViewManager::BarToolbar() const { return m_bar ? m_bar->GetToolbar() : nullptr; }

ViewManager::Pixel ViewManager::RibbonRoom() const {
  return m_ribbonVisible ? Pixel{m_ribbonWidth, m_ribbonHeight} : Pixel{};
}

void ViewManager::GetGyroboxSize(int& width, int& height) const {
  constexpr int kGapToDockedBar = 10;
  width = height = 0;
  if (!IsGyroboxVisible()) return;
  m_gyrobox->GetRegionSize(width, height);
  if (BarToolbar() && !m_bar->IsLinkedToGyrobox()) height += kGapToDockedBar;
}

Box2 ViewManager::GetGyroboxBounds() const {
  if (!m_gyrobox) return {};
  int width, height;
  GetGyroboxSize(width, height);
  const Vector2 half(width / 2, height / 2);
  const Pixel ribbon = RibbonRoom();
  const double right = m_width - half.x, top = m_height - half.y;
  switch (m_gyrobox->GetParameters().location) {
    case TopRight:
      return {{right, m_width - ribbon.x < width ? top - ribbon.y : top}, half};
    case BottomRight:
      return {{right, half.y}, half};
    case TopLeft:
      return {{half.x, top - ribbon.y}, half};
    case BottomLeft:
      return {half, half};
  }
  return {{0, 0}, half};
}

// Layout

void ViewManager::Refresh() {
  if (m_bar) {
    if (m_gyrobox) m_bar->SetGyroboxIsVisible(m_gyrobox->GetParameters().enabled);
    if (m_helmdial) m_bar->SetActiveHelmdial(m_helmdial->GetActiveWheel());
    if (m_storyboard) m_bar->SetItemSelected(NavigationBar::PlayreelTag, m_storyboard->IsVisible());
  }
  for (Toolbar* toolbar : m_toolbars) toolbar->SetViewportSize(m_width, m_height);
  if (m_gyrobox) LayOutGyrobox();
  if (m_bar) LayOutBar();
  if (m_helmdial) {
    m_helmdial->SetViewportSize(m_width, m_height);
    m_helmdial->SetWelcomeMenuPosition(0, WelcomeMenuHeight());
  }
  if (m_storyboard) LayOutStoryboard();
}

// In an upper corner it moves down below the ribbon or a toolbar that is in its way.
void ViewManager::LayOutGyrobox() {
  constexpr double kCompassReach = 1.4;  // in sides of the cube
  Vector2 toolbarSize;                   // of the one in the upper right corner
  for (const Toolbar* toolbar : m_toolbars)
    if (toolbar->IsVisible() && toolbar->GetPosition() == Toolbar::TopRight)
      toolbarSize = sizeOf(*toolbar);

  m_gyrobox->SetViewportSize(m_width, m_height);
  GyroboxParameters& cube = m_gyrobox->GetParameters();
  const int side = int(m_gyrobox->GetScreenSize() * (cube.showCompass ? kCompassReach : 1));
  int lowered = 0;
  if (cube.location == TopRight)
    lowered = m_ribbonVisible && m_width - m_ribbonWidth < side ? m_ribbonHeight : toolbarSize.y;
  else if (cube.location == TopLeft)
    lowered = m_ribbonVisible ? m_ribbonHeight : m_width - toolbarSize.x < side ? toolbarSize.y : 0;
  cube.verticalOffset = -lowered;
}

void ViewManager::LayOutBar() {
  if (Toolbar* toolbar = BarToolbar()) {
    if (m_gyrobox && m_bar->IsLinkedToGyrobox())
      LinkNavBarToGyrobox();
    else
      toolbar->SetSizeLimits(m_width, m_height);
    toolbar->SetRibbonSize(RibbonRoom().x, RibbonRoom().y);
    TellBarOfGyrobox();
  }
  m_bar->SetViewportSize(m_width, m_height);
}

void ViewManager::TellBarOfGyrobox() const {
  Toolbar* const toolbar = BarToolbar();
  if (!toolbar) return;
  if (m_gyrobox) toolbar->SetGyroboxLocation(m_gyrobox->GetParameters().location);
  toolbar->SetGyroboxBounds(GetGyroboxBounds());
}

// The bar hangs below the cube, or stands on it.
void ViewManager::LinkNavBarToGyrobox() {
  constexpr int kMargin = 2;
  Toolbar* const toolbar = BarToolbar();
  if (!toolbar || !m_gyrobox || !m_bar->IsLinkedToGyrobox()) return;
  int width, height;
  GetGyroboxSize(width, height);
  const GyroboxParameters& cube = m_gyrobox->GetParameters();
  const Pixel ribbon = RibbonRoom();
  int room = m_height - height - kMargin;
  if (cube.location == TopRight || cube.location == TopLeft) {
    toolbar->SetPosition(cube.location == TopRight ? Toolbar::TopRight : Toolbar::TopLeft);
    toolbar->SetCornerOffset(Vector2(0, height - cube.verticalOffset));
    room += cube.verticalOffset;
  } else if (cube.location == BottomRight || cube.location == BottomLeft) {
    toolbar->SetPosition(cube.location == BottomRight ? Toolbar::BottomRight : Toolbar::BottomLeft);
    toolbar->SetCornerOffset(Vector2(0, height + cube.verticalOffset));
    if (cube.location == BottomLeft || sizeOf(*toolbar).x > m_width - ribbon.x) room -= ribbon.y;
  } else {
    return;
  }
  toolbar->SetSizeLimits(m_width, std::max(room, 0));  // a negative limit would be none
}

// Of its lower edge: it stands on what else is in the lower left corner.
int ViewManager::WelcomeMenuHeight() const {
  constexpr int kStoryboardHeight = 300, kLabelHeight = 50;
  if (m_storyboard && m_storyboard->IsVisible()) return kStoryboardHeight;
  if (!m_gyrobox || m_gyrobox->GetParameters().location != BottomLeft) return 0;
  const GyroboxParameters& cube = m_gyrobox->GetParameters();
  const float side = m_gyrobox->GetScreenSize();
  if (!cube.showUCSMenu) return int(std::ceil(side * (cube.showCompass ? cube.compassScale : 1)));
  const auto [x, y] = cube.showCompass ? cube.ucsLabelPositionWithCompass : cube.ucsLabelPosition;
  return int(std::ceil(side * y)) + kLabelHeight;
}

void ViewManager::LayOutStoryboard() {
  constexpr double kCompassReach = 1.3;
  int x = 0, y = 0, width = m_width;
  if (IsGyroboxVisible()) {
    const GyroboxParameters& cube = m_gyrobox->GetParameters();
    const int side = std::ceil(m_gyrobox->GetScreenSize() * (cube.showCompass ? kCompassReach : 1));
    if (cube.location == BottomLeft) x = side;
    if (cube.location == BottomRight) width -= side;
  }
  if (BarToolbar() && m_bar->IsVisible() && BarToolbar()->GetPosition() == Toolbar::Bottom)
    y = sizeOf(*BarToolbar()).y;
  m_storyboard->SetPosition(x, y);
  m_storyboard->SetViewportSize(width, m_height);
}

// Drawing

void ViewManager::OnDraw() {
  OnDrawInScene();
  OnDrawOverlay();
}

void ViewManager::OnDrawInScene() {
  if (m_pivotBall) m_pivotBall->Draw();
}

// What comes later lies on top, and its wish for a cursor counts.
void ViewManager::OnDrawOverlay() {
  if (!m_renderer) return;
  m_renderer->QueueSetCursorID(true);
  if (m_storyboard) m_storyboard->Draw();
  DrawTools();
  if (m_helmdial && !m_cleanScreen) {
    m_helmdial->SetEnabled(WantHelmdialEnabled());
    m_helmdial->SetVisible(WantHelmdialVisible());
    m_helmdial->DrawOverlay();
  }
  if (m_gyrobox && !m_cleanScreen) DrawGyrobox();
  if (m_bar && !m_cleanScreen) m_bar->Draw();
  for (Toolbar* toolbar : m_toolbars) toolbar->Draw();
  if (m_controller) m_controller->Draw();
  m_renderer->QueueSetCursorID(false);
}

void ViewManager::DrawTools() {
  if (m_helmdial) {
    m_orbitTool->OnDraw();
    m_panTool->OnDraw();
    m_zoomTool->OnDraw();  // it stops by itself when the mouse wheel rests
    if (m_mouseNavigation == MouseNavigation::Zooming && !m_zoomTool->IsOperating()) {
      EndMiddleMouseNavigation();
      OnMouseMove(m_mouse.x, m_mouse.y);
    }
  }
  if (!m_activeTool) return;
  m_activeTool->OnDraw();
  if (!m_activeTool->IsOperating() && WantActiveToolEnabled())
    m_renderer->SetCursorID(m_activeTool->GetCursorID());
}

void ViewManager::DrawGyrobox() {
  bool& displayOnly = m_gyrobox->GetParameters().displayOnly;
  const bool before = std::exchange(displayOnly, displayOnly || !WantGyroboxEnabled());
  m_gyrobox->Draw();
  displayOnly = before;

  if (m_gyroboxDragShown)
    m_renderer->SetCursorID(m_pointerLeftGyrobox ? CursorID::Hidden : CursorID::Orbit);
  else if (m_gyrobox->IsMouseOnCompassPart() || m_gyrobox->IsMouseOnViewableOverlayPart())
    m_renderer->SetCursorID(CursorID::Arrow);
  else if (m_gyrobox->IsMouseOnGeometryPart())
    m_renderer->SetCursorID(CursorID::OverGyrobox);
}

const std::u16string& ViewManager::GetTooltip() const {
  static const std::u16string none;
  const auto tells = [](const auto* widget) {
    return widget && widget->IsMouseInRegion() && !widget->GetTooltip().empty();
  };
  for (const Toolbar* toolbar : m_toolbars)
    if (tells(toolbar) && toolbar->IsVisible()) return toolbar->GetTooltip();
  if (tells(m_bar) && m_bar->IsVisible()) return m_bar->GetTooltip();
  if (tells(m_storyboard) && m_storyboard->IsVisible()) return m_storyboard->GetTooltip();
  return tells(m_gyrobox) ? m_gyrobox->GetTooltip() : none;
}

}  // namespace Orbitor
