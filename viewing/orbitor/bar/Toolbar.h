#pragma once

#include <array>
#include <atomic>
#include <optional>
#include <vector>

#include "viewing/orbitor/bar/ToolbarItem.h"
#include "viewing/orbitor/common/ObserverSet.h"
#include "viewing/orbitor/cube/GyroboxParameters.h"
#include "viewing/orbitor/timing/ChangingInTimeBox2.h"

namespace Orbitor {

class CameraOperations;
class Toolbar;

struct ColorRGBA {
  double red = 0, green = 0, blue = 0, alpha = 0;
};

// The items are copies, so an observer may change the toolbar's list. One that answers true has
// handled the event, and no further observer hears of it.
class ToolbarObserver {
 public:
  virtual ~ToolbarObserver() = default;
  virtual void OnItemClicked(const ToolbarItem& item) = 0;
  virtual bool OnItemMouseDown(const ToolbarItem& item) = 0;
  virtual void OnItemMouseEnter(const ToolbarItem& item) = 0;
  virtual void OnItemMouseExit(const ToolbarItem& item) = 0;
  // When it is handled, the button takes over the item's tag, icon, tooltip and data, unless
  // ChooseFlyoutItem has changed it meanwhile, and counts as clicked. A release of the mouse over
  // it is another click.
  virtual bool OnItemFlyoutOpened(ToolbarItem& item) = 0;
  virtual bool OnItemContextMenu(const ToolbarItem& item) = 0;
  virtual void OnItemVisibilityChanged(const ToolbarItem& item) = 0;
  virtual void OnPositionChanged() = 0;
  virtual void OnToolbarDragged() = 0;

 protected:
  explicit ToolbarObserver(Toolbar* toolbar) : m_toolbar(toolbar) {}
  Toolbar* GetToolbar() const { return m_toolbar; }

 private:
  Toolbar* m_toolbar;
};

// A row or a column of buttons over the 3D view. It docks at an edge or in a corner, keeps clear of
// the cube and of the host's ribbon in the top left corner, hides the items that don't fit, fades
// while the pointer is away, and can be dragged by its grip to another edge.
//
// Positions are viewport pixels with y running up. The camera operations, the renderer and the
// observers are borrowed; call Destroy while they live. All on the viewer's thread.
class Toolbar {
 public:
  enum Position : int { Left, Top, Right, Bottom, TopLeft, TopRight, BottomRight, BottomLeft };
  enum Orientation : int { Vertical, Horizontal };

  static constexpr ColorRGBA DEFAULT_BACKGROUND_COLOR{225 / 255.0, 225 / 255.0, 225 / 255.0, 0.65};
  static constexpr ColorRGBA DEFAULT_BORDER_COLOR{0, 0, 0, 0.5};
  static constexpr ColorRGBA DEFAULT_HIGHLIGHT_COLOR{1, 1, 1, 0.25};
  static constexpr ColorRGBA DEFAULT_MOUSEOVER_COLOR{0.71f, 0.84f, 0.95f, 1};
  static constexpr ColorRGBA DEFAULT_MOUSEDOWN_COLOR{184 / 255.0, 214 / 255.0, 242 / 255.0, 1};
  static constexpr ColorRGBA DEFAULT_OUTLINE_COLOR{1 / 255.0, 96 / 255.0, 191 / 255.0, 1};
  static constexpr ColorRGBA DEFAULT_SELECTED_COLOR{185 / 255.0, 215 / 255.0, 243 / 255.0, 1};
  static constexpr ColorRGBA DEFAULT_GRIP_COLOR{187 / 255.0, 187 / 255.0, 187 / 255.0, 1};
  static constexpr ColorRGBA DEFAULT_SEPARATOR_COLOR{0, 0, 0, 0.2};
  static constexpr double DEFAULT_FADE_DISTANCE_FACTOR = 2;
  static constexpr double DEFAULT_FADE_STEP_VALUE = 0.01;

  Toolbar() = default;
  Toolbar(const Toolbar&) = delete;
  void operator=(const Toolbar&) = delete;
  virtual ~Toolbar() = default;

