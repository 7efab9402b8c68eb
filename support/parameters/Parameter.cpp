#include "support/parameters/Parameter.h"

#include "support/parameters/ParameterConstants.h"

namespace krSupport {

using krString::IString;

namespace {

constexpr const char16_t* kTypeNames[] = {u"string",  u"double",       u"double2",    u"double3",
                                          u"double4", u"affinematrix", u"projmatrix", u"file"};

}  // namespace

double Parameter::getValueAsDoubleWithDefault(int index, double defaultValue) const {
  bool ok = false;
  const double value = getValueAsDouble(index, ok);
  return ok ? value : defaultValue;
}

IString Parameter::getTypeAsString(const Type& type) {
  return type >= kString && type < kUnknown ? kTypeNames[type] : u"unknown";
}

Parameter::Type Parameter::getTypeFromString(const IString& text) {
  for (int type = kString; type < kUnknown; ++type)
    if (text == kTypeNames[type]) return Type(type);
  return kUnknown;
}

void Parameter::parseFilenames(const IString& value, IString& first, IString& second) {
  const IString whole = value;  // may be one of the results
  const IString& separator = ParameterConstants::getFilenameSeparator();
  const unsigned at = whole.find(separator);
  first = whole.substr(0, at);
  second = at == IString::npos ? IString() : whole.substr(at + separator.length());
}

}  // namespace krSupport
