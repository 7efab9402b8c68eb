#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "drawbridge/fragments/Names.h"
#include "drawbridge/fragments/ShadeFragmentLibrary.h"
#include "qvr/Fragments.h"

// For tests that draw with shade fragments and read the result as floats.
namespace krDrawBridge::drawing {

using namespace QVR::Graphics;
using Color = QVR::vec4<float>;

// The process's device, with the fragment library built. What the layer reports fails the test.
inline AVirtualDevice* device() {
  struct Failing : IErrorHandler {
    void LogError(KString*, KString*, KString* message, KString*, const char16_t*, int) override {
      ADD_FAILURE() << QVR::OS::wcstombs(message->String());
    }
  };
  static AVirtualDevice* const made = [] {
    static Failing sHandler;
    if (!ObjModel::ErrorHandler()) ObjModel::ErrorHandler(&sHandler);
    Toolkit::Initialize();
    std::atexit(Toolkit::Shutdown);
    buildShadeFragmentLibrary();
    ACreationParameters parameters;
    parameters.mDeviceName = Intern(u"VirtualDeviceGL");
    return Sys::CreateVirtualDevice(parameters);
  }();
  return made;
}

inline AutoPtr<EffectInstance> effectOf(AFragment* fragment) {
  auto* const effect = new AFragmentEffect(device());
  effect->Initialize(fragment, nullptr, nullptr, nullptr, nullptr);
  return effect->NewInstance();
}

// A square target that is drawn into while it lives.
class Canvas {
 public:
  explicit Canvas(const Color& background, int size = 4) : m_size(size) {
    device()->BeginFrame();
    m_color = acquire(kFormatRGBA32F);
    m_depth = acquire(kFormatDepthStencil);
    ATarget* const colors[] = {m_color};
    device()->SetTargets(1, colors, m_depth);
    device()->Viewport({0, 0, 1, 1});
    device()->Clear(kClearColor | kClearDepth, background, 1, 0);
  }
  ~Canvas() {
    context->TerminateEffect();
    device()->SetTargets(0, nullptr, nullptr);
    m_color->EndUse();
    m_depth->EndUse();
    device()->EndFrame();
  }

  // Covers it all, with all matrices the identity.
  void fill(EffectInstance* effect) {
    const float corners[] = {-1, -1, 0.5, 3, -1, 0.5, -1, 3, 0.5};
    AutoPtr<ARenderCamera>(new ARenderCamera)->Activate(*context);
    DrawManager().DrawIndexedPrimitive(*context, kTriangleList, 3, corners, effect, false, nullptr,
                                       0, nullptr, nullptr, 0, nullptr, nullptr);
  }

  ATarget* target() const { return m_color; }
  std::vector<Color> pixels() const {  // the top row first
    std::vector<Color> all(m_size * m_size);
    ISurface& surface = *m_color->Surface(0);
    std::copy_n(static_cast<const Color*>(surface.Lock(kLockRead, nullptr)), all.size(),
                all.begin());
    surface.Unlock();
    return all;
  }

  const AutoPtr<ADrawContext> context{new ADrawContext(device())};

 private:
  ATarget* acquire(EFormat format) const {
    return device()->Caches()->Targets()->AcquireTarget(m_size, m_size, format, kMultiSampleNone, 0,
                                                        1, false, 0, false, false, false);
  }

  int m_size;
  AutoPtr<ATarget> m_color, m_depth;
};

inline void expectColor(const Color& actual, const Color& expected, float tolerance = 1e-3f) {
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(actual[i], expected[i], tolerance) << "channel " << i;
}

}  // namespace krDrawBridge::drawing
