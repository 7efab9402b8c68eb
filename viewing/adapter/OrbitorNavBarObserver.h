#pragma once

#include <set>
#include <utility>

#include "viewing/orbitor/bar/NavigationBar.h"

namespace Orbitor {
class ViewManager;
}

namespace krViewing {

class LumivistSpaceMouse;

// The tags of the viewer's items in the bar, and the ids of their tools. Those of the bar's own
// items are Orbitor::NavigationBar::Tag.
enum NavBarTag : int {
  kOrbitTag = 15,
  kConstrainedOrbitTag = 16,
  kPanTag = 19,
  kZoomTag = 21,
  kFitAllTag = 27,
  kFitSelectedTag = 35,
  kZoomWindowTag = 37,
  kCenterTag = 38,  // to 42: only with a 3D mouse
  kObjectModeTag = 39,
  kWalkModeTag = 40,
  kFlyModeTag = 41,
  k2DModeTag = 42,
  kLookTag = 47,
  kFitAllButtonTag = 50,  // to 52: as in the flyout of the zoom, but buttons of their own
  kFitSelectedButtonTag = 51,
  kZoomWindowButtonTag = 52,
  kPreviousViewTag = 53,
};

// The user's choices for the bar.
struct OrbitorNavBarParameters {
  bool gyroboxEnabled = true;
  std::set<int> excludedTags;
  bool linkedToGyrobox = true;
  int placement = 0;  // an Orbitor::GyroboxParameters::Location
};

// Gives the view manager the viewer's tools and the bar their buttons, and notes what the user does
// there for the adapter to collect. The adapter owns it, and all that it points to.
class OrbitorNavBarObserver : public Orbitor::NavigationBarObserver {
 public:
  OrbitorNavBarObserver(Orbitor::NavigationBar* bar, Orbitor::ViewManager* manager,
                        LumivistSpaceMouse* spaceMouse);

  // The cube's corner and the link may also be set directly. The parameters follow, but for what
  // the host has changed in them and not applied yet.
  OrbitorNavBarParameters& getParameters();
  int takeClickedTag() { return std::exchange(m_clickedTag, 0); }
  int takeFlyoutTag() { return std::exchange(m_flyoutTag, 0); }
  int getContextMenuTag() const { return m_contextMenuTag; }

  void OnItemClicked(int tag) override { m_clickedTag = tag; }
  bool OnItemContextMenu(int tag, int, int) override;
  bool OnItemFlyoutPressed(int& tag, int, int) override;
  bool OnCustomizePressed(int, int) override { return false; }
  void OnItemsPopulated() override;  // applies the parameters
  int OnMoreControlsPressed(int, int) override { return 0; }
  void OnMoreControlsVisibilityChanged(bool) override {}
  void OnPopulateApplicationItems(Orbitor::ToolbarItem::List& items) override;
  // The host hears "NAVIGATION_BAR_SHOW_HIDE" when a visible bar has moved.
  void OnPositionChanged(bool) override;

 private:
  Orbitor::ViewManager* m_manager;
  LumivistSpaceMouse* m_spaceMouse;              // or null
  OrbitorNavBarParameters m_parameters, m_seen;  // `m_seen`: corner and link at the last look
  int m_clickedTag = 0, m_flyoutTag = 0, m_contextMenuTag = 0;
};

}  // namespace krViewing
