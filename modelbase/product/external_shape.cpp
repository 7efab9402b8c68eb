/*
 * Ties a file name in one model to the model read from that file, and can place such a shape in a
 * frame. Loading first asks the owner's assembly for a model of that path and reads the file only
 * if there is none. Either way show() takes the model in: it registers the place, listens to the
 * model's signals and announces the change. What is noted in savedStates at reading answers
 * isOutOfDate() and isEdited() later. A replacement reaches all places that show the old model for
 * the same file, a release just one shape.
 */
#include "modelbase/product/external_shape.h"

#include <vector>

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

// The model may live on, so it must not keep this shape among its places or send signals to it.
external_shape::~external_shape() { disconnectModel(); }

kr::Reference<external_shape> external_shape::copyFor(const model* owner) const {
  const kr::Reference copy = new external_shape(owner, m_filename);
  if (m_model) copy->show(m_model);
  return copy;
}

// Places are registered by owner and shape together: the old pair has to go before m_owner
// changes, or removePlace() would be asked for a pair that was never added.
void external_shape::belongsToModel(const model* owner) {
  if (owner == m_owner) return;
  if (m_model) m_model->assembly.removePlace(m_owner, this);
  m_owner = owner;
  if (m_model) m_model->assembly.addPlace(m_owner, this);
}

IString external_shape::name() const { return m_filename ? m_filename->asIString() : IString(); }

void external_shape::setFilename(label* filename) {
  m_filename = filename;
  // The assembly looks parts up by path, and this name may now lead to another one.
  if (m_model && m_owner) m_owner->assembly.forgetFiles();
}

// Without an owner a relative name starts in the process's folder.
tpf_original_file external_shape::getFileOf(const model& shown) const {
  return {tpf_file_kind::kExternalModel, m_owner ? *m_owner : shown,
          m_owner ? name() : absolutePath(name())};
}

// Needs an owner or a loaded model, since one of them is dereferenced.
tpf_original_file external_shape::getFile() const {
  return getFileOf(m_owner ? *m_owner : *m_model);
}

IString external_shape::path() const {
  IString expanded = name();
  if (m_owner) m_owner->file.expandFilename(name(), expanded);
  return expanded;
}

bool external_shape::fileInPackage() const { return model_file::isFilenameInPackage(path()); }

bool external_shape::fileExists() const { return fileInPackage() || statusOf(path()).exists(); }

bool external_shape::fileIsReadable() const {
  return fileInPackage() || statusOf(path()).readable();
}

// Without a loaded model this is false, so refreshModel() then succeeds without loading anything.
bool external_shape::isOutOfDate() const {
  return m_model && m_model->savedStates.isChangedByOthers(getFile());
}

bool external_shape::isEdited() const {
  return m_model && m_model->savedStates.isEdited(getFile());
}

bool external_shape::loadExternalModel() {
  if (m_model) return true;
  // Without an owner there is no assembly to ask, and getFile() would dereference a model that is
  // still null.
  const kr::Reference<model> loaded =
      m_owner ? m_owner->assembly.findPart(getFile().sourcePath()) : nullptr;
  // Only a file that is missing is searched for, not one that exists but cannot be read. Once
  // findFile() has changed the name, loading starts over, as the assembly may already hold a model
  // for the new path.
  if (!loaded && !fileIsReadable()) return !fileExists() && findFile() && loadExternalModel();
  // A model that was found implies an owner, so m_owner needs no test here.
  if (loaded && !m_owner->assembly.mayShow(*loaded)) {
    krOS::AppOutput::getInstance().error("Failed to load model: %S\n", path());
    return false;
  }
  const kr::Reference<model> external = loaded ? loaded : readModel();
  if (external) show(external);
  return bool(external);
}

bool external_shape::refreshModel() {
  if (!isOutOfDate()) return true;
  if (!fileIsReadable() && (fileExists() || !findFile())) return false;
  const kr::Reference<model> external = readModel();
  // Returning before replaceModel() leaves the old model in every place when the file cannot be
  // read.
  if (!external) return false;
  replaceModel(external);
  external->assembly.joinParts();
  return true;
}

model* external_shape::associateNewModel(model* external) {
  // Not a counted reference: replaceModel() may release the last one, after which the result is
  // only an address to compare.
  model* const before = m_model.get();
  if (!external) return before;
  // Keeps a model alive that comes straight from `new`, until the shapes hold it.
  const kr::Reference<model> hold = external;
  // The names in a model from another file start there.
  if (fileInPackage() && !hold->file.isFilenameSet()) hold->file.setFilename(path());
  replaceModel(hold);
  // After replaceModel(), because without an owner getFile() needs m_model.
  const tpf_original_file file = getFile();
  hold->savedStates.note(file, {file.owner.file.getVersion(file.name)});
  hold->assembly.joinParts();
  return before;
}

void external_shape::releaseExternalModel() {
  if (!m_model) return;
  // Before the reset, since disconnectModel() reaches the places through m_model.
  disconnectModel();
  m_model.reset();
  loadUnloadSignal.send(true);
}

