#pragma once

#include <memory>
#include <vector>

#include "tremvale/assets/Counted.h"
#include "tremvale/assets/values.h"

namespace tremvale::platform::assets {

class IAssetInstance;
struct ILibraryRequest;

struct LibraryInfo {
  WideString location, id;
};

// Texts in several languages ("eng", "DEU", ...).
struct LocalizedTexts {
  struct Text {
    WideString language, text;
  };
  std::vector<Text> texts;

  // Where there is none in the language, those in the first text's.
  std::vector<WideString> all(const WideString& language) const;
  WideString first(const WideString& language) const;  // or empty
};

// What an asset says of itself.
struct IAssetDescription {
  WideString identifier;  // that of its definition
  WideString className;   // "Material" or "Map"
  UTF8String schemaName;  // its kind, followed by "Schema"
  WideString thumbnail;   // a file name, or empty
  std::vector<WideString> uiDefinitions;
  LocalizedTexts names, descriptions, keywords;
  LibraryInfo library;  // where the definition stands
};

class IPropertyTable {
 public:
  class IProperty {
   public:
    using IValue = assets::IValue;
    using IStringValue = assets::IStringValue;
    using IUriValue = assets::IUriValue;
    using IBooleanValue = assets::IBooleanValue;
    using IIntegerValue = assets::IIntegerValue;
    using IScalarValue = assets::IScalarValue;
    using IColorValue = assets::IColorValue;
    using IChoiceListValue = assets::IChoiceListValue;

    enum Type {
      kString = 2,
      kReference = 3,  // only a place to connect a map to
      kUri = 4,
      kBoolean = 5,
      kInteger = 6,
      kScalar = 7,
      kColor = 8,
      kChoiceList = 10
    };

    const WideString& name() const { return m_name; }
    Type type() const { return m_type; }
    IValue* value() { return m_value.get(); }  // null for a reference
    const IValue* value() const { return m_value.get(); }
    template <class Kind>
    Kind* valueAs() {  // null for another kind
      return dynamic_cast<Kind*>(value());
    }
    template <class Kind>
    const Kind* valueAs() const {
      return dynamic_cast<const Kind*>(value());
    }
    IAssetInstance& owner() const { return m_owner; }

    // While the connection is switched on, the connected map takes the place of the value.
    // Switching it off keeps the map.
    bool hasConnection() const { return m_connectionOn; }
    void setConnected(bool on) { m_connectionOn = on; }
    // Takes a count of its own; null drops the map. False if that would close a ring.
    bool connect(IAssetInstance* map);
    IAssetInstance* connectedInstance() const;  // counted; null if there is none

   private:
    friend IAssetInstance;
    IProperty(IAssetInstance& owner, const WideString& name, Type type);

    IAssetInstance& m_owner;
    WideString m_name;
    Type m_type;
    std::unique_ptr<IValue> m_value;
    bool m_connectionOn = false;
    kr::Reference<IAssetInstance> m_connected;
  };

  // In the order of the definition. Each lives as long as its asset.
  const std::vector<std::unique_ptr<IProperty>>& properties() const { return m_properties; }
  IProperty* findProperty(const WideString& name) const;

 protected:
  std::vector<std::unique_ptr<IProperty>> m_properties;
};

using IProperty = IPropertyTable::IProperty;

// One material or map. It holds all its values itself and outlives its library. One thread at a
// time may use it and the maps connected to it.
class IAssetInstance : public Counted, public IPropertyTable {
 public:
  // A linked asset has only the properties in which it differs from its definition.
  explicit IAssetInstance(IAssetDescription description, bool linked = false)
      : m_description(std::move(description)), m_linked(linked) {}

  const IAssetDescription& description() const { return m_description; }
  WideString name(const WideString& language) const { return m_description.names.first(language); }

  IProperty& addProperty(const WideString& name, IProperty::Type type);  // without entries
  IAssetInstance* copy() const;                                          // with copies of its maps

  bool isLinked() const { return m_linked; }
  bool isUnresolved() const;  // it or one of its maps is linked
  // Completes linked assets from their definitions. False if one of these can't be had.
  bool resolve(ILibraryRequest& request);

  bool reaches(const IAssetInstance& other) const;  // is it, or has it among its maps at any depth

 private:
  std::unique_ptr<IProperty> copyOf(const IProperty& source);
  void completeFrom(const IAssetInstance& definition);

  IAssetDescription m_description;
  bool m_linked;
};

}  // namespace tremvale::platform::assets
