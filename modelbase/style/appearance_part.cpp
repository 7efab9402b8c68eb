#include "modelbase/style/appearance_part.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

void named_style::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

bool named_style::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  return true;
}

}  // namespace krModelDefn
