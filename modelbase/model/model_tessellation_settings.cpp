/*
 * Keeps a model's tessellation settings in a list that is searched by name from the front, and
 * appends an entry only where that search finds none. There are two ways to make one:
 * createTessellationSettings marks the new entry and records an edit of the model,
 * createForAssembly does neither. takeNew later reads and clears the marks, while dump and
 * writeTPF walk the list in order.
 */
#include "modelbase/model/model_tessellation_settings.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/shared_string.h"
#include "modelbase/lod/tessellation_settings.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

model_tessellation_settings::model_tessellation_settings() = default;
model_tessellation_settings::~model_tessellation_settings() = default;

tessellation_settings* model_tessellation_settings::getTessellationSettings(
    const krString::IString& name) const {
  for (const kr::Reference<tessellation_settings>& settings : m_settings)
    if (settings->getName() && settings->getName()->asIString() == name) return settings.get();
  return nullptr;
}

tessellation_settings* model_tessellation_settings::getTessellationSettings(
    const label* name) const {
  return name ? getTessellationSettings(name->asIString()) : nullptr;
}

tessellation_settings* model_tessellation_settings::createTessellationSettings(const label* name) {
  // The size tells whether createForAssembly appended. For a known name it stays the same, and the
  // settings are returned with no mark and no edit.
  const int numBefore = m_settings.size();
  tessellation_settings* const settings = createForAssembly(name);
  if (m_settings.size() == numBefore) return settings;
  settings->setNew(true);
  m_owner->savedStates.noteEdit();
  if (persistent_entity* const handle = m_owner->persistent.getPersistent(m_owner))
    handle->noteEdit();
  return settings;
}

tessellation_settings* model_tessellation_settings::createForAssembly(const label* name) {
  // Held before the search, so that a label made just for this call is released on the early
  // return too.
  const kr::Reference<label> held = const_cast<label*>(name);
  if (tessellation_settings* const known = getTessellationSettings(name)) return known;
  m_settings.append(new tessellation_settings(held));
  return m_settings.back().get();
}

bool model_tessellation_settings::takeNew() {
  bool isAnyNew = false;
  // Runs to the end even after a hit, as each mark has to be cleared. Settings that a level
  // already uses don't count, but lose their mark as well.
  for (const auto& settings : m_settings) {
    isAnyNew |= settings->isNew() && !m_owner->lod.hasLevel(*settings);
    settings->setNew(false);
  }
  return isAnyNew;
}

void model_tessellation_settings::newTessellationSettings(tpf_read_interface&,
                                                          tessellation_settings* settings) {
  m_settings.append(settings);
}

void model_tessellation_settings::dump(dump_file& out, int level) const {
  out.printf("%s  number of tessellation settings = %d\n", out.spaces(level + 1),
             m_settings.size());
  for (const auto& settings : m_settings) settings->dump(out, level + 1, nullptr);
}

// The settings of a level that was made are no edit, as the level is none.
void model_tessellation_settings::writeTPF(tpf_write_interface& writer) const {
  // With a hash only modified settings take part; without one all are written.
  for (const auto& settings : m_settings)
    if (settings->isModified() || !writer.getHash()) settings->writeTPF(writer, true);
}

}  // namespace krModelDefn
