/*
 * Renames and dumps styles, and signs a style that is being read up with its model, which then
 * listens for its appearance changes.
 */
#include "modelbase/style/appearance_part.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

void named_style::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

void named_style::tellModel(const tpf_read_interface& in) const {
  // Without a model behind the reader the style is simply not registered.
  if (model* const owner = in.getModel()) owner->listenToAppearanceModifications(this);
}

bool named_style::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  return true;
}

}  // namespace krModelDefn
