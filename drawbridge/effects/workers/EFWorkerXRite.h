#pragma once

#include "drawbridge/effects/workers/EFWorkerLumiVist.h"

namespace krDrawBridge {

// Measured paint: a base colour and flakes under a clear coat, lit by the environment's cubes
// alone.
class EFWorkerXRite : public EFWorkerLumiVist {
 public:
  explicit EFWorkerXRite(AVirtualDevice& device) : EFWorkerLumiVist(device, false) {}

  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*&) override;
};

}  // namespace krDrawBridge
