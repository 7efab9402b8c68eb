/*
 * Dumps what the base class dumps and adds the local tolerance if one is set, zero included; if
 * the base returns false, nothing is added.
 */
#include "modeldefn/topology/topological_representation_item.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

bool topological_representation_item::dump(dump_file& file, int level, const char* name) const {
  if (!representation_item::dump(file, level, name)) return false;
  if (isLocalFitToleranceSet())
    file.printf("%s  local fit tolerance = %f\n", file.spaces(level + 1), m_localFitTolerance);
  return true;
}

}  // namespace krModelDefn
