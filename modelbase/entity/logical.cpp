/*
 * Stores a logical in a sub-packet as one integer: true as 1, false as 2, and unknown, with any
 * stray state, as 3. Other codes read back as unknown.
 */
#include "modelbase/entity/logical.h"

#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

// Files hold the state plus one.
void logical::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  out.context().writeInt((isUnknown() ? kUnknown : m_state) + 1);
}

bool logical::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  const int code = in.context().readInt();
  const bool known = code >= kTrue + 1 && code <= kUnknown + 1;
  m_state = known ? static_cast<state>(code - 1) : kUnknown;
  return known;
}

}  // namespace krModelDefn
