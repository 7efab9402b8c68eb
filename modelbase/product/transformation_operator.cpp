#include "modelbase/product/transformation_operator.h"

#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

krLinear::Point transformation_operator::evalOrigin() const {
  krLinear::Point origin;
  evalMatrix().getMatrix().getTranslate(origin);
  return origin;
}

// What the matrix was made from is not written, so it must be up to date.
void transformation_operator::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  evalMatrix().writeDataToTPF(out);
  const sub_packet group(out);
  out.writePassing(m_upToDate);
}

bool transformation_operator::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  m_matrix.readDataFromTPF(in);
  const sub_packet group(in);
  m_upToDate = in.context().readBool();
  return true;
}

}  // namespace krModelDefn
