#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

// The typed values in the data of messages and feedback, written as nested "Property" elements.
namespace Tandema {

class XmlDocument;

enum class PropertyKind : std::int32_t { Bool, Int, Double, String, List, Map };

union PropertyScalar {
  double real = 0;
  std::int32_t integer;
  bool boolean;
};

struct PropertyValue;
using PropertyList = std::vector<PropertyValue>;
using PropertyMap = std::map<std::string, PropertyValue>;

// The kind tells which field counts; the others stay empty.
struct PropertyValue {
  PropertyKind kind = PropertyKind::Bool;
  PropertyScalar scalar{};
  std::string text{};  // UTF-8
  PropertyList list{};
  PropertyMap map{};
};

// The current element is the "Property". False, and nothing is touched, for an unknown kind.
bool encodePropertyValue(XmlDocument& document, const PropertyValue& value);
bool decodePropertyValue(const XmlDocument& document, PropertyValue& value);

// The current element is the parent of the properties, and has none yet.
bool encodePropertyMap(XmlDocument& document, const PropertyMap& map);
bool encodePropertyList(XmlDocument& document, const PropertyList& list);
// Both add to what is there. Of one name the last counts; an unknown type reads as a false Bool.
bool decodePropertyMap(const XmlDocument& document, PropertyMap& map);
bool decodePropertyList(const XmlDocument& document, PropertyList& list);

}  // namespace Tandema
