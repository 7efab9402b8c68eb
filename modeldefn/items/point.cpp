#include "modeldefn/items/point.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

void cartesian_point::set(double x, double y, double z) {
  m_coordinates.set(x, y, z);
  sendChange(value_changed);
}

bool cartesian_point::dump(dump_file& file, int level, const char* name) const {
  if (!point::dump(file, level, name)) return false;
  const auto [x, y, z] = m_coordinates;
  if (m_dim == 3)
    file.printf("%s  coordinates = %f %f %f\n", file.spaces(level + 1), x, y, z);
  else
    file.printf("%s  coordinates = %f %f\n", file.spaces(level + 1), x, y);
  return true;
}

}  // namespace krModelDefn
