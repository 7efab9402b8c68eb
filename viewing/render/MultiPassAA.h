#pragma once

#include "viewing/render/Types.h"

// The graphics layer's helpers for anti-aliasing in several passes, able to give their targets back
// to the device's cache between frames.
namespace krViewing {

class FrameAccumulator : public GeneralAccumulator {
 public:
  using GeneralAccumulator::GeneralAccumulator;

  void releaseTarget() {
    if (mTexture) mTexture->TheTexture(nullptr);
    ResetAccumBuffer();
  }
};

class MultiPassAAIterator : public MPAAIterator {
 public:
  using MPAAIterator::MPAAIterator;

  void releaseTarget() {
    if (mPassTarget) mPassTarget->EndUse();
    mPassTarget = nullptr;
  }
};

}  // namespace krViewing
