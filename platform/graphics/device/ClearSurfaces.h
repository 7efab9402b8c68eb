#pragma once

#include <functional>
#include <memory>

#include "platform/graphics/device/AppliedStates.h"
#include "platform/graphics/fragments/Program.h"

namespace QVR::Devices {

class DeviceData;
struct GlProgram;

// Blends clear things from far to near at each pixel, however they lie in each other. What they
// would draw is collected in a list for each pixel of the target, which is then sorted and blended.
// Where LUMIVIST_DISABLE_NEW_TRANSPARENCY was true when the device was made, where there are
// several targets, no memory for the lists, or a driver that can't do it, the things are drawn as
// they come.
class ClearSurfaces {
 public:
  explicit ClearSurfaces(DeviceData& data);

  // `draw` draws the things, best from far to near, and tells each of them to Next. If they need
  // more room, it is called again.
  void Blend(const std::function<void()>& draw);
  // Where surfaces coincide, as those of a drink and its glass, the thing of the higher rank is
  // around the other one. Mirrored things have negative ranks. The sag tells how far the triangles
  // may lie below the bent surface that they are for.
  void Next(int rank, float sag) { mRank = rank, mDraws = 0, mSag = sag; }

  // For the device, while things are drawn:
  bool IsCollecting() const { return mIsCollecting; }
  static Program Collecting(Program program);  // instead of drawing
  void GiveUp() { mIsDisabled = true; }        // when only that doesn't compile
  void Adapt(RasterizerValues& rasterizer, DepthStencilValues& depth, BlendValues& blend,
             PixelArea& scissor);

 private:
  struct Counts {
    unsigned surfaces = 0, tiles = 0;
  };
  Counts Collect(const std::function<void()>& draw);
  bool MakePrograms();
  bool MakeRoom(int rowsLeft);
  void BlendLists(int tiles);

  DeviceData& mData;
  bool mIsDisabled;
  std::unique_ptr<GlBuffer> mLists, mSurfaces;
  const GlProgram *mBlend = nullptr, *mColors = nullptr;
  int mSamples = 0;          // of the targets that they are for
  PixelArea mPart{};         // of the target, for which there are lists
  std::size_t mInARow = 64;  // as many surfaces as were in the fullest part of the last picture
  bool mIsDrawing = false, mIsCollecting = false;
  int mRank = 0, mDraws = 0;
  float mSag = 0;
};

}  // namespace QVR::Devices
