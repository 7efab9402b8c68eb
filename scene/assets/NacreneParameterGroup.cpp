#include "scene/assets/NacreneParameterGroup.h"

#include <algorithm>
#include <cstdio>

#include "krOS/Filename.h"
#include "support/application/ApplicationSettings.h"
#include "support/parameters/ValueParameter.h"

namespace krScene {
namespace {

using assets::adopt;
using assets::IAssetInstance;
using assets::IProperty;
using krString::IString;
using krSupport::ApplicationSettings;
using krSupport::Parameter;
using tremvale::platform::core::string::toIString;
using tremvale::platform::core::string::toWide;
using Natives = std::vector<kr::Reference<NacreneParameter>>;

constexpr const char* kTypeLabels[] = {"kString",     "kDouble",      "kDouble2",
                                       "kDouble3",    "kDouble4",     "kAffineMatrix",
                                       "kProjMatrix", "kFile/string", "kUnknown"};

// Over the parameters as they were when it was made.
template <class T>
class ParameterIteratorImpl : public krSupport::ParameterIteratorBase<T> {
 public:
  explicit ParameterIteratorImpl(std::vector<kr::Reference<T>> parameters)
      : m_parameters(std::move(parameters)) {}

  kr::Reference<T> next() override { return hasNext() ? m_parameters[m_next++] : nullptr; }
  bool hasNext() const override { return m_next < m_parameters.size(); }

