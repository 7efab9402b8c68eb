#pragma once

#include "kr/list.h"
#include "support/parameters/ValueParameterGroup.h"

namespace krScene {

// Named texts that describe an object. Missing ones read as empty.
class MetaData : public krSupport::ValueParameterGroup {
 public:
  explicit MetaData(const krString::IString& name);

  const krString::IString& getObjectCategory() const { return getValue(u"Category Name"); }
  const krString::IString& getObjectFamily() const { return getValue(u"Family Name"); }
  const krString::IString& getObjectType() const { return getValue(u"Type Name"); }

  // The XML forms, one a line.
  static krString::IString listToStringXML(const kr::list<kr::Reference<MetaData>>& groups);

 protected:
  const krString::IString& getValue(const krString::IString& name) const;
};

}  // namespace krScene
