#include "scene/appearance/ObjectAssociations.h"

namespace krScene {

const krString::IString& ObjectAssociations::theClass = *new IString(u"object_associations");

ObjectAssociations::ObjectAssociations(const IString& name)
    : ValueParameterGroup(name, u"associations", theClass) {}

bool ObjectAssociations::areAllParametersDefault() const {
  for (const auto parameters = getNativeIterator(); parameters->hasNext();) {
    Matrix matrix;
    if (!parameters->next()->getValueAsAffineMatrix(matrix) || matrix != Matrix::Identity)
      return false;
  }
  return true;
}

}  // namespace krScene
