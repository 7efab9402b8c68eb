/*
 * Drives the renderer's base class, PixelIcon2D and PivotBall through a TestRenderer, whose
 * records of loaded textures, icons, models and cursors are compared with worked-out values.
 * TestHost supplies the camera and a clock that the test moves by hand.
 */
#include "viewing/orbitor/hud/PivotBall.h"
#include "viewing/orbitor/testing/TestHost.h"
#include "viewing/orbitor/testing/TestRenderer.h"
#include "viewing/orbitor/testing/matchers.h"

namespace Orbitor {
namespace {

TEST(OrbitorRendererBase, KeepsTexturesAndTextsWhileAnyoneWantsThem) {
  TestRenderer renderer;
  // A release without a user must not count below zero, or the first want below would load
  // nothing. None must never be loaded, and 43 lies between the id ranges.
  renderer.WantTexture(TextureID{3}, false);
  renderer.WantTexture(TextureID::None, true);
  EXPECT_EQ(renderer.GetStringTexture(StringID{43}), nullptr);
  const struct {
    bool want;
    // The users run 1, 2, 1, 0, 0, 1. The fifth step is a surplus release, after which one want
    // must still be enough.
    std::size_t held;
  } steps[] = {{true, 1}, {true, 1}, {false, 1}, {false, 0}, {false, 0}, {true, 1}};
  for (const auto& step : steps) {
    renderer.WantTexture(TextureID{3}, step.want);
    renderer.WantStringTexture(StringID{50}, step.want);
    renderer.ApplyTextureUsage();
    EXPECT_EQ(renderer.loaded.size(), step.held);
    EXPECT_EQ(renderer.icons.size(), step.held);
  }
}

TEST(OrbitorRendererBase, PicksTheNearestQuad) {
  TestHost host;
  TestRenderer renderer;
  const auto pick = [&](const Vector2& mouse, Renderer::RenderMode mode) {
    renderer.BeginSelection(mouse, Box2({50, 50}, {50, 50}), host.camera, mode);
    for (int id = 0; id < 3; ++id) {
      float quad[12];
      // All three quads span 2 to 4 in x and y; the first lies at z = 0, the other two at z = 2.
      Box2({3, 3}, {1, 1}).ToArray(quad, id == 0 ? 0 : 2);
      renderer.RenderSelectionGeometry(4, quad, id);
    }
    return renderer.GetSelection();
  };
  EXPECT_EQ(pick({3.5, 2.5}, Renderer::RenderMode::Overlay), 0);
  EXPECT_EQ(pick({4.5, 2.5}, Renderer::RenderMode::Overlay), -1);
  // Seen from the camera, the quads at 2 are nearer, and of these equals the first wins. The next
  // ray passes beside them and meets only the quad at 0.
  EXPECT_EQ(pick({65, 69}, Renderer::RenderMode::OwnCamera), 1);
  EXPECT_EQ(pick({61, 61}, Renderer::RenderMode::OwnCamera), 0);
}

TEST(OrbitorRendererBase, HandsOnOnlyTheLastCursorOfABatch) {
  using enum CursorID;
  TestRenderer renderer;
  // The first batch ends on the Arrow already set and applies nothing, the second applies Pan, and
  // the empty one NoRequest.
  for (const std::vector<CursorID>& batch : {std::vector{Orbit, Arrow}, {Zoom, Pan}, {}}) {
    renderer.QueueSetCursorID(true);
    for (CursorID cursor : batch) EXPECT_FALSE(renderer.SetCursorID(cursor));
    renderer.QueueSetCursorID(false);
  }
  EXPECT_THAT(renderer.cursors, testing::ElementsAre(Pan, NoRequest));
}

TEST(PixelIcon2D, LooksUpColours) {
  const unsigned char pixels[] = {255, 0, 0, 255, 0, 51, 255, 255, 9, 9, 9, 0, 0, 0, 0, 1};
  PixelIcon2D icon(2, 2, pixels, PixelIcon2D::BGRA);
  Vector3 rgb;
  EXPECT_FALSE(icon.GetColor({}, rgb));
  icon.SetBounds({{10, 10}, {2, 2}});
  // The bounds run from 8 to 12. This corner gives column 0, row 0, whose bytes are blue first.
  EXPECT_TRUE(icon.GetColor({8, 12}, rgb) && rgb == Vector3(0, 0, 1));
  // Column ceil(2 * 0.125) = 1, row floor(2 * 0.125) = 0; green is 51 / 255 = 0.2.
  EXPECT_TRUE(icon.GetColor({8.5, 11.5}, rgb) && rgb == Vector3(1, 0.2, 0));
  // The first point meets a pixel with alpha 0, the second gets column ceil(1.5) = 2, outside the
  // picture.
  EXPECT_FALSE(icon.GetColor({8, 9}, rgb) || icon.GetColor({11, 9}, rgb));
  EXPECT_EQ(PixelIcon2D(65536, 65536, PixelIcon2D::RGBA).GetImagePixels(), nullptr);
}

TEST(PivotBall, MarksThePivotFadesAndHides) {
  TestHost host;
  TestRenderer renderer;
  PivotBall ball;
  ball.SetOrbitor(&host);
  ball.SetRenderer(&renderer);
  ball.Create();
  EXPECT_FALSE(ball.Hide(1));
  host.camera.pivot = {5, -5, 0};
  ball.SetVisible(true);
  ball.UpdateSize(host.RefreshCamera());
  ball.Draw();
  ASSERT_EQ(renderer.drawn.models.size(), 3u);
  EXPECT_EQ(renderer.drawn.models[0].GetPosition(), host.camera.pivot);
  EXPECT_NEAR(renderer.drawn.models[2].GetSize(), 0.5, 1e-9);
  EXPECT_THAT(renderer.drawn.dynamicIcons.at(0).GetPosition(), IsWithin(1e-9, Vector2(750, 215)));
  // The view shrinks to an eighth, half of the share where fading starts.
  host.camera.position.z = 1.25;
  host.RefreshCamera();
  ball.Draw();
  EXPECT_NEAR(renderer.drawn.models.back().GetMaterial().alpha, 0.5, 1e-6);

  EXPECT_TRUE(ball.Hide(1));
  host.clock.Advance(0.9);
  EXPECT_TRUE(ball.IsVisible());
  host.clock.Advance(0.2);
  EXPECT_FALSE(ball.IsVisible());
  // The old label's icon is only released here; Destroy must free both.
  ball.SetLabel(StringID{39});
  ball.Destroy();
  EXPECT_TRUE(renderer.icons.empty());
}

}  // namespace
}  // namespace Orbitor
