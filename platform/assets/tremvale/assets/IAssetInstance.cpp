/*
 * Implements the tree of assets, their properties and the maps connected to these. An asset owns
 * its properties, and a property holds a count on its map. connect() refuses rings, which the
 * recursive methods rely on to end and the counts to reach zero. A linked asset starts with only
 * its differences; resolve() works from the innermost maps outwards, gets each definition through
 * the request and lets completeFrom() merge it in.
 */
#include "tremvale/assets/IAssetInstance.h"

#include <algorithm>

#include "tremvale/assets/IAssetLibraryManager.h"

namespace tremvale::platform::assets {
namespace {

std::unique_ptr<IValue> makeValue(IProperty::Type type) {
  switch (type) {
    case IProperty::kString:
      return std::make_unique<IStringValue>();
    case IProperty::kUri:
      return std::make_unique<IUriValue>();
    case IProperty::kBoolean:
      return std::make_unique<IBooleanValue>();
    case IProperty::kInteger:
      return std::make_unique<IIntegerValue>();
    case IProperty::kScalar:
      return std::make_unique<IScalarValue>();
    case IProperty::kColor:
      return std::make_unique<IColorValue>();
    case IProperty::kChoiceList:
      return std::make_unique<IChoiceListValue>();
    case IProperty::kReference:
      // A reference has no value of its own, so its value() stays null.
      break;
  }
  return nullptr;
}

// This machine's own places come first: the asset may have been written on another.
const IAssetLibrary* requestLibrary(const LibraryInfo& wanted, ILibraryRequest& request) {
  std::vector<WideString> places;
  // libraryLocations() returns a copy, so the manager's mutex is free again when the request below
  // calls into the manager.
  for (const LibraryLocation& location : GetIAssetLibraryManager()->libraryLocations())
    places.push_back(location.path);
  places.push_back(wanted.location);
  for (const WideString& place : places) {
    const IAssetLibrary* library = request.RequestLibrary({place, wanted.id});
    // A place may hold some other library. Then the search goes on with the next place.
    if (library && library->getId() == wanted.id) return library;
  }
  return nullptr;
}

}  // namespace

std::vector<WideString> LocalizedTexts::all(const WideString& language) const {
  if (texts.empty()) return {};
  // With "eng" Felt and "DEU" Filz, "DEU" finds Filz, while "fra" is unknown and finds Felt, the
  // text in the first one's language.
  const bool known = std::ranges::count(texts, language, &Text::language) > 0;
  std::vector<WideString> found;
  for (const Text& text : texts)
    if (text.language == (known ? language : texts[0].language)) found.push_back(text.text);
  return found;
}

WideString LocalizedTexts::first(const WideString& language) const {
  // Indexing is allowed because all() finds at least one text whenever there are any.
  return texts.empty() ? WideString() : all(language)[0];
}

IProperty::IProperty(IAssetInstance& owner, const WideString& name, Type type)
    : m_owner(owner), m_name(name), m_type(type), m_value(makeValue(type)) {}

bool IProperty::connect(IAssetInstance* map) {
  // An asset reaches itself, so this also refuses to connect it to its own property. After a
  // refusal the earlier map stays connected.
  if (map && map->reaches(m_owner)) return false;
  m_connected = map;
  return true;
}

IAssetInstance* IProperty::connectedInstance() const { return handOver(m_connected); }

IProperty* IPropertyTable::findProperty(const WideString& name) const {
  // Names are not checked for duplicates when added; the first match wins.
  const auto found = std::ranges::find(m_properties, name, &IProperty::name);
  return found == m_properties.end() ? nullptr : found->get();
}

IProperty& IAssetInstance::addProperty(const WideString& name, IProperty::Type type) {
  // The list holds pointers, so the returned reference stays valid when the list grows.
  return *m_properties.emplace_back(new IProperty(*this, name, type));
}

std::unique_ptr<IProperty> IAssetInstance::copyOf(const IProperty& source) {
  std::unique_ptr<IProperty> property(new IProperty(*this, source.m_name, source.m_type));
  if (source.m_value) property->m_value = source.m_value->clone();
  property->m_connectionOn = source.m_connectionOn;
  // No ring can arise, since nothing else refers to the new copy yet. A map that is connected
  // twice becomes two separate copies.
  if (source.m_connected) property->m_connected = adopt(source.m_connected->copy());
  return property;
}

IAssetInstance* IAssetInstance::copy() const {
  const kr::Reference<IAssetInstance> result = new IAssetInstance(m_description, m_linked);
  for (const auto& property : m_properties)
    result->m_properties.push_back(result->copyOf(*property));
  // The local reference drops its count on return, so handOver() adds the one that the caller
  // receives.
  return handOver(result);
}

bool IAssetInstance::reaches(const IAssetInstance& other) const {
  return this == &other || std::ranges::any_of(m_properties, [&](const auto& property) {
           return property->m_connected && property->m_connected->reaches(other);
         });
}

bool IAssetInstance::isUnresolved() const {
  return m_linked || std::ranges::any_of(m_properties, [](const auto& property) {
           return property->m_connected && property->m_connected->isUnresolved();
         });
}

bool IAssetInstance::resolve(ILibraryRequest& request) {
  // The single results can be ignored, because isUnresolved() looks through the whole tree again
  // at the end.
  for (const auto& property : m_properties)
    if (property->m_connected) property->m_connected->resolve(request);
  if (const IAssetLibrary* library =
          m_linked ? requestLibrary(m_description.library, request) : nullptr) {
    // If the definition isn't found, the asset stays linked and a later call can try again.
    if (const auto definition = adopt(library->findDefinition(m_description.identifier)))
      completeFrom(definition->defaults());
  }
  return !isUnresolved();
}

// Its own properties keep their addresses; those that the definition lacks come last.
void IAssetInstance::completeFrom(const IAssetInstance& definition) {
  auto own = std::exchange(m_properties, {});
  for (const auto& standard : definition.properties()) {
    const auto changed = std::ranges::find_if(own, [&](const auto& property) {
      // Properties already moved to the new list leave null behind, so each is tested before its
      // name is read.
      return property && property->name() == standard->name();
    });
    // With own properties x and c and a definition of c and s, the result is c, a copy of s, then
    // x.
    m_properties.push_back(changed == own.end() ? copyOf(*standard) : std::move(*changed));
  }
  for (auto& property : own)
    if (property) m_properties.push_back(std::move(property));
  m_description.library = definition.m_description.library;
  m_linked = false;
}

}  // namespace tremvale::platform::assets
