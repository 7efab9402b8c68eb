// 10,000 properties are written to a text and read back, against the same with libxml2 alone.
#include <libxml/parser.h>

#include <cstdlib>
#include <map>

#include "tools/Compare.h"
#include "viewing/link/MessageDocuments.h"

namespace {

using namespace Tandema;

const xmlChar* asXml(const char* text) { return reinterpret_cast<const xmlChar*>(text); }

std::string attribute(const xmlNode* element, const char* name) {
  xmlChar* value = xmlGetProp(element, asXml(name));
  const std::string text = reinterpret_cast<const char*>(value);
  xmlFree(value);
  return text;
}

std::size_t ours(const ApplicationMessageData& message) {
  XmlDocument written = XmlDocument::create();
  encodeApplicationMessage(written, message);
  ApplicationMessageData read;
  decodeApplicationMessage(XmlDocument::parse(xmlToString(written, kXmlCompact).c_str()), read);
  return read.Data.size();
}

std::size_t peer(const PropertyMap& properties) {
  xmlDoc* written = xmlNewDoc(asXml("1.0"));
  xmlNode* data = xmlNewNode(nullptr, asXml("Data"));
  xmlDocSetRootElement(written, data);
  for (const auto& [name, value] : properties) {
    xmlNode* property = xmlNewChild(data, nullptr, asXml("Property"), nullptr);
    xmlNewProp(property, asXml("Name"), asXml(name.c_str()));
    xmlNewProp(property, asXml("Type"), asXml("String"));
    xmlNewProp(property, asXml("Value"), asXml(value.text.c_str()));
  }
  xmlChar* text = nullptr;
  int length = 0;
  xmlDocDumpMemoryEnc(written, &text, &length, "UTF-8");
  xmlDoc* parsed = xmlReadDoc(text, nullptr, "UTF-8", 0);
  std::map<std::string, std::string> read;
  for (const xmlNode* node = xmlDocGetRootElement(parsed)->children; node; node = node->next)
    if (attribute(node, "Type") == "String")
      read[attribute(node, "Name")] = attribute(node, "Value");
  xmlFreeDoc(parsed);
  xmlFree(text);
  xmlFreeDoc(written);
  return read.size();
}

}  // namespace

int main() {
  constexpr std::size_t kCount = 10000;
  ApplicationMessageData message;
  for (std::size_t i = 0; i < kCount; ++i)
    message.Data["name" + std::to_string(i)] = {.kind = PropertyKind::String,
                                                .text = "parts/" + std::to_string(i) + ".tpf"};
  if (ours(message) != kCount || peer(message.Data) != kCount) return EXIT_FAILURE;
  bench::compare(
      "10,000 properties written and read", 1.5, [&] { bench::keep(ours(message)); },
      [&] { bench::keep(peer(message.Data)); });
}
