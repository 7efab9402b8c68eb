/*
 * Moves the data of a model's records to a temporary file and back. The lists of records are
 * gathered afresh at each call from the model's other aspects, and the queries, the copying and
 * the mass loading and unloading run over them. A file comes from open or, through openWith, from
 * another model. As models on other threads may share it, getUnloadFile and close take its mutex.
 */
#include "modelbase/model/model_unload.h"

#include <algorithm>

#include "krOS/AppOutput.h"
#include "krOS/Filename.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_detail.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/stitch/stitch_partition.h"
#include "modelbase/texture/bitmap_texture.h"
#include "modelbase/texture/file_channels.h"
#include "modelbase/tpf/tpf.h"

namespace krModelDefn {

namespace {

using Records = kr::vector<unloadable_entity*>;

// The result holds plain pointers, so it is good only while the table keeps its records.
template <class Table>
Records recordsOf(const Table& table) {
  Records records;
  records.reserve(table.size());
  for (const auto& entry : table) records.append(entry.record.get());
  return records;
}

// An empty list counts as loaded, so a model without such records answers false.
bool anyUnloaded(const Records& records) {
  return !std::ranges::all_of(records, &unloadable_entity::isLoaded);
}

// Collects the delegates of the unloaded records first and hands them over in one call. Records in
// memory are left out, as their data has to be written in the usual way.
bool copyUnloaded(const Records& records, tpf& target) {
  kr::vector<const tpf_delegate*> delegates;
  for (const unloadable_entity* const record : records)
    if (!record->isLoaded()) delegates.append(record->getDelegate());
  return target.copyPartitions(delegates);
}

bool loadExternalModels(model& parent) {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  bool well = true;
  for (const kr::Reference<external_shape>& shape : parent.sceneGraph.getExternalShapes()) {
    // Skipping these lets a repeated call try just the models that are still missing, such as
    // those that failed before.
    if (shape->getModel()) continue;
    if (shape->loadExternalModel()) {
      output("Loaded external model: %S\n", shape->name());
    } else {
      output.error("Error: Failed to load external model: %S\n", shape->name());
      well = false;
    }
  }
  return well;
}

}  // namespace

model_unload::model_unload() = default;
model_unload::~model_unload() { close(); }

void model_unload::open() {
  if (m_file) return;
  m_file = new tpf(krOS::createTmpFilename(u"unload", u"tovratmp").getPath(), tpfUnloadMode);
  // The callback points to this object, so close has to take it off before the object goes. The
  // destructor calls close for that reason.
  m_file->reopenedSignal.addCallback(new krRTB::MemberFunction(this, &model_unload::fileReopened),
                                     m_client);
  if (m_file->open()) return;
  m_file->reportError();
  // Drops the file again, so that opened() answers false and a later open starts anew.
  close();
}

void model_unload::openWith(const model_unload& above) {
  // Shares the file but adds no callback, so its reopening is logged by the model that opened it
  // and not once for each part.
  if (!m_file) m_file = above.m_file;
}

void model_unload::close() {
  if (!m_file) return;
  {
    const krThread::Lock lock(m_file->getMutex());  // another thread's model may be reopening it
    m_file->reopenedSignal.disconnectInstance(this);
  }
  // Outside the block above, as this may be the last reference: the lock must be released before
  // the file goes, and its mutex with it.
  m_file.reset();
}

void model_unload::fileReopened(tpf* file) {
  krOS::AppOutput::getInstance()(1, "TPF unload file reopened: (%s) %S\n",
                                 getTPFFileModeName(file->getFileMode()), file->getFilename());
}

tpf* model_unload::getUnloadFile() {
  if (!m_file) return nullptr;
  const krThread::Lock lock(m_file->getMutex());
  // Checked and changed under one lock, or two threads could both find another mode and reopen the
  // file twice.
  if (m_file->getFileMode() != tpfUnloadMode) m_file->reopenForUnload();
  return m_file.get();
}

bool model_unload::unload(unloadable_entity* record) {
  // The file may be null here. A record whose data was never written then stays in memory, and the
  // answer is false.
  return record->unloadToUnloadFile(m_file.get());
}

bool model_unload::unload(unloadable_entity* record, tpf* file) { return record->unload(file); }

bool model_unload::loadEverything() {
  bool well = true;
  forEachLoadedModel(*m_owner, [&](model& m) {
    // With &= the load is called whatever the result so far; && would skip all records after the
    // first failure.
    for (unloadable_entity* const record : m.unload.allRecords()) well &= record->load();
    // The walk has to go on into the models loaded here, so that their records and external models
    // get their turn.
    well &= loadExternalModels(m);
  });
  return well;
}

bool model_unload::unloadEverything() {
  bool well = true;
  open();
  forEachLoadedModel(*m_owner, [&](model& m) {
    // A part that has its own file keeps it, the others get this one: 100 parts without a file
    // need one open file, not 100. If open has failed, there is none to share and the parts stay
    // as they are.
    m.unload.openWith(*this);
    for (unloadable_entity* const record : m.unload.allRecords()) well &= m.unload.unload(record);
  });
  return well;
}

Records model_unload::meshDetails() const {
  Records records;
  for (mesh_detail* const detail : m_owner->lod.getAllDetails()) records.append(detail);
  return records;
}

Records model_unload::splineFits() const { return recordsOf(m_owner->splineFit.getRecords()); }

Records model_unload::bitmapTextures() const { return recordsOf(m_owner->texture.getRecords()); }

Records model_unload::fileTextures() const {
  Records records;
  forEachFileChannel(*m_owner, [&](auto& channel) {
    // A channel without a file texture has no record, and a null must not get into the list.
    if (channel.getFileTexture()) records.append(channel.getFileTexture());
  });
  return records;
}

Records model_unload::stitchShells() const {
  Records records;
  for (int i = 0; i < m_owner->stitch.getNumPartitions(); ++i) {
    stitch_partition* const partition = m_owner->stitch.getPartition(i);
    for (int k = 0; k < partition->getNumShells(); ++k)
      records.append(partition->getStitchShell(k));
  }
  return records;
}

Records model_unload::allRecords() const {
  // Has to come before the lists are gathered, or records added by the builder would be missing.
  // The lists for a single kind don't do this when they are asked for alone.
  m_owner->sceneGraph.required(true);  // its builder may add some
  Records records = meshDetails();
  records.append(splineFits());
  records.append(fileTextures());
  records.append(stitchShells());
  records.append(bitmapTextures());
  return records;
}

bool model_unload::areAnyLevelsOfDetailUnloaded() const { return anyUnloaded(meshDetails()); }

bool model_unload::areAnySplineFitEntitiesUnloaded() const { return anyUnloaded(splineFits()); }

bool model_unload::areAnyFileTexturesUnloaded() const { return anyUnloaded(fileTextures()); }

bool model_unload::areAnyAutoStitchShellsUnloaded() const { return anyUnloaded(stitchShells()); }

bool model_unload::areAnyBitmapTexturesUnloaded() const { return anyUnloaded(bitmapTextures()); }

bool model_unload::areAnyEntitiesUnloaded() const { return anyUnloaded(allRecords()); }

bool model_unload::copyUnloadedLevelsOfDetail(tpf* target) const {
  return copyUnloaded(meshDetails(), *target);
}

bool model_unload::copyUnloadedSplineFitData(tpf* target) const {
  return copyUnloaded(splineFits(), *target);
}

bool model_unload::copyUnloadedFileTextureData(tpf* target) const {
  return copyUnloaded(fileTextures(), *target);
}

bool model_unload::copyUnloadedBitmapTextureData(tpf* target) const {
  return copyUnloaded(bitmapTextures(), *target);
}

bool model_unload::copyUnloadedAutoStitchData(tpf* target) const {
  return copyUnloaded(stitchShells(), *target);
}

void model_unload::dump(dump_file& out, int level) const {
  if (!m_file) return out.printf("%s  No unload file open.\n", out.spaces(level + 1));
  out.printf("%s  Unload file (%s) name %S\n", out.spaces(level + 1),
             getTPFFileModeName(m_file->getFileMode()), m_file->getFilename());
}

}  // namespace krModelDefn
