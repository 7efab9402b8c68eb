// The life of the cube, its events and its hover state. The other Gyrobox*.cpp hold the rest.
#include "viewing/orbitor/cube/Gyrobox.h"

#include <utility>

#include "krUtil/Finally.h"
#include "viewing/orbitor/camera/CameraOperations.h"
#include "viewing/orbitor/cube/cubeShape.h"
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {
namespace {

constexpr int kTextureCount = 16;  // from 0
constexpr StringID kDefaultUCSName{67}, kHomeTooltip{68}, kLockTooltip{69}, kCubeTooltip{70},
    kCompassTooltip{71}, kMenuTooltip{72};

}  // namespace

// Gives the cube a place and a size before the first update; UpdateState computes both again each
// time.
Gyrobox::Gyrobox() {
  SetLocation();
  SetSize();
}

// A repeated call doesn't request the textures again, but it reads the strings anew and puts the
// default UCS back on the label.
bool Gyrobox::Create() {
  if (!m_renderer) return false;
  SetCreated(true);
  m_tooltips.home = m_renderer->GetString(kHomeTooltip);
  m_tooltips.lock = m_renderer->GetString(kLockTooltip);
  m_tooltips.cube = m_renderer->GetString(kCubeTooltip);
  m_tooltips.compass = m_renderer->GetString(kCompassTooltip);
  m_tooltips.menu = m_renderer->GetString(kMenuTooltip);
  m_defaultUCS = m_renderer->GetString(kDefaultUCSName);
  SetActiveUCS(m_defaultUCS.c_str(), true);
  return true;
}

// The drag and the shot are ended first, and even without a renderer, since they need only the
// camera operations. A false result therefore doesn't mean that nothing was done.
bool Gyrobox::Destroy() {
  if (m_orbitor && m_dragActive) EndDrag();
  if (m_orbitor && m_inTransition) m_orbitor->EndShot();
  m_mousePressed = m_pressOnCube = false;
  if (!m_renderer) return false;
  DestroyUCSMenuLabel();
  SetCreated(false);
  return true;
}

// The exchange returns the former state, so that textures are requested and released in pairs
// however often Create and Destroy are called. Callers have checked the renderer.
void Gyrobox::SetCreated(bool created) {
  if (std::exchange(m_created, created) == created) return;
  for (int id = 0; id < kTextureCount; ++id) m_renderer->WantTexture(TextureID{id}, created);
  m_renderer->ApplyTextureUsage();
}

bool Gyrobox::IsInteractive() const {
  return m_orbitor && m_parameters.enabled && !m_parameters.displayOnly;
}

bool Gyrobox::IsLocked() const {
  return m_orbitor && m_orbitor->GetApplicationParameters().LockToSelection;
}

// A press beside the cube is recorded too, though the result is false: UpdateSelection then keeps
// the hovered part at -1, so moving onto the cube with the button held starts no drag.
bool Gyrobox::OnLeftMouseDown(int x, int y) {
  if (!IsInteractive() || m_orbitor->IsShotActive()) return false;
  if (m_dragActive) EndDrag();  // its release was lost
  m_mousePressed = true;
  m_pressedOverlayPart = m_activeOverlayPart;
  m_pressX = m_lastX = x;
  m_pressY = m_lastY = y;
  m_compassDrag = {};
  CalculateDirectionOfRotation();
  return m_pressOnCube = IsMouseOnPart() || IsMouseOnCompassPart();
}

bool Gyrobox::OnMouseMove(int x, int y) {
  if (!IsInteractive()) return false;
  MoveDrag(x, y);
  // The larger of the two axis distances, not the diagonal: from (10, 10) to (13, 14) it is 4,
  // which starts a drag only if the threshold is below 4.
  const int way = std::max(std::abs(x - m_pressX), std::abs(y - m_pressY));
  if (m_mousePressed && !m_dragActive && way > m_parameters.dragThreshold && m_hoveredPart >= 0 &&
      m_parameters.dragEnabled)
    BeginDrag(x, y);
  return m_dragActive;
}

// A release without a drag is the click. The result tells where the press began, not where the
// release is, so the host sees both events go to the same receiver.
bool Gyrobox::OnLeftMouseUp(int, int) {
  const bool pressOnCube = std::exchange(m_pressOnCube, false);
  if (!m_orbitor) return pressOnCube;
  if (m_dragActive) {
    EndDrag();
  } else if (m_mousePressed && m_parameters.enabled && !m_orbitor->IsShotActive()) {
    if (const int part = GetGyroboxPartForObserver(); part >= 0)
      m_observers.Notify(&GyroboxObserver::OnPartClicked, part);
    StartTransition();
  }
  m_mousePressed = false;
  return pressOnCube;
}

bool Gyrobox::OpenMenu() {
  if (!m_orbitor || !m_renderer || m_orbitor->IsShotActive() || m_parameters.displayOnly)
    return false;
  if (!IsMouseOnPart() && !IsMouseOnCompassPart()) return false;
  // With the left button held, only the menu button itself may open the menu. These tests have to
  // precede ClearHover, which wipes what they read.
  if (m_mousePressed && !IsMouseOnContextMenuPart()) return false;
  ClearHover();
  m_menuOpen = true;
  const krUtil::Finally end([&] { m_menuOpen = false; });  // the host's menu may throw
  m_renderer->ShowMenu(MenuID::Gyrobox);
  return true;
}

void Gyrobox::OpenUCSMenu() {
  if (!IsMouseOnUCSMenu() || !m_orbitor || m_orbitor->IsShotActive() || m_parameters.displayOnly ||
      !m_renderer || !m_ucsLabel)
    return;
  const Vector2 place = GetUCSMenuBounds(*m_ucsLabel).center;
  ClearHover();
  m_menuOpen = true;
  const krUtil::Finally end([&] { m_menuOpen = false; });
  // The label's place has y running up and the menu wants it running down: at a viewport height of
  // 600, a y of 40 becomes 560.
  m_renderer->ShowUCSMenu(int(place.x),
                          int(m_orbitor->GetApplicationParameters().ViewportHeight - place.y));
}

// Leaves m_overlayPartUnderMouse alone; Update resets that itself when the cube is disabled.
void Gyrobox::ClearHover() { m_hoveredPart = m_highlightedPart = m_activeOverlayPart = -1; }

void Gyrobox::SetViewportMousePosition(int x, int y) {
  m_mouseX = x;
  m_mouseY = y;
  Update(true);
}

// Needs the camera operations; Update checks for them before it calls this.
Gyrobox::Directions Gyrobox::QueryDirections() const {
  CameraParameters camera;
  m_orbitor->QueryCameraParameters(camera);
  return {ChangeBasisWorldToStandard(camera.ToTarget().Normalized()),
          ChangeBasisWorldToStandard(camera.up.Normalized())};
}

void Gyrobox::Update(bool requestRedraw) {
  if (!m_orbitor) return;
  if (!m_parameters.enabled) {  // nothing is under the pointer, or it would go on taking clicks
    ClearHover();
    m_overlayPartUnderMouse = -1;
    m_mouseInRegion = false;
    return;
  }
  const Directions directions = QueryDirections();
  // Both results are stored before they are tested, as a short-circuit would skip UpdateState
  // whenever the selection had changed.
  const bool selectionChanged = UpdateSelection(directions);
  const bool stateChanged = UpdateState(directions.view);
  if (requestRedraw && (selectionChanged || stateChanged)) m_orbitor->RequestApplicationUpdate();
}

bool Gyrobox::UpdateSelection(const Directions& directions) {
  if (m_dragActive) return false;
  const auto before = std::pair(m_highlightedPart, m_activeOverlayPart);
  // From y running down to y running up: 100 in a viewport of 600 becomes 500.
  const Vector2 point(m_mouseX, m_viewportHeight - m_mouseY);
  const bool picking = !m_menuOpen && !m_parameters.displayOnly;
  const bool frozen = m_orbitor->IsShotActive();
  // While the button is held the hovered part stays the pressed one, so a click or drag acts on
  // that part even if the pointer has slid off it.
  if (!m_mousePressed) {
    m_hoveredPart = -1;
    if (picking && m_parameters.cubePartsSelectable)
      m_hoveredPart = GetSelectionGeometry(directions.view, directions.up, point);
    if (!frozen) m_highlightedPart = m_hoveredPart;
  }
  int button = picking ? GetSelectionOverlay(directions.view, directions.up, point) : -1;
  // A held press can only activate the button it began on: sliding to another gives -1, and
  // sliding back restores it. A press that began on no button activates none.
  if (m_mousePressed && button != m_pressedOverlayPart) button = -1;
  // Kept during a shot as well, unlike the active part, so that a button can still be seen as
  // under the pointer while it can't be used.
  m_overlayPartUnderMouse = button;
  m_activeOverlayPart = frozen ? -1 : button;
  return before != std::pair(m_highlightedPart, m_activeOverlayPart);
}

bool Gyrobox::UpdateState(const Vector3& view) {
  const auto before = std::pair(m_closestPart, m_mouseInRegion);
  const float opacity = m_opacity;
  SetLocation();
  SetSize();
  FindClosestPart(view);
  UpdateOpacity();
  if (before != std::pair(m_closestPart, m_mouseInRegion) ||
      std::abs(m_opacity - opacity) > m_parameters.opacityChangeThreshold)
    return true;
  // A small change is taken back, so that the next one is measured from the last accepted opacity
  // and slow fades still add up. With a threshold of 0.05 and an opacity of 0.50, a computed 0.53
  // is dropped, but 0.56 is kept and reported.
  m_opacity = opacity;
  return false;
}

const std::u16string& Gyrobox::GetTooltip() const {
  if (!m_parameters.enabled || m_parameters.displayOnly) return m_tooltips.none;
  if (m_activeOverlayPart == Home) return m_tooltips.home;
  if (m_activeOverlayPart == LockToSelection) return m_tooltips.lock;
  // A compass letter counts as a geometry part and as a compass part, so with this order it gets
  // the cube's text and the compass text is left to the ring.
  if (IsMouseOnGeometryPart()) return m_tooltips.cube;
  if (IsMouseOnCompassPart()) return m_tooltips.compass;
  return m_activeOverlayPart == ContextMenu ? m_tooltips.menu : m_tooltips.none;
}

}  // namespace Orbitor
