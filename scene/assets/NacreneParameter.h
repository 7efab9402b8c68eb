#pragma once

#include "support/parameters/Parameter.h"
#include "tremvale/assets.h"

namespace krScene {

namespace assets = tremvale::platform::assets;

// One property of a material asset as a parameter. It is read and set as text only, and keeps its
// asset alive. Pictures below the asset library's folders are stored relative to these.
class NacreneParameter : public krSupport::Parameter {
 public:
  using IString = krString::IString;

  // The prefix tells through which properties a map is reached, as in "material_Color_".
  NacreneParameter(assets::IProperty* property, const IString& namePrefix);

  assets::IProperty* getProperty() const { return m_property; }
  const IString& getNamePrefix() const { return m_namePrefix; }

  kr::Reference<Parameter> clone() const override { return nullptr; }  // the group copies the asset
  Type getType() const override;
  const IString& getName() const override { return m_name; }
  bool setValueAsString(const IString& text) override;

  double getValueAsDouble(int, bool& ok) const override {
    ok = false;
    return 0;
  }
  bool setValueAsDouble(int, double) override { return false; }
  bool getValueAsAffineMatrix(krLinear::AffineMatrix&) const override { return false; }
  bool setValueAsAffineMatrix(const krLinear::AffineMatrix&) override { return false; }
  bool getValueAsProjMatrix(krLinear::ProjMatrix&) const override { return false; }
  bool setValueAsProjMatrix(const krLinear::ProjMatrix&) override { return false; }
  bool checkConnectAssetValid() override { return false; }

  bool operator==(const NacreneParameter& other) const;  // name, type and text
  bool operator==(const Parameter& other) const override;

 protected:
  void recomputeValueAsString() const override;

  IString m_name;

 private:
  assets::IProperty* m_property;
  kr::Reference<assets::IAssetInstance> m_asset;
  IString m_namePrefix;
};

// Converts the lengths of an asset and of its maps to the scene's unit.
void convertToInternalUnit(assets::IAssetInstance& asset);

}  // namespace krScene
