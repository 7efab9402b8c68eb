#include <libxml/parser.h>

#include <charconv>
#include <climits>

#include "tremvale/assets/AssetFile.h"

namespace tremvale::platform::assets {
namespace {

struct Damaged {};  // thrown and caught in this file only

void require(bool sound) {
  if (!sound) throw Damaged();
}

// Numbers with blanks between them.
template <class Number>
std::vector<Number> parseNumbers(std::string_view text) {
  std::vector<Number> numbers;
  for (const char *at = text.begin(), *end = text.end(); at != end;) {
    const auto result = std::from_chars(at, end, numbers.emplace_back());
    require(result.ec == std::errc() && (result.ptr == end || *result.ptr == ' '));
    at = std::find_if(result.ptr, end, [](char c) { return c != ' '; });
  }
  return numbers;
}

WideString unescape(std::string_view text) {
  WideString result;
  for (;;) {
    const std::size_t mark = text.find('%');
    result += core::string::toWide(UTF8String(text.substr(0, mark)));
    if (mark == text.npos) return result;
    const std::string_view digits = text.substr(mark + 1, 4);
    std::uint16_t unit = 0;
    require(std::from_chars(digits.begin(), digits.end(), unit, 16).ptr - digits.begin() == 4);
    result += static_cast<char16_t>(unit);
    text.remove_prefix(mark + 5);
  }
}

// A missing attribute is empty, or 0.
class Element {
 public:
  explicit Element(const xmlNode* node) : m_node(node) {}

  std::string_view tag() const { return view(m_node->name); }

  std::vector<Element> children() const {
    std::vector<Element> elements;
    for (const xmlNode* node = m_node->children; node; node = node->next)
      if (node->type == XML_ELEMENT_NODE) elements.emplace_back(node);
    return elements;
  }

  std::string_view attribute(std::string_view name) const {
    for (const xmlAttr* attribute = m_node->properties; attribute; attribute = attribute->next)
      if (view(attribute->name) == name && attribute->children)
        return view(attribute->children->content);
    return {};
  }
  WideString text(std::string_view name) const { return unescape(attribute(name)); }
  template <class Number = int>
  Number number(std::string_view name) const {
    const auto numbers = parseNumbers<Number>(attribute(name));
    return numbers.empty() ? 0 : numbers[0];
  }

 private:
  static std::string_view view(const xmlChar* text) {
    return text ? reinterpret_cast<const char*>(text) : "";
  }

  const xmlNode* m_node;
};

template <class Value, class Entry>
void setEntries(Value& value, const std::vector<Entry>& entries) {
  value.resize(static_cast<int>(entries.size()));
  for (int i = 0; i < value.count(); ++i) value.set(entries[i], i);
}

std::vector<Color> parseColors(std::string_view text) {
  const auto numbers = parseNumbers<double>(text);
  require(numbers.size() % 4 == 0);
  std::vector<Color> colors(numbers.size() / 4);
  for (std::size_t i = 0; i < numbers.size(); ++i) colors[i / 4][i % 4] = numbers[i];
  return colors;
}

class Reader {
 public:
  Reader(const Element& root, std::string_view pictureBytes, const WideString& location) {
    require(root.tag() == "library");
    m_file.id = root.text("id");
    m_library = {location, m_file.id};
    const std::vector<Element> children = root.children();
    for (const Element& child : children)
      if (child.tag() == "picture") readPicture(child, pictureBytes);
    require(pictureBytes.empty());
    for (const Element& child : children) {
      if (child.tag() == "definition")
        m_file.definitions[child.text("id")] = readAsset(child, 0, true);
      if (child.tag() == "asset") m_file.assets[child.text("key")] = readAsset(child, 0, false);
    }
  }

  AssetFile take() { return std::move(m_file); }

 private:
  void readPicture(const Element& element, std::string_view& bytes) {
    const auto size = element.number<std::size_t>("size");
    require(size <= bytes.size());
    auto picture = std::make_shared<Picture>();
    picture->address = element.text("address");
    picture->bytes = bytes.substr(0, size);
    require(picture->checksum() == element.number<std::uint32_t>("checksum"));
    bytes.remove_prefix(size);
    m_file.pictures[picture->address] = picture;
  }

  IAssetDescription readDescription(const Element& element, bool inDefinition) const {
    IAssetDescription about;
    about.identifier = element.text("id");
    about.className = element.text("class");
    about.schemaName = core::string::toUTF8(element.text("schema"));
    about.thumbnail = element.text("thumbnail");
    about.library =
        inDefinition ? m_library : LibraryInfo{element.text("location"), element.text("library")};
    for (const Element& child : element.children()) {
      const auto localized = [&] {
        return LocalizedTexts::Text{child.text("language"), child.text("text")};
      };
      if (child.tag() == "ui") about.uiDefinitions.push_back(child.text("text"));
      if (child.tag() == "name") about.names.texts.push_back(localized());
      if (child.tag() == "description") about.descriptions.texts.push_back(localized());
      if (child.tag() == "keyword") about.keywords.texts.push_back(localized());
    }
    return about;
  }

