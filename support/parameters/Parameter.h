#pragma once

#include "krLinear/Matrix.h"
#include "krString/IString.h"
#include "support/objects/PropertyHolder.h"
#include "support/objects/Thing.h"

namespace krSupport {

// A named value of a material, an environment or a block of settings, which can always be read
// and set as text. Takes no lock, and even reading the text may write it.
class Parameter : public virtual kr::Thing, public PropertyHolder {
 public:
  enum Type {
    kString,
    kDouble,
    kDouble2,
    kDouble3,
    kDouble4,
    kAffineMatrix,
    kProjMatrix,
    kFile,
    kUnknown
  };
  // The property that every successful setter sets, and that only users clear.
  static constexpr int kModified = 0;

  Parameter() = default;
  Parameter& operator=(const Parameter&) = default;

  virtual kr::Reference<Parameter> clone() const = 0;
  virtual Type getType() const = 0;
  virtual const krString::IString& getName() const = 0;

  const krString::IString& getValueAsString() const {
    if (!m_textValid) recomputeValueAsString();
    return m_text;
  }
  virtual bool setValueAsString(const krString::IString& text) = 0;

  // These fail, and change nothing, for an index or a matrix that the type doesn't have.
  virtual double getValueAsDouble(int index, bool& ok) const = 0;
  double getValueAsDoubleWithDefault(int index, double defaultValue) const;
  virtual bool setValueAsDouble(int index, double value) = 0;
  virtual bool getValueAsAffineMatrix(krLinear::AffineMatrix& matrix) const = 0;
  virtual bool setValueAsAffineMatrix(const krLinear::AffineMatrix& matrix) = 0;
  virtual bool getValueAsProjMatrix(krLinear::ProjMatrix& matrix) const = 0;
  virtual bool setValueAsProjMatrix(const krLinear::ProjMatrix& matrix) = 0;

  virtual bool operator==(const Parameter& other) const = 0;
  bool operator!=(const Parameter& other) const { return !operator==(other); }

  // Whether the value comes from a material asset that is connected and valid.
  virtual bool checkConnectAssetValid() = 0;

  // "string", "double3", "affinematrix" and so on. Case matters; other words give kUnknown.
  static krString::IString getTypeAsString(const Type& type);
  static Type getTypeFromString(const krString::IString& text);

  // Splits "a.png|b.png" at the first separator; `second` is empty without one.
  static void parseFilenames(const krString::IString& value, krString::IString& first,
                             krString::IString& second);

 protected:
  Parameter(const Parameter&) = default;
  ~Parameter() override = default;

  // Brings m_text up to date and sets m_textValid.
  virtual void recomputeValueAsString() const = 0;

  mutable krString::IString m_text;
  mutable bool m_textValid = false;
};

}  // namespace krSupport
