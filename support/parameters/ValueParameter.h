#pragma once

#include <array>

#include "support/parameters/Parameter.h"

namespace krSupport {

// A parameter that holds its value itself, as text and, unless it is a string or a file name, as
// numbers. Setting the text reads the numbers from it at once; after a number was set, the text is
// written anew, with six digits, only when somebody asks for it.
class ValueParameter : public Parameter {
 public:
  static constexpr int sMaxValueCount = 16;

  // It begins as modified.
  ValueParameter(const krString::IString& name, Type type, const krString::IString& value);
  ValueParameter& operator=(const ValueParameter&) = default;

  kr::Reference<Parameter> clone() const override;
  Type getType() const override { return m_type; }
  const krString::IString& getName() const override { return m_name; }

  static int getValueCountForType(const Type& type);  // 1 for texts, 0 for an unknown type
  int getValueCount() const { return getValueCountForType(m_type); }

  // Never refuses: words that are no numbers, and numbers that are missing, count as 0.
  bool setValueAsString(const krString::IString& text) override;
  double getValueAsDouble(int index, bool& ok) const override;
  bool setValueAsDouble(int index, double value) override;
  bool getValueAsAffineMatrix(krLinear::AffineMatrix& matrix) const override;
  bool setValueAsAffineMatrix(const krLinear::AffineMatrix& matrix) override;
  bool getValueAsProjMatrix(krLinear::ProjMatrix& matrix) const override;
  bool setValueAsProjMatrix(const krLinear::ProjMatrix& matrix) override;

  // Name, type and value. A parameter of unknown type equals nothing.
  bool operator==(const ValueParameter& other) const;
  bool operator==(const Parameter& other) const override;

  bool checkConnectAssetValid() override { return false; }

  bool isMipMapName() const { return m_isMipMapName; }              // a texture that wants mip maps
  bool isColorChannelName() const { return m_isColorChannelName; }  // a colour, or its texture

 protected:
  ValueParameter(const ValueParameter&) = default;
  ~ValueParameter() override = default;

  bool isDoubleType() const { return m_type != kString && m_type != kFile; }
  void recomputeValueAsString() const override;
  void setNamingFlags();

 private:
  int getNumberCount() const { return isDoubleType() ? getValueCount() : 0; }
  void setNumbers(int first, const double* values, int count);

  std::array<double, sMaxValueCount> m_values{};
  Type m_type;
  krString::IString m_name;
  bool m_isMipMapName = false;
  bool m_isColorChannelName = false;
};

}  // namespace krSupport
