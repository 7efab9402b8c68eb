/*
 * Lists a box in a dump file and carries its two corners to and from TPF, where the reader must
 * take them in the order the writer put them: low, then high.
 */
#include "modelbase/entity/bounding_box.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

void bounding_box::dump(dump_file& file, int level, const char* name) const {
  if (name)
    file.printf("%s  %s: bounding_box = \n", file.spaces(level), name);
  else
    file.printf("%s  bounding_box = \n", file.spaces(level));
  const char* const indent = file.spaces(level + 1);
  // An unbounded box gets this one line in place of its two corners.
  if (isUnbounded()) return file.printf("%s  unbounded\n", indent);
  file.printf("%s  min %f %f %f\n", indent, min.x, min.y, min.z);
  file.printf("%s  max %f %f %f\n", indent, max.x, max.y, max.z);
}

void bounding_box::writeDataToTPF(tpf_write_interface& out) const {
  double low[3], high[3];
  get(low, high);
  const no_edit all(out);  // it follows the shapes, also those of parts in other files
  // Declared after `all`, so the group ends first: locals are destroyed in reverse order.
  const sub_packet group(out);
  out.context().writeDoubles(low, 3);
  out.context().writeDoubles(high, 3);
}

bool bounding_box::readDataFromTPF(tpf_read_interface& in) {
  double low[3], high[3];
  const sub_packet group(in);
  in.context().readDoubles(low, 3);
  in.context().readDoubles(high, 3);
  set(low, high);
  return true;
}

}  // namespace krModelDefn
