#pragma once

#include "drawbridge/effects/workers/EFWorkerLumiVist.h"

namespace krDrawBridge {

// The system's own materials without light. Endings of the type, such as "_DT", say what feeds the
// channels.
class EFWorkerUnlit : public EFWorkerLumiVist {
 public:
  explicit EFWorkerUnlit(AVirtualDevice& device) : EFWorkerLumiVist(device, true) {}

  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  SchemeDataRef createGraphicSchemeData(AppearanceRef appearance) override;
};

}  // namespace krDrawBridge
