#include "viewing/orbitor/common/UndoQueue.h"
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/TestShotEditor.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

using testing::ElementsAre;

class NumberingRenderer : public TestRenderer {
 public:
  std::u16string namePattern = u"%d";
  std::u16string GetString(StringID id) override {
    return int(id) == 73 || int(id) == 74 ? namePattern : std::u16string(1, char16_t(id));
  }

  Box2 lastQuad;
  bool RenderGeometry(unsigned count, const float* corners, const float* uvs,
                      const MaterialParams* material) override {
    const Vector2 a(corners[0], corners[1]), c(corners[6], corners[7]);
    lastQuad = {(a + c) * 0.5, (c - a) * 0.5};
    return TestRenderer::RenderGeometry(count, corners, uvs, material);
  }
};

Vector2 sequenceTile(int index) { return {94.0 + 134 * index, 94}; }
Vector2 shotTile(int index) { return {63.0 + 70 * index, 197}; }  // of the first sequence
constexpr Vector2 kPlay(115, 258), kLoop(157, 258), kClose(190, 258);

class StoryboardTest : public testing::Test {
 protected:
  StoryboardTest() {
    history.SetOrbitor(&host);
    editor.SetStoryboard(&board);
    board.SetOrbitor(&host);
    board.SetRenderer(&renderer);
    board.SetRewindHistory(&history);
    board.SetShotEditor(&editor);
    board.SetUndoQueue(&undo);
    board.Create();
    board.SetViewportSize(1000, 800);
    board.SetVisible(true);
  }
  ~StoryboardTest() override {
    board.Destroy();
    EXPECT_TRUE(renderer.loaded.empty() && renderer.icons.empty());
    EXPECT_FALSE(host.IsShotActive() || host.IsOperationActive(OperationType::AllOperations));
  }

  // A shot is named by a letter, stands that many units up, and tracks 8 to the right in 2 seconds.
  void Load(const std::vector<std::string>& sequences) {
    auto* story = new Story;
    for (const std::string& letters : sequences) {
      auto* sequence = new Sequence;
      story->AddSequence(sequence);
      for (char letter : letters) {
        CameraParameters camera = start;
        camera.position.y = camera.target.y = letter;
        auto* shot = new ShotSpecification(camera);
        shot->SetName(std::u16string(1, letter));
        shot->SetShotType(ShotSpecification::TrackRight);
        shot->SetLeftRightDistance(8);
        shot->SetDuration(2);
        sequence->AddShot(shot);
      }
    }
    board.SetStory(story);
  }
  std::string Outline() {
    std::string outline;
    for (std::size_t i = 0; const Sequence* sequence = board.GetStory()->GetSequence(i); ++i) {
      for (std::size_t k = 0; k < sequence->GetShotCount(); ++k)
        outline += char(sequence->GetShot(k)->GetName()[0]);
      outline += '|';
    }
    return outline;
  }
  ShotSpecification* Shot(int index) { return board.GetStory()->GetSequence(0)->GetShot(index); }

  // Answers the shots that were seen.
  std::string Run(double seconds) {
    std::string seen;
    for (int i = 0; i < std::lround(seconds / 0.01); ++i) {
      host.Frame(0.01);
      renderer.drawn = {};
      board.Draw();
      if (const char letter = host.camera.position.y; !seen.ends_with(letter)) seen += letter;
    }
    return seen;
  }
  double Fade() { return renderer.drawn.geometry.empty() ? 0 : renderer.drawn.geometry[0].alpha; }
  void Drag(const Vector2& from, const Vector2& to) {
    board.OnMouseMove(from.x, from.y);
    EXPECT_TRUE(board.OnLeftMouseDown(from.x, from.y));
    board.OnMouseMove(to.x, to.y);
    board.Draw();
    board.OnLeftMouseUp(to.x, to.y);
  }
  void Click(const Vector2& at) { Drag(at, at); }
  void Carry(const Vector2& from, const Vector2& to) {
    board.OnKeyDown(KeyID::Ctrl);
    Drag(from, to);
    board.OnKeyUp(KeyID::Ctrl);
  }
  const std::u16string& TooltipAt(const Vector2& at) {
    board.OnMouseMove(at.x, at.y);
    return board.GetTooltip();
  }

