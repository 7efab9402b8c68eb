/*
 * Turns an AssetFile into bytes: a first line, an XML text closed by a NUL, then the raw bytes of
 * the pictures. The XML is built from the inside out, as an Element takes in the finished text of
 * each child. assetElement() and propertyElement() call each other, one round for each level of
 * connected maps, and end because maps form no ring. When linked assets are wanted, an asset whose
 * definition is loaded gets only the properties that differ from it.
 */
#include <charconv>
#include <cstdio>

#include "tremvale/assets/AssetFile.h"
#include "tremvale/assets/IAssetLibraryManager.h"

namespace tremvale::platform::assets {
namespace {

// Plain ASCII whatever the text holds, also code units that XML has no place for.
std::string escape(const WideString& text) {
  std::string result;
  for (const char16_t unit : text) {
    // The percent sign is escaped too, or text such as "%003C" would come back as "<". Since a NUL
    // becomes "%0000", the XML holds none before the one that ends it.
    if (unit >= u' ' && unit <= u'~' && std::u16string_view(u"%&<>\"").find(unit) == text.npos) {
      result += static_cast<char>(unit);
    } else {
      // Room for the percent sign, four hex digits and the closing NUL; u'<' gives "%003C".
      char code[6];
      std::snprintf(code, sizeof code, "%%%04X", unsigned{unit});
      result += code;
    }
  }
  return result;
}

// As short as they can be and still come back the same.
template <class Numbers>
std::string join(const Numbers& numbers) {
  std::string text;
  for (const auto number : numbers) {
    char digits[32];
    if (!text.empty()) text += ' ';
    // The plus turns a bool into an int, as to_chars() takes no bool. Even the longest double
    // needs only 24 characters, so 32 are enough.
    text.append(digits, std::to_chars(digits, std::end(digits), +number).ptr);
  }
  return text;
}

// An XML element under construction. Attributes and children are kept as finished text, so they
// come out in the order in which they were added.
class Element {
 public:
  explicit Element(std::string_view tag) : m_tag(tag) {}

  // What is empty or 0 is left out.
  Element& set(const std::string& name, const std::string& plainText) {
    // This overload escapes nothing, so it is only for text without quotes or markup, such as
    // numbers. Other text has to come as a WideString.
    if (!plainText.empty()) m_attributes += ' ' + name + "=\"" + plainText + '"';
    return *this;
  }
  Element& set(const std::string& name, const WideString& text) { return set(name, escape(text)); }
  Element& set(const std::string& name, std::int64_t number) {
    return number ? set(name, std::to_string(number)) : *this;
  }
  // Copies the child's text as it is now; what is set on the child afterwards has no effect here.
  void add(const Element& child) { m_children += child.xml(); }

  std::string xml() const {
    if (m_children.empty()) return '<' + m_tag + m_attributes + "/>\n";
    return '<' + m_tag + m_attributes + ">\n" + m_children + "</" + m_tag + ">\n";
  }

