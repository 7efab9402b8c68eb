/*
 * Links a product's definition and its shape to the model, and keeps the pointers back up to date.
 * References go down from product_shape and keep the lower objects alive, while the pointers back
 * are plain ones. Each constructor therefore enters itself as owner below, and each destructor
 * takes itself out. Traversal of the assembly follows the same path down.
 */
#include "modelbase/product/product_shape.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

// The latest owner wins: if a second object is made for the same definition, the definition points
// to that one from then on.
shape_definition_representation::shape_definition_representation(
    const kr::Reference<product_definition>& definition,
    const kr::Reference<shape_representation>& shape)
    : m_definition(definition), m_representation(*this, shape) {
  m_representation->ownedByShapeDefinitionRep(this);
  m_definition->ownedByShapeDefinitionRep(this);
}

// Either may have gone to another owner since.
shape_definition_representation::~shape_definition_representation() {
  // Without the test, the end of the first of two owners would wipe out the pointer to the second.
  if (m_representation->getShapeDefinitionRepr() == this)
    m_representation->ownedByShapeDefinitionRep(nullptr);
  if (m_definition->getShapeDefinitionRepresentation() == this)
    m_definition->ownedByShapeDefinitionRep(nullptr);
}

// Null as long as no product_shape holds this object, and also once the model has been cleared
// there.
model* shape_definition_representation::getModel() const {
  return m_owner ? m_owner->getModel() : nullptr;
}

bool shape_definition_representation::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  owner = 0x%p\n", file.spaces(level + 1), m_owner);
  file.dumpPart(m_definition.get(), level + 1);
  file.dumpPart(m_representation.get(), level + 1);
  return true;
}

void shape_definition_representation::traverse_assembly(traversal_base& traversal) {
  // Keeps the shape alive until the traversal returns, even if this object goes meanwhile.
  const kr::Reference<shape_representation> hold = m_representation.reference();
  traversal.traverse(hold.get());
}

product_shape::product_shape(const kr::Reference<shape_definition_representation>& shape,
                             model* owner)
    : m_shape(*this, shape), m_model(owner) {
  m_shape->ownedByProductShape(this);
}

product_shape::~product_shape() {
  if (m_shape->getProductShape() == this) m_shape->ownedByProductShape(nullptr);
}

bool product_shape::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  owner = 0x%p\n", file.spaces(level + 1), m_model);
  file.dumpPart(m_shape.get(), level + 1);
  return true;
}

void product_shape::traverse_assembly(traversal_base& traversal) {
  traversal.traverse(m_shape.get());
}

}  // namespace krModelDefn
