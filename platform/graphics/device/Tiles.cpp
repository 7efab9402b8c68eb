// The tiles of QVR/Frames.h, in which a picture larger than a target is drawn.
#include <algorithm>

#include "QVR/Frames.h"
#include "QVR/TileCamera.h"

namespace QVR::Devices {

ARenderCamera* NewTileCamera(const IRenderCamera& camera, const vec2<int>& pictureSize,
                             const vec2<int>& tileOrigin, const vec2<int>& tileSize) {
  const float left = 2.0f * float(tileOrigin.x) / float(pictureSize.x) - 1;
  const float top = 1 - 2.0f * float(tileOrigin.y) / float(pictureSize.y);
  const float scaleX = float(pictureSize.x) / float(tileSize.x);
  const float scaleY = float(pictureSize.y) / float(tileSize.y);
  const ADevMatrix part(mat4<float>{
      {scaleX, 0, 0, 0, 0, scaleY, 0, 0, 0, 0, 1, 0, -1 - left * scaleX, 1 - top * scaleY, 0, 1}});
  auto* tile =
      new ARenderCamera(new SharedMatrix(camera.ViewMatrix()->mMatrix),
                        new SharedMatrix(ADevMatrix::Multiply(camera.ProjMatrix()->mMatrix, part)));
  tile->TargetDistance(camera.TargetDistance());
  return tile;
}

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

  mContext.mCamera =
      NewTileCamera(*mCamera, mSize, {mContext.mX0 - mMargin, mContext.mY0 - mMargin}, mTile);
  return &mContext;
}

}  // namespace QVR::Devices
