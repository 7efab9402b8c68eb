/*
 * Maps UUIDs to a model's persistent entities by plain pointers, which keep no entity alive.
 */
#include "modelbase/model/model_uuid.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/persistent_entity.h"

namespace krModelDefn {

void model_uuid::registerUUID(const persistent_entity* handle) {
  m_handles.insert(handle->getUUID(), const_cast<persistent_entity*>(handle));
}

void model_uuid::deregisterUUID(const persistent_entity* handle) {
  // validUUID is asked first, as getUUID would make and register a UUID where there is none. The
  // comparison protects the first of two handles with the same UUID: removing the second must
  // leave the entry alone.
  if (handle->validUUID() && getEntity(handle->getUUID()) == handle)
    m_handles.eraseMatching(handle->getUUID());
}

persistent_entity* model_uuid::getEntity(const krOS::Uuid& id) const {
  const auto place = m_handles.find(id);
  return place == m_handles.end() ? nullptr : place.value();
}

void model_uuid::dump(dump_file& out, int level) const {
  out.printf("%s  number of UUIDs = %d\n", out.spaces(level + 1), m_handles.size());
  for (const auto& [id, handle] : m_handles) {
    out.printf("%s  UUID: %s -> PE 0x%p\n", out.spaces(level + 2), id.asString().asChar(), handle);
  }
}

}  // namespace krModelDefn
