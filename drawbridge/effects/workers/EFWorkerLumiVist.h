#pragma once

#include "drawbridge/effects/workers/EFWorker.h"

namespace krDrawBridge {

// The system's own materials: diffuse, reflection and clear coat, with bump, decal and
// transparency.
class EFWorkerLumiVist : public EFWorker {
 public:
  EFWorkerLumiVist(AVirtualDevice& device, bool unlit);

  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef overrides) override;
  SchemeDataRef createGraphicSchemeData(AppearanceRef appearance) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*& bump) override;
  Source buildTransparencyGraph(GraphBuilder& graph) override;

 private:
  void setLightingWeight(EffectCreationData& data) const;
  void setSamplers(const ParametersRef& values) const;

  const bool m_unlit;
  bool m_lightingBalance = false;
};

// The same without light. Endings of the type, such as "_DT", say what feeds the channels.
class EFWorkerUnlit : public EFWorkerLumiVist {
 public:
  explicit EFWorkerUnlit(AVirtualDevice& device) : EFWorkerLumiVist(device, true) {}

  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  SchemeDataRef createGraphicSchemeData(AppearanceRef appearance) override;
};

}  // namespace krDrawBridge
