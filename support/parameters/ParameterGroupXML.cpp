// The XML form of a ParameterGroup.

#include <libxml/parser.h>
#include <libxml/tree.h>

#include <memory>
#include <string_view>

#include "support/parameters/ParameterGroup.h"

namespace krSupport {

using krString::IString;

namespace {

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;
using Buffer = std::unique_ptr<xmlBuffer, decltype(&xmlBufferFree)>;

// The library's own first use is not safe on two threads at once.
void initializeLibrary() {
  [[maybe_unused]] static const bool initialized = (xmlInitParser(), true);
}

const xmlChar* asXmlText(const char* text) { return reinterpret_cast<const xmlChar*>(text); }

IString fromXmlText(const xmlChar* text) {
  return IString(reinterpret_cast<const char*>(text), krString::kUTF8);
}

// No escape makes these fit for XML: control characters but tab and line ends, U+FFFE and U+FFFF.
IString withoutForbiddenCharacters(const IString& text) {
  IString kept;
  for (const char16_t c : krString::View<char16_t>(text))
    if (c >= u' ' ? c < 0xFFFE : c == u'\t' || c == u'\n' || c == u'\r') kept += c;
  return kept;
}

void addAttribute(xmlNode* element, const char* name, const IString& value) {
  xmlNewProp(element, asXmlText(name), asXmlText(withoutForbiddenCharacters(value).asUTF8()));
}

// Null when it is missing. Without a document type there are no entities, so a value is one text.
const xmlChar* findAttribute(const xmlNode* element, const char* name) {
  const xmlAttr* attribute = xmlHasProp(element, asXmlText(name));
  if (!attribute) return nullptr;
  return attribute->children ? attribute->children->content : asXmlText("");
}

// A document type may define entities, with which a short text keeps the parser busy for hours.
// It must not hide in another encoding either: hence the fixed one, and no zero bytes.
Document parse(const IString& text) {
  const std::string_view bytes(text.asUTF8(), text.asUTF8StoreSize() - 1);
  if (bytes.find("<!DOCTYPE") != bytes.npos || bytes.find('\0') != bytes.npos)
    return Document(nullptr, xmlFreeDoc);
  initializeLibrary();
  constexpr int kOptions = XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_NONET |
                           XML_PARSE_IGNORE_ENC | XML_PARSE_COMPACT;
  return Document(xmlReadMemory(bytes.data(), int(bytes.size()), nullptr, "UTF-8", kOptions),
                  xmlFreeDoc);
}

}  // namespace

IString ParameterGroup::asXML() const {
  initializeLibrary();
  const xmlChar* className = asXmlText(m_class.asUTF8());
  if (xmlValidateName(className, 0) != 0) return {};

  const Document document(xmlNewDoc(asXmlText("1.0")), xmlFreeDoc);
  xmlNode* root = xmlNewNode(nullptr, className);
  xmlDocSetRootElement(document.get(), root);
  addAttribute(root, "name", getName());
  addAttribute(root, "type", m_type);
  if (m_label && !m_label->isEmpty()) addAttribute(root, "label", *m_label);
  for (const auto all = getIterator(); const auto parameter = all->next();) {
    xmlNode* element = xmlNewChild(root, nullptr, asXmlText("parameter"), nullptr);
    addAttribute(element, "name", parameter->getName());
    addAttribute(element, "value", parameter->getValueAsString());
    addAttribute(element, "type", Parameter::getTypeAsString(parameter->getType()));
  }

  const Buffer buffer(xmlBufferCreate(), xmlBufferFree);
  if (xmlNodeDump(buffer.get(), document.get(), root, 0, 0) < 0) return {};
  return fromXmlText(xmlBufferContent(buffer.get()));
}

bool ParameterGroup::applyXML(const IString& text) {
  const Document document = parse(text);
  const xmlNode* root = xmlDocGetRootElement(document.get());
  if (!root) return false;

  m_class = fromXmlText(root->name);
  if (const xmlChar* name = findAttribute(root, "name")) setName(fromXmlText(name));
  if (const xmlChar* type = findAttribute(root, "type")) setType(fromXmlText(type));
  if (const xmlChar* label = findAttribute(root, "label")) setLabel(fromXmlText(label));
  if (!removeAllParameters()) return false;

  for (const xmlNode* child = root->children; child; child = child->next) {
    if (child->type != XML_ELEMENT_NODE) continue;
    const xmlChar* name = findAttribute(child, "name");
    const xmlChar* type = findAttribute(child, "type");
    const xmlChar* value = findAttribute(child, "value");
    if (!name || !type || !value) continue;
    createParameter(fromXmlText(name), Parameter::getTypeFromString(fromXmlText(type)),
                    fromXmlText(value));
  }
  return true;
}

}  // namespace krSupport
