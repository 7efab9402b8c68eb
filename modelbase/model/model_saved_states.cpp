#include "modelbase/model/model_saved_states.h"

#include "modelbase/lod/mesh_detail.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf_file_locator.h"
#include "modelbase/tpf/tpf_file_operations.h"

namespace krModelDefn {

using krOS::FileVersion;
using krString::IString;

namespace {

FileVersion versionOf(const tpf_original_file& file) {
  return file.owner.file.getVersion(file.name);
}

}  // namespace

bool isEdit(const value_modification& change) {
  const auto* const membership = dynamic_cast<const membership_modification*>(change.getRoot());
  const auto* const detail =
      membership ? dynamic_cast<const mesh_detail*>(membership->getItem()) : nullptr;
  if (detail) return !detail->endsWithFit();
  return change.getRoot()->getType() == mesh_changed || !isMadeOfShapes(change);
}

void model_saved_states::note(const IString& file, const state& left) {
  m_states[file] = left;
  if (std::exchange(m_isListening, true)) return;
  m_owner->valueSignal.addCallback(
      new krRTB::MemberFunction(this, &model_saved_states::valueChanged), m_client);
  m_owner->appearanceSignal.addCallback(
      new krRTB::MemberFunction(this, &model_saved_states::appearanceChanged), m_client);
}

void model_saved_states::follow(const entity& part) {
  noteEdit();
  part.appearanceSignal.addCallback(
      new krRTB::MemberFunction(this, &model_saved_states::appearanceChanged), m_client);
}

// Data that stays in the file until it is asked for isn't read only to compare it later.
void model_saved_states::noteRead(const tpf_original_file& file, const FileVersion& versionBefore) {
  const std::size_t content = m_owner->unload.areAnyEntitiesUnloaded() ? 0 : contentHash(file.name);
  const bool isSame = versionOf(file) == versionBefore;  // else it may be that of a newer one
  note(file.sourcePath(), {versionBefore, isSame ? content : 0, m_lastEdit});
}

model_saved_states::state model_saved_states::find(const tpf_original_file& file) const {
  const auto found = m_states.find(file.sourcePath());
  return found == m_states.end() ? state() : found.value();
}

bool model_saved_states::isChangedByOthers(const tpf_original_file& file) const {
  const state known = find(file);
  const FileVersion now = versionOf(file);
  if (now == known.version) return false;
  const bool isSame = known.content != 0 && now.size == known.version.size &&
                      contentHash(file.name) == known.content;
  if (isSame) m_states[file.sourcePath()].version = now;
  return !isSame;
}

bool model_saved_states::isEdited(const tpf_original_file& file) const {
  return find(file).edit != m_lastEdit;
}

void model_saved_states::valueChanged(value_modification& change) {
  if (isEdit(change)) noteEdit();
}

}  // namespace krModelDefn
