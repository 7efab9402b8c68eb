/*
 * Fills the navigation bar with the viewer's buttons and, except for the four space mouse modes,
 * registers a tool under the same tag as each button. The constructor adds the tools,
 * OnPopulateApplicationItems builds the buttons, and OnItemsPopulated then settles which of them
 * show. Presses are only noted in members, for the owner to read later. getParameters merges the
 * host's choices with what was changed directly on the cube or the manager, so the parameters keep
 * up only when it is called.
 */
#include "viewing/adapter/OrbitorNavBarObserver.h"

#include "krInput/Input.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/tools/RectZoomTool.h"
#include "viewing/orbitor/tools/dragTools.h"
#include "viewing/orbitor/tools/pickTools.h"

namespace krViewing {

using namespace Orbitor;

namespace {

// The pictures of the items; viewing/hud/TextureNames.cpp has their files.
constexpr TextureID kOrbitPicture{163}, kConstrainedOrbitPicture{164}, kPanPicture{165},
    kZoomPicture{166}, kZoomWindowPicture{167}, kFitSelectedPicture{168}, kFitAllPicture{169},
    k2DModePicture{179}, kCenterPicture{180}, kFlyModePicture{181}, kObjectModePicture{182},
    kWalkModePicture{183}, kLookPicture{186}, kPreviousViewPicture{187};

ToolbarItem button(int tag, TextureID picture, const char16_t* tooltip) {
  constexpr int kIconSide = 24, kFlyoutBand = 10;
  ToolbarItem item;
  item.SetSize(NavigationBar::APPLICATION_ITEM_WIDTH, NavigationBar::APPLICATION_ITEM_HEIGHT);
  item.SetFlyoutIconSize(kFlyoutBand);
  item.SetIcon(picture, kIconSide, kIconSide);
  item.SetTag(tag);
  item.tooltip = tooltip;
  return item;
}

// A button that opens a list of choices and shows the first of them.
ToolbarItem flyout(std::initializer_list<ToolbarItem> choices) {
  // The list must not be empty. The button starts as a copy of the first choice, tag included, so
  // the zoom flyout carries kZoomTag, and that choice still appears in its list.
  ToolbarItem item = *choices.begin();
  item.SetType(ToolbarItem::FlyoutButton);
  for (const ToolbarItem& choice : choices) item.GetFlyoutItems().Append(choice);
  return item;
}

ToolbarItem excluded(ToolbarItem item) {
  item.SetExcluded(true);
  return item;
}

}  // namespace

OrbitorNavBarObserver::OrbitorNavBarObserver(NavigationBar* bar, ViewManager* manager,
                                             LumivistSpaceMouse* spaceMouse)
    : NavigationBarObserver(bar), m_manager(manager), m_spaceMouse(spaceMouse) {
  constexpr int kClickTolerance = 4;  // pixels
  constexpr StringID kCenterLabel{39};
  auto zoom = std::make_unique<ZoomTool>();
  zoom->SetMouseDragDeadZone(kClickTolerance);
  auto turntable = std::make_unique<OrbitTool>();
  turntable->SetConstrained(true);

  manager->AddTool(kPanTag, std::make_unique<PanTool>());
  manager->AddTool(kZoomTag, std::move(zoom));
  // Each tag needs an object of its own, because AddTool is handed a unique_ptr; the flyout's
  // entry and the separate button can't share one tool.
  for (const int tag : {kZoomWindowTag, kZoomWindowButtonTag})
    manager->AddTool(tag, std::make_unique<RectZoomTool>());
  for (const int tag :
       {kFitSelectedTag, kFitAllTag, kFitAllButtonTag, kFitSelectedButtonTag, kPreviousViewTag})
    manager->AddTool(tag, std::make_unique<DummyTool>());
  manager->AddTool(kOrbitTag, std::make_unique<OrbitTool>());
  manager->AddTool(kConstrainedOrbitTag, std::move(turntable));
  manager->AddTool(kLookTag, std::make_unique<LookTool>());
  // The same condition guards the last flyout in OnPopulateApplicationItems, so the center button
  // and its tool come together.
  if (spaceMouse)
    manager->AddTool(kCenterTag, std::make_unique<CenterTool>(nullptr, nullptr, kCenterLabel));
}

OrbitorNavBarParameters& OrbitorNavBarObserver::getParameters() {
  // A choice that still equals the value last seen counts as untouched and follows the current
  // one; a differing choice is the host's and stays. With 0 seen and 2 chosen by the host, a cube
  // still at 0 leaves the 2 alone. Once the cube is at 2 as well, seen becomes 2 and later moves
  // of the cube are followed again.
  const auto follow = [](auto& choice, auto& seen, auto now) {
    if (choice == seen) choice = now;
    seen = now;
  };
  const GyroboxParameters& cube = m_manager->GetGyrobox()->GetParameters();
  follow(m_parameters.placement, m_seen.placement, cube.location);
  follow(m_parameters.linkedToGyrobox, m_seen.linkedToGyrobox,
         m_manager->IsNavigationBarLinkedToGyrobox());
  return m_parameters;
}

void OrbitorNavBarObserver::OnPopulateApplicationItems(ToolbarItem::List& items) {
  items.Append(button(kPanTag, kPanPicture, u"Pan"));
  items.Append(flyout({button(kZoomTag, kZoomPicture, u"Zoom"),
                       button(kFitAllTag, kFitAllPicture, u"Zoom (Fit all)"),
                       button(kFitSelectedTag, kFitSelectedPicture, u"Zoom (Selected)"),
                       button(kZoomWindowTag, kZoomWindowPicture, u"Zoom (Window)")}));
  items.Append(
      flyout({button(kOrbitTag, kOrbitPicture, u"Orbit"),
              button(kConstrainedOrbitTag, kConstrainedOrbitPicture, u"Orbit (Constrained)")}));
  items.Append(button(kLookTag, kLookPicture, u"Look"));
  // These four start excluded; OnItemsPopulated then shows each one whose tag the host hasn't put
  // in excludedTags.
  items.Append(excluded(button(kFitAllButtonTag, kFitAllPicture, u"Zoom (Fit All)")));
  items.Append(excluded(button(kFitSelectedButtonTag, kFitSelectedPicture, u"Zoom (Selected)")));
  items.Append(excluded(button(kZoomWindowButtonTag, kZoomWindowPicture, u"Zoom (Window)")));
  items.Append(excluded(button(kPreviousViewTag, kPreviousViewPicture, u"Previous View")));
  if (m_spaceMouse)
    items.Append(flyout({button(kObjectModeTag, kObjectModePicture, u"Object Mode"),
                         button(kWalkModeTag, kWalkModePicture, u"Walk Mode"),
                         button(kFlyModeTag, kFlyModePicture, u"Fly Mode"),
                         button(k2DModeTag, k2DModePicture, u"2D Mode"),
                         button(kCenterTag, kCenterPicture, u"Center")}));
}

void OrbitorNavBarObserver::OnItemsPopulated() {
  using enum NavigationBar::Tag;
  // Indexed by the helmdial's wheel number, so the order has to match Helmdial::WheelType. A
  // number of 7 or more leaves the flyout's choice as it is, and so does a negative one, which
  // becomes huge as unsigned.
  constexpr int kWheelTags[] = {
      ViewObjectTag,     TourBuildingTag,     FullNavigationTag,    TwoDTag,
      MiniViewObjectTag, MiniTourBuildingTag, MiniFullNavigationTag};
  NavigationBar& bar = *GetNavigationBar();
  if (!m_manager->GetStoryboard()) bar.SetItemEnabled(PlayreelTag, false);
  if (const Helmdial* helmdial = m_manager->GetHelmdial())
    if (const unsigned wheel = helmdial->GetActiveWheel(); wheel < std::size(kWheelTags))
      bar.ChooseFlyoutItem(kWheelTags[wheel]);
  // Sets the flag both ways, so a tag taken out of excludedTags brings its item back at the next
  // call. Only the tags listed here react to the set.
  for (const int tag : std::initializer_list<int>{
           GyroboxTag, FullNavigationTag, PlayreelTag, kOrbitTag, kPanTag, kZoomTag, kLookTag,
           kFitAllButtonTag, kFitSelectedButtonTag, kZoomWindowButtonTag, kPreviousViewTag})
    bar.SetItemExcluded(tag, m_parameters.excludedTags.contains(tag));
}

bool OrbitorNavBarObserver::OnItemContextMenu(int tag, int, int) {
  // Stays until the next context menu, unlike the flyout tag, which takeFlyoutTag resets to 0.
  m_contextMenuTag = tag;
  return false;
}

bool OrbitorNavBarObserver::OnItemFlyoutPressed(int& tag, int, int) {
  m_flyoutTag = tag;
  return false;
}

void OrbitorNavBarObserver::OnPositionChanged(bool) {
  if (GetNavigationBar()->IsVisible())
    krInput::MessageEvent::send("NAVIGATION_BAR_SHOW_HIDE", "(True,)", true);
}

}  // namespace krViewing
