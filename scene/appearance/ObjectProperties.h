#pragma once

#include "support/parameters/ValueParameterGroup.h"

namespace krScene {

// How one object is drawn, whatever its material: its baked occlusion and the side its normals
// are on.
class ObjectProperties : public krSupport::ValueParameterGroup {
 public:
  static const IString& theClass;
  static const IString& getDrawType();

  ObjectProperties(const IString& name, const IString& type);
  kr::Reference<ParameterGroup> clone() const override { return new ObjectProperties(*this); }

  // The getters leave `file` alone when there is no such parameter.
  bool hasOcclusionTexture() const;
  bool getOcclusionTexture(IString& file) const;
  bool hasOcclusionPerVertexData() const;
  bool getOcclusionAttributes(IString& file) const;
  bool getOcclusionAttributesIndexed(int index, IString& file) const;

  bool areNormalsFlipped() const;
  bool areNormalsAuto() const;
  // Swaps "none" and "reverse"; an automatic choice becomes the fixed one of its side. Does
  // nothing without a "normal" parameter.
  void doFlipNormals() const;

 private:
  bool read(const IString& name, IString& value) const;
  bool hasValue(const IString& name, const char16_t* value) const;
};

}  // namespace krScene