  TestHost host;
  const CameraParameters start = host.camera;
  NumberingRenderer renderer;
  RewindHistory history;
  UndoQueue undo;
  TestShotEditor editor;
  Storyboard board;
};

TEST_F(StoryboardTest, ItPlaysAllShotsInOrderAndPassesEmptySequencesBy) {
  Load({"ab", "", "cd"});
  host.Parameters().GlobalBoundingRadius = 1000;
  Click(kPlay);
  EXPECT_EQ(board.GetTooltip()[0], 78);
  EXPECT_EQ(Run(9), "abcd");
  EXPECT_FALSE(board.IsPlayingBack());
  EXPECT_THAT(host.camera.position, IsNear({8, 'd', 10}));
  EXPECT_EQ(history.GetElementCount(), 2);

  Click(kLoop);
  Click(kPlay);
  EXPECT_EQ(Run(11), "abcdab");
  Click(sequenceTile(2) + Vector2(47, 46));
  EXPECT_EQ(Run(5), "cdc");
  Click(kClose);
  EXPECT_FALSE(board.IsPlayingBack() || board.IsMouseInRegion());
}

TEST_F(StoryboardTest, APauseResumesWhereItWas) {
  Load({"ab"});
  board.OnKeyDown(Storyboard::kPlayKey);
  Run(3);
  board.OnKeyDown(Storyboard::kPlayKey);
  const Vector3 paused = host.camera.position;
  Run(1);
  EXPECT_EQ(host.camera.position, paused);
  board.OnKeyDown(Storyboard::kPlayKey);
  Run(0.01);
  EXPECT_THAT(host.camera.position, IsNear(paused, 0.1));
  EXPECT_TRUE(board.PausePlayback() && board.StopPlayback());
  EXPECT_FALSE(board.ResumePlayback());
}

TEST_F(StoryboardTest, AFadeLiesHalfBeforeItsShotAndHalfInIt) {
  Load({"ab"});
  Shot(0)->SetDuration(10);
  Shot(1)->SetTransitionType(ShotSpecification::FadeThroughWhite);
  Shot(1)->SetTransitionDuration(2);
  board.OnKeyDown(Storyboard::kPlayKey);
  Run(8.9);
  EXPECT_EQ(Fade(), 0);
  // The camera operations end a shot a few frames after its time.
  for (int frame = 890; frame < 1150; ++frame, Run(0.01))
    ASSERT_NEAR(Fade(), std::max(1 - std::abs(frame / 100.0 - 10), 0.0), 0.06) << frame;
}

TEST_F(StoryboardTest, AFadeCoversTheWholeViewAlsoWhenPresenting) {
  Load({"a"});
  board.SetViewportSize(850, 800);  // the cube stands beside the panel
  for (const Storyboard::Mode mode : {Storyboard::Editing, Storyboard::Presentation}) {
    board.SetMode(mode);
    board.PlaybackSingleShot(Shot(0));
    Run(0.01);
    EXPECT_GT(Fade(), 0.9);
    EXPECT_EQ(renderer.lastQuad.center, Vector2(500, 400));
    EXPECT_EQ(std::abs(renderer.lastQuad.halfSize.x), 500);
    EXPECT_EQ(renderer.drawn.resourceIcons.empty(), mode == Storyboard::Presentation);
  }
}

TEST_F(StoryboardTest, WhatIsHiddenWhilePresentingIsNotUnderThePointer) {
  Load({"ab"});
  board.SetMode(Storyboard::Presentation);
  Click(kPlay);
  Run(1);
  EXPECT_EQ(TooltipAt(kPlay), u"");
  EXPECT_FALSE(board.OnLeftMouseDown(kPlay.x, kPlay.y));
  EXPECT_EQ(Run(4), "ab");
  Click(kPlay);
  EXPECT_TRUE(board.IsPlayingBack());
}

