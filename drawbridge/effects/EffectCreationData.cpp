#include "drawbridge/effects/EffectCreationData.h"

#include <cstdio>
#include <string>
#include <vector>

namespace krDrawBridge {

const IString& getChannelName(int channel) {
  static const std::vector<IString> names = [] {
    std::vector<IString> all{u"",        u"diffuse",      u"specular", u"specular2",
                             u"reflect", u"transparency", u"bump",     u"occlusion",
                             u"decal",   u"explicitLight"};
    for (int i = 0; i < channel::kMaxClips; ++i) all.emplace_back().format("clip%d", i);
    all.insert(all.end(), {u"xRite", u"diffuseTone"});
    return all;
  }();
  return names.at(channel + 1);
}

ParametersRef EffectCreationData::getParameters() {
  if (!m_parameters && m_appearance) m_parameters = m_appearance->getParameters();
  return m_parameters;
}

krScene::Appearance::Material EffectCreationData::getMaterial() const {
  return m_material || !m_appearance ? m_material : m_appearance->getMaterial();
}

IString EffectCreationData::getKey() const {
  const auto material = getMaterial();
  const IString type = material ? material->getType() : IString();
  IString key = m_materialType + u"_";
  if (m_values.empty() && m_properties.empty()) return key + type;
  if (m_keyIncludesMaterial) key += type + u"_";

  std::string codes;
  const auto append = [&](int number) {
    char digits[9];
    codes.append(digits, std::snprintf(digits, sizeof digits, "%02X", unsigned(number)));
  };
  const auto appendAll = [&](const std::map<int, int>& entries) {
    for (const auto& [index, code] : entries) append(index), append(code);
  };
  for (const auto& [channel, properties] : m_properties) {
    append(channel);
    appendAll(properties);
    codes += '_';
  }
  codes += '_';
  appendAll(m_values);
  return key + IString(codes.c_str(), krString::kUTF8);
}

}  // namespace krDrawBridge
