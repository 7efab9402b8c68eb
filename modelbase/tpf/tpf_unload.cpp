/*
 * Forwards positioning and the search for the last compact mesh to the owning tpf, with -1, false
 * or null when it has no output or reads nothing. setOwner must come first, as m_owner is used
 * untested.
 */
#include "modelbase/tpf/tpf_unload.h"

#include "krGeom/packets.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"
#include "modelbase/tpf/tpf_packet_registry.h"

namespace krModelDefn {

std::int64_t tpf_unload::tell() const { return m_owner->m_output ? m_owner->m_output->tell() : -1; }

bool tpf_unload::seek(std::int64_t position) {
  return m_owner->m_output && m_owner->m_output->seek(position);
}

krGeom::CompactMesh* tpf_unload::getLastCompactMesh() const {
  const tpf_read_interface* const in = m_owner->m_reading;
  return in ? in->getRegistry()->getMeshReadInterface()->getLastMesh(true) : nullptr;
}

}  // namespace krModelDefn
