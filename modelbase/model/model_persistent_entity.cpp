#include "modelbase/model/model_persistent_entity.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

namespace {

constexpr int kHandlesInAPacket = 1000;  // a packet is held in memory as a whole

template <class Handles, class Key>
persistent_entity* find(const Handles& handles, Key key) {
  const auto place = handles.find(key);
  return place == handles.end() ? nullptr : place.value();
}

// The key may have gone to another handle since.
template <class Handles, class Key>
void eraseOwn(Handles& handles, Key key, persistent_entity& handle) {
  if (find(handles, key) == &handle) handles.eraseMatching(key);
}

void dumpNumbers(dump_file& out, int level, const char* kind,
                 const kr::unordered_map<int, persistent_entity*>& handles) {
  out.printf("%s  %s reference map size = %d\n", out.spaces(level + 1), kind, handles.size());
  for (const auto& [number, handle] : handles) {
    out.printf("%s  %s reference %d -> persistent_entity 0x%p\n", out.spaces(level + 2), kind,
               number, handle);
  }
}

}  // namespace

model_persistent_entity::model_persistent_entity() = default;
model_persistent_entity::~model_persistent_entity() = default;

persistent_entity* model_persistent_entity::getPersistent(const entity* e) const {
  return find(m_byEntity, e);
}

persistent_entity* model_persistent_entity::createPersistent(const entity* e) {
  if (persistent_entity* const known = getPersistent(e)) return known;
  auto* const handle = new persistent_entity(m_owner, const_cast<entity*>(e));
  newEntity(handle);
  return handle;
}

persistent_entity* model_persistent_entity::getPersistentFromPRef(int number) const {
  return find(m_byPersistentReference, number);
}

persistent_entity* model_persistent_entity::getPersistentFromERef(int number) const {
  return find(m_byEntityReference, number);
}

void model_persistent_entity::resetTPFReferences() {
  m_byPersistentReference.clear();
  m_byEntityReference.clear();
}

void model_persistent_entity::newEntity(persistent_entity* handle) {
  handle->m_position = m_handles.size();
  m_handles.append(handle);
  if (handle->m_entity) m_byEntity[handle->m_entity] = handle;
  handle->registerUUID();
  newTPFReferences(*handle);
}

void model_persistent_entity::newTPFReferences(persistent_entity& handle) {
  if (handle.m_persistentReference) m_byPersistentReference[handle.m_persistentReference] = &handle;
  if (handle.m_entityReference) m_byEntityReference[handle.m_entityReference] = &handle;
}

void model_persistent_entity::forgetTPFReferences(persistent_entity& handle) {
  eraseOwn(m_byPersistentReference, handle.m_persistentReference, handle);
  eraseOwn(m_byEntityReference, handle.m_entityReference, handle);
}

void model_persistent_entity::entityDestroyed(persistent_entity& handle) {
  eraseOwn(m_byEntity, handle.m_entity, handle);
  forgetTPFReferences(handle);
  m_outlived.insert(&handle);

  m_handles.back()->m_position = handle.m_position;
  m_handles[handle.m_position].swap(m_handles.back());
  handle.m_position = -1;
  m_handles.eraseBack();
}

void model_persistent_entity::dropRecordsOfDead() {
  kr::vector<kr::Reference<persistent_entity>> dead;
  for (persistent_entity* const handle : m_outlived) dead.append(handle);
  for (const auto& handle : dead) {
    m_owner->splineFit.deleteFit(*handle);
    m_owner->lod.deleteDetails(handle.get());
    m_owner->texture.deleteTexture(handle.get());
  }
}

void model_persistent_entity::clearOwner() {
  for (const kr::Reference<persistent_entity>& handle : m_handles) handle->m_model = nullptr;
  for (persistent_entity* const handle : m_outlived) handle->m_model = nullptr;
}

void model_persistent_entity::fastDestruction() {
  for (const kr::Reference<persistent_entity>& handle : m_handles) handle->ref();
}

void model_persistent_entity::dump(dump_file& out, int level) const {
  out.printf("%s  number of persistent entities = %d\n", out.spaces(level + 1), m_handles.size());
  for (const kr::Reference<persistent_entity>& handle : m_handles) handle->dump(out, level + 2);
  out.printf("%s  persistent entity map size = %d\n", out.spaces(level + 1), m_byEntity.size());
  for (const auto& [e, handle] : m_byEntity)
    out.printf("%s  entity 0x%p -> persistent_entity 0x%p\n", out.spaces(level + 2), e, handle);
  dumpNumbers(out, level, "persistent", m_byPersistentReference);
  dumpNumbers(out, level, "entity", m_byEntityReference);
}

void model_persistent_entity::writeTPF(tpf_write_interface& writer) const {
  if (writer.getHash()) {  // a new handle is no edit, but whatever is known by it may be one
    for (const kr::Reference<persistent_entity>& handle : m_handles) handle->writeTPF(writer);
    return;
  }
  for (int first = 0; first < m_handles.size(); first += kHandlesInAPacket) {
    const std::size_t count = std::min(kHandlesInAPacket, m_handles.size() - first);
    writeDefinitions(writer, {m_handles.data() + first, count});
  }
}

void model_persistent_entity::writeDefinitions(
    tpf_write_interface& writer, std::span<const kr::Reference<persistent_entity>> handles) {
  writer.startPacket(typeid(model_persistent_entity), nullptr);
  writer.writeReference(writer.getModel());
  for (const kr::Reference<persistent_entity>& handle : handles) {
    writer.context().writeBool(true);
    handle->writeDefinitionToTPF(writer);
  }
  writer.context().writeBool(false);
  writer.endPacket();
}

void model_persistent_entity::readTPF(tpf_read_interface& reader) {
  model* const owner = reader.readReference<model>();
  if (!owner) return reader.context().invalidPacket();
  while (reader.context().readBool())
    owner->persistent.newEntity(persistent_entity::readDefinitionFromTPF(reader, owner).get());
}

}  // namespace krModelDefn
