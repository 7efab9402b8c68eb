#include "modelbase/model/model_lod.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/record_modification.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/create_level.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"

namespace krModelDefn {

model_lod::model_lod() = default;
model_lod::~model_lod() = default;

entity_lod* model_lod::createEntityLOD(const persistent_entity* handle) {
  if (entity_lod* const known = getEntityLOD(handle)) return known;
  const kr::Reference<entity_lod> record = new entity_lod(const_cast<persistent_entity*>(handle));
  newTPFEntityLod(record.get());
  record_modification change(m_owner);
  m_owner->sendMessage(change);
  if (!getEntityLOD(handle)) newTPFEntityLod(record.get());  // a listener has dropped it
  return getEntityLOD(handle);
}

void model_lod::newTPFEntityLod(entity_lod* record) {
  if (!record->getEntity()) return;
  m_records.put(record->getEntity(), record);
  m_owner->listenToValueModifications(record);
}

bool model_lod::createLevel(tessellation_settings* settings) {
  return settings && createLevelOfDetail(*m_owner, *settings);
}

int model_lod::deleteLevel(const tessellation_settings* settings, bool onlyOfFits) {
  m_ended.eraseMatching(settings);
  // Collected first: whoever hears of a removal may have records made or erased.
  kr::vector<kr::Reference<entity_lod>> holders;
  for (int i = m_records.size() - 1; i >= 0; --i) {
    entity_lod& record = *m_records[i].record;
    const mesh_levels* const levels = record.getMeshLevels();
    if (levels && levels->findDetail(settings) >= 0 &&
        (!onlyOfFits || record.getEntity()->getEntitySplineFit()))
      holders.append(&record);
  }
  int numRemoved = 0;
  for (const auto& holder : holders) {
    mesh_levels& levels = *holder->getMeshLevels();
    const int position = levels.findDetail(settings);
    if (position < 0) continue;
    if (onlyOfFits) levels.getDetail(position)->setEndsWithFit();  // a file doesn't tell
    levels.removeDetail(position);
    ++numRemoved;
    if (levels.getNumDetails() == 0) erase(*holder);
  }
  return numRemoved;
}

void model_lod::deleteDetails(const persistent_entity* handle, bool onlyOfFit) {
  const kr::Reference<entity_lod> record = getEntityLOD(handle);
  mesh_levels* const levels = record ? record->getMeshLevels() : nullptr;
  if (onlyOfFit && (!levels || levels->getNumDetails() == 0)) return;  // a host may fill the record
  for (int i = levels ? levels->getNumDetails() - 1 : -1; i >= 0; --i) {
    const mesh_detail& detail = *levels->getDetail(i);
    if (onlyOfFit && !detail.endsWithFit()) continue;
    if (onlyOfFit && detail.getTessellationSettings())
      m_ended[detail.getTessellationSettings()].insert(handle);
    levels->removeDetail(i);
  }
  if (record && (!levels || levels->getNumDetails() == 0)) erase(*record);
  if (onlyOfFit) return;
  for (auto&& [settings, handles] : m_ended) handles.eraseMatching(handle);
}

void model_lod::noteRenewed(const tessellation_settings* settings,
                            const persistent_entity* handle) {
  const auto ended = m_ended.find(settings);
  if (ended != m_ended.end()) ended.value().eraseMatching(handle);
}

bool model_lod::hasLevel(const tessellation_settings& settings) const {
  return std::ranges::any_of(getAllDetails(), [&](const mesh_detail* detail) {
    return detail->getTessellationSettings() == &settings;
  });
}

bool model_lod::isMadeOfFit(const persistent_entity& handle) const {
  const entity_spline_fit* const fit = handle.getEntitySplineFit();
  return fit && fit->getNumFaces() > 0;
}

void model_lod::noteChange(const persistent_entity& handle, const value_modification& change) {
  const bool isOfHost = isEdit(change);
  if (isOfHost || dynamic_cast<const membership_modification*>(change.getRoot())) ++m_lastChange;
  m_areHostMeshesNew |= isOfHost && isMadeOfFit(handle);
}

bool model_lod::hasEndedDetails() const {
  return std::ranges::any_of(m_ended, [](const auto& ended) { return !ended.second.isEmpty(); });
}

void model_lod::renewDetails() {
  if (!hasEndedDetails()) return;
  const auto ended = std::exchange(m_ended, {});
  try {
    for (const auto& [settings, handles] : ended)
      createDetails(*m_owner, const_cast<tessellation_settings&>(*settings), handles);
  } catch (...) {  // as of a listener: the next saving makes the rest
    for (const auto& [settings, handles] : ended)
      for (const auto& handle : handles) m_ended[settings].insert(handle);
    throw;
  }
  m_owner->sceneGraph.required(false);  // the boxes are new
}

void model_lod::erase(const entity_lod& record) {
  m_owner->stopListening(&record);
  m_records.erase(record.getEntity());
}

kr::vector<mesh_detail*> model_lod::getAllDetails() const {
  kr::vector<mesh_detail*> details;
  for (const auto& entry : m_records) {
    mesh_levels* const levels = entry.record->getMeshLevels();
    for (int i = 0; levels && i < levels->getNumDetails(); ++i)
      details.append(levels->getDetail(i));
  }
  return details;
}

// With one reference more than there are owners, the meshes stay in memory.
void model_lod::fastDestruction() {
  for (const mesh_detail* const detail : getAllDetails())
    if (detail->getMeshData()) detail->getMeshData()->ref();
}

void model_lod::dump(dump_file& out, int level) const {
  out.printf("%s  number of LODs = %d\n", out.spaces(level + 1), m_records.size());
  for (const auto& [handle, record] : m_records) {
    out.printf("%s  Levels of detail for item 0x%p\n", out.spaces(level + 1), handle);
    record->dump(out, level + 1, nullptr);
  }
}

// A file gets all records. The hash of the model's edits does without those that can be made again.
void model_lod::writeTPF(tpf_write_interface& writer) const {
  for (const auto& entry : m_records) {
    const mesh_levels* const levels = entry.record->getMeshLevels();
    const bool isEdit = levels && levels->getNumDetails() > 0 && !isMadeOfFit(*entry.key);
    if (isEdit || !writer.getHash()) entry.record->writeTPF(writer, true);
  }
}

void model_lod::writeHostMeshes(tpf_write_interface& writer) const {
  const bool areSettingsNew = m_owner->tessellationSettings.takeNew();
  if (std::exchange(m_areHostMeshesNew, false) || areSettingsNew) m_hostMeshes.generate();
  krOS::writeUuid(writer.context(), m_hostMeshes);
}

void model_lod::readHostMeshes(tpf_read_interface& reader) {
  krOS::readUuid(reader.context(), m_hostMeshes);
}

}  // namespace krModelDefn
