#pragma once

#include <memory>
#include <vector>

#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/hud/handles.h"
#include "viewing/orbitor/hud/icons.h"
#include "viewing/orbitor/wheel/RegionListener.h"

namespace Orbitor {

// A round menu that the pointer drags along. The colour of a region map under the pointer tells
// which region is active; that region's picture is drawn and its listener gets the input. While a
// listener works it hides the menu, which then keeps its place relative to the pointer.
//
// The camera operations and the renderer are borrowed; the renderer must stay while the menu is
// active. Positions are viewport pixels with y running up. All on the thread of the view.
class TrackMenu {
 public:
  // Copies share the listener and the pictures.
  struct Region {
    Vector3 color{};  // in the region map
    std::shared_ptr<RegionListener> listener{};
    std::shared_ptr<ResourceIcon2D> icon{};         // the whole menu with this region lit
    std::shared_ptr<ResourceIcon2D> overlayIcon{};  // the lettering
    StringID labelId = StringID::None;              // on the menu
    StringID tooltipId = StringID::None;            // below it
    StringID cursorLabelId = StringID::None;        // below the pointer while the menu is hidden
    // The icons of these texts, which the menu holds while it is active.
    DynamicIcon2D* labelTexture = nullptr;
    DynamicIcon2D* tooltipTexture = nullptr;
    DynamicIcon2D* cursorLabelTexture = nullptr;
    CursorID cursorId = CursorID::Arrow;  // while the menu is hidden
    bool sticky = false;  // on the first region: all stay active a little beyond their edges
    bool enabled = true;  // of several enabled ones with one colour the last is hit
    bool wrapCursor = true;
    int id = -1;  // for the owner
  };

  CursorID visibleCursor = CursorID::Arrow;
  bool keepSize = true;  // otherwise a region map brings its own

  TrackMenu() = default;
  TrackMenu(const TrackMenu&) = delete;
  void operator=(const TrackMenu&) = delete;
  virtual ~TrackMenu() = default;

  virtual void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  virtual void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  Renderer* GetRenderer() const { return m_renderer; }
  virtual bool Create() { return true; }
  // Closes the menu and drops its regions; the maps stay.
  virtual bool Destroy();

  // False when the renderer has no such picture.
  virtual bool SetRegionMap(TextureID texture);
  virtual bool SetAlternateRegionMap(TextureID texture);
  virtual void UseAlternateRegionMap(bool alternate) { m_useAlternateMap = alternate; }
  virtual PixelIcon2D* GetRegionMap() {
    return (m_useAlternateMap ? m_alternateMap : m_primaryMap).get();
  }
  // False without a region map.
  virtual bool AddRegion(Region region);
  // Active while the menu is disabled, and where the map has its colour.
  virtual bool SetDisabledRegion(Region region);
  // Null beyond the last.
  virtual Region* GetRegion(unsigned index) {
    return index < m_regions.size() ? &m_regions[index] : nullptr;
  }
  // A copy, which a listener may change while it has suspended its update.
  virtual Region* GetActiveRegion() { return &m_activeRegion; }
  virtual void SetActiveRegion(Region region) { m_activeRegion = std::move(region); }

  // The host's menu.
  virtual bool SetMenu(MenuID menu);
  virtual bool OpenMenu();
  // The owner's switches; null counts as on. Messages are the listeners' affair.
  void SetShowParams(bool* tooltips, bool* messages, bool* cursorLabels);

  virtual void SetViewportSize(int width, int height);
  int GetViewportWidth() const { return m_viewportWidth; }
  int GetViewportHeight() const { return m_viewportHeight; }
  // The place of the menu's centre.
  virtual void SetLocation(int x, int y);
  virtual void SetSize(int width, int height);
  virtual void SetOpacity(float opacity);

