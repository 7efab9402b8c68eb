// The cameras of QVR/Devices.h: their matrices, and the jitter for smoothed pictures.
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {

ARenderCamera::ARenderCamera() : ARenderCamera(nullptr, nullptr) {}

ARenderCamera::ARenderCamera(SharedMatrix* view, SharedMatrix* projection)
    : mProjection(projection ? projection : new SharedMatrix), mWorld(new SharedMatrix) {
  ARenderCamera::ViewMatrix(view ? view : new SharedMatrix);
}

ARenderCamera::ARenderCamera(const ARenderCamera& other)
    : IRenderCamera(other),
      mView(new SharedMatrix(other.mView->mMatrix)),
      mProjection(new SharedMatrix(other.mProjection->mMatrix)),
      mWorld(new SharedMatrix(other.mWorld->mMatrix)),
      mTargetDistance(other.mTargetDistance) {}

ARenderCamera& ARenderCamera::operator=(const ARenderCamera& other) {
  mView = new SharedMatrix(other.mView->mMatrix);
  mProjection = new SharedMatrix(other.mProjection->mMatrix);
  mWorld = new SharedMatrix(other.mWorld->mMatrix);
  mTargetDistance = other.mTargetDistance;
  return *this;
}

void ARenderCamera::ViewMatrix(SharedMatrix* matrix) {
  if (!matrix) return;
  mView = matrix;
  mWorld->mMatrix = inverse(matrix->mMatrix.mMatrix);
}

void ARenderCamera::ProjMatrix(SharedMatrix* matrix) {
  if (matrix) mProjection = matrix;
}

void ARenderCamera::WorldMatrix(SharedMatrix* matrix) {
  if (!matrix) return;
  mWorld = matrix;
  mView->mMatrix = inverse(matrix->mMatrix.mMatrix);
}

vec3<float> ARenderCamera::Position() const {
  return {mWorld->M41(), mWorld->M42(), mWorld->M43()};
}

// Where the projection gives the depths 0 and 1.
float ARenderCamera::NearClip() const {
  return mProjection->M33() != 0 ? -mProjection->M43() / mProjection->M33() : 0;
}
float ARenderCamera::FarClip() const {
  const float slope = mProjection->M33() - mProjection->M34();
  return slope != 0 ? (mProjection->M44() - mProjection->M43()) / slope : 0;
}

void ARenderCamera::Activate(ADrawContext& context) {
  context.Camera(this);
  context.ViewMatrix(mView);
  context.ProjMatrix(mProjection);
  context.Perspective(IsPerspective());
}

void ARenderCamera::Prepare(ADrawContext& context, ATarget* target, ATarget* depth) {
  if (context.VirtualDevice()) context.VirtualDevice()->SetTargets(1, &target, depth);
  Activate(context);
}

void JitteredCamera::SetJitterMode(int, int count, const vec2<float>* offsets) {
  mOffsets.assign(offsets, offsets + (offsets ? std::max(count, 0) : 0));
  mIndex = 0;
}

void JitteredCamera::CopyView(IRenderCamera* camera) {
  if (!camera) return;
  ViewMatrix()->mMatrix = camera->ViewMatrix()->mMatrix;
  ViewMatrix(ViewMatrix());
  ProjMatrix()->mMatrix = camera->ProjMatrix()->mMatrix;
  ProjMatrix(ProjMatrix());
  TargetDistance(camera->TargetDistance());
}

void JitteredCamera::CopyJitter(IRenderCamera* camera) {
  const auto* other = dynamic_cast<const JitteredCamera*>(camera);
  if (!other) return;
  mOffsets = other->mOffsets;
  mIndex = other->mIndex;
}

void JitteredCamera::Activate(ADrawContext& context) {
  ARenderCamera::Activate(context);
  AVirtualDevice* device = context.VirtualDevice();
  ATarget* target = device ? device->Target(0) : nullptr;
  if (device && !target) target = device->DepthTarget();  // where depths are drawn alone
  if (mIndex < 0 || mIndex >= int(mOffsets.size()) || !target) return;
  const vec2<float> offset = mOffsets[mIndex];
  const vec4<float> area = device->Viewport();
  const ADevMatrix move =
      ADevMatrix::Translation(2 * offset.x / (area.z * float(target->Width())),
                              2 * offset.y / (area.w * float(target->Height())), 0);
  if (!mMoved || mMoved->RefCount() > 1) mMoved = new SharedMatrix;
  mMoved->mMatrix = ADevMatrix::Multiply(ProjMatrix()->mMatrix, move);
  context.ProjMatrix(mMoved);
}

}  // namespace QVR::Devices
