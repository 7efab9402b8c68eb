// What the wedges of the seven wheels do and say. Where they lie stands in wheelShapes.h.
#include <algorithm>

#include "viewing/orbitor/wheel/Helmdial.h"
#include "viewing/orbitor/wheel/RewindRegionListener.h"
#include "viewing/orbitor/wheel/operationListeners.h"
#include "viewing/orbitor/wheel/toolListeners.h"
#include "viewing/orbitor/wheel/wheelShapes.h"

namespace Orbitor {
namespace {

using Region = TrackMenu::Region;
using enum Helmdial::RegionId;

// An int and not a StringID, so that it can stand among the plain numbers of a Wedge.
constexpr int kNone = int(StringID::None);
constexpr StringID kCenterLabel{39}, kPivotLabel = StringID::PivotLabel;
constexpr StringID kZoomInLimit{29}, kZoomOutLimit{30}, kFreeOrbitMessage{35};
// The tooltips that mention Shift.
constexpr int kZoomOrWindowTooltip = 11, kLookOrLookAtTooltip = 12;

// A wedge by its picture and its texts, as numbers of TextureID and StringID.
struct Wedge {
  // Also the key by which Add finds the colour of the wedge in the shape of the wheel.
  int picture;
  int tooltip;
  int label = kNone;  // on the small wheels
};

// Adds the regions to one wheel. Their order is that of kAlternates below.
class WheelBuilder {
 public:
  WheelBuilder(Helmdial& helmdial, TrackMenu& menu, Helmdial::WheelType type, int hostMenu)
      : m_helmdial(helmdial), m_menu(menu), m_shape(kWheelShapes[type]) {
    HelmdialParameters& p = helmdial.GetParameters();
    // The wheels other than the basic two get pointers to the switches, not their values, so a
    // change in the parameters needs no UpdateSettings to reach them.
    if (!Helmdial::IsBasicWheel(type))
      menu.SetShowParams(&p.showTooltips, &p.showMessages, &p.showCursorLabels);
    menu.SetRegionMap(m_shape.regionMap);
    menu.SetMenu(MenuID{hostMenu});
    menu.SetDisabledRegion(Idle(m_shape.disabled));
    if (Helmdial::IsLargeWheel(type)) return;
    Region hold = Idle(m_shape.disabled);  // never hit: it only makes the narrow wedges sticky
    hold.sticky = true;
    hold.enabled = false;
    // This takes number 0 on a small wheel, so its wedges count from 1, which the numbers in
    // kAlternates allow for.
    menu.AddRegion(hold);
  }

  void AddButtons(const Wedge& close, const Wedge& menu) {
    Add<CloseRegionListener>(close, {.id = Close});
    Add<MenuRegionListener>(menu, {.id = Menu});
  }
  void AddRewind(const Wedge& wedge) {
    Add<RewindRegionListener>(wedge, {.cursorId = CursorID::Hidden, .id = Rewind});
  }
  void AddForward(const Wedge& wedge) {
    Add<ForwardRegionListener>(wedge, {.cursorId = CursorID::Hidden, .id = Forward});
  }
  void AddUpDown(const Wedge& wedge) {
    Add<HeightRegionListener>(wedge, {.cursorId = CursorID::Hidden, .id = UpDown});
  }
  void AddCenter(const Wedge& wedge, StringID pivotLabel) {
    // The pivot label is passed in because it differs: InitViewObjectWheel gives kCenterLabel, the
    // full navigation wheels kPivotLabel.
    Add<CenterRegionListener>(
        wedge, {.cursorLabelId = StringID{47}, .wrapCursor = false, .id = Center}, pivotLabel);
  }
  void AddPan(const Wedge& wedge) {
    Add<PanRegionListener>(wedge,
                           {.cursorLabelId = StringID{51}, .cursorId = CursorID::Pan, .id = Pan});
  }
  void AddPlainLook(const Wedge& wedge) { Add<LookRegionListener>(wedge, LookRegion()); }
  void AddLook(Wedge wedge) {
    // The setting is read once, when the wheel is built; changing it later leaves the tooltip as
    // it is. The wedge comes by value so that its tooltip can be replaced.
    if (m_helmdial.GetParameters().lookAtWithModifier) wedge.tooltip = kLookOrLookAtTooltip;
    Add<LookMoveRegionListener>(wedge, LookRegion(), true);
  }

