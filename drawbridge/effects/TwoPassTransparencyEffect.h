#pragma once

#include "QVR/Devices.h"

namespace krDrawBridge {

// The layers of a transparent material: first its transparency layer, then the material itself.
// It is transparent when its first layer is, and has the textures of all. Null layers are ignored.
class TwoPassTransparencyEffectInstance
    : public QVR::Devices::EffectInstance,
      public QVR::Objects::NetObjectCountImpl<TwoPassTransparencyEffectInstance> {
 public:
  QVR_INTERFACE(TwoPassTransparencyEffectInstance, EffectInstance,
                u"krDrawBridge.TwoPassTransparencyEffectInstance")
  using EffectInstance::EffectInstance;

  void AddLayer(EffectInstance* layer) { InsertLayer(LayerCount(), layer); }
  void InsertLayer(int position, EffectInstance* layer);
  int LayerCount() const;
  EffectInstance* Layer(int index) const;

  // Whether the first layer lets all colours through alike: it isn't drawn then, as the later ones
  // dim what lies behind.
  bool IsColorless() const { return m_colorless; }
  void IsColorless(bool on);
  // Whether it leaves no air before what it stands against.
  bool IsLiquid() const { return m_liquid; }
  void IsLiquid(bool on) { m_liquid = on; }

  // To be called when a layer has got other passes or textures.
  virtual void InvalidateLayers() = 0;

 private:
  bool m_colorless = false, m_liquid = false;
};

// Draws coloured transparency in two steps: the first layer's first pass multiplies what lies
// behind by the light that gets through, all later ones add the material's own light. The device's
// effect cache owns the effect. For the thread that draws.
class TwoPassTransparencyEffect
    : public QVR::Devices::LayeredEffect,
      public QVR::Objects::NetObjectCountImpl<TwoPassTransparencyEffect> {
 public:
  using ADrawContext = QVR::Devices::ADrawContext;
  using AVertexFormat = QVR::Devices::AVertexFormat;
  using EffectInstance = QVR::Devices::EffectInstance;

  explicit TwoPassTransparencyEffect(QVR::Devices::AVirtualDevice* device);

  int TextureCount() override { return 0; }
  int TextureIndex(int) override { return -1; }
  // With the fields of all layers, each in the widest type that one of them asks for.
  AVertexFormat* RequiredVertexFormat(const EffectInstance* instance) override;
  TwoPassTransparencyEffectInstance* NewInstance() override;
  void Activate(ADrawContext& context, bool flag) override;
  void Terminate() override;
  void Update(ADrawContext& context, const EffectInstance& instance) override;
  unsigned GetPassCount(ADrawContext& context) override;
  void ActivatePass(ADrawContext& context, unsigned pass) override;
  void PassesFinished(ADrawContext& context) override;

 private:
  class TwoPassTransparencyEffectInstanceImp;
  enum class Phase { kNoState, kFirstPass, kLaterPass };

  void switchToLayer(ADrawContext& context, EffectInstance* layer);
  void setStatesFor(Phase phase);
  void commitFirstPassState();
  void commitLaterPassState();
  void restoreStates();

  QVR::Objects::AutoPtr<AVertexFormat> m_defaultFormat;
  const TwoPassTransparencyEffectInstanceImp* m_current = nullptr;  // clears it when it ends
  QVR::Objects::AutoPtr<EffectInstance> m_activeLayer;              // whose effect is activated
  int m_activeLayerIndex = -1;
  QVR::Devices::StateSetter m_firstPassState, m_laterPassState;
  Phase m_phase = Phase::kNoState;
  bool m_applyNeeded = true;
};

}  // namespace krDrawBridge
