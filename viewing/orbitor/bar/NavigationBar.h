#pragma once

#include <memory>

#include "viewing/orbitor/bar/Toolbar.h"
#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {

class NavigationBar;

// The application's side of the bar. x and y are the lower right corner of the item, y running up:
// the place for a menu. An answer of true, or a tag other than 0, ends a notification.
class NavigationBarObserver {
 public:
  virtual ~NavigationBarObserver() = default;
  virtual void OnItemClicked(int tag) = 0;
  virtual bool OnItemContextMenu(int tag, int x, int y) = 0;
  // It replaces `tag` by that of the flyout item that the user chose.
  virtual bool OnItemFlyoutPressed(int& tag, int x, int y) = 0;
  virtual bool OnCustomizePressed(int x, int y) = 0;
  virtual void OnItemsPopulated() = 0;
  // The tag of the hidden item that the user chose.
  virtual int OnMoreControlsPressed(int x, int y) = 0;
  virtual void OnMoreControlsVisibilityChanged(bool visible) = 0;
  // It appends its own items.
  virtual void OnPopulateApplicationItems(ToolbarItem::List& items) = 0;
  virtual void OnPositionChanged(bool dragged) = 0;

 protected:
  explicit NavigationBarObserver(NavigationBar* bar) : m_bar(bar) {}
  NavigationBar* GetNavigationBar() const { return m_bar; }

 private:
  NavigationBar* m_bar;
};

// Hands the toolbar's events on to the bar.
class NavigationBarToolbarObserver : public ToolbarObserver {
 public:
  NavigationBarToolbarObserver(Toolbar* toolbar, NavigationBar* bar)
      : ToolbarObserver(toolbar), m_bar(bar) {}

  void OnItemClicked(const ToolbarItem& item) override;
  bool OnItemMouseDown(const ToolbarItem& item) override;
  void OnItemMouseEnter(const ToolbarItem&) override {}
  void OnItemMouseExit(const ToolbarItem&) override {}
  bool OnItemFlyoutOpened(ToolbarItem& item) override;
  bool OnItemContextMenu(const ToolbarItem& item) override;
  void OnItemVisibilityChanged(const ToolbarItem& item) override;
  void OnPositionChanged() override;
  void OnToolbarDragged() override;

 private:
  NavigationBar* m_bar;
};

// The strip of navigation buttons beside the cube or at an edge of the view: a Toolbar with the
// buttons for the cube, the wheels and the storyboard, and between them the application's tools.
// It only reports what was clicked; its observers act.
//
// It owns the toolbar from Create to Destroy; without one, calls do nothing and answer false, but
// location and visibility are kept for later. All else is borrowed. All on the viewer's thread.
class NavigationBar {
 public:
  enum Location : int { LinkedToGyrobox, Left, Top, Right, Bottom };
  // The application may use 14 to 43, and 46 and above.
  enum Tag : int {
    CloseTag = 1,
    CustomizeTag = 2,
    GripTag = 3,
    MoreControlsTag = 4,
    GyroboxTag = 5,
    FullNavigationTag = 6,
    MiniFullNavigationTag = 7,
    MiniViewObjectTag = 8,
    MiniTourBuildingTag = 9,
    ViewObjectTag = 10,
    TourBuildingTag = 11,
    TwoDTag = 12,
    PlayreelTag = 13,
    FirstSeparatorTag = 44,
    SecondSeparatorTag = 45,
  };
  static constexpr int COMMON_ITEM_WIDTH = 28, COMMON_ITEM_HEIGHT = 28;
  static constexpr int APPLICATION_ITEM_WIDTH = 28, APPLICATION_ITEM_HEIGHT = 28;

  NavigationBar() = default;
  NavigationBar(const NavigationBar&) = delete;
  void operator=(const NavigationBar&) = delete;
  virtual ~NavigationBar() = default;

