/*
 * Shows pixels from the host's memory as textures in effects. Under each id a record keeps the
 * host's pointer, size and format, and the bindings: which appearance, layer, effect and channels
 * show it. The host creates a texture, sets its pixels and reports when they have changed;
 * `updateDynTextureData` finds dynamic ids in a material and binds the effect.
 * `updateAllDynamicTextures` then uploads what is both modified and shown, and puts the result
 * into the bound effects. When an effect ends, its watch removes its bindings.
 */
#include "drawbridge/mirror/DynTextureManager.h"

#include <algorithm>
#include <list>
#include <set>

#include "drawbridge/effects/TwoPassTransparencyEffect.h"
#include "qvr/Constants.h"
#include "qvr/Convert.h"
#include "qvr/Textures.h"
#include "support/parameters/ParameterConstants.h"

namespace krDrawBridge {

namespace {

using Words = krSupport::ParameterConstants;

constexpr int kBaseLayer = -1;
constexpr int kMinimumSide = 2;

// A texture parameter counts only while its source parameter says "texture".
constexpr struct ChannelPair {
  // The diffuse source stands for three textures and the decal texture has two sources, so neither
  // column is unique. The texture column is also the list of channels that may be bound.
  int source, texture;
} kChannelPairs[] = {
    {Words::kDiffuseSource, Words::kBackplateTexture},
    {Words::kDecalSource, Words::kDecalTexture},
    {Words::kDiffuseSource, Words::kDecalTexture},
    {Words::kDiffuseSource, Words::kDiffuseTexture},
    {Words::kSpecularSource, Words::kSpecularTexture},
    {Words::kTransparencySource, Words::kTransparencyTexture},
    {Words::kReflectSource, Words::kReflectTexture},
    {Words::kReflectIBLSource, Words::kReflectIBLTexture},
};

krScene::Appearance::Material materialOf(const krScene::Appearance& appearance, int layer) {
  // Layer 1 is layer material 0. A negative layer means the appearance's own material.
  return layer < 0 ? appearance.getMaterial() : appearance.getLayerMaterial(layer - 1);
}

}  // namespace

// One texture, and the places that show it.
class DynTextureData : public kr::Thing {
 public:
  // Found by appearance and layer. The effect is null while just the host has bound the texture,
  // and the set lets one effect show it in several channels.
  struct Binding {
    DynTextureManager::AppearanceRef appearance;
    int layer = kBaseLayer;
    EffectInstance* effect = nullptr;  // not counted: the binding ends with it
    std::set<int> channels{};
  };

  explicit DynTextureData(const IString& id) : id(id) {}

  Binding* find(const DynTextureManager::AppearanceRef& appearance, int layer);
  void bindEffect(const DynTextureManager::AppearanceRef& appearance, int layer, int channel,
                  EffectInstance& effect);
  bool isCreated() const { return width > 0; }  // by the host
  bool isShown() const;
  bool update(AVirtualDevice& device);

  const IString id;
  // Belongs to the host and is not freed here. It has to stay valid while uploads may come.
  void* pixels = nullptr;
  int width = 0, height = 0;
  EFormat format = kFormatBGRA8;
  bool modified = false;
  AutoPtr<IBaseRaster> uploaded;  // also for the effects that are made later
  std::list<Binding> bindings;
};

namespace {

// Hangs on an effect, and takes the effect's bindings along when it ends.
class EffectWatch : public ARefCounted {
 public:
  EffectWatch(DynTextureData& texture, const EffectInstance& effect)
      : m_texture(&texture), m_effect(&effect) {}
  // The effect is already ending, so its address is merely compared. The counted reference keeps
  // the record alive for this, even if the manager has dropped it.
  ~EffectWatch() override {
    m_texture->bindings.remove_if([&](const auto& binding) { return binding.effect == m_effect; });
  }

  bool isFor(const DynTextureData& texture) const { return m_texture.get() == &texture; }

