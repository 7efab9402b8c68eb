// The decoders recurse as deep as the document nests, which the hub's parser bounds.
#include "viewing/link/PropertyData.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "viewing/link/MessageXml.h"

namespace Tandema {
namespace {

constexpr const char* kProperty = "Property";
constexpr std::array<std::string_view, 6> kTypes = {"Bool",   "Int",  "Double",
                                                    "String", "List", "Map"};

template <class Entries, class Encode>
bool encodeEach(XmlDocument& document, const Entries& entries, Encode encode) {
  int index = 0;
  for (const auto& entry : entries) {
    xmlAddElement(document, kProperty);
    const auto property = XmlElementScope::open(document, kProperty, index++);
    encode(entry);
  }
  return true;
}

template <class Keep>
bool decodeEach(const XmlDocument& document, Keep keep) {
  for (int index = 0;; ++index) {
    const auto property = XmlElementScope::open(document, kProperty, index);
    if (!property.opened()) return true;
    PropertyValue value;
    decodePropertyValue(document, value);
    keep(std::move(value));
  }
}

}  // namespace

bool encodePropertyValue(XmlDocument& document, const PropertyValue& value) {
  if (std::size_t(value.kind) >= kTypes.size()) return false;
  xmlSetStringAttribute(document, "Type", kTypes[std::size_t(value.kind)].data());
  switch (value.kind) {
    case PropertyKind::Bool:
      xmlSetBoolAttribute(document, "Value", value.scalar.boolean);
      break;
    case PropertyKind::Int:
      document.setIntAttribute("Value", value.scalar.integer);
      break;
    case PropertyKind::Double:
      document.setDoubleAttribute("Value", value.scalar.real);
      break;
    case PropertyKind::String:
      xmlSetStringAttribute(document, "Value", value.text.c_str());
      break;
    case PropertyKind::List:
      return encodePropertyList(document, value.list);
    case PropertyKind::Map:
      return encodePropertyMap(document, value.map);
  }
  return true;
}

bool decodePropertyValue(const XmlDocument& document, PropertyValue& value) {
  const auto type = std::ranges::find(kTypes, xmlStringAttribute(document, "Type"));
  if (type == kTypes.end()) return false;
  value.kind = PropertyKind(type - kTypes.begin());
  switch (value.kind) {
    case PropertyKind::Bool:
      value.scalar.boolean = xmlBoolAttribute(document, "Value");
      break;
    case PropertyKind::Int:
      value.scalar.integer = xmlIntAttribute(document, "Value");
      break;
    case PropertyKind::Double:
      value.scalar.real = xmlDoubleAttribute(document, "Value");
      break;
    case PropertyKind::String:
      value.text = xmlStringAttribute(document, "Value");
      break;
    case PropertyKind::List:
      return decodePropertyList(document, value.list);
    case PropertyKind::Map:
      return decodePropertyMap(document, value.map);
  }
  return true;
}

bool encodePropertyMap(XmlDocument& document, const PropertyMap& map) {
  return encodeEach(document, map, [&](const auto& entry) {
    xmlSetStringAttribute(document, "Name", entry.first.c_str());
    encodePropertyValue(document, entry.second);
  });
}

bool encodePropertyList(XmlDocument& document, const PropertyList& list) {
  return encodeEach(document, list, [&](const auto& item) { encodePropertyValue(document, item); });
}

// Encoders write the names in ascending order, so each most likely belongs at the end.
bool decodePropertyMap(const XmlDocument& document, PropertyMap& map) {
  return decodeEach(document, [&](PropertyValue&& value) {
    map.insert_or_assign(map.end(), xmlStringAttribute(document, "Name"), std::move(value));
  });
}

bool decodePropertyList(const XmlDocument& document, PropertyList& list) {
  return decodeEach(document, [&](PropertyValue&& value) { list.push_back(std::move(value)); });
}

}  // namespace Tandema