 private:
  std::string m_tag, m_attributes, m_children;
};

void addValue(Element& element, const IProperty& property) {
  // Strings get an element each, so that empty ones still count: an empty entry and "x" give
  // <entry/> and <entry text="x"/>. A reference has no value, so it matches no branch and adds
  // nothing.
  if (auto* strings = property.valueAs<IStringValue>()) {
    for (const WideString& text : strings->entries())
      element.add(Element("entry").set("text", text));
  } else if (auto* booleans = property.valueAs<IBooleanValue>()) {
    element.set("value", join(booleans->entries()));
  } else if (auto* integers = property.valueAs<IIntegerValue>()) {
    element.set("value", join(integers->entries()));
  } else if (auto* choices = property.valueAs<IChoiceListValue>()) {
    element.set("value", join(choices->entries()));
  } else if (auto* scalars = property.valueAs<IScalarValue>()) {
    element.set("value", join(scalars->entries())).set("unit", scalars->unit());
  } else if (auto* colors = property.valueAs<IColorValue>()) {
    // The components of all colors run on in one list without a mark between colors, so a reader
    // must know how many belong to each.
    std::vector<double> numbers;
    for (const Color& color : colors->entries())
      numbers.insert(numbers.end(), color.begin(), color.end());
    element.set("value", join(numbers)).set("alpha", colors->hasAlpha());
  }
}

void addTexts(Element& element, std::string_view tag, const LocalizedTexts& localized) {
  // The order has to be kept, because LocalizedTexts falls back on the language of the first text.
  for (const auto& [language, text] : localized.texts)
    element.add(Element(tag).set("language", language).set("text", text));
}

void addDescription(Element& element, const IAssetDescription& about) {
  // The schema name is widened so that it goes through escape() like the other texts.
  element.set("id", about.identifier)
      .set("class", about.className)
      .set("schema", core::string::toWide(about.schemaName))
      .set("thumbnail", about.thumbnail)
      .set("library", about.library.id)
      .set("location", about.library.location);
  for (const WideString& name : about.uiDefinitions) element.add(Element("ui").set("text", name));
  addTexts(element, "name", about.names);
  addTexts(element, "description", about.descriptions);
  addTexts(element, "keyword", about.keywords);
}

Element assetElement(const IAssetInstance& asset, bool linked);

Element propertyElement(const IProperty& property, bool linked) {
  // The search result is used without a check, so each IProperty::Type needs its row in
  // kPropertyTags.
  Element element(
      std::ranges::find(format::kPropertyTags, property.type(), &format::PropertyTag::type)->tag);
  element.set("name", property.name()).set("connected", property.hasConnection());
  addValue(element, property);
  // The map is written even while the connection is switched off; the "connected" attribute keeps
  // the two apart.
  if (const auto map = adopt(property.connectedInstance())) element.add(assetElement(*map, linked));
  return element;
}

kr::Reference<IAssetDefinition> loadedDefinition(const IAssetDescription& about) {
  // Holding the reference keeps the library alive during the search, even if another thread
  // unloads it.
  const auto library = GetIAssetLibraryManager()->findLibrary(about.library.id);
  return adopt(library ? library->findDefinition(about.identifier) : nullptr);
}

Element assetElement(const IAssetInstance& asset, bool linked) {
  const auto definition = linked ? loadedDefinition(asset.description()) : nullptr;
  Element element("asset");
  // An asset that is still linked already lacks its standard properties, so it stays marked even
  // when no definition is at hand.
  element.set("linked", definition || asset.isLinked());
  addDescription(element, asset.description());
  for (const auto& property : asset.properties()) {
    const Element own = propertyElement(*property, linked);
    const IProperty* standard =
        definition ? definition->defaults().findProperty(property->name()) : nullptr;
    // Comparing the XML covers value, unit, connection and nested maps at once. If the standard is
    // value="0.5", a property with 0.5 is left out and one with 0.7 is written.
    if (!standard || own.xml() != propertyElement(*standard, linked).xml()) element.add(own);
  }
  return element;
}

}  // namespace

// Only the assets and pictures are written, not the definitions or the file's id. Returns false as
// soon as the sink does, and sends nothing after that.
bool AssetFile::write(const std::function<bool(std::string_view)>& sink, bool linked) const {
  Element root("library");
  for (const auto& [key, asset] : assets) root.add(assetElement(*asset, linked).set("key", key));
  for (const auto& [address, picture] : pictures)
    root.add(Element("picture")
                 .set("address", address)
                 .set("size", std::ssize(picture->bytes))
                 .set("checksum", picture->checksum()));
  // The pictures follow in the order of their elements, as both loops go over the same map. A
  // reader finds where each ends by its size, so NULs within them do no harm.
  return sink(format::kFirstLine) && sink(root.xml() + '\0') &&
         std::ranges::all_of(pictures,
                             [&](const auto& entry) { return sink(entry.second->bytes); });
}

}  // namespace tremvale::platform::assets
