#include "modelbase/product/external_shape.h"

#include <tuple>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/model/model.h"
#include "modelbase/model/model_registry.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/tpf/tpf_file_operations.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

using krString::IString;

namespace {

krOS::FileStatus statusOf(const IString& path) { return tpf_file_operations().getStatus(path); }

}  // namespace

external_shape::external_shape(const model* owner, const kr::Reference<label>& filename)
    : m_filename(filename), m_owner(owner) {}

external_shape::external_shape(const kr::Reference<label>& filename)
    : external_shape(nullptr, filename) {}

external_shape::~external_shape() { disconnectModel(); }

kr::Reference<external_shape> external_shape::copyFor(const model* owner) const {
  const kr::Reference copy = new external_shape(owner, m_filename);
  if (!m_model) return copy;
  const model_file& file = m_model->file;  // elsewhere, if another model was saved with it since
  const IString base = file.getFilenameBase(), name = file.getRelativeFilename();
  copy->associateNewModel(m_model.get());
  m_model->file.setFilename(base, name);
  copy->m_version = m_version;  // the file may have changed since
  copy->m_loadedFrom = m_loadedFrom;
  copy->m_isEdited = m_isEdited;
  return copy;
}

void external_shape::belongsToModel(const model* owner) {
  if (owner == m_owner) return;
  m_owner = owner;
  if (m_model) m_model->setModelParent(owner, this);
}

IString external_shape::name() const { return m_filename ? m_filename->asIString() : IString(); }

IString external_shape::path() const {
  IString expanded = name();
  if (m_owner) m_owner->file.expandFilename(name(), expanded);
  return expanded;
}

krOS::FileVersion external_shape::fileVersion() const {
  return m_owner ? m_owner->file.getVersion(name()) : statusOf(name()).getVersion();
}

bool external_shape::fileInPackage() const { return model_file::isFilenameInPackage(path()); }

bool external_shape::fileExists() const { return fileInPackage() || statusOf(path()).exists(); }

bool external_shape::fileIsReadable() const {
  return fileInPackage() || statusOf(path()).readable();
}

bool external_shape::isOutOfDate() const {
  if (!m_model) return false;
  const IString now = path();
  const krOS::FileVersion version = fileVersion();
  const bool isThere = version != krOS::FileVersion();
  return version != m_version || (isThere && now != m_loadedFrom && !isSameFile(now, m_loadedFrom));
}

// One model, or one state of a file.
bool external_shape::showsSameAs(const external_shape& other) const {
  return m_model == other.m_model ||
         (m_version != kOlder && m_version == other.m_version && !m_isEdited && !other.m_isEdited);
}

// What was edited counts most, then what is as new as the file, then what was in it last, as it may
// be gone.
bool external_shape::isNewerThan(const external_shape& other) const {
  const auto newness = [](const external_shape& shape) {
    const krOS::FileVersion& version = shape.m_version;
    return std::tuple(shape.m_isEdited, !shape.isOutOfDate(), version.seconds, version.nanoseconds);
  };
  return this != &other && newness(*this) > newness(other);
}

void external_shape::recordFile(const krOS::FileVersion& version) {
  m_version = version;
  m_loadedFrom = path();
  m_isEdited = false;
}

bool external_shape::loadExternalModel() { return m_model || readModel(); }

bool external_shape::refreshModel() { return !isOutOfDate() || readModel(); }

model* external_shape::associateNewModel(model* external) {
  model* const before = m_model.get();
  if (!external) return before;
  const kr::Reference<model> hold = external;
  releaseExternalModel();
  adopt(hold, fileVersion());
  m_isEdited = true;
  return before;
}

void external_shape::releaseExternalModel() {
  if (!m_model) return;
  disconnectModel();
  m_model.reset();
  m_isEdited = false;
  loadUnloadSignal.send(true);
}

bool external_shape::readModel() {
  if (!fileIsReadable() && (fileExists() || !findFile())) return false;
  const krOS::FileVersion version = fileVersion();  // before somebody saves it anew meanwhile
  const kr::Reference<model> external = model_registry::getInstance().readModel(m_owner, name());
  if (external) adopt(external, version);
  return bool(external);
}