 private:
  const std::vector<kr::Reference<T>> m_parameters;
  std::size_t m_next = 0;
};

assets::WideString language() {
  return toWide(ApplicationSettings::instance().getLanguageNacrene());
}

IString belowDefinitions(const assets::WideString& name) {
  const krOS::Filename file(toIString(name));
  const IString& folder = ApplicationSettings::instance().getNacreneAssetsLibraryDefinition();
  return file.isAbsolute() ? file.getPath() : krOS::Filename(folder, file.getPath()).getPath();
}

void collect(const IAssetInstance& asset, const IString& prefix, Natives& parameters) {
  for (const auto& property : asset.properties()) {
    const IString name =
        parameters.emplace_back(new NacreneParameter(property.get(), prefix))->getName();
    if (const auto map = adopt(property->connectedInstance())) {
      parameters.emplace_back(
          new NacreneSourceParameter(property.get(), prefix, map->description().library.id));
      collect(*map, name + u'_', parameters);
    }
  }
}

// Goes only into the maps whose prefix the name begins with.
IProperty* findNative(const IAssetInstance& asset, std::u16string_view name) {
  for (const auto& property : asset.properties()) {
    if (!name.starts_with(property->name())) continue;
    const std::u16string_view rest = name.substr(property->name().size());
    if (rest.empty()) return property.get();
    const auto map = adopt(property->connectedInstance());
    if (IProperty* inner = map && rest[0] == u'_' ? findNative(*map, rest.substr(1)) : nullptr)
      return inner;
  }
  return nullptr;
}

IString prefixOf(const IProperty& property, const IString& fullName) {
  return fullName.substr(0, fullName.length() - property.name().size());
}

}  // namespace

NacreneParameterGroup::NacreneParameterGroup(IAssetInstance* asset)
    : ParameterGroup({}, {}, asset ? toIString(asset->description().className) : IString()),
      m_asset(adopt(asset)) {
  if (!asset) return;
  const auto& definitions = asset->description().uiDefinitions;
  setLabel(toIString(asset->name(language())));
  setName(getAssetIdentifier());
  setType(toIString(u"NcrMaterial::" + (definitions.empty() ? u"" : definitions[0])));
  convertToInternalUnit(*asset);
}

kr::Reference<krSupport::ParameterGroup> NacreneParameterGroup::clone() const {
  if (!m_asset) return nullptr;
  const kr::Reference<NacreneParameterGroup> copy = new NacreneParameterGroup(m_asset->copy());
  for (const auto& [name, parameter] : m_extensions) copy->m_extensions[name] = parameter->clone();
  for (const auto& entry : m_sources)
    if (const auto namesake = copy->findSource(entry.first))
      namesake->copyKeptMaps(*findSource(entry.first));
  return copy;
}

IString NacreneParameterGroup::getAssetIdentifier() const {
  return m_asset ? toIString(m_asset->description().identifier) : IString();
}

unsigned NacreneParameterGroup::getUIDefinitionCount() const {
  return m_asset ? m_asset->description().uiDefinitions.size() : 0;
}

IString NacreneParameterGroup::getUIDefinition(int i) const {
  if (i < 0 || i >= static_cast<int>(getUIDefinitionCount())) return {};
  return belowDefinitions(m_asset->description().uiDefinitions[i]);
}

kr::Reference<Parameter> NacreneParameterGroup::getParameterByName(const IString& name) const {
  if (const unsigned colon = name.find(kParameterSeparator); colon != IString::npos) {
    const auto group = getConnectedParameterGroup(name.substr(0, colon));
    const IString rest = name.substr(colon + 1);
    return group ? group->getParameterByName(rest.substr(0, rest.find(kParameterSeparator)))
                 : nullptr;
  }
  if (const auto own = m_extensions.find(name); own != m_extensions.end()) return own->second;
  if (!m_asset) return nullptr;
  if (IProperty* property = findNative(*m_asset, toWide(name)))
    return new NacreneParameter(property, prefixOf(*property, name));
  if (const auto source = findSource(name)) return source;
  return describe(name);
}

kr::Reference<NacreneSourceParameter> NacreneParameterGroup::findSource(const IString& name) const {
  assets::WideString stem = toWide(name);
  if (!stem.ends_with(NacreneSourceParameter::kSuffix)) return nullptr;
  stem.erase(stem.size() - NacreneSourceParameter::kSuffix.size());
  IProperty* property = findNative(*m_asset, stem);
  if (!property) return nullptr;

  // After an outer map was switched, the same name may mean a property of the new map.
  kr::Reference<NacreneSourceParameter>& source = m_sources[name];
  if (!source || source->getProperty() != property) {
    const auto map = adopt(property->connectedInstance());
    source = new NacreneSourceParameter(property, prefixOf(*property, toIString(stem)),
                                        (map ? map : m_asset)->description().library.id);
  }
  return source;
}

kr::Reference<Parameter> NacreneParameterGroup::describe(const IString& name) const {
  const assets::IAssetDescription& about = m_asset->description();
  IString text;
  if (name == u"thumbnail" && !about.thumbnail.empty()) {
    text = belowDefinitions(about.thumbnail);
  } else if (name == u"keyword" && !about.keywords.texts.empty()) {
    for (const auto& keyword : about.keywords.all(language())) text += toIString(keyword + u' ');
  } else if (name == u"description") {
    text = toIString(about.descriptions.first(language()));
  } else {
    return nullptr;
  }
  return new krSupport::ValueParameter(name, Parameter::kString, text);
}

int NacreneParameterGroup::getParameterCount() const {
  if (m_parameterCount < 0) m_parameterCount = m_extensions.size() + nativeParameters().size();
  return m_parameterCount;
}

Natives NacreneParameterGroup::nativeParameters() const {
  Natives parameters;
  if (m_asset) collect(*m_asset, {}, parameters);
  return parameters;
}

std::vector<kr::Reference<Parameter>> NacreneParameterGroup::extensionParameters() const {
  std::vector<kr::Reference<Parameter>> parameters;
  for (const auto& [name, parameter] : m_extensions) parameters.push_back(parameter);
  return parameters;
}

NacreneParameterGroup::Iterator<Parameter> NacreneParameterGroup::getIterator() const {
  auto parameters = extensionParameters();
  std::ranges::copy(nativeParameters(), std::back_inserter(parameters));
  return new ParameterIteratorImpl(std::move(parameters));
}

NacreneParameterGroup::Iterator<NacreneParameter> NacreneParameterGroup::getNativeIterator() const {
  return new ParameterIteratorImpl(nativeParameters());
}

NacreneParameterGroup::Iterator<Parameter> NacreneParameterGroup::getExtensionParameterIterator()
    const {
  return new ParameterIteratorImpl(extensionParameters());
}

kr::Reference<Parameter> NacreneParameterGroup::createParameter(const IString& name,
                                                                Parameter::Type type,
                                                                const IString& value) {
  if (m_extensions.contains(name)) return nullptr;
  return m_extensions[name] = new krSupport::ValueParameter(name, type, value);
}

kr::Reference<krSupport::ParameterGroup> NacreneParameterGroup::getConnectedParameterGroup(
    const IString& path) const {
  kr::Reference<IAssetInstance> asset = m_asset;
  for (unsigned start = 0; asset && start <= path.length();) {
    const unsigned end = std::min(path.find(kPathSeparator, start), path.length());
    const IProperty* property = asset->findProperty(toWide(path.substr(start, end - start)));
    asset = property && property->hasConnection() ? adopt(property->connectedInstance()) : nullptr;
    start = end + 1;
  }
  return asset ? new NacreneParameterGroup(assets::handOver(asset)) : nullptr;
}

void NacreneParameterGroup::getNacreneLinkedParametersPaths(kr::list<IString>& paths,
                                                            const IString& name) const {
  handleLinkTextureTransforms(m_asset.get(), {}, paths, name);
}

void NacreneParameterGroup::handleLinkTextureTransforms(const IAssetInstance* asset,
                                                        const IString& path,
                                                        kr::list<IString>& paths,
                                                        const IString& name) const {
  if (!asset) return;
  for (const auto& property : asset->properties()) {
    const auto map = adopt(property->connectedInstance());
    if (!map || !property->hasConnection()) continue;  // its path would lead nowhere
    const IString inner =
        (path.isEmpty() ? path : path + kPathSeparator) + toIString(property->name());
    if (map->findProperty(toWide(name))) paths.append(inner);
    handleLinkTextureTransforms(map.get(), inner, paths, name);
  }
}

bool NacreneParameterGroup::isEquivalent(const NacreneParameterGroup& other) const {
  if (&other == this) return true;
  return getType() == other.getType() && getClass() == other.getClass() &&
         std::ranges::equal(nativeParameters(), other.nativeParameters(),
                            [](const auto& a, const auto& b) { return a->operator==(*b); });
}

bool NacreneParameterGroup::isEquivalent(const ParameterGroup& other) const {
  const auto* group = dynamic_cast<const NacreneParameterGroup*>(&other);
  return group && isEquivalent(*group);
}

bool NacreneParameterGroup::operator==(const ParameterGroup& other) const {
  return getName() == other.getName() && isEquivalent(other);
}

void NacreneParameterGroup::dbgPrintParameters(const char* prefix) const {
  std::printf("%s%s\n", prefix, getName().asUTF8());
  for (const auto& parameter : nativeParameters()) {
    const std::size_t type = parameter->getType();
    std::printf("%s%s %d(%s) %s\n", prefix, parameter->getName().asUTF8(), parameter->getType(),
                type < std::size(kTypeLabels) ? kTypeLabels[type] : "invalid enum",
                parameter->getValueAsString().asUTF8());
  }
  std::fflush(stdout);
}

}  // namespace krScene
