#pragma once

#include <string>
#include <vector>

#include "tdxHub/Hub.h"

// Holders and accessors for the hub's XML documents. Texts are UTF-8. Calls act on the document's
// current element, and what is missing reads as empty or 0. One thread at a time uses a document.
namespace Tandema {

class XmlDocument {
 public:
  static XmlDocument create() { return XmlDocument(TdxXml_createDocument()); }
  static XmlDocument parse(const char* text) { return XmlDocument(TdxXml_parseDocument(text)); }
  ~XmlDocument() { close(); }
  XmlDocument(const XmlDocument&) = delete;
  void operator=(const XmlDocument&) = delete;

  TdxHandle id() const { return m_id; }
  bool isValid() const { return TdxXml_isDocumentIdValid(m_id) == 1; }
  void close() { TdxXml_closeDocument(m_id); }

  // These answer with the hub's results.
  int addElement(const char* name) { return TdxXml_addElement(m_id, name); }
  int countElements(const char* name) const { return TdxXml_getNbElements(m_id, name); }
  int setStringAttribute(const char* name, const char* value) {
    return TdxXml_setStringAttribute(m_id, name, value);
  }
  int setIntAttribute(const char* name, std::int32_t value) {
    return TdxXml_setIntAttribute(m_id, name, value);
  }
  int setDoubleAttribute(const char* name, double value) {
    return TdxXml_setDoubleAttribute(m_id, name, value);
  }

 private:
  explicit XmlDocument(TdxHandle id) : m_id(id) {}

  const TdxHandle m_id;
};

// Makes a child the current element for a scope. If there is no such child, nothing changes.
class XmlElementScope {
 public:
  // The `index`th child of that name, or of any name for null.
  [[nodiscard]] static XmlElementScope open(const XmlDocument& document, const char* name,
                                            std::int32_t index) {
    return XmlElementScope(document.id(), TdxXml_openElement(document.id(), name, index) == 0);
  }
  ~XmlElementScope() { close(); }
  XmlElementScope(const XmlElementScope&) = delete;
  void operator=(const XmlElementScope&) = delete;

  bool opened() const { return m_opened; }
  void close();

 private:
  XmlElementScope(TdxHandle document, bool opened) : m_document(document), m_opened(opened) {}

  const TdxHandle m_document;
  bool m_opened;
};

bool xmlAddElement(XmlDocument& document, const char* name);
bool xmlSetStringAttribute(XmlDocument& document, const char* name, const char* text);
bool xmlSetBoolAttribute(XmlDocument& document, const char* name, bool value);

bool xmlHasElements(const XmlDocument& document, const char* name);
std::int32_t xmlIntAttribute(const XmlDocument& document, const char* name, bool* found = nullptr);
double xmlDoubleAttribute(const XmlDocument& document, const char* name, bool* found = nullptr);
std::string xmlStringAttribute(const XmlDocument& document, const char* name,
                               bool* found = nullptr);
bool xmlBoolAttribute(const XmlDocument& document, const char* name);  // "true" in any case
bool xmlAttributeEquals(const XmlDocument& document, const char* name, const std::string& text);
bool xmlReadStringAttribute(const XmlDocument& document, const char* name, std::string& text);
std::string xmlElementName(const XmlDocument& document);
std::string xmlText(const XmlDocument& document);
void xmlReadText(const XmlDocument& document, std::string& text);
std::int32_t xmlResizeToChildCount(const XmlDocument& document, std::vector<std::string>& list);

constexpr std::int32_t kXmlCompact = 0, kXmlIndented = 1;
std::string xmlToString(const XmlDocument& document, std::int32_t format);

}  // namespace Tandema
