#include <gtest/gtest.h>

#include <thread>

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

Pixel middleOf(AVirtualDevice& device, SimpleMesh* mesh, EffectInstance* look) {
  ATarget* target = device.Caches()->Targets()->AcquireTarget(
      kWidth, kHeight, kFormatBGRA8, kMultiSampleNone, 0, 1, false, 0, false, false, false);
  device.BeginFrame();
  device.SetTargets(1, &target, nullptr);
  device.Clear(kClearColor | kClearDepth, {}, 1, 0);
  const AutoPtr<ADrawContext> context(new ADrawContext(&device));
  const AutoPtr<ARenderCamera> view(camera({3, -2, 1.5f}));
  view->Activate(*context);
  const AutoPtr<RenderItem> item(new RenderItem);
  item->RenderGeometry(mesh);
  context->ActiveEffectInstance(look);
  item->Draw(*context, true);
  device.SetTargets(0, nullptr, nullptr);
  device.EndFrame();
  const Pixel pixel = pixelAt(*target, kWidth / 2, kHeight / 2);
  target->EndUse();
  return pixel;
}

EffectInstance* red(AVirtualDevice* device) {
  auto* look = static_cast<SolidEffectInstance*>(
      AcquireEffect(device, Intern(u"Stock_Solid"))->NewInstance());
  look->Color(1, 0, 0);
  return look;
}

// Equal values are bound once for all instances that have them.
TEST(Device, InstancesKeepTheirOwnValues) {
  const Pixel isRed{255, 0, 0, 255}, isGreen{0, 255, 0, 255};
  const AutoPtr<SimpleMesh> mesh(ball());
  AutoPtr<EffectInstance> changed(red(device())), other(red(device()));
  for (EffectInstance* look : {changed.Get(), other.Get()})
    EXPECT_EQ(middleOf(*device(), mesh, look), isRed);
  static_cast<SolidEffectInstance&>(*changed).Color(0, 1, 0);
  EXPECT_EQ(middleOf(*device(), mesh, changed), isGreen);
  EXPECT_EQ(middleOf(*device(), mesh, other), isRed);
  changed = other = nullptr;
  const AutoPtr<EffectInstance> later(red(device()));
  EXPECT_EQ(middleOf(*device(), mesh, later), isRed);
}

// Meshes, effects and targets may outlive their device, and a mesh may be drawn by another.
TEST(Device, ObjectsOutliveIt) {
  const Pixel drawn{255, 0, 0, 255};
  ASSERT_TRUE(device());  // the toolkit has to run
  const AutoPtr<SimpleMesh> mesh(ball());
  AutoPtr<EffectInstance> other;
  AutoPtr<ATarget> target, window;
  AutoPtr<ADrawContext> context;
  StateSetter states;
  {
    ACreationParameters parameters;
    parameters.mDeviceName = Intern(u"no such device");
    EXPECT_FALSE(Sys::CreateVirtualDevice(parameters));
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    const AutoPtr<AVirtualDevice> second(Sys::CreateVirtualDevice(parameters));
    ASSERT_TRUE(second);
    other = red(second);
    EXPECT_EQ(middleOf(*second, mesh, other), drawn);
    target = second->Caches()->Targets()->AcquireTarget(9, 9, kFormatRGBA8, kMultiSampleNone, 0, 1,
                                                        false, 0, false, false, false);
    parameters.mWidth = parameters.mHeight = 9;
    window = second->Caches()->Targets()->AcquirePresentableTarget(parameters, false, false, false);
    window->EndUse();
    context = new ADrawContext(second);
    states = StateSetter(second);
    states.Commit();
    Sys::RemoveVirtualDevice(second);
    EXPECT_FALSE(second->IsReady());
    second->BeginFrame();  // draws no more
    second->Clear(kClearColor, {}, 1, 0);
    second->EndFrame();
  }
  EXPECT_FALSE(target->Surface(0)->Lock(kLockRead, nullptr));
  EXPECT_FALSE(window->Surface(0)->Lock(kLockRead, nullptr));
  ATarget* const gone = target;
  device()->SetTargets(1, &gone, gone);
  EXPECT_FALSE(device()->Target(0));
  EXPECT_FALSE(device()->DepthTarget());
  target->EndUse();
  states.Restore();
  states.Commit();
  EXPECT_FALSE(context->VirtualDevice()->BlendState());
  EXPECT_TRUE(other->Effect()->RequiredVertexFormat(other));
  context->ActiveEffectInstance(other);
  context->ActiveGeometry(mesh);
  context->DrawActive();
  const AutoPtr<EffectInstance> look(red(device()));
  EXPECT_EQ(middleOf(*device(), mesh, look), drawn);
}

TEST(Device, AnotherThreadMayTakeIt) {
  const AutoPtr<SimpleMesh> mesh(ball());
  const AutoPtr<EffectInstance> look(red(device()));
  const Pixel here = middleOf(*device(), mesh, look);
  device()->ReleaseThread();
  Pixel there{};
  std::thread([&] {
    there = middleOf(*device(), mesh, look);
    device()->ReleaseThread();
  }).join();
  EXPECT_EQ(there, here);
  EXPECT_EQ(middleOf(*device(), mesh, look), here);
}

}  // namespace
}  // namespace QVR::Devices
