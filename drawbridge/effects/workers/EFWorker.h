#pragma once

#include "drawbridge/effects/GraphBuilder.h"
#include "drawbridge/effects/GraphicSchemeCreationData.h"

namespace krDrawBridge {

using SchemeDataRef = kr::Reference<GraphicSchemeCreationData>;

// Turns the materials of one family into effects. The effect factory owns the workers and asks them
// in order. Layer 0 is an appearance's base material, layer n its layer material n - 1.
class EFWorker : public kr::Thing {
 public:
  explicit EFWorker(AVirtualDevice& device) : m_device(device) {}

  virtual bool accepts(const IString& materialType) const = 0;
  // Null leaves the layer to the next worker. The overrides may be null.
  virtual DataRef createData(AppearanceRef appearance, int layer, ParametersRef overrides);
  virtual SchemeDataRef createGraphicSchemeData(AppearanceRef appearance);

  // The graphs may depend only on what is in the key of the builder's record. `bump` is set to the
  // fragment that gives lights and environment another normal, if there is one.
  virtual Source buildEffectGraph(GraphBuilder& graph, AFragment*& bump) = 0;
  virtual Source buildTransparencyGraph(GraphBuilder&) { return {}; }
  // An instance that needs no graph, or null.
  virtual EffectInstance* createEffectInstance(const DataRef&) { return nullptr; }

  void setRayTracing(bool on) { m_rayTracing = on; }  // for the records that are made from now on

  static bool isAssetType(const IString& materialType);
  static bool isLegacyType(const IString& materialType);  // one of the system's own
  static bool isUnlitType(const IString& materialType);
  static bool isLocatorType(const IString& materialType);  // only the ray tracer has a look for it
  static krScene::Appearance::Material layerMaterial(const krScene::Appearance& appearance,
                                                     int layer);

 protected:
  static void takeLayer(EffectCreationData& data, int layer);  // its parameters and its material
  // Records the given `feature` bits, for GraphBuilder::applyFeatures.
  static void classify(EffectCreationData& data, unsigned features);

  AVirtualDevice& m_device;
  bool m_rayTracing = false;
};

}  // namespace krDrawBridge
