#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using Test::Pixel;

struct Size {
  int width, height, samples = 1, views = 1;  // side by side
};

// A blue pane and a red one, drawn in this order, cross in the middle of each view. On the left the
// blue one is nearer. Others in front of them can't be seen; the last may be of a fragment.
std::vector<Pixel> drawPanes(AVirtualDevice& device, const Size& size, int count = 2,
                             AFragment* last = nullptr) {
  const auto acquire = [&](EFormat format) {
    return device.Caches()->Targets()->AcquireTarget(size.width, size.height, format,
                                                     EMultiSampleType(size.samples), 0, 1, false, 0,
                                                     false, false, false);
  };
  const AutoPtr<ATarget> color(acquire(kFormatRGBA8)), depth(acquire(kFormatDepthStencil));
  ATarget* const colors[] = {color};
  device.BeginFrame();
  device.SetTargets(1, colors, depth);
  device.Clear(kClearColor | kClearDepth, {}, 1, 0);
  StateSetter states(&device);
  states.RenderState(Intern(u"BlendMultOver"));
  states.RenderState(Intern(u"ZLessNoW"));
  states.Commit();

  TraversalStateList list;
  for (int i = 0; i < count; ++i) {
    auto* const look = static_cast<SolidEffectInstance*>(
        AcquireEffect(&device, Intern(u"Stock_Solid"))->NewInstance());
    look->Color(float(i == 1), 0, float(i == 0));
    look->Opacity(i < 2 ? 0.5f : 0);
    const float slope = i == 0 ? 0.25f : i == 1 ? -0.25f : 0;
    auto* const pane = new RenderItem;
    pane->RenderGeometry(AutoPtr<SimpleMesh>(Test::square()));
    pane->EffectInst(look);
    if (last && i == count - 1) {
      const AutoPtr<AFragmentEffect> effect(new AFragmentEffect(&device));
      effect->Initialize(last, nullptr, nullptr, nullptr, nullptr);
      pane->EffectInst(effect->NewInstance());
    }
    list.Add({pane,
              new SharedMatrix(
                  ADevMatrix(mat4<float>{{1, 0, slope, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0.5f, 1}})),
              nullptr, SBox3({-1, -1, 0.25}, {1, 1, 0.75})});
  }
  const AutoPtr<ADrawContext> context(new ADrawContext(&device));
  const AutoPtr<ARenderCamera> camera(new ARenderCamera);
  camera->Activate(*context);
  list.SortByDepth(*camera);
  for (int i = 0; i < size.views; ++i) {
    device.Viewport({float(i) / size.views, 0, 1.f / size.views, 1});
    list.Draw(*context);
  }
  device.Viewport({0, 0, 1, 1});
  states.Restore();
  device.SetTargets(0, nullptr, nullptr);
  device.EndFrame();
  const std::vector<Pixel> pixels = Test::pixels(*color);
  color->EndUse();
  depth->EndUse();
  return pixels;
}

void expectPanes(const std::vector<Pixel>& pixels, int width, bool areSorted) {
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    const int x = int(i) % width;
    if (std::abs(x - width / 2) < 2) continue;
    const bool isRedNearer = !areSorted || x > width / 2;
    ASSERT_NEAR(pixels[i].red, isRedNearer ? 128 : 64, 2) << x << ' ' << i / width;
    ASSERT_NEAR(pixels[i].blue, isRedNearer ? 64 : 128, 2) << x << ' ' << i / width;
  }
}

// The last picture has more surfaces than there is room for at once.
TEST(ClearSurfaces, AreSortedAtEachPixel) {
  for (const Size& size :
       {Size{99, 70}, {99, 70, 2}, {99, 70, 4}, {200, 70, 4, 2}, {1201, 901, 4}}) {
    SCOPED_TRACE(size.samples);
    expectPanes(drawPanes(*QVR::Test::device(), size, size.width > 1000 ? 3 : 2),
                size.width / size.views, true);
  }
}

AVirtualDevice* newDevice() {
  EXPECT_TRUE(QVR::Test::device());  // the toolkit has to run
  ACreationParameters parameters;
  parameters.mDeviceName = Intern(u"VirtualDeviceGL");
  return Sys::CreateVirtualDevice(parameters);
}

TEST(ClearSurfaces, AreDrawnPlainlyOnRequest) {
  setenv("LUMIVIST_DISABLE_NEW_TRANSPARENCY", "1", 1);
  AVirtualDevice* const device = newDevice();
  unsetenv("LUMIVIST_DISABLE_NEW_TRANSPARENCY");
  expectPanes(drawPanes(*device, {99, 70}), 99, false);
  Sys::RemoveVirtualDevice(device);
}

// The fragment's macro spoils only the text for sorting, as a fault of a driver may do.
TEST(ClearSurfaces, AreDrawnPlainlyIfSortingDoesNotCompile) {
  AVirtualDevice* const device = newDevice();
  const AutoPtr<AFragment> none(
      QVR::Test::fragment(u"none", "float4 none() {\n#define listOf 0\nreturn float4(listOf); }"));
  for (int i = 0; i < 2; ++i) expectPanes(drawPanes(*device, {99, 70}, 3, none), 99, false);
  Sys::RemoveVirtualDevice(device);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // these need much themselves
TEST(ClearSurfaces, AreDrawnPlainlyWithoutMemory) {
  AVirtualDevice* const device = newDevice();
  expectPanes(drawPanes(*device, {1201, 901}), 1201, true);
  rlimit before;
  getrlimit(RLIMIT_AS, &before);
  std::size_t pages;
  std::ifstream("/proc/self/statm") >> pages;
  const rlimit limit{pages * getpagesize() + (80 << 20), before.rlim_max};  // a part of the lists
  setrlimit(RLIMIT_AS, &limit);
  const std::vector<Pixel> pixels = drawPanes(*device, {1201, 901}, 4);
  setrlimit(RLIMIT_AS, &before);
  expectPanes(pixels, 1201, false);
  Sys::RemoveVirtualDevice(device);
}
#endif

}  // namespace
}  // namespace QVR::Graphics
