#include "modelbase/fit/model_spline_fit.h"

#include "krOS/AppMain.h"
#include "krOS/AppOutput.h"
#include "krOS/Environment.h"
#include "krOS/File.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"

namespace krModelDefn {

using krString::IString;

namespace {

bool isFitterLibraryPresent() {
  const IString& installation = krOS::AppMain::getInstance().getBaseLocation();
  for (krOS::DirectoryIterator at(installation); at.valid(); at.next()) {
    if (!at.onFile()) continue;
    IString name = krOS::Filename(at.getName()).basename();
    name.toLowerCase();
    if (name.find(u"qlk") != IString::npos && name.find(u"a.dll") != IString::npos) return true;
  }
  return false;
}

// Fits and levels of detail are made of the shapes, here or in a part, so new ones are no reason
// for a run. A model tells of a new record of theirs as a plain change of its own.
bool isMadeOfShapes(const value_modification& change) {
  for (const value_modification* step = &change; step; step = step->causedBy())
    if (dynamic_cast<const entity_lod*>(step->getEntity())) return true;
  const value_modification& root = *change.getRoot();
  return root.getType() == value_changed && dynamic_cast<const model*>(root.getEntity());
}

// An edit in a loaded part, or a new name for it, as by saving.
bool isAboutPart(const value_modification& change) {
  for (const value_modification* step = &change; step; step = step->causedBy())
    if (dynamic_cast<const external_shape*>(step->getEntity())) return true;
  return false;
}

}  // namespace

model_spline_fit::model_spline_fit() = default;
model_spline_fit::~model_spline_fit() = default;

void model_spline_fit::setBuilder(builder function) {
  m_builder = function;
  m_owner->valueSignal.disconnectInstance(this);
  m_owner->valueSignal.addCallback(new krRTB::MemberFunction(this, &model_spline_fit::modelChanged),
                                   m_client);
}

void model_spline_fit::modelChanged(value_modification& change) {
  if (isMadeOfShapes(change)) return;
  noteShapeChange();
  if (m_isWithheld && !isAboutPart(change)) m_isWithheld = false;
}

void model_spline_fit::create(bool allowRational, bool allowPeriodic, bool shrinkSurface,
                              bool useTovraFitter, bool forHost) {
  if (m_isRunning || (!m_builder && m_records.size() > 0)) return;
  if (forHost) m_isWithheld = false;
  const bool ownFitter =
      (useTovraFitter && !krOS::GetEnvExists(u"USE_QLK_FITTER")) || !isFitterLibraryPresent();
  const Options options{allowRational, allowPeriodic, shrinkSurface, ownFitter};
  m_isRunning = true;
  m_isForHost = forHost;
  if (options != m_options) drop(true);
  m_options = options;
  if (m_builder) run();
  m_isRunning = false;
  if (forHost && m_isWithheld) clear();
}

void model_spline_fit::run() {
  m_owner->sceneGraph.createGraph();  // without it the model does not hear of all changes
  krOS::AppOutputStream& log = krOS::AppOutput::getInstance().channel(1);
  log.increaseIndentLevel();
  m_isCurrent = m_owner->sceneGraph.getGraph();  // first, since a listener may change a shape
  m_builder(m_owner, m_options.allowRational, m_options.allowPeriodic, m_options.shrinkSurface,
            m_options.useTovraFitter);
  log.decreaseIndentLevel();
  m_hasBeenCreated = true;
}

bool model_spline_fit::required(bool forHost) {
  if (forHost) m_isWithheld = false;
  if (m_builder && !m_isCurrent) {
    create(m_options.allowRational, m_options.allowPeriodic, m_options.shrinkSurface,
           m_options.useTovraFitter, forHost);
  }
  return true;
}

// A run that is under way still fills its records, so for a listener they go at its end.
void model_spline_fit::clear() {
  m_isWithheld = true;
  if (m_isRunning) return noteShapeChange();
  drop(false);
  m_isMissed = false;
}

void model_spline_fit::drop(bool withDetails) {
  m_owner->stitch.clear();  // its results point to the records
  m_isCurrent = false;
  // First out of the table, since whoever hears of a detail's end may have new fits made. These
  // can't tell which details show a shape as it was.
  for (const auto& [handle, record] : std::exchange(m_records, {}))
    if (withDetails || record->isModified()) m_owner->lod.deleteDetails(handle, true);
}

void model_spline_fit::dropStitchedShells(const persistent_entity& handle) {
  int partition, member;
  if (m_owner->stitch.lookupEntity(&handle, partition, member)) m_owner->stitch.clearResults();
}

void model_spline_fit::deleteFit(const persistent_entity& handle) {
  dropStitchedShells(handle);
  m_records.erase(&handle);
}

void model_spline_fit::fitRenewed(const persistent_entity& handle) {
  m_owner->lod.deleteDetails(&handle, true);
  dropStitchedShells(handle);
  m_owner->announceValueChange();  // the graph has boxes and face styles by the fit
}

int model_spline_fit::getNumFitEntities() const {
  if (!m_owner->sceneGraph.getGraph()) return 0;
  int count = getNumLocalFitEntities();
  kr::unordered_set<const model*> counted;
  for (const kr::Reference<external_shape>& shape : m_owner->sceneGraph.getExternalShapes()) {
    const model* const external = shape->getModel();
    if (!external || counted.contains(external)) continue;
    counted.insert(external);
    count += external->splineFit.getNumLocalFitEntities();
  }
  return count;
}

entity_spline_fit* model_spline_fit::createEntitySplineFit(const entity* e) {
  persistent_entity* const handle = m_owner->persistent.createPersistent(e);
  if (entity_spline_fit* const known = getEntitySplineFit(handle)) return known;
  if (!m_isRunning) m_isWithheld = false;
  const kr::Reference<entity_spline_fit> record = new entity_spline_fit(handle);
  m_records.put(handle, record);
  m_owner->announceValueChange();
  if (!getEntitySplineFit(handle)) m_records.put(handle, record);  // a listener has dropped it
  return getEntitySplineFit(handle);
}

void model_spline_fit::newTPFEntitySplineFit(entity_spline_fit* record) {
  if (record->getEntity()) m_records.put(record->getEntity(), record);
}

void model_spline_fit::fastDestruction() {
  for (const auto& entry : m_records) entry.record->fastDestruction();
}

void model_spline_fit::dump(dump_file& out, int level) const {
  out.printf("%s  number of splineFit records = %d\n", out.spaces(level + 1), m_records.size());
  const char* const indent = out.spaces(level + 2);
  out.printf("%s  allowRational = %s\n", indent, out.dump_bool(m_options.allowRational));
  out.printf("%s  allowPeriodic = %s\n", indent, out.dump_bool(m_options.allowPeriodic));
  out.printf("%s  shrinkSurface = %s\n", indent, out.dump_bool(m_options.shrinkSurface));
  out.printf("%s  hasBeenCreated = %s\n", indent, out.dump_bool(m_hasBeenCreated));
  for (const auto& [handle, record] : m_records) {
    out.printf("%s  Spline fit detail for item 0x%p\n", out.spaces(level + 1), handle);
    record->dump(out, level + 1, nullptr);
  }
}

void model_spline_fit::writeTPF(tpf_write_interface& writer) const {
  for (const auto& entry : m_records) entry.record->writeTPF(writer, true);
}

void model_spline_fit::writeDataToTPF(tpf_write_interface& writer) const {
  ioWriteContext& context = writer.context();
  const sub_packet group(writer);
  context.startChunk();
  context.writeBool(m_options.allowRational);
  context.writeBool(m_options.allowPeriodic);
  context.writeBool(m_hasBeenCreated);
  context.startChunk();
  context.writeBool(m_options.shrinkSurface);
  context.startChunk();
  context.writeBool(m_options.useTovraFitter);
}

bool model_spline_fit::readDataFromTPF(tpf_read_interface& reader) {
  ioReadContext& context = reader.context();
  const sub_packet group(reader);
  if (enterChunk(reader)) {
    m_options.allowRational = context.readBool();
    m_options.allowPeriodic = context.readBool();
    m_hasBeenCreated = context.readBool();
  }
  if (enterChunk(reader)) m_options.shrinkSurface = context.readBool();
  if (enterChunk(reader)) m_options.useTovraFitter = context.readBool();
  return true;
}

}  // namespace krModelDefn
