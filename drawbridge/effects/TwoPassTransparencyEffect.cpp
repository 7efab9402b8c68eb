/*
 * Draws a transparent surface in layers: the first pass multiplies what lies behind it by a
 * colour, and the later passes blend their light over that. The instance holds the layers and
 * flattens their passes into one list; the effect looks up each pass there, sets the blend state
 * for it, makes that layer's effect active and hands the pass on. Update must come before
 * ActivatePass, as it selects the instance and refreshes the list. PassesFinished and Terminate
 * both restore the device's states.
 */
#include "drawbridge/effects/TwoPassTransparencyEffect.h"

#include <algorithm>
#include <utility>

namespace krDrawBridge {

using namespace QVR::Devices;

namespace {

constexpr int kLayerParameter = 1;  // the layered effect has one of its own before it

const ParameterValues::InstanceList& layersOf(const EffectInstance& instance) {
  return instance.Values().Instances(kLayerParameter);
}

// Whether a field of the first type can stand for one of the second, and holds more.
bool isWider(int type, int than) {
  constexpr std::pair<int, int> kGroups[] = {{0, 3}, {6, 7}, {15, 16}, {20, 23}};
  // Both types must lie in one group: 3 is wider than 1, but 6 is not wider than 3, nor is a type
  // wider than itself.
  return std::ranges::any_of(kGroups, [&](const auto& group) {
    return group.first <= than && than < type && type <= group.second;
  });
}

void merge(AVertexFormat& format, const AVertexFormat& other) {
  // Keeps the fields that are there and appends those with an unknown key. For a key in both
  // formats the type changes only to a wider one of the same group; otherwise the type that came
  // first stays.
  for (int i = 0; i < other.Count(); ++i) {
    const AVertexFormat::Field& field = other.At(i);
    const int known = format.Find(field.key);
    if (known < 0)
      format.Add(field);
    else if (isWider(field.type, format.FieldType(known)))
      format.FieldType(known, field.type);
  }
}

// A pass or a texture of one of the layers.
struct LayerMapEntry {
  int layer, index;
};

}  // namespace

void TwoPassTransparencyEffectInstance::InsertLayer(int position, EffectInstance* layer) {
  if (!layer) return;
  // An index out of range is moved to the nearest end: with two layers, 9 appends and -1 puts the
  // layer in front. The code that walks the layers counts on having no null among them.
  Values().Instances(kLayerParameter).Insert(std::clamp(position, 0, LayerCount()), layer);
}

int TwoPassTransparencyEffectInstance::LayerCount() const { return layersOf(*this).Count(); }

EffectInstance* TwoPassTransparencyEffectInstance::Layer(int index) const {
  return layersOf(*this)[index];
}

void TwoPassTransparencyEffectInstance::IsColorless(bool on) {
  m_colorless = on;
  // The pass list leaves out the first layer when this is on, but the flag is not part of the
  // version that the list is checked against.
  InvalidateLayers();
}

// Keeps the lists of all passes and all textures of its layers until those change.
class TwoPassTransparencyEffect::TwoPassTransparencyEffectInstanceImp
    : public TwoPassTransparencyEffectInstance {
 public:
  using TwoPassTransparencyEffectInstance::TwoPassTransparencyEffectInstance;

  ~TwoPassTransparencyEffectInstanceImp() override {
    // The effect keeps a plain pointer to the instance of its last Update. Once that is cleared,
    // GetPassCount gives 0 and ActivatePass does nothing.
    if (effect().m_current == this) effect().m_current = nullptr;
  }

  IClone* Clone() override {
    auto* const copy = static_cast<TwoPassTransparencyEffectInstanceImp*>(EffectInstance::Clone());
    copy->IsColorless(IsColorless());
    copy->IsLiquid(IsLiquid());
    return copy;
  }

  void InvalidateLayers() override { m_passGeneration = m_texturesVersion = std::nullopt; }

  int TextureCount() override { return int(textureMap().size()); }

  TextureInstance* Texture(int index) override {
    // TextureCount also rebuilds the texture list if needed, so it must be called before
    // m_textureMap is read.
    if (index < 0 || index >= TextureCount()) return nullptr;
    return Layer(m_textureMap[index].layer)->Texture(m_textureMap[index].index);
  }

  using EffectInstance::IsTransparent;
  bool IsTransparent(const ADrawContext& context, const QVR::vec4<float>* data) const override {
    return LayerCount() > 0 && Layer(0)->IsTransparent(context, data);
  }

  ECullMode HiddenSide() const override {
    return LayerCount() > 0 ? Layer(LayerCount() - 1)->HiddenSide() : kCullNone;
  }

  std::size_t SizeInMemory(EMemoryScope scope) override {
    std::size_t size = 0;
    if (scope == kAllMemory || scope == kOwnMemory)
      size = sizeof *this + LayerCount() * sizeof(EffectInstance*);
    for (EffectInstance* layer : layersOf(*this)) size += layer->SizeInMemory(scope);
    return size;
  }

  // A layer's effect tells its number of passes only while that layer is applied.
  void updatePassMap(ADrawContext& context, int deviceGeneration) const {
    if (m_passGeneration == deviceGeneration && m_passesVersion == Values().Version()) return;
    m_passMap.clear();
    // Starts at 1 for a colourless instance. Otherwise two layers with one and two passes give {0,
    // 0}, {1, 0}, {1, 1}. The loop leaves the last layer active and applied, which switchToLayer
    // records in the effect.
    for (int i = IsColorless(); i < LayerCount(); ++i) {
      effect().switchToLayer(context, Layer(i));
      Layer(i)->Apply(context);
      const int passes = int(Layer(i)->Effect()->GetPassCount(context));
      for (int pass = 0; pass < passes; ++pass) m_passMap.push_back({i, pass});
    }
    m_passGeneration = deviceGeneration;
    m_passesVersion = Values().Version();
  }

  const std::vector<LayerMapEntry>& passMap() const { return m_passMap; }

 private:
  TwoPassTransparencyEffect& effect() const {
    return static_cast<TwoPassTransparencyEffect&>(*Effect());
  }

  const std::vector<LayerMapEntry>& textureMap() {
    if (m_texturesVersion == Values().Version()) return m_textureMap;
    m_textureMap.clear();
    for (int i = 0; i < LayerCount(); ++i)
      for (int t = 0; t < Layer(i)->TextureCount(); ++t) m_textureMap.push_back({i, t});
    m_texturesVersion = Values().Version();
    return m_textureMap;
  }

  // Each map with the version of the layer list, and the device's, for which it was made.
  mutable std::vector<LayerMapEntry> m_passMap;
  mutable unsigned m_passesVersion = 0;
  mutable std::optional<int> m_passGeneration;
  std::vector<LayerMapEntry> m_textureMap;
  std::optional<unsigned> m_texturesVersion;
};

TwoPassTransparencyEffect::TwoPassTransparencyEffect(AVirtualDevice* device)
    : LayeredEffect(device),
      m_defaultFormat(device->Caches()->Formats()->Acquire(kVertexPosition)),
      m_firstPassState(device),
      m_laterPassState(device) {
  Parameters().Add(
      new AParameter(Intern(u"Two Pass Array"), nullptr, AParameter::kEffectInstances, false, 0));
}

TwoPassTransparencyEffectInstance* TwoPassTransparencyEffect::NewInstance() {
  return new TwoPassTransparencyEffectInstanceImp(this, NextInstanceNumber());
}

AVertexFormat* TwoPassTransparencyEffect::RequiredVertexFormat(const EffectInstance* instance) {
  if (!instance)
    return m_activeLayer ? m_activeLayer->Effect()->RequiredVertexFormat(nullptr)
                         : m_defaultFormat.Get();
  FormatCache& formats = *mDevice->Caches()->Formats();
  const auto& layers = layersOf(*instance);
  if (layers.Count() == 0) return formats.Acquire(kVertexPosition);

  AVertexFormat* const first = layers[0]->Effect()->RequiredVertexFormat(layers[0]);
  // A clone is widened, so the format that the first layer's effect gave out stays as it is. If
  // nothing was added, that one is returned; otherwise m_defaultFormat holds on to the merged one,
  // since the caller gets a plain pointer.
  const AutoPtr<AVertexFormat> merged(first->Clone());
  for (int i = 1; i < layers.Count(); ++i)
    merge(*merged, *layers[i]->Effect()->RequiredVertexFormat(layers[i]));
  if (*merged == *first) return first;
  return m_defaultFormat = formats.Acquire(merged);
}

void TwoPassTransparencyEffect::Activate(ADrawContext& context, bool flag) {
  if (!mKeepActive) LayeredEffect::Activate(context, flag);
}

void TwoPassTransparencyEffect::Terminate() {
  if (m_activeLayer) m_activeLayer->Effect()->Terminate();
  m_activeLayer = nullptr;
  m_activeLayerIndex = -1;
  restoreStates();
  LayeredEffect::Terminate();
}

void TwoPassTransparencyEffect::Update(ADrawContext& context, const EffectInstance& instance) {
  LayeredEffect::Update(context, instance);
  m_current = static_cast<const TwoPassTransparencyEffectInstanceImp*>(&instance);
  m_current->updatePassMap(context, mDevice->StateGeneration());
  // Set even when the pass list was still valid: the active layer may have got new values since it
  // was last applied.
  m_applyNeeded = true;
}

unsigned TwoPassTransparencyEffect::GetPassCount(ADrawContext&) {
  return m_current ? unsigned(m_current->passMap().size()) : 0;
}

void TwoPassTransparencyEffect::ActivatePass(ADrawContext& context, unsigned pass) {
  if (pass >= GetPassCount(context)) return;
  const auto [layerIndex, layerPass] = m_current->passMap()[pass];
  // Only the first pass of layer 0 multiplies. For a colourless instance the list begins with
  // layer 1, so all of its passes blend as later ones.
  setStatesFor(layerIndex == 0 && layerPass == 0 ? Phase::kFirstPass : Phase::kLaterPass);
  // The layer that is left must finish before switchToLayer, which may terminate its effect.
  if (layerIndex != m_activeLayerIndex && m_activeLayer)
    m_activeLayer->Effect()->PassesFinished(context);
  m_activeLayerIndex = layerIndex;
  switchToLayer(context, m_current->Layer(layerIndex));
  // Applies once after an Update or a change of layer; further passes of the same layer skip it.
  if (std::exchange(m_applyNeeded, false)) m_activeLayer->Apply(context);
  m_activeLayer->Effect()->ActivatePass(context, unsigned(layerPass));
}

void TwoPassTransparencyEffect::PassesFinished(ADrawContext& context) {
  if (m_activeLayer) m_activeLayer->Effect()->PassesFinished(context);
  restoreStates();
}

void TwoPassTransparencyEffect::switchToLayer(ADrawContext& context, EffectInstance* layer) {
  if (layer == m_activeLayer) return;
  // Layers that share an effect keep it active between them; then only the values must be applied
  // again.
  if (!m_activeLayer || m_activeLayer->Effect() != layer->Effect()) {
    if (m_activeLayer) m_activeLayer->Effect()->Terminate();
    layer->Effect()->Activate(context, true);
  }
  m_activeLayer = layer;
  m_applyNeeded = true;
}

// The state of the later passes lies on top of the first pass's.
void TwoPassTransparencyEffect::setStatesFor(Phase phase) {
  // Even a draw that begins with a later pass first commits this state, which holds the depth
  // settings. restoreStates restores only this lower one, so commitLaterPassState must set nothing
  // that the first pass's state does not set too.
  if (m_phase == Phase::kNoState) commitFirstPassState();
  if (phase == Phase::kFirstPass && m_phase == Phase::kLaterPass) m_laterPassState.Restore();
  if (phase == Phase::kLaterPass && m_phase != Phase::kLaterPass) commitLaterPassState();
  m_phase = phase;
}

// Later passes must meet the depth of the first, so strict depth tests let equal depths pass.
void TwoPassTransparencyEffect::commitFirstPassState() {
  StateSetter& state = m_firstPassState;
  state.Clear();  // the depth test may be another one than at the last draw
  if (const ADepthStencilState* depth = mDevice->DepthStencilState(); depth->DepthEnable()) {
    state.DepthWriteEnable(false);
    if (depth->DepthFunction() == kLess) state.DepthFunction(kLessEqual);
    if (depth->DepthFunction() == kGreater) state.DepthFunction(kGreaterEqual);
    if (depth->DepthFunction() == kNotEqual) state.DepthFunction(kAlways);
  }
  // The result is the background times the source colour: 0.8 behind a colour of 0.5 becomes 0.4.
  // The target keeps its alpha.
  state.Operation(kBlendAdd, 0);
  state.SourceBlend(kBlendZero, 0);
  state.DestinationBlend(kBlendSourceColor, 0);
  state.AlphaSourceBlend(kBlendZero, 0);
  state.AlphaDestinationBlend(kBlendOne, 0);
  state.BlendEnable(true, 0);
  state.Commit();
}

void TwoPassTransparencyEffect::commitLaterPassState() {
  StateSetter& state = m_laterPassState;
  // The values below are constant, so a state built earlier can be used again. The blend takes
  // colour already multiplied by alpha: 0.3 with alpha 0.25 over 0.4 gives 0.3 + 0.75 * 0.4 = 0.6.
  if (state.Reapply(false)) return;
  state.Operation(kBlendAdd, 0);
  state.SourceBlend(kBlendOne, 0);
  state.DestinationBlend(kBlendInvSourceAlpha, 0);
  state.AlphaSourceBlend(kBlendOne, 0);
  state.AlphaDestinationBlend(kBlendInvSourceAlpha, 0);
  state.BlendEnable(true, 0);
  state.Commit();
}

void TwoPassTransparencyEffect::restoreStates() {
  // The exchange lets a second call do nothing, as when Terminate follows PassesFinished.
  if (std::exchange(m_phase, Phase::kNoState) != Phase::kNoState) m_firstPassState.Restore();
}

}  // namespace krDrawBridge
