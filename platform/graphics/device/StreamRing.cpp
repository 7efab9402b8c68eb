/*
 * Hands out pieces of one mapped buffer. Allocate moves mUsed along the part of the current frame;
 * NextFrame sets a fence behind that part, steps to the next one and waits for its fence before it
 * is written again.
 */
#include "platform/graphics/device/StreamRing.h"

#include <algorithm>

namespace QVR::Devices {

StreamRing::Room StreamRing::Allocate(std::size_t size) {
  // Sizes become multiples of 64, so the offsets are too: 100 bytes take 128.
  size = (size + 63) & ~std::size_t(63);
  // At least doubling keeps new buffers rare: a full part of 262144 bytes is followed by one of
  // 524288.
  if (mUsed + size > mPart) MakeBuffer(std::max({std::size_t(1) << 18, 2 * mPart, 2 * size}));
  const std::size_t offset = mFrame * mPart + mUsed;
  mUsed += size;
  return {mData + offset, mBuffer, offset};
}

void StreamRing::MakeBuffer(std::size_t part) {
  if (mBuffer) {
    glFinish();
    glDeleteBuffers(1, &mBuffer);
  }
  for (GLsync& fence : mFences) {
    if (fence) glDeleteSync(fence);
    fence = nullptr;
  }
  const GLbitfield flags = GL_MAP_WRITE_BIT | GL_MAP_PERSISTENT_BIT | GL_MAP_COHERENT_BIT;
  const auto size = GLsizeiptr(kFrames * part);
  glCreateBuffers(1, &mBuffer);
  glNamedBufferStorage(mBuffer, size, nullptr, flags);
  mData = static_cast<unsigned char*>(glMapNamedBufferRange(mBuffer, 0, size, flags));
  mPart = part;
  mUsed = 0;
}

void StreamRing::NextFrame() {
  if (!mBuffer) return;
  if (mUsed) mFences[mFrame] = glFenceSync(GL_SYNC_GPU_COMMANDS_COMPLETE, 0);
  mFrame = (mFrame + 1) % kFrames;
  if (GLsync& fence = mFences[mFrame]) {
    glClientWaitSync(fence, GL_SYNC_FLUSH_COMMANDS_BIT, 1'000'000'000);
    glDeleteSync(fence);
    fence = nullptr;
  }
  mUsed = 0;
}

}  // namespace QVR::Devices