kr::Reference<model> external_shape::readModel() const {
  // Before somebody saves it anew meanwhile.
  const krOS::FileVersion version =
      m_owner ? m_owner->file.getVersion(name()) : statusOf(name()).getVersion();
  const kr::Reference<model> external = model_registry::getInstance().readModel(m_owner, name());
  // Null is passed on before anything is noted, and the callers change nothing then.
  if (!external) return nullptr;
  external->sceneGraph.required(true);
  if (fileInPackage()) external->file.setFilename(path());
  external->savedStates.noteRead(getFileOf(*external), version);
  return external;
}

bool external_shape::findFile() {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  output.error(1, "Error: The external model is missing: %S\n", name());
  // The search folders belong to the root model; without an owner there are none and the search
  // fails.
  const IString found = m_owner ? m_owner->getRootModel()->file.searchForFile(name()) : IString();
  if (found.isEmpty()) return false;
  output.error(
      "Fixed: an external model was not found where it was expected, but searching\n"
      "  for it found a file by the same name: %S\n  Using the found file.\n",
      found);
  // A relative one would start at the owner's folder.
  setFilename(kr::Reference(new label(absolutePath(found))).get());
  // setFilename() sends nothing, so the new name is announced here.
  sendEntityAttributeAssignment(m_filename.get());
  return true;
}

// In all places that show the same model as this file.
void external_shape::replaceModel(const kr::Reference<model>& external) {
  // The places are collected before the first show(), which takes shapes out of the old model's
  // list. The references keep them alive while show() sends its signals.
  std::vector<kr::Reference<external_shape>> places = {this};
  if (m_model) {
    const IString file = getFile().sourcePath();
    // One model can stand in for several files. With it shown for front/wheel.tpf and
    // rear/wheel.tpf, a replacement through the first leaves the second alone.
    for (external_shape* const shape : m_model->assembly.getPlaces())
      if (shape != this && shape->getFile().sourcePath() == file) places.emplace_back(shape);
  }
  for (const auto& shape : places) shape->show(external);
}

void external_shape::show(const kr::Reference<model>& external) {
  // While m_model is still the old one, so that the place is removed there.
  disconnectModel();
  m_model = external;
  m_model->assembly.addPlace(m_owner, this);
  if (m_model->sceneGraph.isOutOfDate()) m_model->sceneGraph.required(true);
  // Not by connectSignals(): thousands may show the model, and it would look for each among all.
  m_connections = std::make_unique<krRTB::SignalClient>();
  const auto listen = [&](auto& signal, auto slot) {
    signal.addCallback(new krRTB::MemberFunction(this, slot), *m_connections);
  };
  listen(m_model->valueSignal, &external_shape::modelEdited<value_modification>);
  listen(m_model->appearanceSignal, &external_shape::modelEdited<appearance_modification>);
  if (scene_graph* const graph = m_model->sceneGraph.getGraph())
    listen(graph->graphModified, &external_shape::graphModified);
  if (m_owner) m_model->unload.openWith(m_owner->unload);
  loadUnloadSignal.send(true);
}

// Leaves m_model set; the callers assign or reset it next, or are destroying the shape. Dropping
// m_connections ends all subscriptions at once.
void external_shape::disconnectModel() {
  if (!m_model) return;
  m_model->assembly.removePlace(m_owner, this);
  m_connections.reset();
}

bool external_shape::dump(dump_file& out, int level, const char* role) const {
  if (!entity::dump(out, level, role)) return false;
  const char* const indent = out.spaces(level + 1);
  out.printf("%s  filename = %S\n", indent, name());
  out.printf("%s  belongs to = 0x%p\n", indent, m_owner);
  // The test for a model also guards getFile(), which could have neither owner nor model. Without
  // one the time is -1.
  out.printf("%s  file modification timestamp = %d\n", indent,
             m_model ? m_model->savedStates.find(getFile()).version.seconds : std::int64_t(-1));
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
  // For a hash the name's text goes in, otherwise a reference to the label.
  if (writer.getHash())
    writeToTPF(writer, nameForEdits(name()));
  else
    writer.writePart(m_filename.get());
  writer.context().startChunk();
  writer.writeReference(writer.getModel() ? writer.getModel() : m_owner);  // a file has one model
}

bool external_shape::readDataFromTPF(tpf_read_interface& reader) {
  if (!entity::readDataFromTPF(reader)) return false;
  const sub_packet group(reader);
  m_filename = reader.readReference<label>();
  // The owner is in a chunk of its own, which a packet may lack. Then, or if the reference is
  // null, the model being read becomes the owner.
  if (enterChunk(reader)) m_owner = reader.readReference<model>();
  if (!m_owner) m_owner = reader.getModel();
  return true;
}

void external_shape::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new external_shape(nullptr, nullptr));
}

// Starts as a placement in three dimensions that moves nothing.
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
  // Sent after the assignment, so that listeners see the new transform.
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

// Entering and leaving have to come in pairs, or the transforms on the traversal's stack no longer
// match the node.
bool external_shape_with_transform::traverse_xform(traversal_base& traversal, bool entering) {
  if (entering)
    traversal.xform.pushTransform(this, m_transform);
  else
    traversal.xform.popTransform(this);
  return true;
}

}  // namespace krModelDefn