  void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  Renderer* GetRenderer() const { return m_renderer; }
  bool AddObserver(ToolbarObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(ToolbarObserver* observer) { m_observers.Remove(observer); }

  // Call it after changing the list or its items directly.
  virtual void ApplyItemChanges();
  // Take and give back the textures; false without a renderer, and when not created.
  virtual bool Create();
  virtual bool Destroy();
  // Lays the toolbar out at once.
  virtual void Refresh();
  virtual void Draw();
  // True when the event was the toolbar's.
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnLeftMouseDown(int x, int y);
  virtual bool OnLeftMouseUp(int x, int y);
  virtual bool OnRightMouseDown(int x, int y);
  virtual bool OnRightMouseUp(int x, int y);

  // Looks. They show at the next refresh.
  void SetBackgroundColor(const ColorRGBA& color) { m_colors.background = color; }
  void SetBorderColor(const ColorRGBA& color) { m_colors.border = color; }
  void SetHighlightColor(const ColorRGBA& color) { m_colors.highlight = color; }
  void SetGripColor(const ColorRGBA& color) { m_colors.grip = color; }
  void SetMouseOverColor(const ColorRGBA& color) { m_colors.mouseOver = color; }
  void SetMouseDownColor(const ColorRGBA& color) { m_colors.mouseDown = color; }
  void SetOutlineColor(const ColorRGBA& color) { m_colors.outline = color; }
  void SetSelectedColor(const ColorRGBA& color) { m_colors.selected = color; }
  void SetSeparatorColor(const ColorRGBA& color) { m_colors.separator = color; }
  void SetInactiveOpacity(float opacity) { m_inactiveOpacity = opacity; }
  float GetInactiveOpacity() const { return m_inactiveOpacity; }
  void SetActiveOpacity(float opacity) { m_activeOpacity = opacity; }
  float GetActiveOpacity() const { return m_activeOpacity; }
  void SetBorderWidth(int width) { m_borderWidth = width; }
  int GetBorderWidth() const { return m_borderWidth; }
  void SetHighlightWidth(int width) { m_highlightWidth = width; }
  int GetHighlightWidth() const { return m_highlightWidth; }
  void SetPadding(int padding) { m_padding = padding; }
  int GetPadding() const { return m_padding; }
  void SetFlyoutIcon(TextureID texture, int width, int height);
  void SetGripHandleIcon(Orientation orientation, TextureID texture, int width, int height);
  void SetMoreControlsIcon(Orientation orientation, TextureID texture, int width, int height);
  void SetCornerIcons(TextureID topLeft, TextureID topRight, TextureID bottomLeft,
                      TextureID bottomRight, int width, int height);
  // The corners on the side of the grip.
  void SetCornerHighlightedIcons(TextureID topLeft, TextureID topRight, TextureID bottomLeft,
                                 TextureID bottomRight, int width, int height);

  // Placement. Top and Bottom make it horizontal, the other positions vertical.
  void SetPosition(Position position);
  Position GetPosition() const { return m_position; }
  void SetOrientation(Orientation orientation);
  Orientation GetOrientation() const { return m_orientation; }
  // Inwards from the corner.
  void SetCornerOffset(const Vector2& offset) { m_cornerOffset = offset; }
  const Vector2& GetCornerOffset() const { return m_cornerOffset; }
  // The offset counts from the middle of the edge.
  void SetEdgeOffset(const Vector2& offset) { m_edgeOffset = offset; }
  const Vector2& GetEdgeOffset() const { return m_edgeOffset; }
  // Makes a toolbar in a corner one at the left or right edge, in the same place; false when it is
  // in no corner.
  bool ConvertToEdgePosition();
  void SetViewportSize(int width, int height);
  void SetRibbonSize(int width, int height);
  // Negative: no limit.
  void SetSizeLimits(int width, int height);
  void SetGyroboxBounds(Box2 bounds) { m_gyroboxBounds = bounds; }
  void SetGyroboxLocation(GyroboxParameters::Location location) { m_gyroboxLocation = location; }

  void SetVisible(bool visible);
  bool IsVisible() const { return m_visible; }
  void SetDisabled(bool disabled);
  bool IsDisabled() const { return m_disabled; }
  void SetWantAnimation(bool want) { m_wantAnimation = want; }
  bool GetWantAnimation() const { return m_wantAnimation; }

  // For all toolbars. One is opaque within this many of its half breadths; above 0.
  static double GetFadeDistanceFactor() { return sFadeDistanceFactor; }
  static void SetFadeDistanceFactor(double factor);
  // The change of opacity that is not worth a frame; 0 to 1.
  static double GetFadeStepValue() { return sFadeStepValue; }
  static void SetFadeStepValue(double step);

  // Items. The tag of a flyout item stands for its button. A setter answers whether it changed
  // anything.
  ToolbarItem::List& GetItems() { return m_items; }
  const ToolbarItem::List& GetItems() const { return m_items; }
  bool SetItemEnabled(int tag, bool enabled);
  bool IsItemEnabled(int tag) const;
  bool SetItemExcluded(int tag, bool excluded);
  bool IsItemExcluded(int tag) const;
  bool IsItemHidden(int tag) const;
  // Selecting a flyout item also chooses it; only the chosen one counts as selected.
  bool SetItemSelected(int tag, bool selected);
  bool IsItemSelected(int tag) const;
  // The flyout's button then shows that item and carries its tag.
  bool ChooseFlyoutItem(int tag);
  bool IsFlyoutItemChosen(int tag) const;

  // The pointer
  bool IsMouseInBounds() const { return m_mouseInBounds; }
  bool IsMouseInRegion() const { return m_mouseInRegion; }
  bool IsMouseDownOnGripHandle() const { return m_dragging; }
  bool IsMouseDownOnItem() const { return m_pressedItem.has_value(); }
  bool IsPointInBounds(int x, int y) const { return m_bounds.IsPointInside(Vector2(x, y)); }
  const std::u16string& GetTooltip() const;
  // 0 without a tooltip.
  int GetCurrentTooltipItemTag() const;

  const ChangingInTimeBox2& GetToolbarBounds() const { return m_bounds; }
  // A little larger.
  const ChangingInTimeBox2& GetToolbarRegion() const { return m_region; }

 protected:
  // Seconds
  static constexpr double POSITION_ANIMATION_TIME = 0.2;
  static constexpr double SIZE_ANIMATION_TIME = 0.2;
  static constexpr double OPACITY_ANIMATION_TIME = 0.5;

  // They tell the observers.
  virtual void OnItemClicked(const ToolbarItem& item);
  virtual void OnItemMouseDown(const ToolbarItem& item);
  virtual void OnItemMouseEnter(const ToolbarItem& item);
  virtual void OnItemMouseExit(const ToolbarItem& item);
  virtual void OnItemFlyoutOpened(ToolbarItem& item);
  virtual void OnItemContextMenu(const ToolbarItem& item);
  virtual void OnItemVisibilityChanged(const ToolbarItem& item);
  virtual void OnPositionChanged();
  virtual void OnToolbarDragged();

  // Has the next Draw begin with a Refresh.
  void PostRefresh();

 private:
  using Index = std::optional<std::size_t>;
  struct Colors {
    ColorRGBA background = DEFAULT_BACKGROUND_COLOR, border = DEFAULT_BORDER_COLOR;
    ColorRGBA highlight = DEFAULT_HIGHLIGHT_COLOR, outline = DEFAULT_OUTLINE_COLOR;
    ColorRGBA mouseOver = DEFAULT_MOUSEOVER_COLOR, mouseDown = DEFAULT_MOUSEDOWN_COLOR;
    ColorRGBA selected = DEFAULT_SELECTED_COLOR, grip = DEFAULT_GRIP_COLOR;
    ColorRGBA separator = DEFAULT_SEPARATOR_COLOR;
  };
  struct Corners {
    ResourceIcon2D topLeft{TextureID::None}, topRight{TextureID::None};
    ResourceIcon2D bottomLeft{TextureID::None}, bottomRight{TextureID::None};
    void Set(const std::array<TextureID, 4>& textures, int width, int height);
  };
  struct OrientedIcon {
    ResourceIcon2D horizontal{TextureID::None}, vertical{TextureID::None};
    ResourceIcon2D& For(Orientation way) { return way == Horizontal ? horizontal : vertical; }
  };
  // An animation of the toolbar's centre or of its size.
  struct Glide {
    bool wanted = false;  // for the next change
    bool inProgress = false;
  };
  struct Measure;

  // Toolbar.cpp
  bool UpdateTextures(bool release);
  void RequestUpdate();
  bool IsVertical() const { return m_orientation != Horizontal; }
  const ToolbarItem* FindItem(int tag) const;
  ToolbarItem* FindItem(int tag);
  const ToolbarItem* ItemAt(Index index) const;

  // ToolbarLayout.cpp
  void RecalculateLayout();
  Measure MeasureItems();
  void HideWhatDoesNotFit(Measure& measure);
  void PlacePanel(const Vector2& size);
  void PlaceItems(const Measure& measure);
  int Inset() const;
  int GetAvailableHeight(int width) const;
  int GetAvailableWidth() const;
  int GyroboxWidth() const { return 2 * int(m_gyroboxBounds.halfSize.x); }
  int GyroboxHeight() const { return 2 * int(m_gyroboxBounds.halfSize.y); }
  bool IsGyroboxLeft() const;
  bool IsGyroboxAtBottomEdge() const { return m_gyroboxBounds.Min().y < kEpsilon; }
  void ConstrainToViewport();
  bool IsUnderRibbon(double halfWidth) const;
  void AdjustToGyrobox(Vector2& lowest, Vector2& highest);

  // ToolbarAnimation.cpp
  void SetBoundsCenter(const Vector2& center);
  void SetBoundsExtent(const Vector2& halfSize);
  bool IsNavigating() const;
  bool UpdateOpacity();
  double GetOpacityFromMousePosition();
  void DrawAnimations();
  bool DrawGlide(Glide& glide);

  // ToolbarInput.cpp
  void Update();
  void UpdateWithHoverEvents();
  bool UpdateItemState(std::size_t index);
  Position NearestEdge();
  void Drop();

  // ToolbarDraw.cpp
  void DrawPanel();
  void DrawBackground(const Box2& bounds, const ToolbarItem* closeButton);
  void DrawBorders(const Box2& bounds, const ToolbarItem* closeButton);
  void DrawItem(const ToolbarItem& item);
  void DrawItemFill(const ToolbarItem& item);
  void DrawItemPicture(const ToolbarItem& item);
  void DrawIcon(ResourceIcon2D icon, const Vector2& center, double opacity = 1);
  void DrawBox(const Box2& box, const ColorRGBA& color, Renderer::RenderState state);
  void DrawLine(const Vector2& from, const Vector2& to, const ColorRGBA& color, float width = 1);
  Renderer::MaterialParams MaterialOf(const ColorRGBA& color, Renderer::RenderState state) const;

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  ObserverSet<ToolbarObserver> m_observers;
  ToolbarItem::List m_items;
  std::vector<TextureID> m_usedTextures;
  bool m_created = false, m_visible = false, m_disabled = false, m_refreshPosted = false;

  ResourceIcon2D m_flyoutIcon{TextureID::None};
  OrientedIcon m_gripHandleIcon, m_moreControlsIcon;
  Corners m_corners, m_highlightedCorners;
  Colors m_colors;
  float m_inactiveOpacity = 0.3f, m_activeOpacity = 1;
  int m_borderWidth = 2, m_highlightWidth = 1, m_padding = 2;

  Position m_position = Right;
  Orientation m_orientation = Vertical;
  Vector2 m_cornerOffset, m_edgeOffset;
  Vector2 m_viewport, m_ribbon, m_sizeLimits{-1, -1};  // whole pixels
  Box2 m_gyroboxBounds;
  GyroboxParameters::Location m_gyroboxLocation = GyroboxParameters::TopRight;

  ChangingInTimeBox2 m_bounds, m_region;
  ChangingInTimeValueChain m_opacity = 1.0;
  double m_frameOpacity = 1;  // as it was when the present frame began
  bool m_wantAnimation = false, m_opacityAnimationInProgress = false;
  Glide m_positionGlide, m_sizeGlide;

  Vector2 m_mouse, m_press, m_dragStartEdgeOffset;
  bool m_mouseInBounds = false, m_mouseInRegion = false;
  bool m_leftButtonDown = false, m_dragging = false;
  Index m_pressedItem, m_hoverItem;

  // Each viewer may have a thread of its own.
  static std::atomic<double> sFadeDistanceFactor;
  static std::atomic<double> sFadeStepValue;
};

}  // namespace Orbitor
