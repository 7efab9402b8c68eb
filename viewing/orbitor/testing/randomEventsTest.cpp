#include "viewing/orbitor/controller/Cam3DController.h"
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/testing/RandomEvents.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/tools/dragTools.h"

namespace Orbitor {
namespace {

// The tools get their events in any order, and several may be dragging at once.
void addTool(RandomEvents& events, Tool& tool) {
  events.Add("press", 1, [&] { tool.OnMouseDown(events.x, events.y); });
  events.Add("release", 2, [&] { tool.OnMouseUp(events.x, events.y); });
  events.Add("move", 6, [&] {
    events.MovePointer();
    tool.OnMouseMove(events.x, events.y);
  });
  events.Add("wheel", 1, [&] { tool.OnMouseWheel(events.x, events.y, 120 * events.Int(-3, 3)); });
  events.Add("key", 2, [&] {
    const KeyID key{events.Int(0, 12)};
    events.Chance(0.5) ? tool.OnKeyDown(key) : tool.OnKeyUp(key);
  });
  events.Add("draw", 2, [&] { tool.OnDraw(); });
  events.OnLetGo([&] { tool.OnMouseUp(events.x, events.y); });
}

void addController(RandomEvents& events, Cam3DController& controller) {
  const auto input = [&](double reach) {
    Vector3 translation = events.Vector(reach), rotation = events.Vector(reach);
    controller.On3DControllerInput(translation, rotation);
  };
  for (int key = 1; key <= 21; ++key) controller.MapKey(key, Cam3DControllerKeyID{key});
  events.Add("3D mouse", 6, [&, input] { input(events.Chance(0.3) ? 0 : 350); });
  events.Add("3D mouse button", 1, [&] { controller.On3DControllerKeyDown(events.Int(0, 22)); });
  events.Add("3D mouse mode", 1, [&] {
    controller.SetNavigationMode(Cam3DNavigationMode{events.Int(0, 4)});
    controller.SetKeepSceneUpright(events.Chance(0.5));
    controller.SetEnabled(events.Chance(0.8));
  });
  events.Add("3D mouse draw", 2, [&] { controller.Draw(); });
  events.OnLetGo([input] { input(0); });
}

void beginAnyShot(RandomEvents& events, TestHost& host) {
  const double seconds = events.Real(0, 0.3);
  const Vector3 v = events.Chance(0.2) ? Vector3::Zero : events.Vector(3);
  const TargetCamPos anchor{events.Int(0, 3)};
  const bool flag = events.Chance(0.5);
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
  shots[events.Int(0, std::size(shots) - 1)]();
}

// Operations and shots that a host or a widget begins without a tool.
void addDirectCalls(RandomEvents& events, TestHost& host) {
  using enum OperationType;
  static constexpr OperationType kTypes[] = {Fly, Dolly, Zoom, Zoom2D, Height, Roll};
  events.Add("operation", 3, [&] {
    const OperationType type = kTypes[events.Int(0, std::size(kTypes) - 1)];
    events.Chance(0.3) ? host.BeginOperation(type, events.x, events.y) : host.EndOperation(type);
  });
  events.Add("operation move", 6, [&] {
    for (OperationType type : kTypes) host.UpdateOperationParams(events.x, events.y, type);
  });
  events.Add("shot", 1, [&] { beginAnyShot(events, host); });
  events.OnLetGo([&] {
    for (OperationType type : kTypes) host.EndOperation(type);
  });
}

TEST(RandomEvents, ToolsShotsAndThe3DMouse) {
  TestHost host;
  TestRenderer renderer;
  RandomEvents events(host, 1);
  PivotBall ball;
  Cam3DController controller;
  OrbitTool orbit, constrainedOrbit;
  PanTool pan;
  LookMoveTool look;
  const auto connect = [&](auto& user) {
    user.SetOrbitor(&host);
    user.SetRenderer(&renderer);
  };
  connect(ball);
  ball.Create();
  connect(controller);
  controller.SetPivotBall(&ball);
  controller.Create();
  addController(events, controller);
  constrainedOrbit.SetConstrained(true);
  for (Tool* tool : std::initializer_list<Tool*>{&orbit, &constrainedOrbit, &pan, &look}) {
    connect(*tool);
    tool->SetPivotBall(&ball);
    tool->SetMouseHUD(renderer.GetStringTexture(StringID{50}));
    addTool(events, *tool);
  }
  addDirectCalls(events, host);
  events.Add("ball draw", 2, [&] {
    renderer.drawn = {};
    ball.Draw();
  });

  events.Run(100000);
  EXPECT_GT(host.applications, 10000);
  EXPECT_TRUE(host.Parameters().AlignOrbitUpDirection && !host.Parameters().DoCustomOrbit);
}

}  // namespace
}  // namespace Orbitor