  // Showing activates the menu, and is ignored during a press.
  void SetVisible(bool visible);
  bool GetVisible() const { return m_visible; }
  // An active menu holds its pictures and texts. Only a hidden one can be deactivated; that aborts
  // what its listeners are doing.
  void SetActive(bool active);
  bool GetActive() const { return m_active; }
  void SetEnabled(bool enabled);
  bool GetEnabled() const { return m_enabled; }
  // A locked menu doesn't follow the pointer.
  void SetLocked(bool locked) { m_locked = locked; }
  bool GetLocked() const { return m_locked; }
  void SetIgnoreMouseMovement(bool ignore) { m_ignoreMouseMovement = ignore; }
  bool GetIgnoreMouseMovement() const { return m_ignoreMouseMovement; }
  void SetSuspendUpdateActiveRegion(bool suspend) { m_suspendUpdateActiveRegion = suspend; }
  bool GetSuspendUpdateActiveRegion() const { return m_suspendUpdateActiveRegion; }
  // One borrowed picture is drawn in place of the regions'.
  void SetUseSingleIconForDraw(bool use) { m_useSingleIcon = use; }
  void SetSingleIconForDraw(ResourceIcon2D* icon);

  virtual void Draw();
  virtual void OnMouseMove(int x, int y);
  virtual void OnLeftMouseDown(int x, int y);
  virtual void OnLeftMouseUp(int x, int y);
  virtual void OnKeyDown(KeyID key) { OnKey(key, true); }
  virtual void OnKeyUp(KeyID key) { OnKey(key, false); }
  // For the owner's timer. True when the tooltip has come or gone.
  bool UpdateTooltip() { return UpdateTimer(); }
  bool IsTooltipPending() const;  // it has yet to come or to go

  bool IsLeftButtonDown() const { return m_leftButtonDown; }
  // Shift and Ctrl.
  bool IsModifierADown() const { return m_modifierADown; }
  bool IsModifierBDown() const { return m_modifierBDown; }
  Vector2 GetMouseCoords() const { return Vector2(m_mouseX, m_mouseY); }
  // The press that a listener gets now began on another region.
  bool IsHandingOverPress() const { return m_handingOverPress; }

  // A position of a pointer that has run over the edges, brought back into the viewport.
  Vector2 Wrapped(int x, int y) const;
  // The overlay over the menu's viewport. Needs the camera operations and the renderer.
  RenderPass BeginOverlay() const;

 protected:
  virtual void DrawTrackMenu();
  virtual void Update();
  // These three answer whether the picture has changed.
  bool UpdatePosition();
  bool UpdateActiveRegion();
  bool UpdateTimer();
  // Where the line from `point` to the centre of the region map meets the map.
  Vector2 GetClosestPoint(const Vector2& point);

 private:
  bool LoadMap(std::unique_ptr<PixelIcon2D>& map, TextureID texture);
  template <class Visit>
  void ForEachRegion(Visit visit);
  void Adopt(Region& region);
  void HoldResources(Region& region);
  void Activate();
  void Deactivate();
  void PlaceRegions();
  void ApplyOpacity();

  void OnKey(KeyID key, bool down);
  void NoteDragOffset();
  bool IsNearColor(const Vector3& color);
  const Region* FindRegion(const Vector3& color) const;
  void HandOver(RegionListener* previous);

  void DrawMenu();
  void DrawCursorLabel();
  bool HasViewport() const { return m_viewportWidth > 0 && m_viewportHeight > 0; }
  void RequestUpdate() const;
  void RequestUpdateIfVisible() const;

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  std::unique_ptr<PixelIcon2D> m_primaryMap, m_alternateMap;
  bool m_useAlternateMap = false;
  std::vector<Region> m_regions;
  Region m_activeRegion, m_disabledRegion;
  std::vector<TextureHandle> m_heldTextures;
  std::vector<TextHandle> m_heldTexts;
  bool m_useSingleIcon = false;
  ResourceIcon2D* m_singleIcon = nullptr;
  TextureHandle m_singleIconTexture;
  MenuID m_menu = MenuID::None;
  bool m_menuOpen = false;

  int m_viewportWidth = 0, m_viewportHeight = 0;
  Vector2 m_size{128, 128};
  float m_opacity = 1;
  bool m_visible = false, m_active = false, m_enabled = true, m_locked = false;
  bool m_ignoreMouseMovement = false, m_suspendUpdateActiveRegion = false;
  const bool* m_showTooltips = nullptr;
  const bool* m_showCursorLabels = nullptr;
  Timer m_tooltipTimer;  // how long the pointer has rested on the region

  int m_mouseX = 0, m_mouseY = 0;
  Vector2 m_dragOffset;  // from the pointer to the centre, at the last press
  bool m_leftButtonDown = false, m_handingOverPress = false;
  bool m_modifierADown = false, m_modifierBDown = false;
};

}  // namespace Orbitor
