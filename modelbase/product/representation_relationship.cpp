/*
 * Links a part to the assembly it goes into and keeps that link consistent while either end is
 * exchanged or destroyed. The constructor and setRepresentation2 both go through takeAssembly,
 * which moves the signal connections from the old assembly to the new one and holds that until a
 * shape takes the relationship in. The variants with a transform add a scaled placement, worked
 * out anew whenever a traversal enters. The shape variants narrow what the setters accept and
 * choose the kind of traversal in which the part is visited.
 */
#include "modelbase/product/representation_relationship.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/product/shape_representation.h"

namespace krModelDefn {

representation_relationship::representation_relationship(
    const kr::Reference<label>& name, const kr::Reference<text>& description,
    const kr::Reference<representation>& shape1, const kr::Reference<representation>& shape2)
    : m_name(*this, name), m_description(*this, description), m_part(*this, shape1) {
  // The narrower overrides of validRepresentation can't be reached from here, as the derived
  // object doesn't exist yet. The shape classes settle the type through their constructor
  // parameters instead.
  takeAssembly(shape2);
}

void representation_relationship::takeAssembly(const kr::Reference<representation>& shape) {
  disconnectSignals(m_assembly);
  // This must come before the old hold is dropped. If that was the last one, the old assembly ends
  // in the assignment to m_heldAssembly, and assemblyDestroyed would then clear the pointer to the
  // new one.
  if (m_assembly) stopListeningTo(m_assembly->destroySignal);
  m_assembly = shape.get();
  m_heldAssembly = shape;
  connectSignals(m_assembly);
  if (m_assembly)
    listenTo(m_assembly->destroySignal, &representation_relationship::assemblyDestroyed);
}

void representation_relationship::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

void representation_relationship::setDescription(const kr::Reference<text>& description) {
  m_description.set(*this, description);
  sendChange(description_changed);
}

void representation_relationship::setRepresentation1(const kr::Reference<representation>& shape) {
  if (!validRepresentation(shape)) return;
  // Once it is related, nobody else will test that the part doesn't contain the assembly.
  const bool isRelated = m_assembly && !m_heldAssembly;
  // If A has taken this relationship in and B contains A, then B is refused as the part, and so is
  // A itself; the old part stays.
  if (isRelated && !acyclic_representation(dynamic_cast<shape_representation*>(shape.get()),
                                           dynamic_cast<shape_representation*>(m_assembly)))
    return;
  m_part.replace(*this, shape);
}

void representation_relationship::setRepresentation2(const kr::Reference<representation>& shape) {
  if (!validRepresentation(shape)) return;
  // From here on the assembly is held, so setRepresentation1 skips its cycle test until a shape
  // takes the relationship in.
  takeAssembly(shape);
  sendEntityAttributeAssignment(shape.get());
}

bool representation_relationship::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  file.dumpPart(m_description.get(), level + 1, "description");
  file.dumpPart(m_part.get(), level + 1, "Part");
  file.dumpPart(m_assembly, level + 1, "Assembly");
  return true;
}

representation_relationship_with_transform::representation_relationship_with_transform(
    const kr::Reference<label>& name, const kr::Reference<text>& description,
    const kr::Reference<representation>& shape1, const kr::Reference<representation>& shape2,
    const kr::Reference<item_defined_transformation>& transform)
    : representation_relationship(name, description, shape1, shape2),
      m_transform(*this, transform) {}

void representation_relationship_with_transform::replaceTransform(
    const kr::Reference<item_defined_transformation>& transform) {
  m_transform.replace(*this, transform);
}

void representation_relationship_with_transform::setScale(double x, double y, double z) {
  m_placement.setScale(x, y, z);
  // The placement is a plain member without signals, so its change is announced here.
  sendChange(value_changed);
}

bool representation_relationship_with_transform::dump(dump_file& file, int level,
                                                      const char* name) const {
  if (!representation_relationship::dump(file, level, name)) return false;
  file.dumpPart(m_transform.get(), level + 1);
  m_placement.dump(file, level);
  return true;
}

bool representation_relationship_with_transform::traverse_xform(traversal_base& traversal,
                                                                bool entering) {
  if (entering) {
    // Evaluated on every entry rather than once, so that moved items, a replaced transform or
    // another hook take effect in the next traversal.
    m_placement.evaluate(m_transform->getTransformItem1(), m_transform->getTransformItem2());
    traversal.xform.pushTransform(this, m_placement.getTransform());
  } else {
    // The pop names the same object as the push, so entering and leaving calls must come in pairs.
    traversal.xform.popTransform(this);
  }
  return true;
}

shape_representation_relationship::shape_representation_relationship(
    const kr::Reference<label>& name, const kr::Reference<text>& description,
    const kr::Reference<shape_representation>& shape1,
    const kr::Reference<shape_representation>& shape2)
    : representation_relationship(name, description, shape1, shape2) {}

bool shape_representation_relationship::validRepresentation(
    const kr::Reference<representation>& shape) const {
  // The cast gives null for a null shape too, so null is refused along with other kinds of
  // representation.
  return dynamic_cast<shape_representation*>(shape.get());
}

void shape_representation_relationship::traverse_container(traversal_base& traversal) {
  // Only the part is visited; going on to the assembly would lead back up to the shape that lists
  // this relationship.
  traversal.traverse(getRepresentation1());
}

shape_representation_relationship_with_transform::shape_representation_relationship_with_transform(
    const kr::Reference<label>& name, const kr::Reference<text>& description,
    const kr::Reference<shape_representation>& shape1,
    const kr::Reference<shape_representation>& shape2,
    const kr::Reference<item_defined_transformation>& transform)
    : representation_relationship_with_transform(name, description, shape1, shape2, transform) {}

bool shape_representation_relationship_with_transform::validRepresentation(
    const kr::Reference<representation>& shape) const {
  return dynamic_cast<shape_representation*>(shape.get());
}

void shape_representation_relationship_with_transform::traverse_assembly(
    traversal_base& traversal) {
  // Visits the part without regard to its placement, which traverse_xform pushes and pops.
  traversal.traverse(getRepresentation1());
}

}  // namespace krModelDefn