  // Adds a single region. The wheel that uses it has no entry in kAlternates, so Shift and Ctrl
  // swap nothing there.
  void AddUprightOrbit(const Wedge& wedge) {
    Add<OrbitRegionListener>(wedge, OrbitRegion(), kPivotLabel, StringID::None, true);
  }
  // Three regions: Orbit, and its alternates for the pivot and the roll.
  void AddOrbit(const Wedge& wedge) {
    // The order is fixed: kAlternates expects the pivot region one place and the roll region two
    // places after Orbit.
    Add<OrbitRegionListener>(wedge, OrbitRegion(), kPivotLabel, kFreeOrbitMessage, false);
    // The alternates have the picture and so the colour of Orbit; the enabled flag decides which
    // of the three is in use. They also share its id, so observers hear of Orbit whichever is
    // pressed.
    Add<PivotPickRegionListener>(
        wedge, {.cursorLabelId = StringID{50}, .enabled = false, .wrapCursor = false, .id = Orbit});
    Add<RollRegionListener>(wedge, {.cursorId = CursorID::Hidden, .enabled = false, .id = Orbit});
  }
  // Two regions: Walk, and its alternate for the height.
  void AddWalk(const Wedge& wedge) {
    Add<WalkRegionListener>(wedge, {.cursorId = CursorID::Walk, .id = Walk});
    // Reports itself as Walk, unlike the height wedge that AddUpDown makes, since it lies under
    // the Walk wedge.
    Add<HeightRegionListener>(wedge, {.cursorId = CursorID::Hidden, .enabled = false, .id = Walk});
  }

  void AddConstrainedZoom(const Wedge& wedge) {
    Add<ZoomRegionListener>(wedge, ZoomRegion(true), kCenterLabel, kZoomInLimit, kZoomOutLimit,
                            true, false);
  }
  void AddFreeZoom(const Wedge& wedge, StringID pivotLabel, bool enabled = true) {
    Add<ZoomRegionListener>(wedge, ZoomRegion(enabled), pivotLabel, StringID::None, StringID::None,
                            false, true);
  }
  // Two regions: a spare that only a host can enable, and the one in use.
  void AddZoom(Wedge wedge, bool constrainedSpare) {
    // The spare comes first and is disabled. It still takes up a number, which every region added
    // after it has to count.
    if (constrainedSpare)
      Add<ZoomRegionListener>(wedge, ZoomRegion(false), kPivotLabel, kZoomInLimit, kZoomOutLimit,
                              true, true);
    else
      AddFreeZoom(wedge, kPivotLabel, false);
    // Changed after the spare has been added, which thus keeps the tooltip from the table.
    if (m_helmdial.GetParameters().windowZoomWithModifier) wedge.tooltip = kZoomOrWindowTooltip;
    AddFreeZoom(wedge, kPivotLabel);
  }

 private:
  static Region LookRegion() {
    return {.cursorLabelId = StringID{49}, .cursorId = CursorID::Look, .id = Look};
  }
  static Region OrbitRegion() {
    return {.cursorLabelId = StringID{50}, .cursorId = CursorID::Orbit, .id = Orbit};
  }
  static Region ZoomRegion(bool enabled) {
    return {
        .cursorLabelId = StringID{55}, .cursorId = CursorID::Zoom, .enabled = enabled, .id = Zoom};
  }

  void GivePictures(Region& region, TextureID picture) const {
    region.icon = std::make_shared<ResourceIcon2D>(picture);
    // The words are one picture for the whole wheel, and a wheel may have none.
    if (m_shape.words != TextureID::None)
      region.overlayIcon = std::make_shared<ResourceIcon2D>(m_shape.words);
  }

  // A region that shows a picture but whose listener does nothing.
  Region Idle(TextureID picture) const {
    Region region{.listener = std::make_shared<NullRegionListener>(&m_menu)};
    GivePictures(region, picture);
    return region;
  }

  template <class Listener, class... Arguments>
  void Add(const Wedge& wedge, Region region, Arguments... arguments) {
    const TextureID picture{wedge.picture};
    // The result of the search is used untested, so the picture has to stand in the entry of this
    // wheel in kWheelShapes. Regions that share a picture get the same colour.
    region.color = std::ranges::find(m_shape.wedges, picture, &WedgeShape::picture)->color;
    // The further arguments go to the listener after the menu and the dial, in the order in which
    // the Add methods give them.
    region.listener = std::make_shared<Listener>(&m_menu, &m_helmdial, arguments...);
    region.labelId = StringID{wedge.label};
    region.tooltipId = StringID{wedge.tooltip};
    GivePictures(region, picture);
    m_menu.AddRegion(std::move(region));
  }

