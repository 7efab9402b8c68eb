#pragma once

#include "platform/graphics/device/AppliedStates.h"

namespace QVR::Devices {

// The targets that the next draws go to, with a framebuffer for each combination that was bound.
class BoundTargets {
 public:
  static constexpr int kColors = 4;

  explicit BoundTargets(AVirtualDevice& device) : mDevice(device) {}

  // The first `count` colour targets, at most kColors, and one for the depth. Each may be null.
  void Set(int count, ATarget* const* colors, ATarget* depth);
  ATarget* Color(int i) const { return i >= 0 && i < kColors ? mColors[i].Get() : nullptr; }
  ATarget* Depth() const { return mDepth; }
  bool HasSamples() const { return mColors[0] && mColors[0]->MultiSampleType() > 1; }
  void MarkDrawn();

  // A depth target that is missing or doesn't fit the colours is replaced by one of this class's
  // own, which starts empty. Clearing it sets states.
  void Bind(AppliedStates& states);
  void Rebind() { mChanged = true; }    // next time, since something else was bound
  int Width() const { return mWidth; }  // of those that were bound last
  int Height() const { return mHeight; }
  ATarget* BoundDepth() const { return mBoundDepth; }  // may be this class's own

  void Forget(const ATarget* target);
  void ForgetTexture(GLuint texture);  // with all framebuffers that draw into it

 private:
  struct Framebuffer {
    GLuint colors[kColors], depth;  // textures or 0
    GLuint id;
  };
  GLuint FindFramebuffer(const GLuint (&colors)[kColors], GLuint depth);

  AVirtualDevice& mDevice;
  AutoPtr<ATarget> mColors[kColors];
  AutoPtr<ATarget> mDepth, mScratchDepth;
  ATarget* mBoundDepth = nullptr;
  bool mChanged = true;
  int mWidth = 1, mHeight = 1;
  std::vector<Framebuffer> mFramebuffers;
  GLuint mFramebuffer = 0;
};

}  // namespace QVR::Devices