TEST_F(StoryboardTest, EachKindOfShotMovesAsItsNameSays) {
  using enum ShotSpecification::ShotType;
  const std::pair<ShotSpecification::ShotType, Vector3> ends[] = {
      {TrackLeft, {-10, 0, 10}}, {TrackRight, {10, 0, 10}}, {ZoomIn, {0, 0, 10}},
      {ZoomOut, {0, 0, 18}},     {CraneUp, {0, 20, 20}},    {CraneDown, {0, 0, 10}},
      {Look, {0, 0, 10}},        {PanZoom, {0, 0, 5}},      {Still, {0, 0, 10}}};
  for (const auto& [type, end] : ends) {
    CameraParameters camera = start;
    camera.pivot = {3, 3, 0};  // a zoom goes towards the target all the same
    ShotSpecification shot(camera);
    shot.SetShotType(type);
    ASSERT_TRUE(board.ResetShotToDefaults(&shot) && board.PlaybackSingleShot(&shot));
    Run(3.1);
    EXPECT_THAT(host.camera.position, IsNear(end)) << type;
  }
}

TEST_F(StoryboardTest, ADefaultZoomSuitsTheSizeOfTheScene) {
  for (const auto& [distance, way] :
       {std::pair(0.25, 0.2), {1.4, 1.1}, {10.0, 8.0}, {5e4, 37500.0}}) {
    host.camera.position.z = distance;
    ShotSpecification shot(host.camera);
    shot.SetShotType(ShotSpecification::ZoomIn);
    board.ResetShotToDefaults(&shot);
    EXPECT_DOUBLE_EQ(shot.GetInOutDistance(), way);
  }
}

TEST_F(StoryboardTest, APreviewPutsTheCameraBack) {
  Load({"a"});
  Click(sequenceTile(0));
  board.EditShot(Shot(0));
  editor.duration = 1;
  editor.PreviewShot(true);
  Run(3);
  EXPECT_TRUE(editor.previewing && Shot(0)->GetDuration() == 1);
  board.PausePlayback();
  EXPECT_EQ(host.camera, start);
  editor.PreviewShot(false);
  Run(1.1);
  EXPECT_TRUE(!editor.previewing && host.camera == start);
}

TEST_F(StoryboardTest, EditsByThePointerAreUndoneAndRedone) {
  std::vector<std::string> states{Outline()};
  const auto note = [&] { states.push_back(Outline()); };
  Click(sequenceTile(0)), note();
  Click(shotTile(1)), note();
  Click(shotTile(2)), note();
  EXPECT_TRUE(editor.shown && editor.GetShot() == Shot(2));
  Carry(shotTile(2), shotTile(2) - Vector2(35, 0));  // into its own gap
  Carry(shotTile(2), shotTile(0) - Vector2(35, 0)), note();
  Click(shotTile(1));
  board.OnKeyDown(Storyboard::kDeleteKey), note();
  EXPECT_EQ(editor.GetShot(), nullptr);
  Click(sequenceTile(1)), note();
  Carry(sequenceTile(0), sequenceTile(2) - Vector2(67, 0)), note();
  board.OnKeyDown(Storyboard::kDeleteKey), note();
  EXPECT_THAT(states, ElementsAre("", "1|", "12|", "123|", "312|", "32|", "32|1|", "1|32|", "32|"));

  for (std::size_t i = states.size() - 1; undo.Undo();) EXPECT_EQ(Outline(), states.at(--i));
  EXPECT_EQ(renderer.icons.size(), 2u) << "only the messages for walks are left";
  for (std::size_t i = 0; undo.Redo();) EXPECT_EQ(Outline(), states.at(++i));
}

TEST_F(StoryboardTest, UndoTakesTheFirstShotOutOfAnEmptySequenceButLeavesThat) {
  Load({"", "b"});
  Sequence* const empty = board.GetStory()->GetFirstSequence();
  board.MoveSequence(empty, nullptr);
  board.CreateShot(empty);
  EXPECT_EQ(Outline(), "b|1|");
  undo.Undo();
  EXPECT_EQ(Outline(), "b||");
  undo.Undo();
  board.MoveSequence(empty, nullptr);  // which drops what was undone
  EXPECT_EQ(Outline(), "b||");
}

