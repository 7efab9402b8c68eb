#pragma once

#include <map>

#include "drawbridge/Types.h"
#include "drawbridge/effects/ShadingCodes.h"
#include "scene/appearance/Appearance.h"

namespace krDrawBridge {

using AppearanceRef = kr::Reference<krScene::Appearance>;
using ParametersRef = kr::Reference<krSupport::ValueParameterGroup>;

// "diffuse", "specular" and so on, by Channel; empty for -1.
const IString& getChannelName(int channel);

// What a material worker has found out about one layer of an appearance: the values for its effect,
// and the codes that decide the effect's structure. Layers with equal keys share one effect.
class EffectCreationData : public kr::Thing {
 public:
  EffectCreationData(AppearanceRef appearance, bool transparent)
      : m_appearance(std::move(appearance)), m_transparent(transparent) {}

  AppearanceRef getAppearance() const { return m_appearance; }
  void setAppearance(AppearanceRef appearance) { m_appearance = std::move(appearance); }
  ParametersRef getParameters();  // those that were set, else the appearance's
  void setParameters(ParametersRef parameters) { m_parameters = std::move(parameters); }

  const IString& getMaterialType() const { return m_materialType; }  // the worker's family
  void setMaterialType(const IString& type) { m_materialType = type; }
  bool isTransparent() const { return m_transparent; }
  void setTransparent(bool on) { m_transparent = on; }
  bool hasTransparencyPass() const { return m_transparencyPass; }
  void setTransparencyPass(bool on) { m_transparencyPass = on; }
  bool isColorless() const { return m_colorless; }  // what lies behind keeps its hue
  void setColorless(bool on) { m_colorless = on; }
  bool keyIncludesMaterial() const { return m_keyIncludesMaterial; }
  void setKeyIncludesMaterial(bool on) { m_keyIncludesMaterial = on; }

  bool isLayer() const { return m_layer; }  // over the base, showing where its decal says
  void setLayer(bool on) { m_layer = on; }
  // The layer's own material; unless it was set, the appearance's base material.
  krScene::Appearance::Material getMaterial() const;
  void setMaterial(krScene::Appearance::Material material) { m_material = std::move(material); }

  // Reading what was never set enters 0, also into the key.
  void setChannelValue(int setting, int code) { m_values[setting] = code; }
  int getChannelValue(int setting) { return m_values[setting]; }
  void setChannelValue(int channel, int property, int code) {
    m_properties[channel][property] = code;
  }
  int getChannelValue(int channel, int property) { return m_properties[channel][property]; }
  void copyChannelValue(int property, int fromChannel, int toChannel) {
    setChannelValue(toChannel, property, getChannelValue(fromChannel, property));
  }

  virtual IString getKey() const;
  virtual void applyToInstance(EffectInstance* instance) const {
    instance->IsTransparent(m_transparent);
  }

 private:
  AppearanceRef m_appearance;
  krScene::Appearance::Material m_material;
  ParametersRef m_parameters;
  bool m_transparent, m_transparencyPass = false, m_colorless = false;
  bool m_keyIncludesMaterial = false, m_layer = false;
  std::map<int, int> m_values;
  std::map<int, std::map<int, int>> m_properties;
  IString m_materialType;
};

using DataRef = kr::Reference<EffectCreationData>;

}  // namespace krDrawBridge
