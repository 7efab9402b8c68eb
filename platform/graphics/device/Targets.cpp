// The targets of QVR/Textures.h and their cache.
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {

// The target's pixels in memory while it is locked.
class ATarget::ReadBack : public ISurface {
 public:
  explicit ReadBack(ATarget& target) : mTarget(target) {}

  // Reads the whole target back at each lock, whatever the mode; the mode only decides whether
  // Unlock writes the pixels back. The pointer holds until the next Lock, which may resize
  // mPixels.
  void* Lock(int mode, int* pitch) override {
    if (!mTarget.mDevice) return nullptr;
    const GlFormat format = glFormat(mTarget.Format(), false);
    mMode = mode;
    mPixels.resize(std::size_t(mTarget.Width()) * mTarget.Height() * format.bytes);
    // Resolved comes before the read because it makes the context current and because OpenGL can't
    // read a multisampled texture with glGetTextureImage.
    const GlTexture& texture = mTarget.Resolved();
    glGetTextureImage(texture.Id(), 0, format.format, format.type, GLsizei(mPixels.size()),
                      mPixels.data());
    if (pitch) *pitch = mTarget.Width() * format.bytes;
    return mPixels.data();
  }

  void Unlock() override {
    // The device is tested again, since the cache may have cut the target off between Lock and
    // Unlock.
    if (mTarget.mDevice && (mMode & kLockWrite)) {
      const GlFormat format = glFormat(mTarget.Format(), false);
      mTarget.Put(mPixels.data(), format.format, format.type, 0, 0, mTarget.Width(),
                  mTarget.Height());
    }
    mMode = 0;
  }

 private:
  ATarget& mTarget;
  int mMode = 0;
  std::vector<unsigned char> mPixels;
};

// Samples are held between 1 and 4, and only a target with more than one gets a multisampled
// texture. The quality does not reach the texture: it only has to match when the cache looks for a
// target to use again.
ATarget::ATarget(AVirtualDevice& device, int width, int height, EFormat format, int samples,
                 int quality)
    : IBaseRaster(width, height, format),
      mDevice(&device),
      mSamples(std::clamp(samples, 1, 4)),
      mQuality(quality) {
  const GlFormat gl = glFormat(format, false);
  mTexture = std::make_unique<GlTexture>(
      device,
      GlTexture::Shape{.target = GLenum(mSamples > 1 ? GL_TEXTURE_2D_MULTISAMPLE : GL_TEXTURE_2D),
                       .internal = gl.internal,
                       .width = width,
                       .height = height,
                       .samples = mSamples,
                       .bytesPerPixel = gl.bytes});
}

ATarget::~ATarget() = default;

ISurface* ATarget::Surface(int level) {
  if (level != 0) return nullptr;
  if (!mSurface) mSurface = std::make_unique<ReadBack>(*this);
  return mSurface.get();
}

void ATarget::EndUse() {
  if (mDevice) mDevice->Caches()->Targets()->ReleaseTarget(this);
}

namespace {
// Copies the whole picture between two textures of the same size through framebuffers made for
// this call. With a multisampled source this merges the samples; with a multisampled destination
// each pixel goes to all its samples.
void blit(DeviceData& data, GLuint from, GLuint to, int width, int height, bool isDepth) {
  data.Use();
  GLuint framebuffers[2];
  glCreateFramebuffers(2, framebuffers);
  const GLenum attachment = isDepth ? GL_DEPTH_STENCIL_ATTACHMENT : GL_COLOR_ATTACHMENT0;
  glNamedFramebufferTexture(framebuffers[0], attachment, from, 0);
  glNamedFramebufferTexture(framebuffers[1], attachment, to, 0);
  if (isDepth) {
    // These framebuffers have no colour attachment, so reading and drawing of colour is switched
    // off.
    glNamedFramebufferReadBuffer(framebuffers[0], GL_NONE);
    glNamedFramebufferDrawBuffer(framebuffers[1], GL_NONE);
  }
  // A blit is cut to the scissor rectangle, so a test left on would copy only a part. ForgetStates
  // below is needed because this call changes the device's state behind the back of what is
  // remembered of it.
  glDisable(GL_SCISSOR_TEST);
  glBlitNamedFramebuffer(framebuffers[0], framebuffers[1], 0, 0, width, height, 0, 0, width, height,
                         isDepth ? GL_DEPTH_BUFFER_BIT : GL_COLOR_BUFFER_BIT, GL_NEAREST);
  glDeleteFramebuffers(2, framebuffers);
  data.ForgetStates();
}
}  // namespace

// Gives a texture with one sample per pixel, which can be sampled, read and uploaded to. A target
// with one sample is its own result; otherwise the samples are merged into a second texture, and
// only if mDrawn says that they have changed since the last time. mDevice must not be null.
GlTexture& ATarget::Resolved() {
  mDevice->Data().Use();
  if (mSamples == 1) return *mTexture;
  if (!mResolvedTexture) {
    const GlFormat gl = glFormat(mFormat, false);
    mResolvedTexture =
        std::make_unique<GlTexture>(*mDevice, GlTexture::Shape{.internal = gl.internal,
                                                               .width = mWidth,
                                                               .height = mHeight,
                                                               .bytesPerPixel = gl.bytes});
    // The new texture is still empty, so the first call has to copy even if nothing was drawn.
    mDrawn = true;
  }
  if (std::exchange(mDrawn, false))
    blit(mDevice->Data(), mTexture->Id(), mResolvedTexture->Id(), mWidth, mHeight,
         mFormat == kFormatDepthStencil);
  return *mResolvedTexture;
}

GlTexture* ATarget::SamplingTexture(AVirtualDevice& device) {
  return mDevice == &device ? &Resolved() : nullptr;
}

void ATarget::Put(const void* pixels, unsigned format, unsigned type, int x, int y, int width,
                  int height) {
  // Resolved first brings the single-sample texture up to date. The blit below copies all of it
  // back, so pixels outside the rectangle would otherwise return to an older picture.
  GlTexture& texture = Resolved();
  glTextureSubImage2D(texture.Id(), 0, x, y, width, height, format, type, pixels);
  if (mSamples > 1)
    blit(mDevice->Data(), texture.Id(), mTexture->Id(), mWidth, mHeight,
         mFormat == kFormatDepthStencil);
}

void ATarget::Write(const float* rgba, int x, int y, int width, int height) {
  // Comparing with mWidth - x can't overflow as x + width could: in a target 100 wide, x = 90
  // allows a width of up to 10.
  const bool fits =
      x >= 0 && y >= 0 && width > 0 && height > 0 && width <= mWidth - x && height <= mHeight - y;
  if (mDevice && rgba && fits && mFormat != kFormatDepthStencil)
    Put(rgba, GL_RGBA, GL_FLOAT, x, y, width, height);
}

void ASwapChain::Present() {
  ++mPresentCount;
  if (Device() && Device()->Data().HasWindow())
    Device()->Data().Present(Resolved(), mWidth, mHeight);
}

ATarget* TargetCache::AcquireTarget(int width, int height, EFormat format, EMultiSampleType samples,
                                    int quality, int, bool, int, bool, bool, bool) {
  constexpr int kLargestSide = 16384;
  if (!mDevice.IsOpen() || width < 1 || height < 1 || width > kLargestSide || height > kLargestSide)
    return nullptr;
  ++mStamp;
  // A free target goes only when it is old by both counts: more than mFrameUses requests and more
  // than mFrameUses updates of the device since its release.
  std::erase_if(mTargets, [&](const auto& target) {
    return target->IsFree() && mStamp - target->mFreeSince > mFrameUses &&
           mDevice.UpdateStamp() - target->mLastFrame > mFrameUses;
  });
  // The same limits as in the constructor, so that a request for 8 samples finds a target that was
  // made with 4.
  const int wanted = std::clamp(int(samples), 1, 4);
  for (const auto& target : mTargets)
    if (target->IsFree() && target->Width() == width && target->Height() == height &&
        target->Format() == format && target->mSamples == wanted && target->mQuality == quality) {
      target->mInUse = true;
      // Without this, Find could still return the target under the name its last user gave it.
      target->Name(nullptr);
      return target;
    }
  return Keep(new ATarget(mDevice, width, height, format, wanted, quality));
}

ATarget* TargetCache::Keep(ATarget* made) {
  // The AutoPtr holds the new target from the start, so it is let go when its texture could not be
  // made. On success the list's own reference keeps it after the return.
  const AutoPtr<ATarget> target(made);
  if (!target->mTexture->IsMade()) return nullptr;
  target->mInUse = true;
  return mTargets.emplace_back(target);
}

ASwapChain* TargetCache::AcquirePresentableTarget(const ACreationParameters& parameters, bool, bool,
                                                  bool) {
  if (!mDevice.IsOpen() || parameters.mWidth < 1 || parameters.mHeight < 1) return nullptr;
  return static_cast<ASwapChain*>(
      Keep(new ASwapChain(mDevice, parameters.mWidth, parameters.mHeight, parameters.mFormat,
                          parameters.mMultiSampleType, parameters.mMultiSampleQuality)));
}

// A window's target is not used again: the next one belongs to another window or size.
void TargetCache::ReleaseTarget(ATarget* target) {
  const auto found = std::find_if(mTargets.begin(), mTargets.end(),
                                  [&](const auto& other) { return other.Get() == target; });
  if (found == mTargets.end()) return;
  mDevice.Data().mTargets.Forget(target);
  target->mInUse = false;
  target->mFreeSince = mStamp;
  target->mLastFrame = mDevice.UpdateStamp();
  if (!dynamic_cast<ASwapChain*>(target)) return;
  // Whoever still holds the target finds no device, and Lock, Write and EndUse then do nothing.
  // This must come before the erase, which may delete the target.
  target->mDevice = nullptr;
  mTargets.erase(found);
}

ATarget* TargetCache::Find(const KString& name) const {
  for (const auto& target : mTargets)
    if (target->Name() && KString(target->Name()) == name) return target;
  return nullptr;
}

// Does nothing while the used device memory is below the threshold. The stamp is on the scale of
// mStamp, which counts calls of AcquireTarget, not frames.
void TargetCache::Purge(int stamp) {
  if (ObjModel::mMemoryMonitor->GetUsedDeviceMemory() < ObjModel::mThresholdForGPUMemoryPaging)
    return;
  std::erase_if(mTargets, [&](const auto& target) {
    return target->IsFree() && target->mFreeSince <= stamp;
  });
}

void TargetCache::Clear() {
  // Targets that are still held elsewhere outlive the list and must not reach for the device any
  // more.
  for (const auto& target : mTargets) target->mDevice = nullptr;
  mTargets.clear();
}

}  // namespace QVR::Devices
