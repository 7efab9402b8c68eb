#include "drawbridge/effects/TwoPassTransparencyEffect.h"
#include "drawbridge/fragments/TestDrawing.h"

namespace krDrawBridge::drawing {
namespace {

AutoPtr<EffectInstance> plain(const Color& color) {
  AFragment* const fragment = krQVR::CreateFragment(kColorShader);
  fragment->Input(kColor)->AsFloat4(color);
  return effectOf(fragment);
}

struct TwoPassTransparency : testing::Test {
  const AutoPtr<TwoPassTransparencyEffect> effect{new TwoPassTransparencyEffect(device())};
  const AutoPtr<TwoPassTransparencyEffectInstance> glass{effect->NewInstance()};
};

TEST_F(TwoPassTransparency, FiltersTheBackgroundThenAddsItsOwnLight) {
  glass->AddLayer(plain({0.1f, 0.1f, 0.1f, 0.5}));
  Canvas canvas({0.8f, 0.8f, 0.8f, 0});
  canvas.fill(glass);
  expectColor(canvas.pixels()[0], {0.08f, 0.08f, 0.08f, 0});

  glass->InsertLayer(0, plain({1, 0.5, 0, 1}));  // after its passes were counted
  glass->AddLayer(nullptr);
  canvas.fill(AutoPtr<EffectInstance>(dynamic_cast<EffectInstance*>(glass->Clone())));
  expectColor(canvas.pixels()[0], {0.14f, 0.12f, 0.1f, 0.5});
  canvas.fill(glass);
  expectColor(canvas.pixels()[0], {0.17f, 0.13f, 0.1f, 0.75});

  glass->IsColorless(true);
  canvas.fill(AutoPtr<EffectInstance>(dynamic_cast<EffectInstance*>(glass->Clone())));
  expectColor(canvas.pixels()[0], {0.185f, 0.165f, 0.15f, 0.875});

  canvas.fill(AutoPtr<EffectInstance>(effect->NewInstance()));  // no layers, no passes
  expectColor(canvas.pixels()[0], {0.185f, 0.165f, 0.15f, 0.875});
  EXPECT_TRUE(device()->DepthStencilState()->DepthWriteEnable());
  EXPECT_FALSE(device()->BlendState()->BlendEnable(0));
}

TEST_F(TwoPassTransparency, StandsForItsLayers) {
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  EXPECT_FALSE(glass->IsTransparent(*context, nullptr));
  const AutoPtr<EffectInstance> lit = effectOf(krQVR::CreateFragment(kShowNormals));
  lit->IsTransparent(true);
  glass->AddLayer(lit);
  EXPECT_EQ(glass->TextureCount(), 0);
  glass->AddLayer(effectOf(krQVR::CreateFragment(kFadeOut)));
  EXPECT_TRUE(glass->IsTransparent(*context, nullptr));
  EXPECT_EQ(glass->TextureCount(), 2);
  EXPECT_EQ(glass->Texture(2), nullptr);
  EXPECT_EQ(*effect->RequiredVertexFormat(glass),
            *device()->Caches()->Formats()->Acquire(kVertexPosition | kVertexNormal |
                                                    kVertexCoordinates));
}

}  // namespace
}  // namespace krDrawBridge::drawing
