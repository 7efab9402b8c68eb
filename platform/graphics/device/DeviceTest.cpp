#include <gtest/gtest.h>

#include "platform/graphics/library/Builder.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using namespace Test;

TEST(Device, ClearsAPartOfATarget) {
  for (const EFormat format : {kFormatRGBA8, kFormatBGRA8, kFormatRGBA32F})
    for (const int samples : {1, 4}) {
      Canvas canvas(format, samples);
      device()->Viewport({0, 0.5f, 1, 0.5f});  // the upper half
      device()->Clear(kClearColor, {1, 0, 0, 1}, 1, 0);
      device()->Viewport({0, 0, 1, 0.5f});
      device()->Clear(kClearColor, {0, 0, 1, 0}, 1, 0);
      device()->Viewport({0, 0, 1, 1});
      EXPECT_EQ(pixelAt(*canvas.color, 80, 0), (Pixel{255, 0, 0, 255})) << format;
      EXPECT_EQ(pixelAt(*canvas.color, 80, kHeight / 2 - 1), (Pixel{255, 0, 0, 255})) << format;
      EXPECT_EQ(pixelAt(*canvas.color, 80, kHeight / 2), (Pixel{0, 0, 255, 0})) << format;
    }
}

TEST(Device, DrawsATexturedBall) {
  Canvas canvas(kFormatBGRA8, 4);
  ASimpleTexture* checks = nullptr;
  const unsigned char texels[] = {40,  90,  220, 255, 230, 230, 230, 255,
                                  230, 230, 230, 255, 220, 90,  40,  255};  // blue first
  const TextureAttribute attribute{2, 2, 1, 0, 0, kFormatBGRA8, 1, 1, 0, 3, 3, 0};
  ASSERT_EQ(device()->Caches()->Textures()->Acquire(checks, nullptr, attribute, texels, 0, nullptr),
            0);
  FragmentBuilder fragment(u"textured", R"(float4 textured(texture2D map, sampler2D samp, float3 U0,
    float3 Nw, float3 Vw, float repeat) {
  return float4(tex2D(samp, U0.xy * repeat).rgb * (0.2 + 0.8 * saturate(dot(Nw, Vw))), 1.0);
})");
  fragment.Default("repeat", {8});
  const AutoPtr<EffectInstance> look(effect(fragment.Fragment()));
  const AutoPtr<TextureInstance> texture(new TextureInstance(checks));
  texture->Sampler(AcquireSamplerState(device(), Intern(u"PointWrap")));
  look->Values().AsTexture(look->Effect()->Parameters().Find(Intern(u"map")), texture);

  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({3, -2, 1.5f}));
  view->Activate(*context);
  const AutoPtr<RenderItem> item(new RenderItem);
  item->RenderGeometry(ball());
  context->ActiveEffectInstance(look);
  item->Draw(*context, true);
  expectPicture(*canvas.color, "ball");
}

}  // namespace
}  // namespace QVR::Devices
