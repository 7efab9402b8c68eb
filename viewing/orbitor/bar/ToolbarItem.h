#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {

// An icon for a toolbar.
ResourceIcon2D makeToolbarIcon(TextureID texture, int width, int height);

// One cell of a Toolbar, as a value. Its owner fills it in, appends it to the toolbar's list and
// from then on names it by its tag. The setters only store; the toolbar writes the bounds, the
// hidden flag and the state.
class ToolbarItem {
 public:
  // A toolbar has at most one of each of the four from CloseButton to MoreControls.
  enum Type : int {
    Button = 0,
    FlyoutButton = 1,  // with an arrow that offers its flyout items
    CloseButton = 3,
    CustomizeButton = 4,
    GripHandle = 5,
    MoreControls = 6,  // shown while items are hidden for lack of room
    Separator = 7,
  };
  enum State : int {
    Disabled,
    Normal,
    Selected,
    MouseOver,  // also: pressed, and then left by the pointer
    MouseOverFlyout,
    MouseDown,
    MouseDownFlyout,
  };

  // An index past the end throws std::out_of_range in GetAt, appends in InsertAt and does nothing
  // in RemoveAt.
  class List {
   public:
    std::size_t GetCount() const;
    bool IsEmpty() const;
    ToolbarItem& GetAt(std::size_t index);
    const ToolbarItem& GetAt(std::size_t index) const;
    void Append(const ToolbarItem& item);
    void InsertAt(std::size_t index, const ToolbarItem& item);
    void RemoveAt(std::size_t index);
    void RemoveAll();

    ToolbarItem* begin() { return m_items.data(); }
    ToolbarItem* end();
    const ToolbarItem* begin() const { return m_items.data(); }
    const ToolbarItem* end() const;

   private:
    std::vector<ToolbarItem> m_items;
  };

  std::u16string tooltip;

  // The size of the cell, in pixels.
  void SetSize(int width, int height) {
    m_width = width;
    m_height = height;
  }
  int GetWidth() const { return m_width; }
  int GetHeight() const { return m_height; }
  void SetIcon(TextureID texture, int width, int height) {
    m_icon = makeToolbarIcon(texture, width, height);
  }
  void SetIcon(const ResourceIcon2D& icon) { m_icon = icon; }
  ResourceIcon2D& GetIcon() { return m_icon; }
  const ResourceIcon2D& GetIcon() const { return m_icon; }
  // The length that the band of the arrow adds to a FlyoutButton.
  void SetFlyoutIconSize(int size) { m_flyoutIconSize = size; }
  int GetFlyoutIconSize() const { return m_flyoutIconSize; }

  void SetEnabled(bool enabled) { m_enabled = enabled; }
  bool IsEnabled() const { return m_enabled; }
  void SetSelected(bool selected) { m_selected = selected; }
  bool IsSelected() const { return m_selected; }
  // Taken out by the owner.
  void SetExcluded(bool excluded) { m_excluded = excluded; }
  bool IsExcluded() const { return m_excluded; }
  // Dropped by the layout.
  void SetHidden(bool hidden) { m_hidden = hidden; }
  bool IsHidden() const { return m_hidden; }
  bool IsShown() const { return !m_excluded && !m_hidden; }

  void SetType(Type type) { m_type = type; }
  Type GetType() const { return m_type; }
  void SetState(State state) { m_state = state; }
  State GetState() const { return m_state; }
  void SetTag(int tag) { m_tag = tag; }
  int GetTag() const { return m_tag; }
  const std::u16string& GetTooltip() const { return tooltip; }
  // The owner's; never read by the toolbar.
  void SetData(void* data) { m_data = data; }
  void* GetData() const { return m_data; }

  List& GetFlyoutItems() { return m_flyoutItems; }
  const List& GetFlyoutItems() const { return m_flyoutItems; }
  bool HasFlyoutItems() const { return !m_flyoutItems.IsEmpty(); }
  // Null when there is none with the tag.
  const ToolbarItem* FindFlyoutItem(int tag) const;
  // Takes over the other's tag, icon, tooltip and data.
  void StandFor(const ToolbarItem& other);

  // Viewport pixels, y up. The last two divide the cell of a FlyoutButton.
  void SetBounds(const Box2& bounds) { m_bounds = bounds; }
  const Box2& GetBounds() const { return m_bounds; }
  void SetFlyoutIconBounds(const Box2& bounds) { m_flyoutIconBounds = bounds; }
  const Box2& GetFlyoutIconBounds() const { return m_flyoutIconBounds; }
  void SetNonFlyoutIconBounds(const Box2& bounds) { m_nonFlyoutIconBounds = bounds; }
  const Box2& GetNonFlyoutIconBounds() const { return m_nonFlyoutIconBounds; }

 private:
  int m_width = 0, m_height = 0, m_flyoutIconSize = 0;
  ResourceIcon2D m_icon{TextureID::None};
  bool m_enabled = true, m_selected = false, m_excluded = false, m_hidden = false;
  Type m_type = Button;
  State m_state = Normal;
  int m_tag = 0;
  void* m_data = nullptr;
  Box2 m_bounds, m_flyoutIconBounds, m_nonFlyoutIconBounds;
  List m_flyoutItems;
};

}  // namespace Orbitor
