/*
 * Keeps a fit record for each fitted shape and decides when the builder has to run again. A change
 * reaches modelChanged(), which marks the fits outdated unless it came from fits or meshes;
 * required() then leads through create() to run(), where the builder makes records through
 * createEntitySplineFit(). Records live in two tables: m_records for fits in use, m_withheld for
 * those whose geometry was taken away and which a later run can revive. Listeners may call back in
 * the middle of this, so the running flag and the order of table changes and announcements matter.
 */
#include "modelbase/fit/model_spline_fit.h"

#include <algorithm>

#include "krOS/AppMain.h"
#include "krOS/AppOutput.h"
#include "krOS/Environment.h"
#include "krOS/File.h"
#include "krUtil/Finally.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"

namespace krModelDefn {

using krString::IString;

namespace {

// Both parts may stand anywhere in the lower-cased file name, so QLK12A.DLL counts. Nothing is
// remembered between calls, so a library that was installed meanwhile is found.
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

bool hasMeshes(const persistent_entity& handle) {
  const entity_lod* const record = handle.getEntityLOD();
  const mesh_levels* const levels = record ? record->getMeshLevels() : nullptr;
  return levels && levels->getNumDetails() > 0;
}

}  // namespace

bool isMadeOfShapes(const value_modification& change) {
  // An entity_lod anywhere in the chain of causes is enough, while the model counts just as the
  // root and with value_changed. A model change that a shape caused has another root and still
  // outdates the fits.
  for (const value_modification* step = &change; step; step = step->causedBy())
    if (dynamic_cast<const entity_lod*>(step->getEntity())) return true;
  const value_modification& root = *change.getRoot();
  return root.getType() == value_changed && dynamic_cast<const model*>(root.getEntity());
}

model_spline_fit::model_spline_fit() = default;
model_spline_fit::~model_spline_fit() = default;

void model_spline_fit::setBuilder(builder function) {
  m_builder = function;
  // Without this a second setBuilder() would leave modelChanged() connected twice.
  m_owner->valueSignal.disconnectInstance(this);
  m_owner->valueSignal.addCallback(new krRTB::MemberFunction(this, &model_spline_fit::modelChanged),
                                   m_client);
}

void model_spline_fit::modelChanged(value_modification& change) {
  if (!isMadeOfShapes(change)) noteShapeChange();  // new ones are no reason for a run
}

void model_spline_fit::create(bool allowRational, bool allowPeriodic, bool shrinkSurface,
                              bool useTovraFitter, bool forHost) {
  // Fits from a file cannot be replaced without a builder, so they and their options stay. A
  // listener's call during a run also ends here, which keeps runs from nesting.
  if (m_isRunning || (!m_builder && m_records.size() > 0)) return;
  if (forHost) m_isWithheld = false;
  // The library is chosen if it is present and either the caller declines the own fitter or the
  // variable is set. This result, not the request, goes into the options: without a library, true
  // and false give equal options and drop nothing.
  const bool ownFitter =
      (useTovraFitter && !krOS::GetEnvExists(u"USE_QLK_FITTER")) || !isFitterLibraryPresent();
  const Options options{allowRational, allowPeriodic, shrinkSurface, ownFitter};
  m_isForHost = forHost;
  {
    // Set before dropOutdated(), whose listeners may ask for fits. The inner block ends the run
    // before clear() below, which during a run would only mark the fits.
    m_isRunning = true;
    const krUtil::Finally end([&] { m_isRunning = false; });
    if (options != m_options) dropOutdated();
    m_options = options;
    if (m_builder) run();
  }
  // True if a listener called clear() during the host's run. After a run for the library the fits
  // stay for its work, and withholdFromFile() takes them later.
  if (forHost && m_isWithheld) clear();
}

void model_spline_fit::run() {
  m_owner->sceneGraph.createGraph();  // without it the model does not hear of all changes
  krOS::AppOutputStream& log = krOS::AppOutput::getInstance().channel(1);
  log.increaseIndentLevel();
  bool isDone = false;
  const krUtil::Finally end([&] {
    log.decreaseIndentLevel();
    m_isCurrent &= isDone;  // an exception, as of a listener, may have left shapes without fits
  });
  // First, since a listener may change a shape.
  m_isCurrent = m_isComplete = m_owner->sceneGraph.getGraph();
  m_builder(m_owner, m_options.allowRational, m_options.allowPeriodic, m_options.shrinkSurface,
            m_options.useTovraFitter);
  // Skipped if the builder throws, so that the handler above marks the fits outdated. Its &= also
  // preserves a false that a shape change has set during the run.
  isDone = m_hasBeenCreated = true;
}

bool model_spline_fit::required(bool forHost) {
  if (forHost) m_isWithheld = false;
  // Being current is not enough: after clear() the shapes may be unchanged while their fits are
  // gone.
  if (m_builder && (!m_isCurrent || !m_isComplete)) {
    create(m_options.allowRational, m_options.allowPeriodic, m_options.shrinkSurface,
           m_options.useTovraFitter, forHost);
  }
  return true;
}

// A run that is under way still fills its records, so for a listener they go at its end.
void model_spline_fit::clear() {
  m_isWithheld = true;
  if (!m_isRunning) return withhold(m_builder != nullptr);
  // In mid-run the tables are incomplete and cannot tell a new shape from one that is not fitted
  // yet.
  m_isEachKnown = false;
  noteShapeChange();
}

void model_spline_fit::withholdFromFile() {
  if (m_isWithheld) withhold(false);
}

void model_spline_fit::withhold(bool all) {
  m_owner->stitch.clear();  // its results point to the records
  m_isComplete = m_isMissed = false;
  // If the shapes are as the builder met them, createEntitySplineFit() can later take one without
  // a record as new.
  m_isEachKnown = m_isCurrent;
  // The table is taken out first, so that put() fills a fresh one. Of three records, one of them
  // with a mesh, withhold(false) puts two back and moves one to m_withheld.
  for (const auto& [handle, record] : std::exchange(m_records, {})) {
    if (!all && !hasMeshes(*handle)) {
      m_records.put(handle, record);
      continue;
    }
    record->withhold();
    m_withheld.put(handle, record);
  }
}

bool model_spline_fit::isMissed() const {
  return m_isMissed || !m_isCurrent ||
         std::ranges::any_of(m_withheld, [](const auto& entry) { return !hasMeshes(*entry.key); });
}

// Those that were made with other options, and what was made of them.
void model_spline_fit::dropOutdated() {
  m_owner->stitch.clear();  // its results point to the records
  m_isCurrent = false;
  // First out of the tables, since whoever hears of a detail's end may have new fits made.
  for (const Records& records : {std::exchange(m_records, {}), std::exchange(m_withheld, {})})
    for (const auto& entry : records) m_owner->lod.deleteDetails(entry.key, true);
}

void model_spline_fit::dropStitchedShells(const persistent_entity& handle) {
  int partition, member;
  // Where the entity stands in the results does not matter; taking part at all is reason to clear
  // them.
  if (m_owner->stitch.lookupEntity(&handle, partition, member)) m_owner->stitch.clearResults();
}

void model_spline_fit::deleteFit(const persistent_entity& handle) {
  // Before the erasing, since stitched results point to the record.
  dropStitchedShells(handle);
  m_records.erase(&handle);
  m_withheld.erase(&handle);
}

// The announcement comes last, so that listeners no longer meet meshes or stitched shells of the
// old fit.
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
    // Several shapes may place the same model, whose fits count once: 2 local fits and two shapes
    // of a model with 3 give 5.
    if (!external || counted.contains(external)) continue;
    counted.insert(external);
    count += external->splineFit.getNumLocalFitEntities();
  }
  return count;
}

