#include "viewing/orbitor/bar/NavigationBar.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using testing::ElementsAre;
using enum NavigationBar::Tag;

constexpr int kPan = 20, kOrbit = 21;

// An application with two tools, of which the clicked one becomes the selected one.
class NavigationBarTest : public testing::Test, public NavigationBarObserver {
 protected:
  NavigationBarTest() : NavigationBarObserver(nullptr) {
    bar.SetOrbitor(&host);
    bar.SetRenderer(&renderer);
    bar.AddObserver(this);
    bar.SetGyroboxIsVisible(true);
    bar.SetLocation(NavigationBar::Right, {});
    bar.Create();
    bar.SetViewportSize(1000, 800);
  }
  ~NavigationBarTest() override {
    bar.Destroy();
    EXPECT_TRUE(renderer.loaded.empty());
  }

  void OnPopulateApplicationItems(ToolbarItem::List& items) override {
    for (int tag : {kPan, kOrbit}) {
      ToolbarItem item;
      item.SetTag(tag);
      item.SetSize(28, 28);
      item.SetIcon(TextureID{143 + tag}, 24, 24);
      items.Append(item);
    }
  }
  void OnItemClicked(int tag) override {
    clicks.push_back(tag);
    for (int tool : {kPan, kOrbit}) bar.SetItemSelected(tool, tool == tag);
  }
  bool OnItemFlyoutPressed(int& tag, int, int) override { return (tag = choice) != 0; }
  int OnMoreControlsPressed(int, int) override { return choice; }
  bool OnItemContextMenu(int tag, int, int) override { return (menuTag = tag) != 0; }
  void OnMoreControlsVisibilityChanged(bool visible) override { moreControls.push_back(visible); }
  void OnPositionChanged(bool dragged) override { drags += dragged; }
  bool OnCustomizePressed(int, int) override { return false; }
  void OnItemsPopulated() override {}

  const ToolbarItem& Item(int tag) {
    return *std::ranges::find(bar.GetToolbar()->GetItems(), tag, &ToolbarItem::GetTag);
  }
  Box2 Panel() { return ChangingInTimeBox2(bar.GetToolbar()->GetToolbarBounds()); }
  void Frames(int count) {
    for (int i = 0; i < count; ++i) {
      host.clock.Advance(0.05);
      renderer.drawn = {};
      bar.Draw();
    }
  }
  void Drag(const Vector2 from, const Vector2 to) {
    bar.OnMouseMove(from.x, from.y);
    EXPECT_TRUE(bar.OnLeftMouseDown(from.x, from.y));
    bar.OnMouseMove(to.x, to.y);
    EXPECT_TRUE(bar.OnLeftMouseUp(to.x, to.y));
    Frames(1);
  }
  void Click(int tag) { Drag(Item(tag).GetBounds().center, Item(tag).GetBounds().center); }

  TestHost host;
  TestRenderer renderer;
  NavigationBar bar;
  std::vector<int> clicks;
  std::vector<bool> moreControls;
  int choice = 0, menuTag = 0, drags = 0;
};

TEST_F(NavigationBarTest, ItMovesAlongItsEdgeWhenItIsTold) {
  const double before = Panel().center.y;
  bar.SetLocation(NavigationBar::Right, {0, -60});
  Frames(20);
  EXPECT_NEAR(Panel().center.y, before - 60, 1);
  bar.SetLocation(NavigationBar::Right, {0, -2000});  // as it was in a larger window
  Frames(20);
  EXPECT_NEAR(Panel().Min().y, 0, 1);
}

TEST_F(NavigationBarTest, ClicksSwitchTools) {
  Click(kPan);
  Click(kOrbit);
  Drag(Item(kPan).GetBounds().center, {500, 400});
  EXPECT_THAT(clicks, ElementsAre(kPan, kOrbit)) << "a release elsewhere is no click";
  EXPECT_EQ(Item(kOrbit).GetState(), ToolbarItem::Selected);
  EXPECT_EQ(Item(kPan).GetState(), ToolbarItem::Normal);

  for (int tag : {int(CustomizeTag), kPan}) {
    const Vector2 at = Item(tag).GetBounds().center;
    EXPECT_TRUE(bar.OnRightMouseDown(at.x, at.y));
    EXPECT_EQ(menuTag, tag == kPan ? kPan : 0);
  }
}

TEST_F(NavigationBarTest, TheWheelChooserShowsTheWheelChosenLast) {
  choice = TwoDTag;
  const Vector2 arrow = Item(FullNavigationTag).GetFlyoutIconBounds().center;
  bar.OnLeftMouseDown(arrow.x, arrow.y);
  bar.OnLeftMouseUp(0, 0);
  EXPECT_THAT(clicks, ElementsAre(TwoDTag));
  EXPECT_EQ(Item(TwoDTag).GetIcon().GetTextureResourceID(), TextureID{161});

  bar.SetActiveHelmdial(Helmdial::TOUR_BUILDING);
  EXPECT_TRUE(bar.IsItemSelected(TourBuildingTag));
  bar.SetActiveHelmdial(Helmdial::NO_WHEEL);
  EXPECT_TRUE(bar.IsFlyoutItemChosen(TourBuildingTag) && !bar.IsItemSelected(TourBuildingTag));
  bar.SetItemEnabled(TwoDTag, false);
  EXPECT_FALSE(bar.IsItemEnabled(FullNavigationTag));
}

