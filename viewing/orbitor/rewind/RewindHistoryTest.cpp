/*
 * Feeds cameras to the history and checks what it holds, tells its observers, blends and draws.
 * The fixture joins it to a host and a renderer made for tests. Record and Fill build up elements,
 * and Views reads them back as the z of each eye. SlideTo moves the bracket and returns the z of
 * the blended camera, so 3.5 is halfway between views 3 and 4; it also leaves that camera in the
 * host, where later steps take it up.
 */
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using testing::ElementsAre;

// Writes down the notifications about single elements, in their order; the others leave no line.
struct Log : RewindHistoryObserver {
  using RewindHistoryObserver::RewindHistoryObserver;
  void Note(const std::string& what, int index) { lines.push_back(what + std::to_string(index)); }
  void OnCurrentElementChanged(int index) override { Note("current ", index); }
  void OnElementAdded(int index, const CameraParameters&) override { Note("added ", index); }
  void OnElementUpdated(int index, const CameraParameters&) override { Note("updated ", index); }
  void OnElementRemoved(int index) override { Note("removed ", index); }
  void OnHistoryCleared() override {}
  void OnTimelineClosed() override {}
  void OnTimelineOpened() override {}
  void OnTimelineSlid(int, double) override {}
  std::vector<std::string> lines;
};

// Its views differ in their distance, and its thumbnails stand 68 pixels apart.
struct History : testing::Test {
  History() {
    history.SetOrbitor(&host);
    history.SetRenderer(&renderer);
    // The margin is two pitches, so the strip scrolls when the mouse is left of 136 or right of
    // 864.
    history.SetViewportSize(1000, 800);
    history.SetThumbnailSize(64);
    history.SetThumbnailGapSize(4);
  }
  ~History() override {
    history.ClearHistory();
    EXPECT_TRUE(renderer.icons.empty());
  }
  CameraParameters View(double z) const {
    CameraParameters camera = host.camera;
    camera.position.z = z;
    return camera;
  }
  void Record(const CameraParameters& from, const CameraParameters& to) {
    EXPECT_TRUE(history.BeginElementRecord(from) && history.EndElementRecord(to));
  }
  // The views from 1 to `count`.
  void Fill(int count) {
    // Each move begins where the last one ended, so only the first beginning adds an element.
    // Fill(1) records nothing.
    for (int z = 1; z < count; ++z) Record(View(z), View(z + 1));
  }
  std::vector<double> Views() const {
    std::vector<double> views;
    for (CameraParameters camera; history.GetElementCamera(views.size(), camera);)
      views.push_back(camera.position.z);
    return views;
  }
  double SlideTo(double x) {
    history.SlideTimeline({x, 0});
    EXPECT_TRUE(history.GetInterpolatedCamera(host.camera));
    return host.camera.position.z;
  }

  TestHost host;
  TestRenderer renderer;
  RewindHistory history;
};

TEST_F(History, KeepsMovesThatChangeTheViewAndShowTheScene) {
  CameraParameters leaning = View(5), away = View(5);
  // The lean runs along the view, so the picture is upright as before.
  leaning.up = {0, 2, 1};
  leaning.pivot = {1, 0, 0};
  leaning.target.z = -3;
  away.target.z = 10;
  Record(View(5), leaning);
  EXPECT_THAT(Views(), ElementsAre(5));
  // The start is within the tolerance of the stored 5, yet the element takes its exact value.
  Record(View(5 + 1e-5), away);
  Record(away, View(6));
  EXPECT_THAT(Views(), ElementsAre(5 + 1e-5, 6));

  Record(View(6), away);
  Record(View(7), View(8));  // the host has brought the scene back into view
  EXPECT_THAT(Views(), ElementsAre(5 + 1e-5, 6, 7, 8));
  history.SetRecordEnabled(false);
  EXPECT_FALSE(history.BeginElementRecord(View(8)));
  history.SetRecordEnabled(true);
  // Its beginning was refused, and so is the end, although recording is on again.
  EXPECT_FALSE(history.EndElementRecord(View(9)));
}

TEST_F(History, APartOfTwoMillimetresInMetresHasMovesThatCount) {
  Record(View(0.01), View(0.0102));
  EXPECT_THAT(Views(), ElementsAre(0.01, 0.0102));
}

TEST_F(History, MovesThatOverlapLoseNoViewAndKeepNoneTwice) {
  history.BeginElementRecord(View(1));
  // Beginning at 2 ends the first move there. The last end then finds 3 as the start camera and
  // adds nothing.
  Record(View(2), View(3));
  history.EndElementRecord(View(3));
  EXPECT_THAT(Views(), ElementsAre(1, 2, 3));

  history.BeginElementRecord(View(3));
  host.camera = View(4);
  EXPECT_TRUE(history.ShiftBackOneElement() && history.GetTransitionCamera(host.camera));
  EXPECT_EQ(host.camera, View(3)) << "a step back in the middle of a move leads to its start";
}

