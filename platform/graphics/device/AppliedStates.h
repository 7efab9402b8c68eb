#pragma once

#include <optional>

#include "platform/graphics/device/Gl.h"

namespace QVR::Devices {

struct PixelArea {
  int left, top, width, height;
  PixelArea operator&(const PixelArea& other) const;  // what both have in common
  bool operator==(const PixelArea&) const = default;
};

// What is set in the device's context, so that each state is set only when it changes. Whoever sets
// one past this class calls Forget.
class AppliedStates {
 public:
  void Apply(const RasterizerValues& values);
  void Apply(const DepthStencilValues& values);
  void Apply(const BlendValues& values);
  void ApplyViewport(const PixelArea& area);
  void ApplyScissor(const PixelArea& area);
  void Forget() { *this = {}; }

 private:
  std::optional<RasterizerValues> mRasterizer;
  std::optional<DepthStencilValues> mDepthStencil;
  std::optional<BlendValues> mBlend;
  std::optional<PixelArea> mViewport, mScissor;
};

}  // namespace QVR::Devices