TEST_F(NavigationBarTest, CellsLieInARowAndThoseWithoutRoomAreHidden) {
  // Close 10, customize 10, chooser 38, three buttons, two separators, the frame and two gaps.
  EXPECT_EQ(Panel().halfSize * 2, Vector2(36, 10 + 10 + 38 + 3 * 28 + 2 * 4 + 8 + 10));
  EXPECT_EQ(Panel().center, Vector2(982, 400));
  double top = Panel().Max().y - 4 - 15;
  for (int tag : {6, 44, kPan, kOrbit, 45, 13}) {
    EXPECT_EQ(Item(tag).GetBounds().Max().y, top) << tag;
    top = Item(tag).GetBounds().Min().y;
  }
  EXPECT_EQ(top, Panel().Min().y + 4 + 15);

  bar.SetViewportSize(1000, 120);
  EXPECT_LE(Panel().halfSize.y, 60);
  EXPECT_TRUE(bar.IsItemHidden(kOrbit) && bar.IsItemHidden(CustomizeTag) &&
              !bar.IsItemHidden(kPan));
  choice = kOrbit;
  Click(MoreControlsTag);
  EXPECT_TRUE(clicks.size() > 0 && clicks[0] == kOrbit);
  bar.SetViewportSize(1000, 800);
  EXPECT_THAT(moreControls, ElementsAre(true, false));

  bar.SetItemExcluded(kPan, true);
  EXPECT_FALSE(bar.IsItemExcluded(FirstSeparatorTag));
  bar.SetItemExcluded(kOrbit, true);
  EXPECT_TRUE(bar.IsItemExcluded(FirstSeparatorTag) && bar.IsItemExcluded(SecondSeparatorTag));
  Frames(10);
  EXPECT_EQ(Panel().halfSize.y * 2, 168 - 2 * 28 - 2 * 4);
}

TEST_F(NavigationBarTest, TheCellsFollowAGlideThatPassesWithinOneFrame) {
  bar.SetItemExcluded(kPan, true);
  bar.GetToolbar()->Refresh();
  host.clock.Advance(1);
  Frames(2);
  EXPECT_EQ(Item(FullNavigationTag).GetBounds().Max().y, Panel().Max().y - 4 - 15);
}

TEST_F(NavigationBarTest, ItIsDroppedAtTheNearestEdgeAndKeepsClearOfCubeAndRibbon) {
  const Box2 cube({940, 740}, {60, 60});
  bar.GetToolbar()->SetGyroboxBounds(cube);
  bar.GetToolbar()->SetRibbonSize(300, 100);
  const struct {
    Vector2 to;
    NavigationBar::Location edge;
    Vector2 corner;  // upper left; -1: anywhere
  } drops[] = {{{500, 100}, NavigationBar::Bottom, {-1, 36}},
               {{20, 400}, NavigationBar::Left, {0, -1}},
               {{200, 790}, NavigationBar::Top, {-1, 700}},
               {{700, 790}, NavigationBar::Top, {-1, 800}},
               {{990, 500}, NavigationBar::Right, {964, -1}},
               {{990, 790}, NavigationBar::Right, {964, 680}}};
  for (const auto& drop : drops) {
    Drag(Item(GripTag).GetBounds().center, drop.to);
    Frames(20);
    EXPECT_EQ(bar.GetLocation(), drop.edge);
    const Vector2 corner(Panel().Min().x, Panel().Max().y);
    for (int axis : {0, 1})
      EXPECT_TRUE(drop.corner[axis] < 0 || corner[axis] == drop.corner[axis])
          << drop.to.x << ", " << drop.to.y << ": " << corner[axis];
    for (const ToolbarItem& item : bar.GetToolbar()->GetItems())
      EXPECT_TRUE(!item.IsShown() || Panel().IsPointInside(item.GetBounds().center));
  }
  EXPECT_EQ(drags, 6);
}

TEST_F(NavigationBarTest, ItFadesWithDistanceAndWhenHidden) {
  // The half breadth is 18, so the fade runs from 36 to 180 pixels.
  for (const auto& [distance, opacity] : {std::pair{36, 1.0}, {108, 0.65}, {180, 0.3}}) {
    bar.OnMouseMove(964 - distance, 400);
    Frames(1);
    EXPECT_NEAR(renderer.drawn.resourceIcons.at(0).GetOpacity(), opacity, 1e-6);
  }
  bar.SetVisible(false);
  Frames(6);
  EXPECT_NEAR(renderer.drawn.resourceIcons.at(0).GetOpacity(), 0.15, 0.04);
  Frames(8);
  EXPECT_TRUE(renderer.drawn.geometry.empty());
  EXPECT_FALSE(bar.OnLeftMouseDown(982, 400));
}

}  // namespace
}  // namespace Orbitor