  void SetOrbitor(CameraOperations* orbitor) { m_orbitor = orbitor; }
  CameraOperations* GetOrbitor() const { return m_orbitor; }
  void SetRenderer(Renderer* renderer) { m_renderer = renderer; }
  Renderer* GetRenderer() const { return m_renderer; }
  Toolbar* GetToolbar() const { return m_toolbar.get(); }
  bool AddObserver(NavigationBarObserver* observer) { return m_observers.Add(observer); }
  void RemoveObserver(NavigationBarObserver* observer) { m_observers.Remove(observer); }

  virtual void SetViewportSize(int width, int height);
  // The cube's button is there only while the cube is not.
  virtual void SetGyroboxIsVisible(bool visible);
  virtual void SetLinkedToGyrobox(bool link);
  bool IsLinkedToGyrobox() const { return m_location == LinkedToGyrobox; }
  virtual void SetActiveHelmdial(Helmdial::WheelType wheel);
  // The offset is from the middle of the edge. The getters follow the toolbar when it is dragged.
  void SetLocation(Location location, const Vector2& offset);
  Location GetLocation();
  const Vector2& GetLocationOffset();
  void SetVisible(bool visible);
  bool IsVisible() const { return m_toolbar ? m_toolbar->IsVisible() : m_visible; }

  // False when it is created already, or without camera operations or a renderer.
  virtual bool Create();
  virtual bool Destroy();

  // As in Toolbar
  virtual void Draw();
  virtual bool OnMouseMove(int x, int y);
  virtual bool OnLeftMouseDown(int x, int y);
  virtual bool OnLeftMouseUp(int x, int y);
  virtual bool OnRightMouseDown(int x, int y);
  virtual bool OnRightMouseUp(int x, int y);
  virtual bool ChooseFlyoutItem(int tag);
  virtual bool IsFlyoutItemChosen(int tag) const;
  virtual bool SetItemEnabled(int tag, bool enabled);
  virtual bool IsItemEnabled(int tag) const;
  // A separator goes with the group beside it.
  virtual bool SetItemExcluded(int tag, bool excluded);
  virtual bool IsItemExcluded(int tag) const;
  virtual bool SetItemSelected(int tag, bool selected);
  virtual bool IsItemSelected(int tag) const;
  bool IsItemHidden(int tag) const;
  bool IsMouseInBounds() const { return m_toolbar && m_toolbar->IsMouseInBounds(); }
  bool IsMouseInRegion() const { return m_toolbar && m_toolbar->IsMouseInRegion(); }
  bool IsMouseDownOnItem() const { return m_toolbar && m_toolbar->IsMouseDownOnItem(); }
  bool IsPointInBounds(int x, int y) const { return m_toolbar && m_toolbar->IsPointInBounds(x, y); }
  const std::u16string& GetTooltip() const;

 protected:
  friend class NavigationBarToolbarObserver;

  virtual std::unique_ptr<Toolbar> InstantiateToolbar() { return std::make_unique<Toolbar>(); }
  virtual void PopulateItems();
  virtual void PopulateApplicationItems() { OnPopulateApplicationItems(); }
  // They tell the observers.
  virtual void OnItemClicked(const ToolbarItem& item);
  virtual bool OnItemPressed(const ToolbarItem& item);
  virtual bool OnItemFlyoutPressed(ToolbarItem& item);
  virtual bool OnItemContextMenu(const ToolbarItem& item);
  virtual void OnItemVisibilityChanged(const ToolbarItem& item);
  virtual void OnItemsPopulated();
  virtual void OnPopulateApplicationItems();
  virtual void OnPositionChanged(bool dragged);

 private:
  void PlaceToolbar();
  void UpdateGrip();
  void UpdateSeparators();
  bool HasApplicationItems() const;

  CameraOperations* m_orbitor = nullptr;
  Renderer* m_renderer = nullptr;
  std::unique_ptr<Toolbar> m_toolbar;
  std::unique_ptr<NavigationBarToolbarObserver> m_toolbarObserver;
  ObserverSet<NavigationBarObserver> m_observers;
  Location m_location = LinkedToGyrobox;
  Vector2 m_locationOffset;
  bool m_visible = true;
  bool m_gyroboxVisible = false, m_gyroboxItemExcluded = false;
  Helmdial::WheelType m_activeWheel = Helmdial::NO_WHEEL;
};

}  // namespace Orbitor
