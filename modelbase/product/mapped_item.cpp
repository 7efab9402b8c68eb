#include "modelbase/product/mapped_item.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/product/shape_representation.h"

namespace krModelDefn {

bool representation_map::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_origin.get(), level + 1, "mapping origin");
  file.dumpPart(m_mapped.get(), level + 1, "mapped representation");
  return true;
}

mapped_item::mapped_item(const kr::Reference<representation_map>& source,
                         const kr::Reference<representation_item>& target) {
  if (!shape_representation::isRepresentationTheTop(source->getMappedRepresentation())) {
    m_source.set(*this, source);
    m_source->associateMappedItem(this);
  }
  m_target.set(*this, target);
}

mapped_item::~mapped_item() {
  if (m_source) m_source->mappedItemDestroyed(this);
}

void mapped_item::setScale(double x, double y, double z) {
  m_placement.setScale(x, y, z);
  sendChange(value_changed);
}

bool mapped_item::dump(dump_file& file, int level, const char* name) const {
  if (!representation_item::dump(file, level, name)) return false;
  if (!m_source) file.printf("%s  mapping source is 0\n", file.spaces(level + 1));
  file.dumpPart(m_source.get(), level + 1, "mapping source");
  file.dumpPart(m_target.get(), level + 1, "mapping target");
  m_placement.dump(file, level);
  return true;
}

void mapped_item::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_source.get());
  traversal.traverse(m_target.get());
}

void mapped_item::traverse_assembly(traversal_base& traversal) {
  if (m_source) traversal.traverse(m_source->getMappedRepresentation());
}

bool mapped_item::traverse_xform(traversal_base& traversal, bool entering) {
  if (entering) {
    const representation_item* const origin = m_source ? m_source->getMappingOrigin() : nullptr;
    if (origin && m_target) m_placement.evaluate(origin, m_target.get());
    traversal.xform.pushTransform(this, m_placement.getTransform());
  } else {
    traversal.xform.popTransform(this);
  }
  return true;
}

}  // namespace krModelDefn