TEST_F(StoryboardTest, ANamePatternIsNoFormat) {
  renderer.namePattern = u"%s%n";
  Click(sequenceTile(0));
  Click(shotTile(1));
  EXPECT_EQ(Shot(1)->GetName(), u"%s%n 2");
}

TEST_F(StoryboardTest, TilesPileUpAndTheUpperOneIsUnderThePointer) {
  board.SetViewportSize(300, 800);
  Load({"abcdefgh"});
  Click(sequenceTile(0));
  // From the fourth on they pile up at the right, under the third.
  EXPECT_EQ(TooltipAt(shotTile(2)), u"c");
  EXPECT_EQ(TooltipAt({240, 175}), u"d");
  Drag(shotTile(2), shotTile(0));
  EXPECT_EQ(TooltipAt(shotTile(0) + Vector2(5, 0)), u"c");
  EXPECT_TRUE(board.OpenMenu() && board.GetShotForOpenMenu() == Shot(2));
  EXPECT_EQ(editor.GetShot(), nullptr) << "a drag is no click";
}

TEST_F(StoryboardTest, AWalkBecomesAShotThatReplaysIt) {
  Click(sequenceTile(0));
  const auto walk = [&] {
    editor.RecordWalk();
    board.OnLeftMouseDown(10, 10);
    board.OnMouseMove(600, 500);
    Run(0.5);
    board.OnKeyDown(KeyID::Shift);
    board.OnMouseMove(600, 600);
    Run(0.25);
  };
  walk();
  board.OnLeftMouseUp(600, 600);
  const CameraParameters end = host.camera;
  EXPECT_EQ(renderer.pointer, Vector2(500, 160));
  EXPECT_GT((end.position - start.position).Length(), 0.1);
  EXPECT_TRUE(!editor.recording && editor.duration == 0.8);
  board.PlaybackSingleShot(Shot(0));
  EXPECT_EQ(host.camera, start);
  Run(1);
  EXPECT_EQ(host.camera, end);

  walk();
  board.CancelRecordWalk();
  EXPECT_FALSE(host.IsOperationActive(OperationType::AllOperations));
  EXPECT_EQ(Shot(0)->GetRecordedElementCount(), 76u);
}

TEST_F(StoryboardTest, AStoryThatIsSortedWhileItPlaysGoesOnBehindItsShot) {
  Load({"abc", "de", "f"});
  Click(sequenceTile(0));
  board.PlaybackStory(const_cast<Story*>(board.GetStory()));
  EXPECT_EQ(Run(3), "ab");
  board.PausePlayback();
  board.MoveShot(Shot(2), Shot(1));
  board.MoveSequence(board.GetStory()->GetSequence(2), board.GetStory()->GetSequence(0));
  EXPECT_EQ(Outline(), "f|acb|de|");
  board.ResumePlayback();
  EXPECT_EQ(Run(9), "bde");
}

TEST_F(StoryboardTest, ASecondPreviewLeadsBackToTheViewBeforeTheFirst) {
  Load({"ab"});
  for (const int shot : {0, 1}) {
    board.PreviewShot(Shot(shot), false);
    Run(1);
  }
  Run(2);
  EXPECT_EQ(host.camera, start);
}

TEST_F(StoryboardTest, AWalkBeginsInTheMiddleOfTheViewWhateverRoomThePanelHas) {
  Click(sequenceTile(0));
  board.SetViewportSize(0, 0);  // as if it had never been shown
  editor.RecordWalk();
  board.OnLeftMouseDown(10, 10);
  EXPECT_EQ(renderer.pointer, Vector2(500, 160));
}

TEST_F(StoryboardTest, ANewStoryEndsAllThatUsedTheOldOne) {
  Click(sequenceTile(0));
  Click(kPlay);
  Run(1);
  Load({"a"});
  EXPECT_FALSE(board.IsPlayingBack() || host.IsShotActive() || undo.CanUndo() || editor.GetShot());
}

}  // namespace
}  // namespace Orbitor