 private:
  kr::Reference<DynTextureData> m_texture;
  const EffectInstance* m_effect;
};

// Calls `visit` with the values and the index of the channel's parameter in each pass that has it.
template <class Visit>
void forEachSlot(EffectInstance& effect, int channel, const Visit& visit) {
  if (const auto* passes = queryAs<TwoPassTransparencyEffectInstance>(&effect)) {
    for (int i = 0; i < passes->LayerCount(); ++i) forEachSlot(*passes->Layer(i), channel, visit);
    return;
  }
  UString* const name = krQVR::AssignUString(Words::instance()[channel]);
  if (const int index = effect.Effect()->Parameters().Find(name); index >= 0)
    visit(effect.Values(), index);
}

bool hasChannel(EffectInstance& effect, int channel) {
  bool found = false;
  forEachSlot(effect, channel, [&](ParameterValues&, int) { found = true; });
  return found;
}

bool showsTexture(const DynTextureData::Binding& binding) {
  return binding.effect && std::ranges::any_of(binding.channels, [&](int channel) {
           return hasChannel(*binding.effect, channel);
         });
}

// The texture is read as the one before it was.
void replaceTexture(EffectInstance& effect, int channel, IBaseRaster* raster) {
  forEachSlot(effect, channel, [&](ParameterValues& values, int index) {
    auto* texture = new TextureInstance(raster);
    // Read before the slot is overwritten, which may end the former texture. An empty slot leaves
    // the new one with its defaults.
    if (const TextureInstance* former = values.AsTexture(index)) {
      texture->Sampler(former->Sampler());
      texture->LinearizeSRGB(former->LinearizeSRGB());
    }
    values.AsTexture(index, texture);
  });
}

}  // namespace

DynTextureData::Binding* DynTextureData::find(const DynTextureManager::AppearanceRef& appearance,
                                              int layer) {
  for (Binding& binding : bindings)
    if (binding.appearance == appearance && binding.layer == layer) return &binding;
  return nullptr;
}

void DynTextureData::bindEffect(const DynTextureManager::AppearanceRef& appearance, int layer,
                                int channel, EffectInstance& effect) {
  Binding* binding = find(appearance, layer);
  // An effect without the parameter does not make a binding, so a texture that is merely named in
  // the material does not count as bound. A binding made by the host takes the effect anyway.
  if (!binding && !hasChannel(effect, channel)) return;
  if (!binding) binding = &bindings.emplace_back(Binding{appearance, layer});
  // A new effect takes the former one's place. When the former ends later, its watch looks for its
  // own address and leaves this binding alone.
  binding->effect = &effect;
  binding->channels.insert(channel);
  // An unmodified texture is not uploaded again, so a later effect has to get the raster here.
  if (uploaded) replaceTexture(effect, channel, uploaded);

  UString* const name = krQVR::AssignUString(id);
  const auto* watch = static_cast<EffectWatch*>(effect.GetAttachmentVoidData(name));
  // One watch per effect and id is enough, whatever the number of channels. One that belongs to
  // another record of the same id would clean up the wrong bindings, so it is replaced.
  if (!watch || !watch->isFor(*this))
    effect.AddRefCountedAttachment(name, new EffectWatch(*this, effect));
}

bool DynTextureData::isShown() const {
  return pixels && isCreated() && std::ranges::any_of(bindings, showsTexture);
}

bool DynTextureData::update(AVirtualDevice& device) {
  // A texture that is not shown yet stays modified, and is uploaded once an effect shows it.
  if (!modified || !isShown()) return false;
  const KString name = krQVR::AssignKString(id);
  // After a failure it stays modified too, so the next call tries again.
  if (!krQVR::SetDynamicTexture(&device, name, width, height, format, pixels)) return false;
  modified = false;
  uploaded = krQVR::GetDynamicTexture(&device, name);
  for (const Binding& binding : bindings)
    for (const int channel : binding.channels)
      if (binding.effect) replaceTexture(*binding.effect, channel, uploaded);
  return true;
}

DynTextureManager::DynTextureManager(AVirtualDevice& device) : m_device(device) {
  if (const auto* former =
          dynamic_cast<DynTextureManager*>(krSupport::DynamicTextures::getManager()))
    takeOver(*former);
  krSupport::DynamicTextures::setManager(this);
}

DynTextureManager::DynTextureManager(const DynTextureManager&) = default;

void DynTextureManager::takeOver(const DynTextureManager& former) {
  for (const auto& [id, texture] : former.m_textures) {
    // Records that exist just because a material named them are left behind, as are the bindings.
    if (!texture->isCreated()) continue;
    DynTextureData& own = ensureTextureData(id);
    own.width = texture->width;
    own.height = texture->height;
    own.format = texture->format;
    own.pixels = texture->pixels;
    // This record has no upload of its own. One that the former manager had uploaded must
    // therefore be loaded again, even if its pixels have not changed since.
    own.modified = texture->modified || texture->uploaded;
  }
}

void DynTextureManager::releaseUploads() {
  // Marked so that the next update loads it again from the host's pixels. Textures without an
  // upload keep their state.
  for (const auto& [id, texture] : m_textures)
    if (std::exchange(texture->uploaded, nullptr)) texture->modified = true;
}

DynTextureManager::~DynTextureManager() {
  // A later manager may have taken this place already, and then it has to stay.
  if (krSupport::DynamicTextures::getManager() == this)
    krSupport::DynamicTextures::setManager(nullptr);
}

bool DynTextureManager::create(const IString& id, int width, int height) {
  return addDynTexture(adjustIdForPrefix(id), width, height);
}

bool DynTextureManager::createWithFormat(const IString& id, int width, int height, int format) {
  // The record must exist before its format can be set. Format -1 stands for BGRA8 and -2 for
  // RGBA32F; other numbers are taken as they are.
  if (!create(id, width, height)) return false;
  if (format == -1) format = kFormatBGRA8;
  if (format == -2) format = kFormatRGBA32F;
  setTexturePixelFormat(adjustIdForPrefix(id), EFormat(format));
  return true;
}

bool DynTextureManager::set(const IString& id, const krSupport::VoidPointer& pixels) {
  return setDynTexture(adjustIdForPrefix(id), pixels.getPointer());
}

bool DynTextureManager::modified(const IString& id) {
  return setTextureWasUpdated(adjustIdForPrefix(id));
}

krSupport::VoidPointer DynTextureManager::get(const IString& id) {
  return getDynTexture(adjustIdForPrefix(id));
}

bool DynTextureManager::isBound(const IString& id) const {
  return isDynTextureBound(adjustIdForPrefix(id));
}

bool DynTextureManager::areAnyBound() const {
  for (const auto& [id, texture] : m_textures)
    if (!texture->bindings.empty()) return true;
  return false;
}

bool DynTextureManager::mayChangePicture() const {
  for (const auto& [id, texture] : m_textures)
    if (texture->isCreated() && !texture->bindings.empty()) return true;
  return false;
}

bool DynTextureManager::isModified(const IString& id) const {
  const auto texture = getTextureData(id);
  return texture && texture->modified;
}

bool DynTextureManager::isValidDynTextureId(const IString& id) {
  return krQVR::isDynamicTextureName(id);
}

IString DynTextureManager::adjustIdForPrefix(const IString& id) {
  return isValidDynTextureId(id) ? id : krQVR::kDynTexPrefix + id;
}

bool DynTextureManager::addDynTexture(const IString& id, int width, int height) {
  if (width < kMinimumSide || height < kMinimumSide || !isValidDynTextureId(id)) return false;
  DynTextureData& texture = ensureTextureData(id);
  // The former pixels were laid out for another size: reading 8 x 8 from a buffer of 4 x 4 would
  // run past its end. With the same size the pointer stays.
  if (width != texture.width || height != texture.height) texture.pixels = nullptr;
  texture.width = width;
  texture.height = height;
  return true;
}

void DynTextureManager::removeDynTexture(const IString& id) { m_textures.eraseMatching(id); }

void DynTextureManager::setTexturePixelFormat(const IString& id, EFormat format) {
  const auto texture = getTextureData(id);
  // A pixel has 4 bytes in BGRA8 and 16 in RGBA32F, so after a change of format the former pixels
  // no longer fit.
  if (texture && std::exchange(texture->format, format) != format) texture->pixels = nullptr;
}

EFormat DynTextureManager::getTexturePixelFormat(const IString& id) const {
  const auto texture = getTextureData(id);
  return texture ? texture->format : kFormatNone;
}

bool DynTextureManager::setDynTexture(const IString& id, void* pixels) {
  const auto texture = getTextureData(id);
  // This alone uploads nothing: the host also has to report the texture as modified.
  if (texture) texture->pixels = pixels;
  return bool(texture);
}

void* DynTextureManager::getDynTexture(const IString& id) const {
  const auto texture = getTextureData(id);
  return texture ? texture->pixels : nullptr;
}

bool DynTextureManager::setTextureWasUpdated(const IString& id) {
  const auto texture = getTextureData(id);
  if (!texture) return false;
  // Kept in the record even when nothing shows the texture, so that a binding made later still
  // leads to an upload.
  texture->modified = true;
  if (texture->isShown()) m_anyModified = true;
  return true;
}

bool DynTextureManager::isDynTextureBound(const IString& id) const {
  const auto texture = getTextureData(id);
  return texture && !texture->bindings.empty();
}

bool DynTextureManager::bindTextureToAppearance(const IString& id, AppearanceRef appearance,
                                                int channel) {
  if (!appearance || !isValidDynTextureId(id) || !isValidChannelId(channel)) return false;
  DynTextureData& texture = ensureTextureData(id);
  // The host binds to the base layer. The effect follows when `updateDynTextureData` is called for
  // the appearance.
  DynTextureData::Binding* binding = texture.find(appearance, kBaseLayer);
  if (!binding) binding = &texture.bindings.emplace_back(DynTextureData::Binding{appearance});
  binding->channels.insert(channel);
  return true;
}

void DynTextureManager::unbindTextureFromAppearance(const IString& id, AppearanceRef appearance,
                                                    int channel) {
  const auto texture = getTextureData(id);
  DynTextureData::Binding* binding = texture ? texture->find(appearance, kBaseLayer) : nullptr;
  if (!binding) return;
  // A negative channel removes them all. A binding left without channels goes too.
  std::erase_if(binding->channels, [&](int each) { return channel < 0 || each == channel; });
  texture->bindings.remove_if([](const auto& each) { return each.channels.empty(); });
}

void DynTextureManager::updateDynTextureData(AppearanceRef appearance, int layer,
                                             EffectInstance* effect) {
  if (!appearance || !effect) return;
  const auto material = materialOf(*appearance, layer);
  if (!material) return;
  // Two pairs may lead to the same decal channel; the binding's set takes it once.
  for (const ChannelPair& pair : kChannelPairs)
    if (IString id; getDynTextureIdFromMaterial(id, *material, pair.source, pair.texture))
      ensureTextureData(id).bindEffect(appearance, layer, pair.texture, *effect);
}

bool DynTextureManager::updateAllDynamicTextures() {
  bool uploaded = false;
  // Unlike `||`, this goes on updating the other textures after the first upload.
  for (const auto& [id, texture] : m_textures) uploaded |= texture->update(m_device);
  return uploaded;
}

kr::Reference<DynTextureData> DynTextureManager::getTextureData(const IString& id) const {
  const auto found = m_textures.find(id);
  return found == m_textures.end() ? nullptr : found->second;
}

DynTextureData& DynTextureManager::ensureTextureData(const IString& id) {
  kr::Reference<DynTextureData>& texture = m_textures[id];
  // Its width is 0, so it does not count as created until the host gives a size.
  if (!texture) texture = new DynTextureData(id);
  return *texture;
}

bool DynTextureManager::isValidChannelId(int channel) {
  return std::ranges::count(kChannelPairs, channel, &ChannelPair::texture) > 0;
}

bool DynTextureManager::getDynTextureIdFromMaterial(IString& id,
                                                    const krSupport::ParameterGroup& material,
                                                    int source, int texture) {
  // The backplate counts whatever its source parameter says.
  if (texture != Words::kBackplateTexture) {
    const auto kind = material.getParameterByConstant(source);
    if (!kind || kind->getValueAsString() != Words::instance()[Words::kTexture]) return false;
  }
  const auto name = material.getParameterByConstant(texture);
  // Written even when the name turns out not to be a dynamic one, so `id` means something only
  // after true.
  if (name) id = name->getValueAsString();
  return name && isValidDynTextureId(id);
}

}  // namespace krDrawBridge
