#pragma once

#include "QVR/Cuts.h"
#include "drawbridge/Types.h"

// The clip planes and boxes in the effect of an item that is drawn. All layers are cut alike.
namespace krDrawBridge {

// The parameters of one clip. A plane has no axes.
struct ClipNames {
  UString *position, *direction, *axisMajor, *axisMinor;
};
const ClipNames& clipNames(int number);

EffectInstance* clippedLayer(EffectInstance* effect);  // may be null
int countClips(const EffectInstance& layer);
bool isClipBox(const EffectInstance& layer, int number);

// Tells picking what the clips cut off an item.
class ClipCuts : public QVR::Devices::ICuts {
 public:
  std::vector<QVR::Devices::Cut> Of(const IRenderItem& item) const override;
};

}  // namespace krDrawBridge
