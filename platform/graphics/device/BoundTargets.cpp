#include "platform/graphics/device/BoundTargets.h"

#include <algorithm>

namespace QVR::Devices {

void BoundTargets::Set(int count, ATarget* const* colors, ATarget* depth) {
  // Another device's target has a name that stands for something else here.
  const auto own = [&](ATarget* target) {
    return target && target->Device() == &mDevice ? target : nullptr;
  };
  const auto set = [&](AutoPtr<ATarget>& place, ATarget* target) {
    if (place == target) return;
    place = target;
    mChanged = true;
  };
  for (int i = 0; i < kColors; ++i) set(mColors[i], i < count ? own(colors[i]) : nullptr);
  set(mDepth, own(depth));
}

void BoundTargets::MarkDrawn() {
  for (const auto& color : mColors)
    if (color) color->MarkDrawn();
  if (mDepth) mDepth->MarkDrawn();
}

void BoundTargets::Bind(AppliedStates& states) {
  if (!mChanged) return;
  mChanged = false;
  GLuint colors[kColors] = {};
  const ATarget* first = nullptr;
  for (int i = 0; i < kColors; ++i) {
    if (!mColors[i]) continue;
    if (!first) first = mColors[i];
    colors[i] = mColors[i]->DrawingTexture().Id();
  }
  const auto fits = [&](const ATarget* depth) {
    return depth &&
           (!first || (depth->Width() == first->Width() && depth->Height() == first->Height() &&
                       depth->MultiSampleType() == first->MultiSampleType()));
  };
  ATarget* depth = mDepth;
  if (!fits(depth) && first) {
    if (!fits(mScratchDepth)) {
      if (mScratchDepth) mScratchDepth->EndUse();
      mScratchDepth = mDevice.Caches()->Targets()->AcquireTarget(
          first->Width(), first->Height(), kFormatDepthStencil, first->MultiSampleType(), 0, 1,
          false, 0, false, false, false);
    }
    depth = mScratchDepth;
  }
  mBoundDepth = depth;
  mFramebuffer = FindFramebuffer(colors, depth ? depth->DrawingTexture().Id() : 0);
  glBindFramebuffer(GL_FRAMEBUFFER, mFramebuffer);
  if (const ATarget* size = first ? first : depth) mWidth = size->Width(), mHeight = size->Height();
  if (depth && depth == mScratchDepth) {  // starts empty
    glDepthMask(GL_TRUE);
    glDisable(GL_SCISSOR_TEST);
    glClearNamedFramebufferfi(mFramebuffer, GL_DEPTH_STENCIL, 0, 1, 0);
    states.Forget();
  }
}

GLuint BoundTargets::FindFramebuffer(const GLuint (&colors)[kColors], GLuint depth) {
  for (const Framebuffer& known : mFramebuffers)
    if (known.depth == depth && std::ranges::equal(known.colors, colors)) return known.id;
  Framebuffer made;
  made.depth = depth;
  std::ranges::copy(colors, made.colors);
  glCreateFramebuffers(1, &made.id);
  GLenum buffers[kColors];
  for (int i = 0; i < kColors; ++i) {
    buffers[i] = colors[i] ? GL_COLOR_ATTACHMENT0 + i : GL_NONE;
    if (colors[i]) glNamedFramebufferTexture(made.id, GL_COLOR_ATTACHMENT0 + i, colors[i], 0);
  }
  glNamedFramebufferDrawBuffers(made.id, kColors, buffers);
  if (depth) glNamedFramebufferTexture(made.id, GL_DEPTH_STENCIL_ATTACHMENT, depth, 0);
  if (glCheckNamedFramebufferStatus(made.id, GL_DRAW_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE)
    reportErrorOnce(u"The device can't draw into this combination of targets");
  mFramebuffers.push_back(made);
  return made.id;
}

void BoundTargets::Forget(const ATarget* target) {
  const auto forget = [&](AutoPtr<ATarget>& place) {
    if (place == target) place = nullptr, mChanged = true;
  };
  std::ranges::for_each(mColors, forget);
  forget(mDepth);
}

void BoundTargets::ForgetTexture(GLuint texture) {
  std::erase_if(mFramebuffers, [&](const Framebuffer& framebuffer) {
    if (framebuffer.depth != texture && std::ranges::count(framebuffer.colors, texture) == 0)
      return false;
    if (mFramebuffer == framebuffer.id) mFramebuffer = 0, mChanged = true;
    glDeleteFramebuffers(1, &framebuffer.id);
    return true;
  });
}

}  // namespace QVR::Devices
