#pragma once

#include <map>

#include "scene/assets/NacreneParameter.h"

namespace krScene {

// "<name>_source": what feeds a property. Its text is "UnifiedBitmap" or the name of a procedural
// map; without a map "color", "value" or "none". It keeps the maps that it switches away from, so
// switching back finds them as they were.
class NacreneSourceParameter : public NacreneParameter {
 public:
  static constexpr std::u16string_view kSuffix = u"_source";

  // New maps come from the library with that id, while it is loaded.
  NacreneSourceParameter(assets::IProperty* property, const IString& namePrefix,
                         const assets::WideString& libraryId);

  Type getType() const override { return kString; }
  bool setValueAsString(const IString& source) override;
  bool checkConnectAssetValid() override;  // a procedural map, or a bitmap that names a picture

  void copyKeptMaps(const NacreneSourceParameter& other);

 protected:
  void recomputeValueAsString() const override;

 private:
  using Asset = kr::Reference<assets::IAssetInstance>;

  Asset activeMap() const;
  const IString& nameWithoutMap() const;
  bool switchToMap(const IString& kind);
  Asset createMap(const IString& kind) const;

  assets::WideString m_libraryId;
  std::map<IString, Asset> m_kept;  // by kind
};

}  // namespace krScene
