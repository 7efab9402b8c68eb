#include "modelbase/product/item_defined_transformation.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {
namespace {

item_defined_transform_hook sHook = nullptr;

void dumpItem(dump_file& file, int level, const char* role, const entity* item) {
  if (!item) file.printf("%s  %s = 0\n", file.spaces(level), role);
  file.dumpPart(item, level, role);
}

}  // namespace

void set_item_defined_transform_hook(item_defined_transform_hook hook) { sHook = hook; }

bool eval_item_defined_transform(const representation_item* item1, const representation_item* item2,
                                 transformation_matrix& result) {
  if (sHook)
    sHook(item1, item2, result);
  else
    result.reset();
  return sHook != nullptr;
}

item_defined_transformation::item_defined_transformation(
    const kr::Reference<label>& name, const kr::Reference<text>& description,
    const kr::Reference<representation_item>& item1,
    const kr::Reference<representation_item>& item2)
    : m_name(*this, name),
      m_description(*this, description),
      m_item1(*this, item1),
      m_item2(*this, item2) {}

void item_defined_transformation::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

void item_defined_transformation::setDescription(const kr::Reference<text>& description) {
  m_description.set(*this, description);
  sendChange(description_changed);
}

void item_defined_transformation::replaceTransformItem1(
    const kr::Reference<representation_item>& item) {
  m_item1.replace(*this, item);
}

void item_defined_transformation::replaceTransformItem2(
    const kr::Reference<representation_item>& item) {
  m_item2.replace(*this, item);
}

bool item_defined_transformation::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  file.dumpPart(m_description.get(), level + 1, "description");
  dumpItem(file, level + 1, "transform_item_1", m_item1.get());
  dumpItem(file, level + 1, "transform_item_2", m_item2.get());
  return true;
}

}  // namespace krModelDefn
