#include "scene/appearance/ObjectProperties.h"

namespace krScene {

using krString::IString;

const IString& ObjectProperties::theClass = *new IString(u"object_properties");

const IString& ObjectProperties::getDrawType() {
  static const IString kType = u"draw";
  return kType;
}

ObjectProperties::ObjectProperties(const IString& name, const IString& type)
    : ValueParameterGroup(name, type, theClass) {}

bool ObjectProperties::read(const IString& name, IString& value) const {
  const auto parameter = getParameterByName(name);
  if (parameter) value = parameter->getValueAsString();
  return parameter != nullptr;
}

bool ObjectProperties::hasValue(const IString& name, const char16_t* value) const {
  const auto parameter = getParameterByName(name);
  return parameter && parameter->getValueAsString() == value;
}

bool ObjectProperties::hasOcclusionTexture() const {
  IString file;
  return getOcclusionTexture(file);
}

bool ObjectProperties::getOcclusionTexture(IString& file) const {
  return hasValue(u"occlusionSource", u"texture") && read(u"occlusionTexture", file) &&
         !file.isEmpty();
}

bool ObjectProperties::hasOcclusionPerVertexData() const {
  return hasValue(u"occlusionSource", u"color");
}

bool ObjectProperties::getOcclusionAttributes(IString& file) const {
  return read(u"occlusionAttributes", file);
}

bool ObjectProperties::getOcclusionAttributesIndexed(int index, IString& file) const {
  IString name;
  name.format(u"occlusionAttributes[%d]", index);
  return read(name, file);
}

bool ObjectProperties::areNormalsFlipped() const {
  return hasValue(u"normal", u"reverse") || hasValue(u"normal", u"automaticReversed");
}

bool ObjectProperties::areNormalsAuto() const {
  return hasValue(u"normal", u"automatic") || hasValue(u"normal", u"automaticReversed");
}

void ObjectProperties::doFlipNormals() const {
  const auto normal = getParameterByName(u"normal");
  if (!normal) return;
  const IString& side = normal->getValueAsString();
  normal->setValueAsString(side == u"automatic" || side == u"reverse" ? u"none" : u"reverse");
}

}  // namespace krScene
