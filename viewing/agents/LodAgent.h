#pragma once

#include <atomic>
#include <memory>

#include "viewing/render/Types.h"

namespace krViewing {

// Lets the graphics layer's "LODAgent" choose levels of detail in the first pass after Reset, and
// in no other, so that all passes of a frame show the same. Its input is that agent's "LOD
// Strategy". The switches hold for the whole process.
class LodAgent : public AAgent {
 public:
  LodAgent();
  IClone* Clone() override { return new LodAgent; }

  static void Reset() { myCalculated = false; }
  static void Enable(bool on) { myEnabled = on; }  // off: the levels stay as they are
  static bool IsEnabled() { return myEnabled; }
  static void RTMode(bool on) { myRTMode = on; }  // on: each group gets its finest level

  bool BeginPass(ADrawContext& context, IWorld* world, bool flag) override;
  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override;
  void EndPass(ADrawContext& context, IWorld* world) override;

 private:
  bool isChoosing() const { return m_inner && myEnabled && !myCalculated; }

  static std::atomic<bool> myEnabled, myCalculated, myRTMode;
  std::unique_ptr<AAgent> m_inner;  // null before the graphics layer is started
};

}  // namespace krViewing
