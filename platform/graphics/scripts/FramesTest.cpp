/*
 * Renders a few boxes in several ways and compares the pixels read back. A small frame renderer
 * takes its camera and target from parameters, so the multipass renderer can drive it pass by
 * pass, while the tests also call its Draw directly for reference pictures. The tests check that
 * jittered passes soften edges without changing the overall light, that tiles join into the
 * picture drawn at once, and that an accumulator's memory is available again after its
 * destruction.
 */
#include <gtest/gtest.h>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

// Draws some boxes by a world renderer, from and into what its parameters say.
class Renderer : public AFrameRenderer {
 public:
  Renderer() : mContext(new ADrawContext(device())) {
    const AutoPtr<EffectInstance> white(solid(1, 1, 1)), red(solid(1, 0, 0));
    // The boxes are alternately white and red, both with full red, so a test that reads the red
    // channel sees every box equally bright. The positions run from (-1.3, -0.6, -0.7) to (1.29,
    // 0, 0.7).
    for (int i = 0; i < 8; ++i)
      mWorld->AddNode(node(box(), i % 2 ? white : red,
                           {i * 0.37f - 1.3f, i % 3 * 0.6f - 0.6f, i * 0.2f - 0.7f}, 0.5f));
    // The order matters: RenderFrame reads the camera at place 0 and the target at place 1, while
    // the multipass code finds them by name.
    mParameters.Add(new AParameter(Intern(u"camera"), nullptr, AParameter::kCamera, false, 0));
    mParameters.Add(new AParameter(Intern(u"final"), nullptr, AParameter::kTarget, false, 0));
  }
  IClone* Clone() override { return nullptr; }
  AParameter* GetParameter(UString* name) override { return mParameters.Get(name); }
  bool RenderFrame() override {
    Draw(mParameters.At(0)->AsCamera(), mParameters.At(1)->AsTarget(), nullptr);
    return true;
  }
  void Draw(IRenderCamera* camera, ATarget* target, ATarget* depth) {
    device()->SetTargets(1, &target, depth);
    device()->Clear(kClearColor | kClearDepth, {0, 0, 0, 1}, 1, 0);
    camera->Activate(*mContext);
    mRenderer->Render(*mContext, mWorld);
  }

 private:
  AutoPtr<ADrawContext> mContext;
  AutoPtr<ARenderList> mWorld{new ARenderList};
  AutoPtr<ScriptPipeRenderer> mRenderer{
      new ScriptPipeRenderer(u"RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent")};
  AParameterSet mParameters;
};

TEST(Frames, PassesSmoothEdges) {
  const AutoPtr<Renderer> renderer(new Renderer);
  const AutoPtr<MPAAIterator> iterator(
      new MPAAIterator(device(), new GeneralAccumulator(device())));
  const AutoPtr<MPAARenderer> passes(new MPAARenderer(device(), iterator, renderer));
  vec2<float> offsets[16];
  // A 4 by 4 grid centred on zero, so that the mean picture is not shifted: 0 gives (-0.375,
  // -0.375), 5 gives (-0.125, -0.125) and 15 gives (0.375, 0.375).
  for (int i = 0; i < 16; ++i) offsets[i] = {i % 4 * 0.25f - 0.375f, i / 4 * 0.25f - 0.375f};
  const AutoPtr<ARenderCamera> view(camera({3, -4, 2}));
  Canvas plain, smooth;
  EXPECT_FALSE(passes->RenderPasses(view, nullptr, smooth.color));  // no passes yet
  EXPECT_TRUE(passes->SetJitterMode(3, 16, offsets));
  ASSERT_TRUE(passes->RenderPasses(view, nullptr, smooth.color));
  renderer->Draw(view, plain.color, nullptr);

  const std::vector<Pixel> one = pixels(*plain.color), mean = pixels(*smooth.color);
  double light = 0, smoothLight = 0;
  int between = 0;
  for (std::size_t i = 0; i < one.size(); ++i) {
    light += one[i].red;
    smoothLight += mean[i].red;
    // Counts clearly intermediate values. The boxes have full red and the background none, so
    // these come from edges that some passes cover and others miss.
    between += mean[i].red > 20 && mean[i].red < 235;
  }
  EXPECT_GT(between, 150);
  EXPECT_NEAR(smoothLight / light, 1, 0.01);
}

