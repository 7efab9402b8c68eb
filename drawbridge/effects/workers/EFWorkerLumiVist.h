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

 protected:
  void classifyMaterial(EffectCreationData& data) const;  // the decal too
  static void classifyDecal(EffectCreationData& data);
  void prepareDecal(EffectCreationData& data) const;  // derives its placement and its sampler

 private:
  void setLightingWeight(EffectCreationData& data) const;
  void setSamplers(const ParametersRef& values) const;

  const bool m_unlit;
  bool m_lightingBalance = false;
};

}  // namespace krDrawBridge
