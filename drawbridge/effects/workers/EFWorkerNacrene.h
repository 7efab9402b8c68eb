#pragma once

#include "QVR/QMXAssetTranslator.h"
#include "drawbridge/effects/workers/EFWorkerLumiVist.h"

namespace krDrawBridge {

// The record of an asset material: it holds what the translator has made of the asset.
class NacreneEffectCreationData : public EffectCreationData {
 public:
  NacreneEffectCreationData(AppearanceRef appearance, EffectInstance* translated,
                            EffectInstance* passing)
      : EffectCreationData(std::move(appearance), passing),
        m_translated(translated),
        m_passing(passing) {
    setTransparencyPass(passing);
  }

  EffectInstance* getTranslated() const { return m_translated; }
  EffectInstance* getPassing() const { return m_passing; }  // null for opaque assets

  IString getKey() const override;
  // Also hands over the translated instances' values and the ray-traced material.
  void applyToInstance(EffectInstance* instance) const override;

 private:
  AutoPtr<EffectInstance> m_translated, m_passing;
};

// Materials of the asset library. The translator makes their shader; this gives it all lights,
// decals, clipping and baked occlusion.
class EFWorkerNacrene : public EFWorkerLumiVist {
 public:
  explicit EFWorkerNacrene(AVirtualDevice& device)
      : EFWorkerLumiVist(device, false), m_translator(&device) {}

  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef) override;
  SchemeDataRef createGraphicSchemeData(AppearanceRef appearance) override;
  EffectInstance* createEffectInstance(const DataRef& data) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*& bump) override;
  Source buildTransparencyGraph(GraphBuilder& graph) override;

 private:
  DataRef translate(const QVR::QMX::assets::IAssetInstance* asset, const AppearanceRef& appearance);

  QVR::QMX::QMXAssetTranslator m_translator;
};

}  // namespace krDrawBridge
