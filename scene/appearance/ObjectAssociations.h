#pragma once

#include "support/parameters/ValueParameterGroup.h"

namespace krScene {

// The matrices by which one material layer projects its textures onto one object. Texts hold 12
// numbers: the three axes, then the translation.
class ObjectAssociations : public krSupport::ValueParameterGroup {
 public:
  using Matrix = krLinear::AffineMatrix;

  static const IString& theClass;

  explicit ObjectAssociations(const IString& name);
  kr::Reference<ParameterGroup> clone() const override { return new ObjectAssociations(*this); }

  void setDecalMatrix(const Matrix& matrix) { setNamedMatrix(kDecal, matrix); }
  void setDiffuseMatrix(const Matrix& matrix) { setNamedMatrix(kDiffuse, matrix); }
  void setSpecularMatrix(const Matrix& matrix) { setNamedMatrix(kSpecular, matrix); }
  void setBumpMatrix(const Matrix& matrix) { setNamedMatrix(kBump, matrix); }
  void setTransparencyMatrix(const Matrix& matrix) { setNamedMatrix(kTransparency, matrix); }

  void setDecalMatrixFromString(const IString& text) { setMatrixText(kDecal, text); }
  void setDiffuseMatrixFromString(const IString& text) { setMatrixText(kDiffuse, text); }
  void setSpecularMatrixFromString(const IString& text) { setMatrixText(kSpecular, text); }
  void setBumpMatrixFromString(const IString& text) { setMatrixText(kBump, text); }
  void setTransparencyMatrixFromString(const IString& text) { setMatrixText(kTransparency, text); }

  bool areAllParametersDefault() const;  // exact identity matrices

 protected:
  void setNamedMatrix(const IString& name, const Matrix& matrix) {
    forceParameterAffineMatrix(name, matrix);
  }

 private:
  static constexpr const char16_t* kDecal = u"decalProjMatrixWE";
  static constexpr const char16_t* kDiffuse = u"diffuseProjMatrixWE";
  static constexpr const char16_t* kSpecular = u"specularProjMatrixWE";
  static constexpr const char16_t* kBump = u"bumpProjMatrixWE";
  static constexpr const char16_t* kTransparency = u"transparencyProjMatrixWE";

  void setMatrixText(const IString& name, const IString& text) {
    forceParameter(name, krSupport::Parameter::kAffineMatrix, text);
  }
};

}  // namespace krScene