  kr::Reference<IAssetInstance> readAsset(const Element& element, int depth, bool inDefinition) {
    require(depth <= AssetFile::kDeepestMap);
    const kr::Reference<IAssetInstance> asset = new IAssetInstance(
        readDescription(element, inDefinition), !inDefinition && element.number("linked"));
    for (const Element& child : element.children()) {
      const auto kind =
          std::ranges::find(format::kPropertyTags, child.tag(), &format::PropertyTag::tag);
      if (kind == std::end(format::kPropertyTags)) continue;
      IProperty& property = asset->addProperty(child.text("name"), kind->type);
      readValue(child, property);
      property.setConnected(child.number("connected"));
      for (const Element& map : child.children())
        if (map.tag() == "asset") property.connect(readAsset(map, depth + 1, inDefinition).get());
    }
    return asset;
  }

  void readValue(const Element& element, IProperty& property) const {
    const std::string_view numbers = element.attribute("value");
    if (auto* strings = property.valueAs<IStringValue>()) {
      std::vector<WideString> texts;
      for (const Element& entry : element.children())
        if (entry.tag() == "entry") texts.push_back(entry.text("text"));
      setEntries(*strings, texts);
      if (auto* addresses = property.valueAs<IUriValue>()) attachPictures(*addresses);
    } else if (auto* booleans = property.valueAs<IBooleanValue>()) {
      setEntries(*booleans, parseNumbers<int>(numbers));
    } else if (auto* integers = property.valueAs<IIntegerValue>()) {
      setEntries(*integers, parseNumbers<int>(numbers));
    } else if (auto* choices = property.valueAs<IChoiceListValue>()) {
      setEntries(*choices, parseNumbers<int>(numbers));
    } else if (auto* scalars = property.valueAs<IScalarValue>()) {
      setEntries(*scalars, parseNumbers<double>(numbers));
      scalars->setUnit(element.number("unit"));
    } else if (auto* colors = property.valueAs<IColorValue>()) {
      setEntries(*colors, parseColors(numbers));
      colors->setHasAlpha(element.number("alpha"));
    }
  }

  void attachPictures(IUriValue& addresses) const {
    for (int i = 0; i < addresses.count(); ++i) {
      const auto found = m_file.pictures.find(addresses.entries()[i]);
      if (found != m_file.pictures.end()) addresses.setEmbedded(found->second, i);
    }
  }

  AssetFile m_file;
  LibraryInfo m_library;
};

// Appends until `bytes` has `size` of them or the source ends.
void readUpTo(const AssetFile::Source& source, std::size_t size, std::string& bytes) {
  char buffer[1 << 16];
  while (const std::size_t wanted = std::min(sizeof buffer, size - bytes.size())) {
    const std::size_t got = source(buffer, wanted);
    if (got == 0) return;
    bytes.append(buffer, got);
  }
}

using Document = std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)>;

// A document type could define entities that take minutes to expand, and a declared encoding could
// hide it. So there is no document type, and the text is UTF-8 whatever it says.
Document parseXml(std::string_view xml) {
  [[maybe_unused]] static const bool initialized = (xmlInitParser(), true);
  require(xml.size() <= INT_MAX && xml.find("<!DOCTYPE") == xml.npos);
  constexpr int kOptions =
      XML_PARSE_NONET | XML_PARSE_IGNORE_ENC | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
  Document document(
      xmlReadMemory(xml.data(), static_cast<int>(xml.size()), nullptr, "UTF-8", kOptions),
      xmlFreeDoc);
  require(document && xmlDocGetRootElement(document.get()));
  return document;
}

}  // namespace

std::optional<AssetFile> AssetFile::read(const Source& source, const WideString& location) {
  std::string bytes;
  readUpTo(source, format::kFirstLine.size(), bytes);
  if (bytes != format::kFirstLine) return std::nullopt;  // before a file of any size is read
  bytes.clear();
  readUpTo(source, SIZE_MAX, bytes);

  const std::string_view rest = bytes;
  const std::string_view xml = rest.substr(0, rest.find('\0'));
  const std::string_view pictureBytes = rest.substr(std::min(xml.size() + 1, rest.size()));
  try {
    const Document document = parseXml(xml);
    return Reader(Element(xmlDocGetRootElement(document.get())), pictureBytes, location).take();
  } catch (const Damaged&) {
    return std::nullopt;
  }
}

}  // namespace tremvale::platform::assets
