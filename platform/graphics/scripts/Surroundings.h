#pragma once

#include "QVR/Devices.h"

namespace QVR::Graphics {

// What a call changes in the device and the context, as it was before.
class Surroundings {
 public:
  explicit Surroundings(ADrawContext& context)
      : mContext(context), mDevice(*context.VirtualDevice()) {
    mDevice.BeginFrame();
    for (int i = 0; i < 4; ++i) mColors[i] = mDevice.Target(i);
    mDepth = mDevice.DepthTarget();
    mViewport = mDevice.Viewport();
    mScissor = mDevice.ScissorRect();
    mRasterizer = mDevice.RasterizerState();
    mDepthStencil = mDevice.DepthStencilState();
    mBlend = mDevice.BlendState();
  }
  ~Surroundings() {
    ATarget* colors[4];
    int count = 0;
    for (int i = 0; i < 4; ++i) {
      colors[i] = mColors[i];
      if (colors[i]) count = i + 1;
    }
    mDevice.SetTargets(count, colors, mDepth);
    mDevice.Viewport(mViewport);
    mDevice.ScissorRect(mScissor);
    mDevice.RasterizerState(mRasterizer);
    mDevice.DepthStencilState(mDepthStencil);
    mDevice.BlendState(mBlend);
    mContext.OverrideEffectInstance(nullptr);
    mDevice.EndFrame();
  }
  Surroundings(const Surroundings&) = delete;

 private:
  ADrawContext& mContext;
  AVirtualDevice& mDevice;
  AutoPtr<ATarget> mColors[4], mDepth;
  vec4<float> mViewport, mScissor;
  AutoPtr<ARasterizerState> mRasterizer;
  AutoPtr<ADepthStencilState> mDepthStencil;
  AutoPtr<ABlendState> mBlend;
};

}  // namespace QVR::Graphics
