#include "modelbase/model/model_saved_states.h"

#include "modelbase/lod/mesh_detail.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_file_locator.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_interface.h"
#include "modelbase/tpf/tpf_read_model.h"

namespace krModelDefn {

using krOS::FileVersion;
using krString::IString;

namespace {

// To be raised when the same model would get another number, as when its files tell more. Then
// numbers that were counted otherwise are none.
constexpr int kWayOfCounting = 2;

IString folderOf(const tpf_original_file& file) {
  return krOS::Filename(file.name).dirname().getPath();
}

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

void model_saved_states::note(const tpf_original_file& file, const state& left) {
  state& noted = m_states[file.sourcePath()] = left;
  noted.places = placesOf(left.names, folderOf(file));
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

void model_saved_states::countEdits() {
  const kr::Reference<tpf> nowhere = new tpf(IString(), tpfWriteMode);
  tpf_write_interface out(nowhere.get(), ioHashContextAlloc(nullptr));
  out.useRegistry(out.createRegistry(tpfModelPartition));
  out.context().startFile();
  m_owner->writeTPF(out, false);
  m_edits = out.getHash()->getHash();
}

model_saved_states::state model_saved_states::getState() const {
  return {{}, m_edits, m_lastEdit, m_owner->lod.getLastChange(), namesTellingBoth(*m_owner)};
}

// Files of other formats are only compared as they are.
std::uint64_t model_saved_states::editsAsRead(const IString& path) {
  if (!m_owner->file.isTPFFile()) return contentHash(path);
  if (m_edits == 0) {
    m_owner->prepareFile();
    countEdits();
  }
  return m_edits;
}

void model_saved_states::noteRead(const tpf_original_file& file, const FileVersion& versionBefore) {
  const std::uint64_t edits = editsAsRead(file.name);
  state read = getState();
  read.version = versionBefore;
  read.edits = edits;
  note(file, read);
}

model_saved_states::state model_saved_states::readState(const tpf_original_file& file) const {
  if (model_file::isFilenameInPackage(file.name)) return {};
  const FileVersion now = versionOf(file);
  state& found = m_found[file.sourcePath()];
  if (found.version == now) return found;
  const kr::Reference reader = new tpf_read_model(file.name);
  const kr::Reference<model> read = reader->readModel();
  state there{now};
  if (read) {
    there.edits = read->savedStates.editsAsRead(file.name);
    there.names = namesTellingBoth(*read);
  } else if (!reader->isValidTPF()) {
    there.edits = contentHash(file.name);
  }
  if (there.edits != 0) found = there;  // else it may be readable in a moment
  return there;
}

// Where names lead counts, too: of two libraries that lie alike, another one may have been chosen.
// They have to lead alike both when they were noted and now, since while a drive is away, a
// namesake seems to be what has always been shown.
bool model_saved_states::isSame(const tpf_original_file& file, const state& found,
                                const state& known) {
  if (found.edits != known.edits) return false;
  if (found.names == known.names) return true;
  const std::set<IString> places = placesOf(found.names, folderOf(file));
  return places == known.places && places == placesOf(known.names, folderOf(file));
}

bool model_saved_states::isInFile(const tpf_original_file& file, const state& known) const {
  return known.edits != 0 && isSame(file, readState(file), known);
}

model_saved_states::state model_saved_states::find(const tpf_original_file& file) const {
  const auto found = m_states.find(file.sourcePath());
  return found == m_states.end() ? state() : found.value();
}

bool model_saved_states::isChangedByOthers(const tpf_original_file& file) const {
  const state known = find(file);
  const FileVersion now = versionOf(file);
  if (now == known.version) return false;
  if (!isInFile(file, known)) return true;
  // Else it has to be asked again: when a drive comes back, the file's names or those known may
  // lead elsewhere.
  const std::set<IString> names = readState(file).names;
  const IString folder = folderOf(file);
  if (names == known.names ||
      (leadThereForGood(names, folder) && leadThereForGood(known.names, folder)))
    m_states[file.sourcePath()].version = now;
  return false;
}

bool model_saved_states::isEdited(const tpf_original_file& file) const {
  return find(file).edit != m_lastEdit;
}

void model_saved_states::writeDataToTPF(tpf_write_interface& writer) const {
  const sub_packet group(writer);
  {
    const no_edit number(writer);
    writer.context().writeInt(kWayOfCounting);
    writer.context().writeInt64(static_cast<std::int64_t>(m_edits));
  }
  m_owner->lod.writeHostMeshes(writer);
}

void model_saved_states::readDataFromTPF(tpf_read_interface& reader) {
  const sub_packet group(reader);
  const bool isKnown = reader.context().readInt() == kWayOfCounting;
  const std::int64_t edits = reader.context().readInt64();
  m_edits = isKnown ? static_cast<std::uint64_t>(edits) : 0;
  m_owner->lod.readHostMeshes(reader);
}

void model_saved_states::valueChanged(value_modification& change) {
  if (isEdit(change)) noteEdit();
}

}  // namespace krModelDefn