TEST(Frames, TilesMakeTheWholePicture) {
  Renderer renderer;
  const vec2<int> size{200, 130};
  const AutoPtr<ARenderCamera> cameras[] = {AutoPtr(camera({3, -4, 2})),
                                            AutoPtr(camera({3, -4, 2}))};
  // The second camera is orthographic, so tiles are tried with both kinds of projection. Its 4 by
  // 2.6 view has the proportions of the 200 by 130 picture.
  cameras[1]->ProjMatrix(
      new SharedMatrix(ADevMatrix::ComputeOrthoProjection(4, 2.6f, 0.1f, 9, true)));
  for (const auto& view : cameras)
    for (const int margin : {0, 5}) {
      TargetCache& targets = *device()->Caches()->Targets();
      ATarget* const whole = targets.AcquireTarget(size.x, size.y, kFormatBGRA8, kMultiSampleNone,
                                                   0, 1, false, 0, false, false, false);
      renderer.Draw(view, whole, nullptr);
      const std::vector<Pixel> expected = pixels(*whole);
      std::vector<Pixel> tiled(expected.size());
      UniformTileIterator tiles(device());
      ASSERT_TRUE(
          tiles.Initialize(view, size, kFormatBGRA8, kMultiSampleNone, 0, margin, {64, 50}));
      // A margin is taken off both sides of a tile. Without one, 200 / 64 and 130 / 50 round up to
      // 4 and 3; with 5, the useful part is 54 by 40, and 200 / 54 and 130 / 40 round up to 4 and
      // 4.
      EXPECT_EQ(tiles.GetTileNumber(), (margin ? vec2<int>{4, 4} : vec2<int>{4, 3}));
      while (TileContext* tile = tiles.Next()) {
        renderer.Draw(tile->Camera(), tile->ColorTarget(), tile->DepthTarget());
        const std::vector<Pixel> part = pixels(*tile->ColorTarget());
        int x0, y0, x1, y1;
        tile->Rect(x0, y0, x1, y1);
        // Copies the tile without its margin. A row of the tile is 64 pixels, so with a margin of
        // 5 the first useful pixel is at 5 * 64 + 5 = 325.
        for (int y = y0; y < y1; ++y)
          for (int x = x0; x < x1; ++x)
            tiled[y * size.x + x] = part[(y - y0 + margin) * 64 + x - x0 + margin];
      }
      int different = 0;
      for (std::size_t i = 0; i < tiled.size(); ++i) different += tiled[i] != expected[i];
      EXPECT_LE(different, 5) << margin;  // edges are rounded
      whole->EndUse();
    }
  UniformTileIterator none(device());
  EXPECT_FALSE(none.Initialize(cameras[0], {0, 5}, kFormatBGRA8, kMultiSampleNone, 0, 0, {64, 64}));
  // Margins of 67 on both sides need 134 rows, more than the 60 of the tile, so nothing useful
  // would remain.
  EXPECT_FALSE(
      none.Initialize(cameras[0], {600, 60}, kFormatBGRA8, kMultiSampleNone, 0, 67, {512, 60}));
  EXPECT_FALSE(none.Next());
}

TEST(Frames, AccumulatorsGiveTheirTargetsBack) {
  Canvas canvas;
  ATarget* const picture = canvas.color;
  // The memory is read while the accumulator still holds its target. If its destruction kept that
  // target in use, the second call would need another one and read a higher number.
  const auto memoryAfter = [&] {
    const AutoPtr<GeneralAccumulator> sum(new GeneralAccumulator(device()));
    EXPECT_TRUE(sum->AccumulateTargets(&picture, 1, 1));
    return ObjModel::mMemoryMonitor->GetUsedDeviceMemory();
  };
  const auto first = memoryAfter();
  EXPECT_LE(memoryAfter(), first);
}

}  // namespace
}  // namespace QVR::Graphics
