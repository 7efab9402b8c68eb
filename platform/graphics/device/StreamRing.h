#pragma once

#include "platform/graphics/device/Gl.h"

namespace QVR::Devices {

// Room for data that is drawn once, in one buffer with a part for each of three frames: one is
// written while the device still reads the others. The buffer ends with the context, which must be
// current in every call.
class StreamRing {
 public:
  struct Room {
    void* data;
    GLuint buffer;
    std::size_t offset;
  };
  // Fill and draw it before the next call, which may put a larger buffer in the place of this one.
  Room Allocate(std::size_t size);
  void NextFrame();  // waits until the device has read what was written three frames ago

 private:
  static constexpr int kFrames = 3;

  void MakeBuffer(std::size_t part);

  GLuint mBuffer = 0;
  unsigned char* mData = nullptr;
  std::size_t mPart = 0, mUsed = 0;  // bytes for a frame, and those that the current one has used
  int mFrame = 0;
  GLsync mFences[kFrames] = {};  // passed once the device has read the part
};

}  // namespace QVR::Devices
