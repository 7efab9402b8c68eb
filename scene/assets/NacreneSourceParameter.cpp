#include "scene/assets/NacreneSourceParameter.h"

#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "support/application/ApplicationSettings.h"
#include "support/parameters/ParameterConstants.h"

namespace krScene {
namespace {

using assets::adopt;
using krString::IString;
using krSupport::ParameterConstants;
using NacreneExt::NacreneAssetLibrary;
using tremvale::platform::core::string::toIString;
using tremvale::platform::core::string::toWide;

const IString& word(int index) { return ParameterConstants::instance()[index]; }

IString kindOf(const assets::IAssetInstance& map) {
  const IString suffix = u"Schema";
  IString kind(map.description().schemaName.c_str(), krString::kUTF8);
  return kind.erase(kind.find(suffix), suffix.length());
}

assets::IProperty* pictureOf(const assets::IAssetInstance& map) {
  return map.findProperty(u"unifiedbitmap_Bitmap");
}

// The picture that asks the user to choose one.
void showInvitation(assets::IUriValue& picture) {
  const IString name = u"chooseImage.png";
  const IString path = krSupport::ApplicationSettings::instance().findFileInSearchPath(
      krSupport::kUserInterfaceSearchPath, name);
  picture.resize(1);
  if (path != name) picture.set(toWide(path), 0);
}

}  // namespace

NacreneSourceParameter::NacreneSourceParameter(assets::IProperty* property,
                                               const IString& namePrefix,
                                               const assets::WideString& libraryId)
    : NacreneParameter(property, namePrefix), m_libraryId(libraryId) {
  m_name += kSuffix;
}

// It never counts as up to date: another parameter of the same property may switch.
void NacreneSourceParameter::recomputeValueAsString() const {
  const Asset map = activeMap();
  m_text = map ? kindOf(*map) : nameWithoutMap();
}

bool NacreneSourceParameter::setValueAsString(const IString& source) {
  if (source == word(ParameterConstants::kNone) || source == nameWithoutMap())
    getProperty()->setConnected(false);
  else if (!switchToMap(source))
    return false;
  setProperty(kModified, true);
  return true;
}

bool NacreneSourceParameter::checkConnectAssetValid() {
  const Asset map = activeMap();
  if (!map) return false;
  const assets::IProperty* picture = pictureOf(*map);
  if (!picture) return ParameterConstants::isProcedureMap(kindOf(*map));
  const auto* addresses = picture->valueAs<assets::IUriValue>();
  return addresses && addresses->count() > 0 && !addresses->entries()[0].empty();
}

void NacreneSourceParameter::copyKeptMaps(const NacreneSourceParameter& other) {
  for (const auto& [kind, map] : other.m_kept) m_kept[kind] = adopt(map->copy());
}

NacreneSourceParameter::Asset NacreneSourceParameter::activeMap() const {
  return getProperty()->hasConnection() ? adopt(getProperty()->connectedInstance()) : nullptr;
}

const IString& NacreneSourceParameter::nameWithoutMap() const {
  if (getProperty()->type() == assets::IProperty::kColor) return word(ParameterConstants::kColor);
  if (getProperty()->type() == assets::IProperty::kScalar) return word(ParameterConstants::kValue);
  return word(ParameterConstants::kNone);
}

bool NacreneSourceParameter::switchToMap(const IString& kind) {
  if (kind != word(ParameterConstants::kUnifiedBitmap) && !ParameterConstants::isProcedureMap(kind))
    return false;
  if (const Asset present = adopt(getProperty()->connectedInstance()))
    m_kept[kindOf(*present)] = present;
  const auto kept = m_kept.find(kind);
  const Asset map = kept == m_kept.end() ? createMap(kind) : kept->second;
  if (!map || !getProperty()->connect(map.get())) return false;
  getProperty()->setConnected(true);
  return true;
}

NacreneSourceParameter::Asset NacreneSourceParameter::createMap(const IString& kind) const {
  const auto library = NacreneAssetLibrary::getAssetLibrary(toIString(m_libraryId));
  const Asset map = adopt(NacreneAssetLibrary::createAsset(library.get(), kind));
  if (!map) return nullptr;
  if (assets::IProperty* picture = pictureOf(*map))
    if (auto* addresses = picture->valueAs<assets::IUriValue>()) showInvitation(*addresses);
  convertToInternalUnit(*map);
  return map;
}

}  // namespace krScene
