/*
 * Drives the tools, the 3D mouse, direct operations and the wheels with long runs of random events
 * to find states that are left open. The add functions register named actions with a RandomEvents,
 * together with handlers that let go of whatever an action may have begun. The tests connect the
 * objects to one host and one renderer, register the actions, run them, and then check that enough
 * happened and that nothing is left behind. TestRenderer adds its own checks during the draws.
 */
#include "viewing/orbitor/controller/Cam3DController.h"
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/testing/RandomEvents.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/TestWheel.h"
#include "viewing/orbitor/tools/RectZoomTool.h"
#include "viewing/orbitor/tools/WalkTool.h"
#include "viewing/orbitor/tools/dragTools.h"
#include "viewing/orbitor/tools/pickTools.h"

namespace Orbitor {
namespace {

// The tools get their events in any order, and several may be dragging at once.
void addTool(RandomEvents& events, Tool& tool) {
  // The tool and the events are captured by reference and used long after this function returns,
  // so both must outlive the run.
  events.Add("press", 1, [&] { tool.OnMouseDown(events.x, events.y); });
  events.Add("release", 2, [&] { tool.OnMouseUp(events.x, events.y); });
  events.Add("move", 6, [&] {
    events.MovePointer();
    tool.OnMouseMove(events.x, events.y);
  });
  // Turns by -360 to 360 in steps of 120; zero is among them.
  events.Add("wheel", 1, [&] { tool.OnMouseWheel(events.x, events.y, 120 * events.Int(-3, 3)); });
  events.Add("key", 2, [&] {
    // A key may go up without having gone down, and down twice in a row.
    const KeyID key{events.Int(0, 12)};
    events.Chance(0.5) ? tool.OnKeyDown(key) : tool.OnKeyUp(key);
  });
  events.Add("draw", 2, [&] { tool.OnDraw(); });
  events.OnLetGo([&] {
    tool.OnMouseUp(events.x, events.y);
    if (tool.IsOperating()) tool.Abort();  // a wheel zoom has no release
  });
}

void addController(RandomEvents& events, Cam3DController& controller) {
  const auto input = [&](double reach) {
    Vector3 translation = events.Vector(reach), rotation = events.Vector(reach);
    controller.On3DControllerInput(translation, rotation);
  };
  // Maps the keys 1 to 21 each to the command of the same number. The button event below draws
  // from 0 to 22, so it also sends a key on either side that has no mapping.
  for (int key = 1; key <= 21; ++key) controller.MapKey(key, Cam3DControllerKeyID{key});
  // `input` is a local of this function, so it is copied into the actions; a reference to it would
  // dangle by the time they run.
  events.Add("3D mouse", 6, [&, input] { input(events.Chance(0.3) ? 0 : 350); });
  events.Add("3D mouse button", 1, [&] { controller.On3DControllerKeyDown(events.Int(0, 22)); });
  events.Add("3D mouse mode", 1, [&] {
    controller.SetNavigationMode(Cam3DNavigationMode{events.Int(0, 4)});
    controller.SetKeepSceneUpright(events.Chance(0.5));
    controller.SetEnabled(events.Chance(0.8));
  });
  events.Add("3D mouse draw", 2, [&] { controller.Draw(); });
  // A reach of 0 stands for the released cap, which ends the motion.
  events.OnLetGo([input] { input(0); });
}

// Starts one shot of a random kind, whatever is running already. One time in five `v` is zero, so
// shots without any movement occur too. Angles take 60 times a component: 1.5 becomes 90.
void beginAnyShot(RandomEvents& events, TestHost& host) {
  const double seconds = events.Real(0, 0.3);
  const Vector3 v = events.Chance(0.2) ? Vector3::Zero : events.Vector(3);
  const TargetCamPos anchor{events.Int(0, 3)};
  const bool flag = events.Chance(0.5);
  // The lambdas refer to locals, which works because the chosen one is called before the function
  // returns.
  const std::function<bool()> shots[] = {
      [&] {
        return host.BeginShot(
            TrackShotParameters{TrackShotParameters::Forward, anchor, seconds, v.x, flag});
      },
      [&] {
        return host.BeginShot(ZoomShotParameters{ZoomShotParameters::In, anchor, seconds, v.x});
      },
      [&] {
        return host.BeginShot(OrbitShotParameters{anchor, seconds, 60 * v.x, 60 * v.y});
      },
      [&] {
        return host.BeginShot(
            CraneShotParameters{CraneShotParameters::Up, anchor, seconds, v.x, v.y, v.z, flag});
      },
      [&] {
        return host.BeginShot(
            SpinShotParameters{SpinShotParameters::Horizontal, anchor, seconds, 60 * v.x});
      },
      [&] {
        return host.BeginShot(LookShotParameters{anchor, seconds, 60 * v.x, 60 * v.y});
      },
      [&] {
        return host.BeginShot(CenterShotParameters{host.camera.position + v, 1, seconds});
      },
      [&] {
        return host.BeginShot(PanZoomShotParameters{anchor, seconds, v.x, v.y, 9 * v.z});
      },
      [&] {
        return host.BeginShot(ProjectionTransitionShotParameters{1, seconds, flag});
      },
      [&] {
        return host.BeginShot(ZoomRectShotParameters{0, seconds, v.x, v.y, 9 * v.z});
      },
      [&] {
        return host.BeginShot(LookAtShotParameters{0, seconds, v, v, v.x});
      },
      [&] { return host.FitSelectionToView(); },
      [&] { return host.AlignToSceneUpDirection(seconds); }};
  // The index follows the size of the array, so a new entry takes part at once. The result is
  // dropped, since a shot may be refused.
  shots[events.Int(0, std::size(shots) - 1)]();
}

// Operations and shots that a host or a widget begins without a tool.
void addDirectCalls(RandomEvents& events, TestHost& host) {
  using enum OperationType;
  // Static, so that the actions can still use it after this function has returned.
  static constexpr OperationType kTypes[] = {Fly, Dolly, Zoom, Zoom2D, Height, Roll};
  events.Add("operation", 3, [&] {
    const OperationType type = kTypes[events.Int(0, std::size(kTypes) - 1)];
    // Ends more often than it begins, and often ends a type that is not running.
    events.Chance(0.3) ? host.BeginOperation(type, events.x, events.y) : host.EndOperation(type);
  });
  events.Add("operation move", 6, [&] {
    // Updates all the types, including those that have not begun.
    for (OperationType type : kTypes) host.UpdateOperationParams(events.x, events.y, type);
  });
  events.Add("shot", 1, [&] { beginAnyShot(events, host); });
  events.OnLetGo([&] {
    for (OperationType type : kTypes) host.EndOperation(type);
  });
}

// The host, the renderer, the ball and the history are declared before the tools that get pointers
// to them, and so are destroyed after them.
TEST(RandomEvents, ToolsShotsAndThe3DMouse) {
  TestHost host;
  TestRenderer renderer;
  RandomEvents events(host, 1);
  PivotBall ball;
  RewindHistory history;
  Cam3DController controller;
  OrbitTool orbit, constrainedOrbit;
  PanTool pan;
  LookMoveTool look;
  ZoomTool zoom;
  MouseWheelZoomTool wheelZoom;
  RectZoomTool rectZoom;
  WalkTool walk;
  CenterTool center(nullptr, nullptr, StringID::PivotLabel);
  const auto connect = [&](auto& user) {
    user.SetOrbitor(&host);
    user.SetRenderer(&renderer);
  };
  // The ball and the controller are connected before their Create, and the controller also has its
  // history and ball by then.
  connect(ball);
  ball.Create();
  connect(history);
  connect(controller);
  controller.SetRewindHistory(&history);
  controller.SetPivotBall(&ball);
  controller.Create();
  addController(events, controller);
  // The second orbit tool runs the constrained variant beside the free one.
  constrainedOrbit.SetConstrained(true);
  zoom.SetConstrainZoom(true);
  for (Tool* tool : std::initializer_list<Tool*>{&orbit, &constrainedOrbit, &pan, &look, &zoom,
                                                 &wheelZoom, &rectZoom, &walk, &center}) {
    connect(*tool);
    tool->SetRewindHistory(&history);
    tool->SetPivotBall(&ball);
    tool->SetMouseHUD(renderer.GetStringTexture(StringID{50}));
    addTool(events, *tool);
  }
  addDirectCalls(events, host);
  events.Add("ball draw", 2, [&] {
    // Without this the records of all the draws would pile up over the run.
    renderer.drawn = {};
    ball.Draw();
  });

  events.Run(100000);
  // Keeps the test from passing when nearly all events were refused and the camera hardly moved.
  EXPECT_GT(host.applications, 10000);
  // However the operations interrupted one another, the host must end with these two settings.
  EXPECT_TRUE(host.Parameters().AlignOrbitUpDirection && !host.Parameters().DoCustomOrbit);
}

// Presses come without their releases and releases without their presses, and the wheels are
// switched in the middle of a drag.
void addWheel(RandomEvents& events, Helmdial& wheel) {
  events.Add("press", 8, [&] { wheel.OnLeftMouseDown(events.x, events.y); });
  events.Add("release", 10, [&] { wheel.OnLeftMouseUp(events.x, events.y); });
  events.Add("move", 50, [&] {
    events.MovePointer();
    wheel.OnMouseMove(events.x, events.y);
  });
  events.Add("key", 15, [&] {
    // Half of the draws take only key 0 or 1, so with even odds each of them comes up about 29
    // percent of the time and each other key about 4 percent.
    const KeyID key{events.Int(0, events.Chance(0.5) ? 1 : 12)};
    events.Chance(0.5) ? wheel.OnKeyDown(key) : wheel.OnKeyUp(key);
  });
  events.Add("switch", 2, [&] { wheel.SetActiveWheel(Helmdial::WheelType(events.Int(0, 8))); });
  events.Add("wheel setting", 2, [&] {
    HelmdialParameters& p = wheel.GetParameters();
    // Pointers to the switches, so that the xor below flips a single one in place.
    bool* switches[] = {&p.keepSceneUpright, &p.clickToZoom, &p.showMessages, &p.lookAtWithModifier,
                        &p.windowZoomWithModifier};
    *switches[events.Int(0, std::size(switches) - 1)] ^= true;
    wheel.SetEnabled(events.Chance(0.9));
    wheel.SetVisible(events.Chance(0.9));
    if (events.Chance(0.1)) wheel.GetHistory()->ClearHistory();
  });
}

// Gives the test a suite name of its own while keeping the fixture, whose destructor checks for
// textures, icons, timers and operations that remain.
struct RandomWheelEvents : TestWheel {};

TEST_F(RandomWheelEvents, LeaveNothingOpen) {
  RandomEvents events(host, 2);
  addWheel(events, wheel);
  events.Add("draw", 25, [&] {
    // Follows the host's viewport, whose size may differ from the 1000 x 800 of the fixture.
    wheel.SetViewportSize(host.Parameters().ViewportWidth, host.Parameters().ViewportHeight);
    renderer.drawn = {};
    wheel.Draw();
  });
  // Release, size and visibility come first, then Settle runs 12 frames of 0.1 seconds, so that
  // animations have 1.2 seconds to end before the checks.
  events.OnLetGo([&] {
    wheel.OnLeftMouseUp(events.x, events.y);
    wheel.SetViewportSize(1000, 800);
    wheel.SetVisible(true);
    Settle();
    EXPECT_FALSE(wheel.GetHistory()->IsTimelineOpen() || wheel.GetPivotBall()->IsVisible());
    // There may be no active menu, depending on the wheel that was switched to last.
    if (const TrackMenu* menu = wheel.GetActiveTrackMenu()) {
      EXPECT_TRUE(menu->GetVisible() && !menu->GetSuspendUpdateActiveRegion());
    }
  });
  events.Run(100000);
  EXPECT_GT(host.applications, 3000);
}

}  // namespace
}  // namespace Orbitor
