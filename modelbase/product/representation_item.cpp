/*
 * Names items and connects geometric ones to the context that gives their units and tolerances. An
 * item asks its context anew at each call and stores no unit itself, so a new context takes effect
 * at once. To give a context to an item and all below it, setGRIContext sends a context_setter
 * through them.
 */
#include "modelbase/product/representation_item.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/product/representation_context.h"

namespace krModelDefn {
namespace {

class context_setter : public traversal_base {
 public:
  explicit context_setter(const kr::Reference<geometric_representation_context>& context)
      : m_context(context) {
    // Both are needed to reach what an item is built from as well as what it contains.
    internal.enable();
    container.enable();
  }

  bool preTraverseProperties(entity* visited) override {
    // Null for items without geometry, which are passed over.
    if (geometric_representation_item* const item = visited->asGeometricItem())
      item->setGeometricRepresentationContext(m_context);
    return false;
  }

 private:
  const kr::Reference<geometric_representation_context> m_context;
};

}  // namespace

void representation_item::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

bool representation_item::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  return true;
}

// Defined here because the header only declares the context class, while it is complete in this
// file.
geometric_representation_item::geometric_representation_item() = default;
geometric_representation_item::~geometric_representation_item() = default;

void geometric_representation_item::setGeometricRepresentationContext(
    const kr::Reference<geometric_representation_context>& context) {
  // Unlike setName, this sends no change.
  m_context = context;
}

tolerance_table* geometric_representation_item::getToleranceTable() {
  return m_context ? m_context->getToleranceTable() : nullptr;
}

const tolerance_table* geometric_representation_item::getToleranceTable() const {
  return m_context ? m_context->getToleranceTable() : nullptr;
}

const length_unit* geometric_representation_item::getLengthUnit() const {
  // Testing the context is enough, as each context has a table.
  return m_context ? getToleranceTable()->getLengthUnit() : nullptr;
}

const plane_angle_unit* geometric_representation_item::getPlaneAngleUnit() const {
  return m_context ? getToleranceTable()->getPlaneAngleUnit() : nullptr;
}

bool geometric_representation_item::dump(dump_file& file, int level, const char* name) const {
  if (!representation_item::dump(file, level, name)) return false;
  if (dim() != 3) file.printf("%s  dimension = %d\n", file.spaces(level + 1), dim());
  // Zero counts as set and is printed; the initial -1.0 is not.
  if (isLocalFitToleranceSet())
    file.printf("%s  local fit tolerance = %f\n", file.spaces(level + 1), m_localFitTolerance);
  file.dumpPart(m_context.get(), level + 1);
  return true;
}

// The item is taken as const, yet it is changed along with those below it.
void setGRIContext(const geometric_representation_item* item,
                   const kr::Reference<geometric_representation_context>& context) {
  context_setter(context).traverse(item);
}

}  // namespace krModelDefn