bool external_shape::findFile() {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  output.error(1, "Error: The external model is missing: %S\n", name());
  const IString found = m_owner ? m_owner->getRootModel()->file.searchForFile(name()) : IString();
  if (found.isEmpty()) return false;
  output.error(
      "Fixed: an external model was not found where it was expected, but searching\n"
      "  for it found a file by the same name: %S\n  Using the found file.\n",
      found);
  m_filename = new label(absolutePath(found));  // a relative one would start at the owner's folder
  sendEntityAttributeAssignment(m_filename.get());
  return true;
}

void external_shape::adopt(const kr::Reference<model>& external, const krOS::FileVersion& version) {
  disconnectModel();
  m_model = external;
  m_model->setModelParent(m_owner, this);
  connectSignals(m_model.get());
  m_model->sceneGraph.required(true);
  recordFile(version);
  listenTo(m_model->valueSignal, &external_shape::valueEdited);
  listenTo(m_model->appearanceSignal, &external_shape::appearanceEdited);
  if (scene_graph* const graph = m_model->sceneGraph.getGraph())
    listenTo(graph->graphModified, &external_shape::graphModified);
  if (m_owner) m_model->unload.openWith(m_owner->unload);
  if (fileInPackage()) m_model->file.setFilename(path());
  loadUnloadSignal.send(true);
}

void external_shape::valueEdited(value_modification& change) {
  m_isEdited |= !isMadeOfShapes(change);
}

void external_shape::disconnectModel() {
  if (!m_model) return;
  m_model->setModelParent(nullptr, this);
  disconnectSignals(m_model.get());
  if (scene_graph* const graph = m_model->sceneGraph.getGraph())
    stopListeningTo(graph->graphModified);
}

bool external_shape::dump(dump_file& out, int level, const char* role) const {
  if (!entity::dump(out, level, role)) return false;
  const char* const indent = out.spaces(level + 1);
  out.printf("%s  filename = %S\n", indent, name());
  out.printf("%s  belongs to = 0x%p\n", indent, m_owner);
  out.printf("%s  file modification timestamp = %d\n", indent,
             m_model ? m_version.seconds : std::int64_t(-1));
  out.printf("%s  external model = 0x%p\n", indent, m_model.get());
  out.dumpPart(m_model.get(), level + 1);
  return true;
}

void external_shape::traverse_assembly(traversal_base& traversal) {
  if (traversal.assembly.isExternalModelsEnabled()) traversal.traverse(m_model.get());
}

void external_shape::writeDataToTPF(tpf_write_interface& writer) const {
  entity::writeDataToTPF(writer);
  const sub_packet group(writer);
  writer.writePart(m_filename.get());
  writer.context().startChunk();
  writer.writeReference(writer.getModel() ? writer.getModel() : m_owner);  // a file has one model
}

bool external_shape::readDataFromTPF(tpf_read_interface& reader) {
  if (!entity::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_filename = reader.readReference<label>();
  if (enterChunk(reader)) m_owner = reader.readReference<model>();
  if (!m_owner) m_owner = reader.getModel();
  return true;
}

void external_shape::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new external_shape(nullptr, nullptr));
}

external_shape_with_transform::external_shape_with_transform(
    const kr::Reference<external_shape>& shape)
    : m_shape(shape) {
  connectSignals(shape.get());
  m_transform.setDim(3);
  m_transform.setIsPlacement();
  m_transform.setIdentity();
}

void external_shape_with_transform::setTransform(const transformation_matrix& transform) {
  m_transform = transform;
  transform_modification change(this, false);
  sendMessage(change);
}

bool external_shape_with_transform::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  m_transform.dump(out, level + 1);
  out.dumpPart(m_shape.get(), level + 1);
  return true;
}

void external_shape_with_transform::traverse_assembly(traversal_base& traversal) {
  traversal.traverse(m_shape.get());
}

bool external_shape_with_transform::traverse_xform(traversal_base& traversal, bool entering) {
  if (entering)
    traversal.xform.pushTransform(this, m_transform);
  else
    traversal.xform.popTransform(this);
  return true;
}

}  // namespace krModelDefn
