#include <algorithm>

#include "QVR/Frames.h"

namespace QVR::Devices {

UniformTileIterator::~UniformTileIterator() { Release(); }

void UniformTileIterator::Release() {
  for (AutoPtr<ATarget>* target : {&mContext.mColor, &mContext.mDepth}) {
    if (*target) (*target)->EndUse();
    *target = nullptr;
  }
  mTiles = {};
  mNext = 0;
}

bool UniformTileIterator::Initialize(IRenderCamera* camera, const vec2<int>& size, EFormat format,
                                     EMultiSampleType samples, int quality, int margin,
                                     const vec2<int>& tile) {
  Release();
  if (!mDevice || !camera || size.x < 1 || size.y < 1 || tile.x < 1 || tile.y < 1 || margin < 0)
    return false;
  if (2 * margin >= std::min(tile.x, tile.y)) return false;  // nothing of a tile would be left
  const auto acquire = [&](EFormat targetFormat) {
    return mDevice->Caches()->Targets()->AcquireTarget(tile.x, tile.y, targetFormat, samples,
                                                       quality, 1, false, 0, false, false, false);
  };
  mContext.mColor = acquire(format);
  mContext.mDepth = acquire(kFormatDepthStencil);
  if (!mContext.mColor || !mContext.mDepth) return false;
  mCamera = camera;
  mSize = size;
  mTile = tile;
  mMargin = margin;
  mShown = {tile.x - 2 * margin, tile.y - 2 * margin};
  mTiles = {(size.x + mShown.x - 1) / mShown.x, (size.y + mShown.y - 1) / mShown.y};
  return true;
}

TileContext* UniformTileIterator::Next() {
  if (mNext >= mTiles.x * mTiles.y) return nullptr;
  mContext.mX0 = mNext % mTiles.x * mShown.x;
  mContext.mY0 = mNext / mTiles.x * mShown.y;
  mContext.mX1 = std::min(mContext.mX0 + mShown.x, mSize.x);
  mContext.mY1 = std::min(mContext.mY0 + mShown.y, mSize.y);
  ++mNext;

  // The part of the picture that the target covers, margin and all, becomes the whole view.
  const float left = 2.0f * float(mContext.mX0 - mMargin) / float(mSize.x) - 1;
  const float top = 1 - 2.0f * float(mContext.mY0 - mMargin) / float(mSize.y);
  const float scaleX = float(mSize.x) / float(mTile.x), scaleY = float(mSize.y) / float(mTile.y);
  const ADevMatrix part(mat4<float>{
      {scaleX, 0, 0, 0, 0, scaleY, 0, 0, 0, 0, 1, 0, -1 - left * scaleX, 1 - top * scaleY, 0, 1}});
  mContext.mCamera = new ARenderCamera(
      new SharedMatrix(mCamera->ViewMatrix()->mMatrix),
      new SharedMatrix(ADevMatrix::Multiply(mCamera->ProjMatrix()->mMatrix, part)));
  mContext.mCamera->TargetDistance(mCamera->TargetDistance());
  return &mContext;
}

}  // namespace QVR::Devices