  Helmdial& m_helmdial;
  TrackMenu& m_menu;
  const WheelShape& m_shape;
};

// The numbers in braces are the picture, the tooltip and, on small wheels, the label. {19, 21} is
// picture 19 with tooltip 21 and no label.
void InitViewObjectWheel(WheelBuilder& wheel) {
  wheel.AddButtons({19, 21}, {20, 22});
  wheel.AddRewind({21, 25});
  wheel.AddCenter({22, 20}, kCenterLabel);
  wheel.AddUprightOrbit({23, 23});
  wheel.AddConstrainedZoom({24, 26});
}

void InitTourBuildingWheel(WheelBuilder& wheel) {
  wheel.AddButtons({28, 13}, {29, 16});
  wheel.AddRewind({30, 17});
  wheel.AddForward({31, 14});
  wheel.AddPlainLook({32, 15});
  wheel.AddUpDown({33, 18});
}

// Counted from 0, Orbit and its alternates are 3, 4 and 5, the two zooms 6 and 7, Pan 8, Look 9,
// Walk and its alternate 10 and 11. A region put in before these shifts the numbers in
// kAlternates.
void InitFullNavigationWheel(WheelBuilder& wheel) {
  wheel.AddButtons({37, 1}, {38, 4});
  wheel.AddRewind({39, 7});
  wheel.AddOrbit({40, 5});
  wheel.AddZoom({41, 10}, false);
  wheel.AddPan({42, 6});
  wheel.AddLook({43, 3});
  wheel.AddWalk({44, 9});
  wheel.AddUpDown({45, 8});
  wheel.AddCenter({46, 0}, kPivotLabel);
}

void Init2DHelmdial(WheelBuilder& wheel) {
  wheel.AddButtons({75, 1}, {76, 4});
  wheel.AddRewind({73, 7});
  // One zoom region without a spare, and like Pan below it without a tooltip.
  wheel.AddFreeZoom({74, kNone}, kCenterLabel);
  wheel.AddPan({72, kNone});
}

// Small wheels have no Close or Menu wedge. With the idle region at 0, Rewind is 1 and Orbit with
// its alternates 2, 3 and 4.
void InitMiniViewObjectWheel(WheelBuilder& wheel) {
  wheel.AddRewind({49, 25, 64});
  wheel.AddOrbit({50, 23, 62});
  wheel.AddZoom({51, 26, 66}, true);
  wheel.AddPan({52, 24, 63});
}

void InitMiniTourBuildingWheel(WheelBuilder& wheel) {
  wheel.AddWalk({55, 19, 65});
  wheel.AddLook({57, 15, 61});
  wheel.AddUpDown({56, 18, 60});
  wheel.AddRewind({58, 17, 64});
}

// Here the zoom pair is 5 and 6 and Pan 7, which puts Walk at 8 and its alternate at 9.
void InitMiniFullNavigationWheel(WheelBuilder& wheel) {
  wheel.AddRewind({61, 7, 64});
  wheel.AddOrbit({62, 5, 62});
  wheel.AddZoom({63, 10, 66}, false);
  wheel.AddPan({64, 6, 63});
  wheel.AddWalk({66, 9, 65});
  wheel.AddLook({67, 3, 61});
  wheel.AddUpDown({68, 8, 60});
  wheel.AddCenter({65, 0, 58}, kPivotLabel);
}

// In the order of Helmdial::WheelType.
constexpr struct {
  // InitRegions indexes the table by wheel type, so a new type needs its entry at the same place.
  void (*addWedges)(WheelBuilder&);
  int hostMenu;
} kLayouts[] = {{InitViewObjectWheel, 1},        {InitTourBuildingWheel, 0},
                {InitFullNavigationWheel, 2},    {Init2DHelmdial, 3},
                {InitMiniViewObjectWheel, 2},    {InitMiniTourBuildingWheel, 2},
                {InitMiniFullNavigationWheel, 2}};

// While the key is down the one region stands in for the other.
constexpr struct {
  Helmdial::WheelType wheel;
  KeyID key;
  // Numbers of regions in the order in which the functions above add them.
  unsigned plain, alternate;
  // Marks the swaps that keepSceneUpright forbids.
  bool isRoll = false;
} kAlternates[] = {{Helmdial::FULL_NAVIGATION, KeyID::Ctrl, 3, 4},
                   {Helmdial::FULL_NAVIGATION, KeyID::Shift, 3, 5, true},
                   {Helmdial::FULL_NAVIGATION, KeyID::Shift, 10, 11},
                   {Helmdial::MINI_VIEW_OBJECT, KeyID::Ctrl, 2, 3},
                   {Helmdial::MINI_VIEW_OBJECT, KeyID::Shift, 2, 4, true},
                   {Helmdial::MINI_TOUR_BUILDING, KeyID::Shift, 1, 2},
                   {Helmdial::MINI_FULL_NAVIGATION, KeyID::Ctrl, 2, 3},
                   {Helmdial::MINI_FULL_NAVIGATION, KeyID::Shift, 2, 4, true},
                   {Helmdial::MINI_FULL_NAVIGATION, KeyID::Shift, 8, 9}};

}  // namespace

bool Helmdial::InitRegions(WheelType type) {
  // A type without a layout is no failure; it just gets no wedges.
  if (unsigned(type) >= kWheelCount) return true;
  WheelBuilder builder(*this, m_wheels[type], type, kLayouts[type].hostMenu);
  kLayouts[type].addWedges(builder);
  return true;
}

void Helmdial::SwapAlternates(KeyID key, bool down) {
  // Goes through all wheels, hidden ones included, so that a wheel opened with the key held has
  // the right regions enabled.
  for (const auto& swap : kAlternates) {
    // The setting is asked when the key goes down but not when it comes up, so turning it on while
    // Shift is held cannot leave the roll region enabled.
    if (swap.key != key || (down && swap.isRoll && m_parameters.keepSceneUpright)) continue;
    TrackMenu& wheel = m_wheels[swap.wheel];
    // A wheel whose region map is lacking has no regions, and GetRegion then gives null.
    if (Region* plain = wheel.GetRegion(swap.plain)) plain->enabled = !down;
    if (Region* alternate = wheel.GetRegion(swap.alternate)) alternate->enabled = down;
  }
}

}  // namespace Orbitor
