// What the renderer reads of an appearance: one flat group of parameters for each layer, and the
// key under which it keeps the effect that it builds from them. Nothing is cached.
#include <algorithm>
#include <cmath>

#include "scene/appearance/AppearanceLinks.h"
#include "scene/light/Light.h"
#include "support/application/SystemInformation.h"

namespace krScene {

using krString::IString;
using krSupport::Parameter;
using krSupport::ParameterGroup;
using krSupport::ValueParameterGroup;

namespace {

// A property by which the host keeps a parameter from the renderer.
constexpr int kKeptOutOfViews = 2;

// Read anew on each call, so a change of the switch shows in the next view or key without any
// appearance being dirtied.
bool linearizesInput() {
  return krSupport::SystemInformation::instance().isConfigSwitch(u"LinearizeInput");
}

// Decodes one sRGB channel in the range 0 to 1: a linear piece near black, a power curve above it.
// For example, 0.02 gives about 0.001548 and 0.5 about 0.214041.
float linearFromSrgb(float c) {
  return c <= 0.04045f ? c / 12.92f : std::pow((c + 0.055f) / 1.055f, 2.4f);
}

// The view takes the held Parameter objects themselves, not copies, so whoever changes one through
// the view changes the group too. Where a name is already in the view, the earlier parameter
// stays, which makes the order of the calls a ranking. A null group adds nothing.
void appendParameters(ValueParameterGroup& view, const ParameterGroup* group) {
  if (!group) return;
  for (const auto parameters = group->getIterator(); parameters->hasNext();) {
    const kr::Reference<Parameter> parameter = parameters->next();
    if (!parameter->hasProperty(kKeptOutOfViews)) view.addParameter(parameter);
  }
}

// Of clip light 0, "lightPosition" becomes "clipPosition00".
void appendClipLight(ValueParameterGroup& view, const ParameterGroup& attributes, int number) {
  for (const auto parameters = attributes.getIterator(); parameters->hasNext();) {
    const kr::Reference<Parameter> parameter = parameters->next();
    IString name;
    // The number is appended before the prefix is changed, which leaves the offsets below valid:
    // "lightPosition" with 1 is first "lightPosition01", then "clipPosition01".
    name.format(u"%S%02d", parameter->getName().asWChar(), number);
    if (name.find(u"light") == 0)
      name.replace(0, 5, u"clip");
    else if (name.find(u"explicitLightType") == 0)
      name.replace(8, 5, u"Clip");
    else
      continue;
    // A new parameter is made because the held one must keep its light name.
    view.createParameter(name, parameter->getType(), parameter->getValueAsString());
  }
}

// Counts the lights that work and, for clip lights, adds their parameters under consecutive
// numbers. An id whose node is gone, is no Light or is not working uses up no number, so numbers
// run from 00 to the total less one.
void getLightMapParameters(const Appearance::LightMap& lights, bool clip,
                           ValueParameterGroup& view) {
  int count = 0;
  for (const auto& [id, attributes] : lights) {
    const kr::Reference<Node> node = Node::getNodeById(id);
    const auto* light = dynamic_cast<const Light*>(node.get());
    if (!light || !light->isWorking()) continue;
    if (clip) appendClipLight(view, *attributes, count);
    ++count;
  }
  // Without a working light no total is written, and one that a held group brought along stays in
  // the view.
  if (count == 0) return;
  const IString name = clip ? u"totalClipLights" : u"totalExtraLights";
  view.removeParameterByName(name);  // one that is there belongs to a held group
  view.forceParameterDouble(name, count);
}

// Takes one number or three; the format and the parameter type follow from that count. Values are
// written with six decimals, so 0.5 becomes "0.500000".
template <class... Numbers>
void putNumbers(ValueParameterGroup& view, const IString& name, Numbers... numbers) {
  constexpr bool kSingle = sizeof...(numbers) == 1;
  IString text;
  text.format(kSingle ? u"%f" : u"%f %f %f", numbers...);
  view.removeParameterByName(name);  // one that is there belongs to a held group
  view.createParameter(name, kSingle ? Parameter::kDouble : Parameter::kDouble3, text);
}

// Follows the group's own iteration order, so equal views give equal text, such as
// "_alpha_1_color_blue".
void appendToKey(IString& key, const ParameterGroup& group) {
  for (const auto parameters = group.getIterator(); parameters->hasNext();) {
    const kr::Reference<Parameter> parameter = parameters->next();
    key.append(u'_').append(parameter->getName());
    key.append(u'_').append(parameter->getValueAsString());
  }
}

// In viewsAlike, a group that withholds a parameter is alike only to itself: equal values in
// another group do not suffice.
bool hidesParameters(const ParameterGroup& group) {
  for (const auto parameters = group.getIterator(); parameters->hasNext();)
    if (parameters->next()->hasProperty(kKeptOutOfViews)) return true;
  return false;
}

// By value, too, as many hosts give each node its own groups.
bool viewsAlike(const ParameterGroup* a, const ParameterGroup* b) {
  return a == b || (a && b && *a == *b && !hidesParameters(*a) && !hidesParameters(*b));
}

// Associations and styles are made when they are first asked for, so an empty one is like none.
const ParameterGroup* filled(const ParameterGroup* group) {
  return group && group->getParameterCount() > 0 ? group : nullptr;
}
// Covers members that may not be set at all; unset, null and empty all come out as null, so they
// compare as the same.
template <class Group>
const ParameterGroup* filled(const std::optional<kr::Reference<Group>>& group) {
  return group ? filled(group->get()) : nullptr;
}

}  // namespace

Appearance::Values Appearance::getParameters() const { return combineParameters(baseLayer()); }

// Null for an index without a layer. A hidden layer still gets its view; only the key leaves it
// out.
Appearance::Values Appearance::getLayerParameters(int index) const {
  return hasLayer(index) ? combineParameters(m_layers[index]) : nullptr;
}

// The first parameter of a name wins, so the order ranks the sources: style, object properties,
// associations, material, lighting, environment lighting. A blue style thus hides a red material.
// Light totals and shadow values come last but still prevail, because they remove what is there
// before adding their own. Object properties, lighting, lights and shadows are the same for each
// layer.
Appearance::Values Appearance::combineParameters(const Layer& layer) const {
  const Values view = new ValueParameterGroup(u"", u"", u"");
  if (layer.material) {
    view->setType(layer.material->getType());
    view->setLabel(layer.material->getLabel());
  }
  appendParameters(*view, layer.style.get());
  appendParameters(*view, m_objectProperties.get());
  appendParameters(*view, layer.associations.get());
  appendParameters(*view, layer.material.get());
  appendParameters(*view, m_lighting.get());
  appendParameters(*view, m_environmentLighting.get());
  getLightMapParameters(getLightMap(), false, *view);
  getLightMapParameters(getClipLightMap(), true, *view);
  addShadowParameters(*view);
  return view;
}

// Those of the environment's light, else of the first that still has a caster.
void Appearance::addShadowParameters(ValueParameterGroup& view) const {
  // The environment's receiver may exist without a caster, in which case the loop below still
  // looks for another.
  const kr::Reference<ShadowReceiver> environment = getEnvShadowing();
  const ShadowCaster* caster = environment ? environment->getShadowCaster() : nullptr;
  for (const auto& entry : readLinks().shadowing)
    if (!caster) caster = entry.second->getShadowCaster();
  if (!caster) return;

  float r, g, b;
  caster->getShadowColour(r, g, b);
  // Must precede the conversion, which overwrites r, g and b in place; this parameter keeps the
  // colour as it was set.
  putNumbers(view, u"envShadowColor", r, g, b);
  if (linearizesInput())
    for (float* c : {&r, &g, &b}) *c = linearFromSrgb(*c) * caster->getExposureScale();
  putNumbers(view, u"GPUenvShadowColor", r, g, b);
  putNumbers(view, u"envShadowIntensity", caster->getShadowDensity());
}

// Key layer 0 is the appearance's own base, and key layer n is m_layers[n - 1]. A hidden layer
// yields an empty string, whereas the base has no such test and is always included. The caller
// keeps keyLayer within 0 and the number of layers.
IString Appearance::getLayerKey(int keyLayer) const {
  if (keyLayer != 0 && !isLayerVisible(keyLayer - 1)) return {};
  const Layer layer = keyLayer == 0 ? baseLayer() : m_layers[keyLayer - 1];
  IString key;
  appendToKey(key, *combineParameters(layer));
  // Keeps effects built with the switch on apart from those built with it off, even where the
  // parameters are equal.
  if (linearizesInput()) key.append(u"_LinearizeInput");
  // A view takes only value parameters, so those of an asset material are missing in it.
  if (layer.material && !dynamic_cast<const ValueParameterGroup*>(layer.material.get()))
    appendToKey(key, *layer.material);
  return key;
}

// Draw states and style type apply to the whole appearance and so stand once at the front. States
// 16, style 2, a blue base and one green layer give "16_2_color_blue_color_green". The loop
// includes lastLayer because key layers are shifted by one for the base.
IString Appearance::getEffectKey(bool allLayers) const {
  IString key;
  key.format(u"%d_%d", m_drawStates, m_styleType);
  const int lastLayer = allLayers ? m_layers.size() : 0;
  for (int keyLayer = 0; keyLayer <= lastLayer; ++keyLayer) key.append(getLayerKey(keyLayer));
  return key;
}

// Stricter than comparing keys: layers must match in number, order and visibility, and hidden ones
// are compared by content too, although they add nothing to a key. The plain numbers are tested
// before the groups, which cost more to compare.
bool Appearance::looksLike(const Appearance& other) const {
  const auto alike = [](const Layer& a, const Layer& b) {
    return a.visible == b.visible && viewsAlike(a.material.get(), b.material.get()) &&
           viewsAlike(filled(a.associations.get()), filled(b.associations.get())) &&
           viewsAlike(filled(a.style.get()), filled(b.style.get()));
  };
  return this == &other ||
         (m_drawStates == other.m_drawStates && m_styleType == other.m_styleType &&
          viewsAlike(m_material.get(), other.m_material.get()) &&
          viewsAlike(filled(m_objectAssociations), filled(other.m_objectAssociations)) &&
          viewsAlike(filled(m_styleProperties), filled(other.m_styleProperties)) &&
          std::equal(m_layers.begin(), m_layers.end(), other.m_layers.begin(), other.m_layers.end(),
                     alike) &&
          viewsAlike(m_objectProperties.get(), other.m_objectProperties.get()) &&
          viewsAlike(m_lighting.get(), other.m_lighting.get()) &&
          viewsAlike(m_environmentLighting.get(), other.m_environmentLighting.get()) &&
          readLinks() == other.readLinks());
}

}  // namespace krScene
