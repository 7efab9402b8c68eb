/*
 * Runs the cube, the navigation bar and the storyboard together on one host and renderer under
 * random events, while settings, stories and undo steps change beneath them. The template
 * addWidget gives each widget the same mouse, draw and layout events, and the add function of each
 * widget supplies the place to press and its special actions. Every widget is created before the
 * run and destroyed after it, when the shared renderer must hold no icon or texture.
 */
#include "viewing/orbitor/bar/NavigationBar.h"
#include "viewing/orbitor/common/UndoQueue.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/rewind/RewindHistory.h"
#include "viewing/orbitor/storyboard/Storyboard.h"
#include "viewing/orbitor/testing/RandomEvents.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/TestShotEditor.h"

namespace Orbitor {
namespace {

// Each widget gets its events in any order, whatever the others are doing. `aim` is a point on it.
template <class Widget>
void addWidget(RandomEvents& events, TestHost& host, Widget& widget, std::function<Vector2()> aim) {
  const auto move = [&] {
    widget.OnMouseMove(events.x, events.y);
    // The cube also gets the pointer with y counted from the bottom: at a height of 800, 0 becomes
    // 799. The constexpr lets the other widgets compile without this method.
    if constexpr (std::is_same_v<Widget, Gyrobox>)
      widget.SetViewportMousePosition(events.x, host.Parameters().ViewportHeight - 1 - events.y);
  };
  // `aim` and `move` are copied, because they are gone when addWidget returns. The widget sees the
  // pointer arrive before the button goes down, as with a real mouse.
  const auto press = [&, aim, move] {
    const Vector2 point = aim();
    events.x = point.x;
    events.y = point.y;
    move();
    widget.OnLeftMouseDown(events.x, events.y);
  };
  const auto release = [&] { widget.OnLeftMouseUp(events.x, events.y); };
  events.Add("press", 3, press);
  events.Add("release", 4, release);
  events.Add("click", 4, [press, release] { press(), release(); });
  events.Add("move", 8, [&, move] { events.MovePointer(), move(); });
  events.Add("drag", 3, [&, press, move] {
    press();
    // Each step has its own frame and draw. No release follows, so the drag stays open for
    // whatever event comes next.
    for (int i = 0; i < 5; ++i) events.MovePointer(), move(), host.Frame(), widget.Draw();
  });
  events.Add("draw", 5, [&] { widget.Draw(); });
  events.Add("layout", 2, [&] {
    widget.SetViewportSize(host.Parameters().ViewportWidth, host.Parameters().ViewportHeight);
  });
  events.OnLetGo(release);
}

// Any point of the box, edges included: a centre of (170, 150) with half sizes (140, 120) gives x
// from 30 to 310 and y from 30 to 270.
Vector2 pointIn(RandomEvents& events, const Box2& box) {
  return box.center +
         Vector2(events.Real(-1, 1) * box.halfSize.x, events.Real(-1, 1) * box.halfSize.y);
}

void addCube(RandomEvents& events, TestHost& host, Gyrobox& cube) {
  // The box is asked for at each press, since the settings below can move the cube to another
  // corner. The camera is not needed.
  addWidget(events, host, cube, [&] {
    Box2 box;
    CameraParameters camera;
    cube.GetPerspectiveCamera(box, camera, {}, {});
    return pointIn(events, box);
  });
  events.Add("cube setting", 1, [&] {
    GyroboxParameters& p = cube.GetParameters();
    p.enabled = events.Chance(0.8);
    p.displayOnly = events.Chance(0.1);
    for (bool* on :
         {&p.showCompass, &p.showUCSMenu, &p.keepSceneUpright, &p.fitToView, &p.facesOnly})
      *on = events.Chance(0.5);
    p.location = GyroboxParameters::Location(events.Int(0, 3));
    p.transitionDuration = events.Real(0, 0.1);
    cube.OpenMenu();
  });
}

void addBar(RandomEvents& events, TestHost& host, NavigationBar& bar) {
  addWidget(events, host, bar, [&] {
    // Reading a changing box advances it and needs a non-const object, so the region is first made
    // into a separate one.
    return pointIn(events, ChangingInTimeBox2(bar.GetToolbar()->GetToolbarRegion()));
  });
  events.Add("bar setting", 1, [&] {
    bar.SetVisible(events.Chance(0.8));
    bar.GetToolbar()->SetDisabled(events.Chance(0.2));
    bar.SetLinkedToGyrobox(events.Chance(0.2));
    bar.SetItemExcluded(events.Int(0, 14), events.Chance(0.3));
    bar.OnRightMouseDown(events.x, events.y);
  });
  // Registered after the release in addWidget, on which it relies.
  events.OnLetGo([&] { EXPECT_FALSE(bar.IsMouseDownOnItem()); });
}

// Builds up to 5 sequences of up to 4 shots. An empty story and empty sequences are possible, and
// the caller gets a raw pointer to pass on.
Story* randomStory(RandomEvents& events, const CameraParameters& camera) {
  auto* story = new Story;
  for (int sequences = events.Int(0, 5); sequences > 0; --sequences) {
    auto* sequence = new Sequence;
    story->AddSequence(sequence);
    for (int shots = events.Int(0, 4); shots > 0; --shots) {
      // One shot in ten keeps the default camera instead of the current one.
      auto* shot = new ShotSpecification(events.Chance(0.9) ? camera : CameraParameters());
      shot->SetShotType(ShotSpecification::ShotType(events.Int(0, 11)));
      shot->SetCameraPosition(TargetCamPos(events.Int(0, 2)));
      // Includes zero and negative durations on purpose of the range, down to -0.1.
      shot->SetDuration(events.Real(-0.1, 0.3));
      shot->SetInOutDistance(events.Real(-2, 2));
      sequence->AddShot(shot);
    }
  }
  return story;
}

void addStoryboard(RandomEvents& events, TestHost& host, Storyboard& board, TestShotEditor& editor,
                   UndoQueue& undo) {
  addWidget(events, host, board, [&] { return pointIn(events, {{170, 150}, {140, 120}}); });
  events.Add("key", 6, [&] {
    const KeyID key{events.Int(0, 12)};
    events.Chance(0.6) ? board.OnKeyDown(key) : board.OnKeyUp(key);
    board.GetTooltip();
  });
  // Undo and redo may come when there is nothing to undo or redo.
  events.Add("undo", 1, [&] { events.Chance(0.6) ? undo.Undo() : undo.Redo(); });
  events.Add("storyboard", 2, [&] {
    // Built anew for each event and called at once. The `void()` in the story entry only gives
    // both branches the same type; seven times in ten it does nothing.
    const std::function<void()> actions[] = {
        [&] { board.SetVisible(events.Chance(0.9)); },
        [&] { board.SetMode(Storyboard::Mode(events.Chance(0.1))); },
        [&] { events.Chance(0.3) ? board.SetStory(randomStory(events, host.camera)) : void(); },
        [&] { board.OpenMenu(), board.DeleteShot(board.GetShotForOpenMenu()); },
        [&] { editor.PreviewShot(events.Chance(0.5)); },
        [&] { editor.ResetCamera(), editor.ResetParameters(); },
        [&] { editor.RecordWalk(); }};
    actions[events.Int(0, std::size(actions) - 1)]();
  });
}

TEST(RandomEvents, CubeBarAndChangingStories) {
  TestHost host;
  TestRenderer renderer;
  RandomEvents events(host, 2);
  RewindHistory history;
  UndoQueue undo;
  TestShotEditor editor;
  Gyrobox cube;
  NavigationBar bar;
  Storyboard board;
  history.SetOrbitor(&host);
  history.SetMaxHistorySize(20);
  cube.SetRewindHistory(&history);
  board.SetRewindHistory(&history);
  board.SetUndoQueue(&undo);
  // The board and the editor refer to each other, so both links are set before the board is
  // created.
  board.SetShotEditor(&editor);
  editor.SetStoryboard(&board);
  const auto create = [&](auto& widget) {
    widget.SetOrbitor(&host);
    widget.SetRenderer(&renderer);
    EXPECT_TRUE(widget.Create());
  };
  create(cube), create(bar), create(board);
  addCube(events, host, cube);
  addBar(events, host, bar);
  addStoryboard(events, host, board, editor, undo);
  events.OnLetGo([&] { renderer.drawn = {}; });

  events.Run(100000);
  EXPECT_GT(host.applications, 5000);
  // Must come before the check below, as living widgets still hold their icons and textures.
  cube.Destroy(), bar.Destroy(), board.Destroy();
  EXPECT_TRUE(renderer.icons.empty() && renderer.loaded.empty());
}

}  // namespace
}  // namespace Orbitor
