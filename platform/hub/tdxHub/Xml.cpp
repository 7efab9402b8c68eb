#include <libxml/chvalid.h>
#include <libxml/parser.h>
#include <libxml/tree.h>

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "tdxHub/Hub.h"

namespace {

constexpr int kDone = 0, kFailed = -1;

const xmlChar* asXml(const char* text) { return reinterpret_cast<const xmlChar*>(text); }
const char* asText(const xmlChar* text) { return reinterpret_cast<const char*>(text); }

struct FreeText {
  void operator()(xmlChar* text) const { xmlFree(text); }
};
using OwnedText = std::unique_ptr<xmlChar, FreeText>;

// An open element, or the document itself, and the child that was found in it last.
struct Level {
  xmlNode* node;
  xmlNode* lastChild = nullptr;
  int lastIndex = 0;
  bool lastByName = false;
};

struct Document {
  explicit Document(xmlDoc* tree) : tree(tree), open{{reinterpret_cast<xmlNode*>(tree)}} {}
  ~Document() { xmlFreeDoc(tree); }

  xmlDoc* tree;
  std::vector<Level> open;
  OwnedText lastText;
};

class Documents {
 public:
  static Documents& instance() {
    static auto& sInstance = (xmlInitParser(), *new Documents);
    return sInstance;
  }

  TdxHandle add(xmlDoc* tree) {
    if (!tree) return -1;
    std::lock_guard lock(m_mutex);
    m_documents.try_emplace(++m_lastId, tree);
    return m_lastId;
  }
  Document* find(TdxHandle id) {
    std::lock_guard lock(m_mutex);
    const auto found = m_documents.find(id);
    return found == m_documents.end() ? nullptr : &found->second;
  }
  void remove(TdxHandle id) {
    std::lock_guard lock(m_mutex);
    m_documents.erase(id);
  }

 private:
  std::mutex m_mutex;
  std::unordered_map<TdxHandle, Document> m_documents;
  TdxHandle m_lastId = 0;
};

Document* find(TdxHandle id) { return Documents::instance().find(id); }

xmlNode* currentElement(const Document* document) {
  return document && document->open.size() > 1 ? document->open.back().node : nullptr;
}

// This node or the first after it that is an element of that name.
xmlNode* firstNamed(xmlNode* node, const char* name) {
  while (node &&
         (node->type != XML_ELEMENT_NODE || (name && std::strcmp(asText(node->name), name))))
    node = node->next;
  return node;
}

xmlNode* findChild(Level& level, const char* name, int index) {
  const bool goesOn = level.lastChild && level.lastIndex <= index && level.lastByName == !!name &&
                      (!name || std::strcmp(asText(level.lastChild->name), name) == 0);
  xmlNode* child = goesOn ? level.lastChild : firstNamed(level.node->children, name);
  for (int at = goesOn ? level.lastIndex : 0; child && at < index; ++at)
    child = firstNamed(child->next, name);
  level = {level.node, child, index, name != nullptr};
  return child;
}

// Without entities of its own, a document has each value in one piece.
const char* attribute(TdxHandle id, const char* name) {
  const xmlNode* element = currentElement(find(id));
  for (const xmlAttr* a = element && name ? element->properties : nullptr; a; a = a->next)
    if (std::strcmp(asText(a->name), name) == 0)
      return a->children && a->children->content ? asText(a->children->content) : "";
  return nullptr;
}

int setAttribute(TdxHandle id, const char* name, const char* value) {
  xmlNode* element = currentElement(find(id));
  return element && name && xmlSetProp(element, asXml(name), asXml(value)) ? kDone : kFailed;
}

// One character that no parser takes would cost the whole document.
std::string withOnlyXmlCharacters(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    int length = int(std::min<std::size_t>(text.size(), 4));
    const int c = xmlGetUTF8Char(asXml(text.data()), &length);
    const bool isShortest = length == 1 + (c >= 0x80) + (c >= 0x800) + (c >= 0x10000);
    const bool isSound = c >= 0 && xmlIsCharQ(c) && isShortest && (text[0] & 0xC0) != 0x80;
    result += isSound ? text.substr(0, length) : "\uFFFD";
    text.remove_prefix(std::max(length, 1));
  }
  return result;
}

template <class Number>
int getNumber(TdxHandle id, const char* name, Number* value) {
  const char* text = attribute(id, name);
  if (!text) return kFailed;
  const char* end = text + std::strlen(text);
  Number number;
  const auto [stop, error] = std::from_chars(text, end, number);
  if (error != std::errc() || stop != end) return kFailed;
  *value = number;
  return kDone;
}

