#include "modelbase/model/model.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model_registry.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"
#include "modelbase/tpf/tpf_packet_registry.h"

namespace krModelDefn {

namespace {

// Fits, levels of detail and scene graph are all that a file keeps of shapes and product structure.
// The other two are made with the help of the fits, even if these stay out of the file. False when
// the model shows nothing.
//
// Whoever hears of what is made may edit the model, so it takes several rounds, but not for ever.
bool bringUpToDate(model& saved) {
  constexpr int kMostRounds = 3;
  for (int round = 1;; ++round) {
    if (!saved.splineFit.isWithheld() || saved.lod.hasEndedDetails() ||
        saved.splineFit.isMissed() || saved.sceneGraph.isOutOfDate())
      saved.splineFit.required(false);
    if (!saved.sceneGraph.required(true)) return false;
    saved.lod.renewDetails();
    if (!saved.sceneGraph.isOutOfDate() || round == kMostRounds) return true;
  }
}

}  // namespace

model::model() {
  const std::initializer_list<model_aspect*> aspects = {
      &file,     &filter,     &persistent, &uuid,  &product, &splineFit,    &tessellationSettings,
      &lod,      &sceneGraph, &unload,     &style, &stitch,  &parameterize, &texture,
      &assembly, &savedStates};
  for (model_aspect* const aspect : aspects) aspect->setOwner(this);
  model_registry::getInstance().registerModel(this);
}

model::~model() {
  assembly.end();
  model_registry::getInstance().deregisterModel(this);
  style.modelEnds();
  persistent.clearOwner();
  m_definitionEntity.reset();
}

void model::setModelDefn(model_definition* definition, entity* asEntity) {
  m_definition = definition;
  m_definitionEntity = asEntity;
  sendEntityAttributeAssignment(asEntity);
}

void model::listenToValueModifications(const entity* e) {
  if (e) listenTo(e->valueSignal, &entity::entityValueModified);
}

void model::listenToAppearanceModifications(const entity* e) {
  if (e) listenTo(e->appearanceSignal, &entity::entityAppearanceModified);
}

void model::announceValueChange() { sendChange(value_changed); }

void model::announceAppearanceChange() { sendChange(appearance_changed); }

void model::fastDestruction() {
  persistent.fastDestruction();
  splineFit.fastDestruction();
  lod.fastDestruction();
  stitch.fastDestruction();
  texture.fastDestruction();
}

bool model::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  file.dump(out, level);
  style.dump(out, level);
  unload.dump(out, level);
  persistent.dump(out, level);
  uuid.dump(out, level);
  splineFit.dump(out, level);
  tessellationSettings.dump(out, level);
  lod.dump(out, level);
  sceneGraph.dump(out, level);
  stitch.dump(out, level);
  texture.dump(out, level);
  product.dump(out, level);
  out.dumpPart(m_definitionEntity.get(), level);
  return true;
}

void model::traverse_assembly(traversal_base& traversal) { product.traverse_assembly(traversal); }

void model::prepareFile() {
  if (bringUpToDate(*this)) {
    sceneGraph.getGraph()->dropGuestLooks();
    style.showCopies(*sceneGraph.getGraph());
  }
  splineFit.withholdFromFile();
}

bool model::writeFile(tpf* target) {
  persistent.resetTPFReferences();
  if (unload.areAnyEntitiesUnloaded()) return writeWithUnloadedData(*target);
  return target->writeEntityToPartition(tpfModelPartition, this);
}

// The model partition comes last, since it names the places of the copies. A header at the start,
// which is filled in at the end, leads to it.
bool model::writeWithUnloadedData(tpf& target) {
  tpf_unload& position = target.getUnload();
  const std::int64_t headerStart = position.tell();
  if (!target.writeDynamicHeaderPartition(-1, 0)) return false;
  const std::int64_t headerEnd = position.tell();

  if (!unload.copyUnloadedLevelsOfDetail(&target) || !unload.copyUnloadedSplineFitData(&target) ||
      !unload.copyUnloadedFileTextureData(&target) ||
      !unload.copyUnloadedBitmapTextureData(&target))
    return false;

  const std::int64_t start = position.tell();
  if (!target.writeEntityToPartition(tpfModelPartition, this)) return false;
  const std::int64_t size = position.tell() - start;
  return position.seek(headerStart) && target.writeDynamicHeaderPartition(start, size) &&
         position.tell() == headerEnd;
}

void model::writeTPF(tpf_write_interface& writer, bool) const {
  writer.setModel(this);
  const_cast<model*>(this)->persistent.createPersistent(this);

  writer.startPacket(typeid(model), static_cast<const entity*>(this));
  writeDataToTPF(writer);
  writer.endPacket();

  writer.context().startPacket(tpf_packet_name("base.model.", "model2").asChar(), nullptr);
  writer.writeReference(this);
  writeDataToTPF2(writer);
  writer.endPacket();

  persistent.writeTPF(writer);
  splineFit.writeTPF(writer);
  tessellationSettings.writeTPF(writer);
  lod.writeTPF(writer);
  sceneGraph.writeTPF(writer);
  texture.writeTPF(writer);
  writer.setModel(nullptr);
}

// Aspects whose records are packets of their own have an empty group here.
void model::writeDataToTPF(tpf_write_interface& writer) const {
  entity::writeDataToTPF(writer);
  const sub_packet aspects(writer);
  emptySubPacket(writer);  // persistent entities
  splineFit.writeDataToTPF(writer);
  emptySubPacket(writer);  // tessellation settings
  emptySubPacket(writer);  // levels of detail
  sceneGraph.writeDataToTPF(writer);
  style.writeDataToTPF(writer);
  emptySubPacket(writer);  // unused
  writer.context().startChunk();
  savedStates.writeDataToTPF(writer);
}

bool model::readDataFromTPF(tpf_read_interface& reader) {
  if (!entity::readDataFromTPF(reader)) return false;
  const sub_packet aspects(reader);
  emptySubPacket(reader);
  splineFit.readDataFromTPF(reader);
  emptySubPacket(reader);
  emptySubPacket(reader);
  sceneGraph.readDataFromTPF(reader);
  style.readDataFromTPF(reader);
  if (enterChunk(reader)) savedStates.readDataFromTPF(reader);
  return true;
}

void model::writeDataToTPF2(tpf_write_interface& writer) const {
  const sub_packet aspects(writer);
  emptySubPacket(writer);  // bitmap textures
  emptySubPacket(writer);  // stitching, whose results are not saved
}

bool model::readDataFromTPF2(tpf_read_interface& reader) {
  const sub_packet aspects(reader);
  emptySubPacket(reader);
  return true;
}

void model::readTPF(tpf_read_interface& reader) {
  // Nodes and shapes point to their model without holding it, so a second one must not get any.
  if (reader.getModel()) return reader.context().invalidPacket();
  const kr::Reference<model> read = new model;
  reader.keep(read.get());
  if (!read->readDataFromTPF(reader)) return reader.context().invalidPacket();
  reader.defineEntity(read.get());
  reader.setModel(read);
}

void model::readTPF2(tpf_read_interface& reader) {
  if (model* const read = reader.readReference<model>()) read->readDataFromTPF2(reader);
}

}  // namespace krModelDefn
