#pragma once

#include "drawbridge/Types.h"
#include "kr/unordered_map.h"
#include "scene/appearance/Appearance.h"
#include "support/environment/DynamicTextures.h"

namespace krDrawBridge {

class DynTextureData;

// Textures whose pixels the host keeps changing. Materials name one by an id that begins with
// "dtx:"; the manager knows which effects show it, and uploads it when the host says that it was
// modified. The pixels stay the host's, which keeps them until it sets others. The newest manager
// serves krSupport::DynamicTextures, and takes over what the host has told the one before.
class DynTextureManager : public kr::Thing, public krSupport::DynTextureManagerHandler {
 public:
  using AppearanceRef = kr::Reference<krScene::Appearance>;

  explicit DynTextureManager(AVirtualDevice& device);
  DynTextureManager(const DynTextureManager& other);  // shares the textures
  ~DynTextureManager() override;

  // For the host. All but isModified add the prefix to an id that lacks it. Format -1 means bytes,
  // blue first, and -2 floats.
  bool create(const IString& id, int width, int height) override;
  bool createWithFormat(const IString& id, int width, int height, int format) override;
  bool set(const IString& id, const krSupport::VoidPointer& pixels) override;
  bool modified(const IString& id) override;
  krSupport::VoidPointer get(const IString& id) override;
  bool isBound(const IString& id) const override;
  bool areAnyBound() const override;
  bool isModified(const IString& id) const override;
  bool areAnyModified() const override { return m_anyModified; }  // ever, while it was shown

  static bool isValidDynTextureId(const IString& id);
  static IString adjustIdForPrefix(const IString& id);

  // These take full ids. Both sides are at least 2. Another size or format makes the texture forget
  // its pixels, which would no longer fit.
  bool addDynTexture(const IString& id, int width, int height);
  void removeDynTexture(const IString& id);
  void setTexturePixelFormat(const IString& id, EFormat format);
  EFormat getTexturePixelFormat(const IString& id) const;
  bool setDynTexture(const IString& id, void* pixels);
  void* getDynTexture(const IString& id) const;
  bool setTextureWasUpdated(const IString& id);
  bool isDynTextureBound(const IString& id) const;

  // A channel is the ParameterConstants index of a texture parameter; to unbind, -1 means all.
  bool bindTextureToAppearance(const IString& id, AppearanceRef appearance, int channel);
  void unbindTextureFromAppearance(const IString& id, AppearanceRef appearance, int channel);

  // Binds the textures that a material names to the effect made of it, for as long as that lives.
  // The host may create them later. Layer -1 is the base material, n the layer material n - 1.
  void updateDynTextureData(AppearanceRef appearance, int layer, EffectInstance* effect);

  bool mayChangePicture() const;    // whether any is bound that the host has created
  bool updateAllDynamicTextures();  // whether any was uploaded
  void releaseUploads();            // before the device ends

 protected:
  kr::Reference<DynTextureData> getTextureData(const IString& id) const;  // or null
  static bool isValidChannelId(int channel);
  static bool getDynTextureIdFromMaterial(IString& id, const krSupport::ParameterGroup& material,
                                          int source, int texture);

 private:
  void takeOver(const DynTextureManager& former);
  DynTextureData& ensureTextureData(const IString& id);

  kr::unordered_map<IString, kr::Reference<DynTextureData>> m_textures;
  AVirtualDevice& m_device;
  bool m_anyModified = false;
};

}  // namespace krDrawBridge
