/*
 * Dumps a context: first its identifier and type, then, for a geometric one, the dimension and the
 * tolerance table.
 */
#include "modelbase/product/representation_context.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

// The representations that use the context aren't listed, as it knows them only by plain pointers.
bool representation_context::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_identifier.get(), level + 1, "identifier");
  file.dumpPart(m_type.get(), level + 1, "type");
  return true;
}

bool geometric_representation_context::dump(dump_file& file, int level, const char* name) const {
  if (!representation_context::dump(file, level, name)) return false;
  file.printf("%s dim = %d\n", file.spaces(level + 1), m_dimension);
  file.dumpPart(m_tolerances.get(), level + 1);
  return true;
}

}  // namespace krModelDefn
