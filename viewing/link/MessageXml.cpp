/*
 * Wraps the hub's XML calls so that callers get plain values and strings. The hub's getters report
 * success as 0; a failure or a null text turns into an empty or zero value, and some readers also
 * tell whether the attribute was found. Texts are copied into strings. Reading and writing both
 * act on the element that XmlElementScope has made current.
 */
#include "viewing/link/MessageXml.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace Tandema {
namespace {

// Value follows from the getter passed in. After a failure the result is a fresh Value{}, so
// nothing the getter may have written gets out.
template <class Value>
Value attribute(int (*get)(TdxHandle, const char*, Value*), const XmlDocument& document,
                const char* name, bool* found) {
  Value value{};
  const bool succeeded = get(document.id(), name, &value) == 0;
  if (found) *found = succeeded;
  return succeeded ? value : Value{};
}

std::string textFrom(int (*get)(TdxHandle, const char**), const XmlDocument& document) {
  const char* text = nullptr;
  return get(document.id(), &text) == 0 && text ? text : "";
}

// Called back with the size needed. The string is resized before its address is taken, because
// resizing may move it.
char* xmlToStringBuffer(void* context, std::uint64_t size) {
  auto& buffer = *static_cast<std::string*>(context);
  buffer.resize(size);
  return buffer.data();
}

}  // namespace

void XmlElementScope::close() {
  // The flag is cleared on the first call, so the destructor after an explicit close does not
  // close the parent element too.
  if (std::exchange(m_opened, false)) TdxXml_closeElement(m_document);
}

bool xmlAddElement(XmlDocument& document, const char* name) {
  document.addElement(name);
  return true;
}

bool xmlSetStringAttribute(XmlDocument& document, const char* name, const char* text) {
  document.setStringAttribute(name, text);
  return true;
}

bool xmlSetBoolAttribute(XmlDocument& document, const char* name, bool value) {
  return xmlSetStringAttribute(document, name, value ? "True" : "False");
}

bool xmlHasElements(const XmlDocument& document, const char* name) {
  return document.countElements(name) > 0;
}

std::int32_t xmlIntAttribute(const XmlDocument& document, const char* name, bool* found) {
  return attribute(TdxXml_getIntAttribute, document, name, found);
}

double xmlDoubleAttribute(const XmlDocument& document, const char* name, bool* found) {
  return attribute(TdxXml_getDoubleAttribute, document, name, found);
}

std::string xmlStringAttribute(const XmlDocument& document, const char* name, bool* found) {
  const char* text = attribute(TdxXml_getStringAttribute, document, name, found);
  return text ? text : "";
}

bool xmlBoolAttribute(const XmlDocument& document, const char* name) {
  // Setting bit 0x20 makes a capital small: 'T' is 0x54 and becomes 0x74, 't'. The lengths must
  // agree as well, so "1" and "true " are false.
  const auto sameLetter = [](char given, char lower) { return (given | 0x20) == lower; };
  return std::ranges::equal(xmlStringAttribute(document, name), std::string_view("true"),
                            sameLetter);
}

// A missing attribute equals an empty text.
bool xmlAttributeEquals(const XmlDocument& document, const char* name, const std::string& text) {
  return xmlStringAttribute(document, name) == text;
}

// Overwrites text even if the attribute is missing, so no old value remains.
bool xmlReadStringAttribute(const XmlDocument& document, const char* name, std::string& text) {
  bool found = false;
  text = xmlStringAttribute(document, name, &found);
  return found;
}

std::string xmlElementName(const XmlDocument& document) {
  return textFrom(TdxXml_getElementName, document);
}

std::string xmlText(const XmlDocument& document) { return textFrom(TdxXml_getText, document); }

void xmlReadText(const XmlDocument& document, std::string& text) { text = xmlText(document); }

// Strings already in the list keep their content, so the caller has to fill every one.
std::int32_t xmlResizeToChildCount(const XmlDocument& document, std::vector<std::string>& list) {
  list.resize(document.countElements(nullptr));
  return std::int32_t(list.size());
}

std::string xmlToString(const XmlDocument& document, std::int32_t format) {
  std::string text;
  if (TdxXml_copyDocumentToString(document.id(), format, xmlToStringBuffer, &text) != 0) return {};
  // Cuts the buffer at the first null. If the hub asks for 6 bytes to hold 5 and a terminating
  // null, the string ends up with 5.
  text.resize(std::strlen(text.c_str()));
  return text;
}

}  // namespace Tandema