TEST_F(History, DropsTheOldestAtItsLimitAndTheLaterOnesAfterAStepBack) {
  Fill(5);
  history.SetMaxHistorySize(3);
  Log log(&history);
  history.AddObserver(&log);
  // View 6 pushes out 3, the oldest of 3, 4 and 5. The current index falls from 2 to 1 before 6
  // comes in at 2.
  Record(View(5), View(6));
  EXPECT_TRUE(history.ShiftBackOneElement() && history.ShiftBackOneElement());
  EXPECT_FALSE(history.ShiftBackOneElement());
  Record(View(9), View(10));
  EXPECT_FALSE(history.ShiftForwardOneElement());
  // The log dies before the fixture, whose destructor still clears the history and would notify
  // it.
  history.RemoveObserver(&log);
  EXPECT_THAT(Views(), ElementsAre(9, 10));
  EXPECT_THAT(log.lines, ElementsAre("removed 0", "current 1", "added 2", "current 1", "current 0",
                                     "removed 2", "removed 1", "updated 0", "added 1"));
}

TEST_F(History, MakesThumbnailsOnlyWhenTheCameraRests) {
  Fill(3);
  host.BeginOperation(OperationType::Orbit, 0, 0);
  // A second is longer than the timer's wait, but the operation still holds the thumbnails back.
  host.Frame(1);
  EXPECT_TRUE(renderer.icons.empty());
  host.EndOperation(OperationType::Orbit);
  host.Frame(1);
  EXPECT_EQ(renderer.icons.size(), 3u);
  EXPECT_EQ(host.clock.RunningTimers(), 0);
}

TEST_F(History, TheBracketSnapsBlendsAndStopsAtTheEnds) {
  Fill(4);
  // The centres now lie at 296, 364, 432 and 500.
  history.OpenTimeline({500, 100}, View(4));
  EXPECT_FALSE(history.BeginElementRecord(View(4)));
  EXPECT_EQ(SlideTo(485), 4) << "held";
  EXPECT_NEAR(SlideTo(500 - 34), 3.5, 1e-12);
  EXPECT_NEAR(SlideTo(432 + 4), 3 + 4 / 68.0, 1e-12);
  EXPECT_EQ(SlideTo(432 + 3), 3) << "caught";
  EXPECT_EQ(SlideTo(600), 4);
  EXPECT_EQ(history.GetBracketPosition(), Vector2(500, 100));
  // The 100 pixels of overshoot are taken off the mouse, so 583 counts as 483: 17 from the centre,
  // just beyond the hold.
  EXPECT_NEAR(SlideTo(600 - 17), 3.75, 1e-12) << "it comes back at once";
}

TEST_F(History, BeyondTheMarginTheStripScrollsAndTheCameraKeepsUp) {
  Fill(30);
  // Snapping would pull places near a centre off the straight line expected below.
  history.SetSnappingEnabled(false);
  history.OpenTimeline({500, 100}, View(30));
  for (int x = 500; x > 500 - 29 * 68; x -= 51) {
    EXPECT_NEAR(SlideTo(x), 30 + (x - 500) / 68.0, 1e-9);
    EXPECT_EQ(history.GetBracketPosition().x, std::max(x, 136));
  }
  EXPECT_EQ(SlideTo(-5000), 1);
  history.Draw(host.camera);
  EXPECT_EQ(renderer.drawn.dynamicIcons.at(0).GetPosition(), Vector2(136, 100));
  // The thumbnail at index 13 is centred on 1020 and begins at 988; the next begins at 1056,
  // outside the 1000 pixels.
  EXPECT_EQ(renderer.drawn.dynamicIcons.size(), 14u) << "those in the viewport";
}

TEST_F(History, GoesOnFromBetweenTwoElements) {
  Fill(4);
  const auto rewindBy = [&](double pixels) {
    history.OpenTimeline({500, 0}, host.camera);
    SlideTo(500 - pixels);
    history.CloseTimeline({});
  };
  host.camera = View(4);
  // A view is 68 pixels wide, so 17 lead from 4 to 3.75, and the next 34 from there to 3.25.
  rewindBy(17);
  rewindBy(34);
  EXPECT_THAT(Views(), ElementsAre(1, 2, 3, 4)) << "opening it again has not cost the newest";
  EXPECT_EQ(history.GetCurrentElementIndex(), 2);
  EXPECT_TRUE(history.ShiftBackOneElement());
  EXPECT_EQ(history.GetCurrentElementIndex(), 2) << "from 3.25 back to 3";
  rewindBy(51);
  // The camera stands at 2.25, so 2 is kept, 3 is overwritten with this start and 4 is dropped.
  Record(host.camera, View(9));
  EXPECT_THAT(Views(), ElementsAre(1, 2, 2.25, 9));
}

}  // namespace
}  // namespace Orbitor