entity_spline_fit* model_spline_fit::createEntitySplineFit(const entity* e) {
  persistent_entity* const handle = m_owner->persistent.createPersistent(e);
  if (entity_spline_fit* const known = getEntitySplineFit(handle)) return known;
  // Reviving the withheld record, rather than making another, keeps what it knows of its last fit.
  kr::Reference<entity_spline_fit> record = m_withheld.find(handle);
  // A request outside a run ends the withholding, and so does a run that meets a shape unknown at
  // clear(). A run over known shapes leaves it in force.
  if (!m_isRunning || (m_isEachKnown && !record)) m_isWithheld = false;
  if (!record) record = new entity_spline_fit(handle);
  m_withheld.erase(handle);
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

// Withheld records are not in m_records and so stay out of the file.
void model_spline_fit::writeTPF(tpf_write_interface& writer) const {
  for (const auto& entry : m_records) entry.record->writeTPF(writer, true);
}

void model_spline_fit::writeDataToTPF(tpf_write_interface& writer) const {
  ioWriteContext& context = writer.context();
  const sub_packet group(writer);
  context.startChunk();
  context.writeBool(m_options.allowRational);
  context.writeBool(m_options.allowPeriodic);
  writer.writePassing(m_hasBeenCreated);
  context.startChunk();
  context.writeBool(m_options.shrinkSurface);
  context.startChunk();
  context.writeBool(m_options.useTovraFitter);
}

bool model_spline_fit::readDataFromTPF(tpf_read_interface& reader) {
  ioReadContext& context = reader.context();
  const sub_packet group(reader);
  // An absent chunk leaves its options as they are. A further option therefore belongs in a new
  // chunk at the end, here and in writeDataToTPF().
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
