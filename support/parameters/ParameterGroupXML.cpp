// The XML form of a ParameterGroup.

#include <libxml/parser.h>
#include <libxml/tree.h>

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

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

// What a text says, kept as bytes until it turns out to be well-formed.
class Content {
 public:
  // Where the values of the attributes begin; 0 for a missing one.
  struct Element {
    unsigned name = 0, type = 0, label = 0, value = 0;
  };

  unsigned add(std::string_view text) {
    const auto begin = unsigned(m_bytes.size());
    m_bytes.append(text).push_back('\0');
    return begin;
  }
  IString get(unsigned begin) const { return IString(&m_bytes[begin], krString::kUTF8); }

  unsigned className = 0;
  std::vector<Element> elements;  // the root and its children
  int depth = 0;

 private:
  std::string m_bytes = std::string(1, '\0');
};

void startElement(void* data, const xmlChar* localName, const xmlChar* prefix,
                  const xmlChar* prefixMeaning, int, const xmlChar**, int numAttributes, int,
                  const xmlChar** attributes) {
  auto& content = *static_cast<Content*>(data);
  if (++content.depth > 2) return;
  const auto asBytes = [](const xmlChar* text) { return reinterpret_cast<const char*>(text); };
  if (content.depth == 1) {
    const bool isPartOfName = prefix && !prefixMeaning;
    content.className = content.add(
        (isPartOfName ? asBytes(prefix) + std::string(":") : std::string()) + asBytes(localName));
  }
  Content::Element& element = content.elements.emplace_back();
  for (; numAttributes-- > 0; attributes += 5) {  // name, prefix, its meaning, begin, end
    if (attributes[1]) continue;
    const std::string_view name = asBytes(attributes[0]);
    unsigned* const value = name == "name"    ? &element.name
                            : name == "value" ? &element.value
                            : name == "type"  ? &element.type
                            : name == "label" ? &element.label
                                              : nullptr;
    if (value) *value = content.add({asBytes(attributes[3]), asBytes(attributes[4])});
  }
}

void endElement(void* data, const xmlChar*, const xmlChar*, const xmlChar*) {
  --static_cast<Content*>(data)->depth;
}

// False unless the text is well-formed. The library's tree of it would take nearly as long again.
//
// A document type may define entities, with which a short text keeps the parser busy for hours.
// It must not hide in another encoding either: hence the fixed one, and no zero bytes.
bool parse(const IString& text, Content& content) {
  const std::string_view bytes(text.asUTF8(), text.asUTF8StoreSize() - 1);
  if (bytes.find("<!DOCTYPE") != bytes.npos || bytes.find('\0') != bytes.npos) return false;
  initializeLibrary();
  const std::unique_ptr<xmlParserCtxt, decltype(&xmlFreeParserCtxt)> parser(xmlNewParserCtxt(),
                                                                            xmlFreeParserCtxt);
  if (!parser) return false;
  *parser->sax = {};
  parser->sax->initialized = XML_SAX2_MAGIC;
  parser->sax->startElementNs = startElement;
  parser->sax->endElementNs = endElement;
  parser->userData = &content;
  constexpr int kOptions = XML_PARSE_NOERROR | XML_PARSE_NOWARNING | XML_PARSE_NONET |
                           XML_PARSE_IGNORE_ENC | XML_PARSE_NOENT;
  xmlCtxtReadMemory(parser.get(), bytes.data(), int(bytes.size()), nullptr, "UTF-8", kOptions);
  return parser->wellFormed;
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
  Content content;
  if (!parse(text, content)) return false;

  m_class = content.get(content.className);
  const Content::Element& root = content.elements.front();
  if (root.name) setName(content.get(root.name));
  if (root.type) setType(content.get(root.type));
  if (root.label) setLabel(content.get(root.label));
  if (!removeAllParameters()) return false;

  for (const auto& [name, type, label, value] : std::span(content.elements).subspan(1)) {
    if (!name || !type || !value) continue;
    createParameter(content.get(name), Parameter::getTypeFromString(content.get(type)),
                    content.get(value));
  }
  return true;
}

}  // namespace krSupport
