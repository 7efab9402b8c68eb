// Set-up, resources and drawing. What follows the pointer is in TrackMenuInput.cpp.
#include "viewing/orbitor/wheel/TrackMenu.h"

#include <algorithm>

#include "krUtil/Finally.h"
#include "viewing/orbitor/tools/Tool.h"

namespace Orbitor {
namespace {

constexpr double kTooltipGapPixels = 16;
// Far enough below the pointer to clear the largest cursor.
constexpr double kCursorLabelDropPixels = 64;
// The lettering of a disabled menu is half as opaque, and never more than this.
constexpr float kMostDisabledOpacity = 0.7f;

// A missing option counts as switched on.
bool isOn(const bool* option) { return !option || *option; }

void setSize(Icon2D* icon, const Vector2& size) {
  if (icon) icon->SetSize(size.x, size.y);
}

void setOpacity(TrackMenu::Region& region, double picture, double lettering) {
  if (region.icon) region.icon->SetOpacity(picture);
  if (region.overlayIcon) region.overlayIcon->SetOpacity(lettering);
  if (region.labelTexture) region.labelTexture->SetOpacity(lettering);
}

// These are bare pointers to texts held through m_heldTexts, so they must go whenever those
// handles do.
void forgetTexts(TrackMenu::Region& region) {
  region.labelTexture = region.tooltipTexture = region.cursorLabelTexture = nullptr;
}

}  // namespace

// The disabled region lives outside m_regions, so work that concerns both has to come through
// here.
template <class Visit>
void TrackMenu::ForEachRegion(Visit visit) {
  for (Region& region : m_regions) visit(region);
  visit(m_disabledRegion);
}

void TrackMenu::RequestUpdate() const {
  if (m_orbitor) m_orbitor->RequestApplicationUpdate();
}

void TrackMenu::RequestUpdateIfVisible() const {
  if (m_visible) RequestUpdate();
}

// The order matters: SetActive(false) has no effect on a visible menu, and the listeners must be
// told to stop before the regions are cleared.
bool TrackMenu::Destroy() {
  SetVisible(false);
  SetActive(false);
  m_regions.clear();
  m_activeRegion = m_disabledRegion = {};
  return true;
}

// Unless keepSize is set, the menu takes its size from the loaded map; otherwise the map is
// stretched to m_size. When no icon can be made, the slot is left empty and the call returns
// false.
bool TrackMenu::LoadMap(std::unique_ptr<PixelIcon2D>& map, TextureID texture) {
  if (!m_renderer) return false;
  map = m_renderer->CreatePixelIcon(texture);
  if (!map) return false;
  if (!keepSize) m_size = Vector2(map->GetImageWidth(), map->GetImageHeight());
  setSize(map.get(), m_size);
  RequestUpdateIfVisible();
  return true;
}

// Loading a primary map also switches back to it, so a caller that wants the alternate map must
// choose it afterwards.
bool TrackMenu::SetRegionMap(TextureID texture) {
  if (!LoadMap(m_primaryMap, texture)) return false;
  m_useAlternateMap = false;
  return true;
}

bool TrackMenu::SetAlternateRegionMap(TextureID texture) {
  return LoadMap(m_alternateMap, texture);
}

void TrackMenu::Adopt(Region& region) {
  const Vector2 size(GetRegionMap()->GetImageWidth(), GetRegionMap()->GetImageHeight());
  setSize(region.icon.get(), size);
  setSize(region.overlayIcon.get(), size);
  setSize(region.labelTexture, size);
  // A region that joins an active menu has missed Activate and takes its resources now; otherwise
  // it waits for that call.
  if (m_active) HoldResources(region);
  RequestUpdateIfVisible();
}

bool TrackMenu::AddRegion(Region region) {
  if (!GetRegionMap()) return false;
  Adopt(region);
  // The copy must be made before the region is moved from. The last region added with an icon
  // becomes the active one; regions without icons, as in the welcome menu, leave it unchanged.
  if (region.icon) m_activeRegion = region;
  m_regions.push_back(std::move(region));
  return true;
}

bool TrackMenu::SetDisabledRegion(Region region) {
  if (!GetRegionMap()) return false;
  Adopt(region);
  m_disabledRegion = std::move(region);
  return true;
}

bool TrackMenu::SetMenu(MenuID menu) {
  m_menu = menu;
  return true;
}

// Fails on a disabled menu or without a renderer. While m_menuOpen is set, DrawTrackMenu leaves
// the cursor alone.
bool TrackMenu::OpenMenu() {
  if (!m_renderer || !m_enabled) return false;
  m_menuOpen = true;  // the host may draw frames until its menu closes
  const krUtil::Finally end([&] { m_menuOpen = false; });
  m_renderer->ShowMenu(m_menu);
  return true;
}

// The pointers are kept and read at each draw, so a later change of an option takes effect by
// itself, and the options must outlive their use here.
void TrackMenu::SetShowParams(bool* tooltips, bool*, bool* cursorLabels) {
  m_showTooltips = tooltips;
  m_showCursorLabels = cursorLabels;
}

void TrackMenu::SetViewportSize(int width, int height) {
  m_viewportWidth = width;
  m_viewportHeight = height;
  RequestUpdateIfVisible();
}

// Both maps are moved, so switching between them does not shift the menu.
void TrackMenu::SetLocation(int x, int y) {
  for (PixelIcon2D* map : {m_primaryMap.get(), m_alternateMap.get()})
    if (map) map->SetPosition(Vector2(x, y));
  PlaceRegions();
  RequestUpdateIfVisible();
}

void TrackMenu::PlaceRegions() {
  if (!GetRegionMap()) return;
  const Vector2 center = GetRegionMap()->GetPosition();
  ForEachRegion([&](Region& region) {
    if (region.icon) region.icon->SetPosition(center);
    if (region.overlayIcon) region.overlayIcon->SetPosition(center);
    if (region.labelTexture) region.labelTexture->SetPosition(center);
  });
}

void TrackMenu::SetSize(int width, int height) {
  m_size = Vector2(width, height);
  // Keeps maps loaded later from replacing this size with their own.
  keepSize = true;
  setSize(GetRegionMap(), m_size);
  ForEachRegion([&](Region& region) {
    setSize(region.icon.get(), m_size);
    setSize(region.overlayIcon.get(), m_size);
    // Labels of ordinary regions get twice the menu's size: SetSize(100, 100) makes them 200 by
    // 200, but the disabled region's label 100 by 100.
    setSize(region.labelTexture, &region == &m_disabledRegion ? m_size : m_size * 2);
  });
  RequestUpdateIfVisible();
}

void TrackMenu::SetOpacity(float opacity) {
  m_opacity = opacity;
  ApplyOpacity();
  RequestUpdateIfVisible();
}

// Pictures take the opacity as it is, lettering is capped. At 1 the disabled lettering gets 0.5;
// at 1.5 ordinary lettering gets 1 and the disabled 0.7 instead of 0.75.
void TrackMenu::ApplyOpacity() {
  for (Region& region : m_regions) setOpacity(region, m_opacity, std::min(m_opacity, 1.0f));
  setOpacity(m_disabledRegion, m_opacity, std::min(m_opacity / 2, kMostDisabledOpacity));
}

// The icon stays the caller's and must live as long as it is set here. Its texture is held only
// while the menu is active and draws a single icon; in other cases the handle is emptied.
void TrackMenu::SetSingleIconForDraw(ResourceIcon2D* icon) {
  m_singleIcon = icon;
  m_singleIconTexture = m_active && m_useSingleIcon && icon
                            ? TextureHandle(m_renderer, icon->GetTextureResourceID())
                            : TextureHandle();
  RequestUpdate();
}

// Showing is refused while the left button is down, hiding is not. Showing also activates the
// menu, but hiding leaves it active, so that a region's listener can go on working with the menu
// out of sight.
void TrackMenu::SetVisible(bool visible) {
  if (visible == m_visible || (visible && m_leftButtonDown)) return;
  m_visible = visible;
  RequestUpdate();
  if (!visible) return;
  SetActive(true);
  if (m_renderer && m_enabled) m_renderer->SetCursorID(visibleCursor);
}

void TrackMenu::SetEnabled(bool enabled) {
  if (enabled == m_enabled) return;
  m_enabled = enabled;
  if (UpdateActiveRegion()) RequestUpdateIfVisible();
}

void TrackMenu::SetActive(bool active) {
  // A visible menu counts as active whatever is asked, so SetActive(false) does nothing until it
  // is hidden. Past this test the wanted state differs from the present one, and a flip reaches
  // it.
  if ((active || m_visible) == m_active) return;
  m_active = !m_active;
  m_active ? Activate() : Deactivate();
  // Takes or releases the single icon's texture to match the new state.
  if (m_singleIcon) SetSingleIconForDraw(m_singleIcon);
}

// The handles stored here keep the textures and texts held until Deactivate clears them; the
// region itself gets only plain pointers to the texts.
void TrackMenu::HoldResources(Region& region) {
  if (region.listener) region.listener->OnTrackMenuActivate(true);
  for (const ResourceIcon2D* icon : {region.icon.get(), region.overlayIcon.get()})
    if (icon) m_heldTextures.emplace_back(m_renderer, icon->GetTextureResourceID());
  const auto hold = [&](StringID text) { return m_heldTexts.emplace_back(m_renderer, text).Get(); };
  region.labelTexture = hold(region.labelId);
  region.tooltipTexture = hold(region.tooltipId);
  region.cursorLabelTexture = hold(region.cursorLabelId);
}

void TrackMenu::Activate() {
  ForEachRegion([&](Region& region) { HoldResources(region); });
  ApplyOpacity();  // the labels are new
}

// Each listener is aborted before it is told to give its resources back, as ending its work may
// still need them. The regions drop their text pointers before the handles behind them are
// cleared.
void TrackMenu::Deactivate() {
  m_leftButtonDown = m_ignoreMouseMovement = m_suspendUpdateActiveRegion = false;
  ForEachRegion([](Region& region) {
    if (region.listener) {
      region.listener->Abort();
      region.listener->OnTrackMenuActivate(false);
    }
    forgetTexts(region);
  });
  m_heldTextures.clear();
  m_heldTexts.clear();
  // The active region is a copy that ForEachRegion does not reach, so its icons and texts are
  // dropped separately.
  m_activeRegion.icon = m_activeRegion.overlayIcon = nullptr;
  forgetTexts(m_activeRegion);
}

// A viewport without a size counts as one pixel, so the wrap is never given an extent of zero.
Vector2 TrackMenu::Wrapped(int x, int y) const {
  return Vector2(wrapIntoViewport(x, std::max(m_viewportWidth, 1)),
                 wrapIntoViewport(y, std::max(m_viewportHeight, 1)));
}

// The box is given as centre and half-extent: 800 by 600 yields (400, 300) for both. The renderer
// and the orbitor must be set, and the caller has to test the pass before drawing.
RenderPass TrackMenu::BeginOverlay() const {
  const Vector2 half = Vector2(m_viewportWidth, m_viewportHeight) * 0.5;
  return {
      *m_renderer, {half, half}, m_orbitor->GetCameraParameters(), Renderer::RenderMode::Overlay};
}

void TrackMenu::Draw() {
  // Starts the tooltip clock at the first draw rather than when the menu is made.
  if (m_tooltipTimer.startTime == 0) m_tooltipTimer.Start();
  if (!m_orbitor || !m_renderer) return;
  // Has to precede the drawing, which relies on the active region being up to date.
  Update();
  DrawTrackMenu();
}

void TrackMenu::DrawTrackMenu() {
  if (!HasViewport()) return;
  // The pass ends with this statement, so a listener can begin an overlay of its own in OnDraw
  // below.
  if (const RenderPass pass = BeginOverlay()) m_visible ? DrawMenu() : DrawCursorLabel();
  if (m_enabled && !m_menuOpen)
    m_renderer->SetCursorID(m_visible ? visibleCursor : m_activeRegion.cursorId);
  if (const auto listener = m_activeRegion.listener) listener->OnDraw();
}

void TrackMenu::DrawMenu() {
  // Normally the picture, overlay and label are drawn in that order, each over the last; a single
  // icon replaces all three.
  const Region& region = m_activeRegion;
  if (m_useSingleIcon) {
    if (m_singleIcon) m_renderer->RenderResourceIcon2D(m_singleIcon);
  } else {
    if (region.icon) m_renderer->RenderResourceIcon2D(region.icon.get());
    if (region.overlayIcon) m_renderer->RenderResourceIcon2D(region.overlayIcon.get());
    if (region.labelTexture) m_renderer->RenderDynamicIcon2D(region.labelTexture);
  }
  DynamicIcon2D* tooltip = region.tooltipTexture;
  if (!isOn(m_showTooltips) || !region.icon || !tooltip || !tooltip->flag) return;
  // Distance from the menu's centre down to the tooltip's. With heights of 200 and 21 it is 100 +
  // 10 + 16 = 126.
  const double drop = std::floor(region.icon->GetHeight() / 2) +
                      std::floor(tooltip->GetHeight() / 2) + kTooltipGapPixels;
  tooltip->SetPosition(region.icon->GetPosition() - Vector2(0, drop));
  tooltip->SetOpacity(region.icon->GetOpacity());
  m_renderer->RenderDynamicIcon2D(tooltip);
}

// Drawn in place of the menu while that is hidden. With wrapCursor the label follows the mouse
// position wrapped into the viewport, so it stays in view when the mouse runs past an edge.
void TrackMenu::DrawCursorLabel() {
  DynamicIcon2D* label = m_activeRegion.cursorLabelTexture;
  if (!label || !isOn(m_showCursorLabels)) return;
  const Vector2 mouse = m_activeRegion.wrapCursor ? Wrapped(m_mouseX, m_mouseY) : GetMouseCoords();
  label->SetPosition(mouse - Vector2(0, kCursorLabelDropPixels));
  m_renderer->RenderDynamicIcon2D(label);
}

}  // namespace Orbitor
