// QVR/Frames.h: frames put together from several passes.
#include "QVR/Frames.h"

#include "QVR/Scripts.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/scripts/Surroundings.h"

namespace QVR::Graphics {

// False without an interpreter, and also when no script of the fragment ran, since that is what
// RenderFragment reports.
bool FragmentRenderer::RenderFrame() {
  return mInterpreter && mInterpreter->RenderFragment(mEffect);
}

namespace {
ATarget* acquire(AVirtualDevice& device, int width, int height, EFormat format, int samples) {
  return device.Caches()->Targets()->AcquireTarget(width, height, format, EMultiSampleType(samples),
                                                   0, 1, false, 0, false, false, false);
}
}  // namespace

// Draws one target over another, each colour times the weight.
bool GeneralAccumulator::Draw(ATarget* from, ATarget* into, float weight, bool add) {
  if (!mDevice || !mDevice->IsOpen() || !from || !into) return false;
  if (!mContext) {
    mContext = new ADrawContext(mDevice);
    mInterpreter = std::make_shared<ScriptInterpreter>(mContext);
    mEffect = fragmentEffect(*mDevice, Intern(u"weighedCopy"))->NewInstance();
    mTexture = new TextureInstance;
    mTexture->Sampler(AcquireSamplerState(mDevice, Intern(u"PointClamp")));
  }
  const AParameterSet& parameters = mEffect->Effect()->Parameters();
  mTexture->TheTexture(from);
  mEffect->Values().AsTexture(parameters.Find(Intern(u"source")), mTexture);
  mEffect->Values().AsFloat(parameters.Find(Intern(u"weight")), weight);
  const Surroundings surroundings(*mContext);
  mDevice->SetTargets(1, &into, nullptr);
  // mArea holds two corners while the device takes a corner and a size: (0.25, 0) to (1, 1)
  // becomes {0.25, 0, 0.75, 1}. DrawQuad derives its texture coordinates from this viewport, so it
  // must be set before the quad is drawn.
  mDevice->Viewport(
      {mArea.mMin.x, mArea.mMin.y, mArea.mMax.x - mArea.mMin.x, mArea.mMax.y - mArea.mMin.y});
  StateSetter states(mDevice);
  for (const char16_t* name : {u"FillNoCull", u"ZOff", u"BlendOff"})
    states.RenderState(Intern(name));
  // Comes after BlendOff so that a sum can switch blending on again. With all factors one, the
  // target then holds its old value plus the source times the weight.
  states.BlendEnable(add, 0);
  states.SourceBlend(kBlendOne, 0);
  states.DestinationBlend(kBlendOne, 0);
  states.AlphaSourceBlend(kBlendOne, 0);
  states.AlphaDestinationBlend(kBlendOne, 0);
  states.Commit();
  mInterpreter->DrawQuad(mEffect);
  // The texture instance outlives this call, so it lets go of the source here.
  mTexture->TheTexture(nullptr);
  return true;
}

// Takes exactly one target per call. The first after a reset overwrites the newly acquired float
// target, which therefore needs no clearing; later ones are added to it.
bool GeneralAccumulator::AccumulateTargets(ATarget* const* targets, int count, float weight) {
  if (count != 1 || !targets[0] || !mDevice) return false;
  const bool isFirst = !mTarget;
  if (isFirst)
    mTarget = acquire(*mDevice, targets[0]->Width(), targets[0]->Height(), kFormatRGBA32F, 1);
  return Draw(targets[0], mTarget, weight, !isFirst);
}

// Before anything has been accumulated mTarget is null, and Draw answers false.
bool GeneralAccumulator::ReadAccumBuffer(ATarget* into) { return Draw(mTarget, into, 1, false); }

void GeneralAccumulator::ResetAccumBuffer() {
  if (mTarget) mTarget->EndUse();
  // Null marks the next accumulated target as the first one.
  mTarget = nullptr;
}

bool MPAAIterator::Accumulate() {
  ATarget* const target = mPassTarget;
  // Equal weights add up to one: with 16 passes each counts 0.0625.
  return mAccumulator && mCount > 0 && mAccumulator->AccumulateTargets(&target, 1, 1.0f / mCount);
}

void MPAAIterator::UpdatePassParameters(AFrameRenderer& renderer, JitteredCamera* camera) {
  static UString* const cameraName = Intern(u"camera");
  static UString* const final = Intern(u"final");
  camera->JitterIndex(mPass);
  if (AParameter* parameter = renderer.GetParameter(cameraName)) parameter->AsCamera(camera);
  if (AParameter* parameter = renderer.GetParameter(final)) parameter->AsTarget(mPassTarget);
}

// Keeps the pass target while size, format and sample count match; otherwise gives it back and
// acquires another. False without a device or when no target could be acquired.
bool MPAAIterator::UpdateTarget(const ATarget& like) {
  if (mPassTarget && mPassTarget->Width() == like.Width() &&
      mPassTarget->Height() == like.Height() && mPassTarget->Format() == like.Format() &&
      mPassTarget->MultiSampleType() == like.MultiSampleType())
    return true;
  if (mPassTarget) mPassTarget->EndUse();
  mPassTarget = mDevice ? acquire(*mDevice, like.Width(), like.Height(), like.Format(),
                                  like.MultiSampleType())
                        : nullptr;
  return mPassTarget;
}

MPAARenderer::MPAARenderer(AVirtualDevice* device, MPAAIterator* iterator, AFrameRenderer* renderer)
    : mDevice(device), mIterator(iterator), mRenderer(renderer), mCamera(new JitteredCamera) {}

bool MPAARenderer::SetJitterMode(int mode, int count, const vec2<float>* offsets) {
  if (!mIterator || count < 0 || (count && !offsets)) return false;
  mCamera->SetJitterMode(mode, count, offsets);
  // The weight of a pass is one over this count, so it has to agree with the number of offsets the
  // camera was given.
  mIterator->PassCount(count);
  return true;
}

bool MPAARenderer::RenderPasses(IRenderCamera* camera, IWorld* world, ATarget* target) {
  static UString* const worldName = Intern(u"world");
  if (!camera || !target || !mRenderer || !mIterator || !mIterator->Accumulator()) return false;
  // The jitter goes to this copy of the view, not to the caller's camera.
  mCamera->CopyView(camera);
  if (AParameter* parameter = world ? mRenderer->GetParameter(worldName) : nullptr)
    parameter->AsWorld(world);
  // Drops the partial sum that a call which failed between passes leaves behind.
  mIterator->Accumulator()->ResetAccumBuffer();
  for (mIterator->Reset(); !mIterator->IsTerminated(); mIterator->NextPass()) {
    if (!mIterator->UpdateTarget(*target)) return false;
    mIterator->UpdatePassParameters(*mRenderer, mCamera);
    if (!mRenderer->RenderFrame() || !mIterator->Accumulate()) return false;
  }
  // Without a single pass the accumulator is still empty after the reset, and this gives false.
  return mIterator->Accumulator()->ReadAccumBuffer(target);
}

}  // namespace QVR::Graphics