template <class Number>
int setNumber(TdxHandle id, const char* name, Number value) {
  char text[32] = {};
  std::to_chars(text, text + sizeof text - 1, value);
  return setAttribute(id, name, text);
}

}  // namespace

TdxHandle TdxXml_createDocument() {
  Documents& documents = Documents::instance();
  xmlDoc* tree = xmlNewDoc(asXml("1.0"));
  if (tree) tree->dict = xmlDictCreate();  // keeps each name once; the tree frees it
  return documents.add(tree);
}

TdxHandle TdxXml_parseDocument(const char* text) {
  Documents& documents = Documents::instance();
  constexpr int kOptions = XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  xmlDoc* tree = text ? xmlReadDoc(asXml(text), nullptr, "UTF-8", kOptions) : nullptr;
  if (tree && tree->intSubset && tree->intSubset->entities) {  // they can swell without bound
    xmlFreeDoc(tree);
    return -1;
  }
  return documents.add(tree);
}

int TdxXml_isDocumentIdValid(TdxHandle document) { return find(document) != nullptr; }

void TdxXml_closeDocument(TdxHandle document) { Documents::instance().remove(document); }

int TdxXml_copyDocumentToString(TdxHandle id, std::int32_t format, TdxXmlAllocator allocate,
                                void* context) {
  const Document* document = find(id);
  if (!document) return kFailed;
  xmlChar* written = nullptr;
  int length = 0;
  xmlDocDumpFormatMemoryEnc(document->tree, &written, &length, "UTF-8", format == 1);
  const OwnedText text(written);
  char* storage = text ? allocate(context, length + std::uint64_t(1)) : nullptr;
  if (!storage) return kFailed;
  std::memcpy(storage, written, length + std::size_t(1));
  return kDone;
}

int TdxXml_addElement(TdxHandle id, const char* name) {
  const Document* document = find(id);
  return document && name && xmlNewChild(document->open.back().node, nullptr, asXml(name), nullptr)
             ? kDone
             : kFailed;
}

int TdxXml_openElement(TdxHandle id, const char* name, std::int32_t index) {
  Document* document = find(id);
  xmlNode* child = document && index >= 0 ? findChild(document->open.back(), name, index) : nullptr;
  if (!child) return kFailed;
  document->open.push_back({child});
  return kDone;
}

int TdxXml_closeElement(TdxHandle id) {
  Document* document = find(id);
  if (!currentElement(document)) return kFailed;
  document->open.pop_back();
  return kDone;
}

int TdxXml_getNbElements(TdxHandle id, const char* name) {
  const Document* document = find(id);
  if (!document) return 0;
  int count = 0;
  for (xmlNode* child = firstNamed(document->open.back().node->children, name); child;
       child = firstNamed(child->next, name))
    ++count;
  return count;
}

int TdxXml_getElementName(TdxHandle id, const char** name) {
  const xmlNode* element = currentElement(find(id));
  if (!element) return kFailed;
  *name = asText(element->name);
  return kDone;
}

int TdxXml_getText(TdxHandle id, const char** text) {
  Document* document = find(id);
  const xmlNode* element = currentElement(document);
  if (!element) return kFailed;
  document->lastText.reset(xmlNodeGetContent(element));
  *text = asText(document->lastText.get());
  return kDone;
}

int TdxXml_getStringAttribute(TdxHandle document, const char* name, const char** value) {
  *value = attribute(document, name);
  return *value ? kDone : kFailed;
}

int TdxXml_getIntAttribute(TdxHandle document, const char* name, std::int32_t* value) {
  return getNumber(document, name, value);
}

int TdxXml_getDoubleAttribute(TdxHandle document, const char* name, double* value) {
  return getNumber(document, name, value);
}

int TdxXml_setStringAttribute(TdxHandle document, const char* name, const char* value) {
  const std::string_view text = value ? value : "";
  const bool isPlain = std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
  return setAttribute(document, name, isPlain ? text.data() : withOnlyXmlCharacters(text).c_str());
}

int TdxXml_setIntAttribute(TdxHandle document, const char* name, std::int32_t value) {
  return setNumber(document, name, value);
}

int TdxXml_setDoubleAttribute(TdxHandle document, const char* name, double value) {
  return setNumber(document, name, value);
}
