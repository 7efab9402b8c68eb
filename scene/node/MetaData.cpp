#include "scene/node/MetaData.h"

namespace krScene {

using krString::IString;

MetaData::MetaData(const IString& name)
    : ValueParameterGroup(name, u"metadata", u"object_properties") {}

const IString& MetaData::getValue(const IString& name) const {
  static const IString kNone;
  const auto parameter = getParameterByName(name);
  return parameter ? parameter->getValueAsString() : kNone;
}

IString MetaData::listToStringXML(const kr::list<kr::Reference<MetaData>>& groups) {
  IString text;
  for (const auto& group : groups) text.append(group->asXML()).append(u'\n');
  return text;
}

}  // namespace krScene
