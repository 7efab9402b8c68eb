/*
 * Keeps the spline, surface or shell fitted to an entity, together with facts such as tolerance
 * and bounding box. The facts outlive the data: throwAwayData() drops only the geometry, which the
 * delegate can bring back through load(), while clear() drops both and the delegate too. A change
 * of the entity marks the fit as modified. Each update() goes through setFit(), which takes that
 * mark away and tells the model if an earlier fit was renewed.
 */
#include "modelbase/fit/entity_spline_fit.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/enclosing_modification.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/unloadable_data.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

namespace {

bounding_box boxBetween(const double (&low)[3], const double (&high)[3]) {
  return {{low[0], low[1], low[2]}, {high[0], high[1], high[2]}};
}

template <class Compact>
bounding_box boxOf(const Compact* geometry) {
  if (!geometry) return {};
  double low[3], high[3];
  geometry->getBoundingBox(low, high);
  return boxBetween(low, high);
}

// The arguments choose the update() of spline_fit_data. The new data is made before setFit() runs,
// hence before the old data is dropped.
template <class... Geometry>
spline_fit_data* newData(Geometry... geometry) {
  auto* const data = new spline_fit_data;
  data->update(geometry...);
  return data;
}

}  // namespace

bounding_box boxOfShell(const nq_shell* shell) {
  const nq_mmbox* const box = nq_box(shell);
  return box ? boxBetween(box->min, box->max) : bounding_box();
}

void entity_spline_fit::setEntity(persistent_entity* fitted) {
  m_entity = fitted;
  if (fitted) listenTo(fitted->valueSignal, &entity_spline_fit::updateIsModified);
}

// An enclosing_modification is just passed on and does not mark the fit. A root of type
// tolerance_changed marks it as modified and does no more; any other change also ends withholding
// in the model and flags the mesh details to end with the fit. Each way out resends the message.
void entity_spline_fit::updateIsModified(value_modification& change) {
  if (dynamic_cast<const enclosing_modification*>(&change)) return resendMessage(change);
  m_modified = true;
  // A host's own mesh, which nobody can make anew, stays until the shape itself changes.
  if (change.getRoot()->getType() == tolerance_changed) return resendMessage(change);
  if (model* const owner = m_entity->getModel()) owner->splineFit.endWithholding();
  entity_lod* const record = m_entity->getEntityLOD();
  mesh_levels* const levels = record ? record->getMeshLevels() : nullptr;
  for (int i = 0; levels && i < levels->getNumDetails(); ++i)
    levels->getDetail(i)->setEndsWithFit();
  resendMessage(change);
}

// Leaves m_modified and m_withheldTolerance alone, as the setFit() that follows a withhold()
// compares both. Without its delegate the fit cannot load the former data again.
void entity_spline_fit::clear() {
  m_data.reset();
  setDelegate(nullptr);
  m_facts = Facts();
  m_facts.shellFitValid = false;
}

void entity_spline_fit::withhold() {
  // The tolerance has to be noted before clear() wipes it. A second call finds no fit and so keeps
  // the first value.
  if (isSpline() || isSurface() || isShell()) m_withheldTolerance = getFitTolerance();
  clear();
}

void entity_spline_fit::setFit(Facts facts, spline_fit_data* data) {
  const double before = std::exchange(m_withheldTolerance, -1);
  // Decided before clear() and before m_modified is reset, as it needs the old state. A fit
  // withheld at 0.1 and set again at 0.1 is not renewed if the entity did not change, but at 0.05
  // it is. A very first fit is not renewed either.
  const bool isRenewed = isSpline() || isSurface() || isShell() ||
                         (before >= 0 && (m_modified || before != facts.tolerance));
  clear();
  m_data = data;
  m_facts = std::move(facts);
  m_modified = false;
  model* const owner = m_entity ? m_entity->getModel() : nullptr;
  // Comes last, so the model finds the new data and facts in place.
  if (isRenewed && owner) owner->splineFit.fitRenewed(*m_entity);
}

void entity_spline_fit::update(double tolerance, nqCompactSpline* spline) {
  setFit({.box = boxOf(spline), .tolerance = tolerance, .shellFitValid = false, .isSpline = true},
         newData(spline));
}

void entity_spline_fit::update(double tolerance, nqCompactSurface* surface, bool orientation) {
  setFit({.box = boxOf(surface),
          .tolerance = tolerance,
          .shellFitValid = false,
          .isSurface = true,
          .orientation = orientation},
         newData(surface));
}

void entity_spline_fit::update(double tolerance, nqCompactSurface* surface, nq_face* faces,
                               bool orientation) {
  setFit({.box = boxOf(surface),
          .tolerance = tolerance,
          .isSurface = true,
          .isShell = true,
          .orientation = orientation},
         newData(surface, faces));
}

// A null shell still sets isShell and the tolerance, but leaves no face mapping and no data.
void entity_spline_fit::update(double tolerance, ShellHandle shell,
                               const kr::vector<int>& faceMapping, bool shellFitValid,
                               bool orientation) {
  setFit({.box = boxOfShell(shell.get()),
          .faceMapping = shell ? faceMapping : kr::vector<int>(),
          .tolerance = tolerance,
          .numFaces = nq_count(shell.get()),
          .shellFitValid = shellFitValid,
          .isShell = true,
          .orientation = orientation},
         shell ? newData(shell) : nullptr);
}

void entity_spline_fit::throwAwayData() {
  if (!m_data) return;
  m_data.reset();
  // Sent after the reset, so listeners find the data gone; if there was none to drop, nothing is
  // sent.
  sendEntityAttributeAssignment(nullptr);
}

kr::Reference<tpf_delegate> entity_spline_fit::createTPFDelegate(tpf* file) {
  return new entity_spline_fit_tpf_delegate(file, this);
}

// Takes a count that is not given back here, so the data is not destroyed along with this object.
void entity_spline_fit::fastDestruction() {
  if (m_data) m_data->ref();
}

bool entity_spline_fit::dump(dump_file& out, int level, const char* name) const {
  if (!unloadable_entity::dump(out, level, name)) return false;
  if (m_entity) m_entity->dump(out, level + 1);
  const char* const indent = out.spaces(level + 1);
  const auto dumpFlag = [&](const char* flag, bool value) {
    out.printf("%s  %s = %s\n", indent, flag, out.dump_bool(value));
  };
  out.printf("%s  fit Tolerance = %f\n", indent, m_facts.tolerance);
  dumpFlag("isSpline", isSpline());
  dumpFlag("isSurface", isSurface());
  dumpFlag("isShell", isShell());
  dumpFlag("orientation", getOrientation());
  if (isShell()) dumpFlag("shellFitValid", getShellFitValid());
  dumpFlag("modified", m_modified);
  if (m_data)
    m_data->dump(out, level + 1, nullptr);
  else
    out.printf("%s  <no data present>\n", indent);
  return true;
}

void entity_spline_fit::writeDataToTPF(tpf_write_interface& writer) const {
  unloadable_entity::writeDataToTPF(writer);
  ioWriteContext& context = writer.context();
  const sub_packet group(writer);
  context.writeReference(m_entity.get(), false);
  writeData(writer, *this, [this] { return m_data.get(); });
  context.writeDouble(m_facts.tolerance);
  for (const bool flag : {getShellFitValid(), isSpline(), isSurface(), isShell()})
    context.writeBool(flag);
  writer.writePassing(m_modified);
  m_facts.box.writeDataToTPF(writer);
  context.writeInt(m_facts.numFaces);
  context.startChunk();
  context.writeBool(m_facts.orientation);
}

bool entity_spline_fit::readDataFromTPF(tpf_read_interface& reader) {
  if (!unloadable_entity::readDataFromTPF(reader)) return false;
  ioReadContext& context = reader.context();
  const sub_packet group(reader);
  // Goes through setEntity() and not by assignment, so that the fit also listens to the entity it
  // was read with.
  setEntity(reader.readReference<persistent_entity>());
  m_data = reader.readReference<spline_fit_data>();
  m_facts.tolerance = context.readDouble();
  // The order is that of the writer, with m_modified as the fifth flag.
  for (bool* const flag : {&m_facts.shellFitValid, &m_facts.isSpline, &m_facts.isSurface,
                           &m_facts.isShell, &m_modified})
    *flag = context.readBool();
  m_facts.box.readDataFromTPF(reader);
  m_facts.numFaces = std::max(context.readInt(), 0);
  // Input without the chunk means true; the bool is read only once the chunk has been entered.
  m_facts.orientation = !enterChunk(reader) || context.readBool();
  return true;
}

void entity_spline_fit::readTPF(tpf_read_interface& reader) {
  entity_spline_fit* const read = reader.defineAndRead(new entity_spline_fit(nullptr));
  // The model is told after reading, when entity and facts are in place.
  if (model* const owner = reader.getModel()) owner->splineFit.newTPFEntitySplineFit(read);
}

// Gives false without an owner or when no data came. The local reference keeps the data alive
// while the owner takes it over.
bool entity_spline_fit_tpf_delegate::load() {
  const kr::Reference<spline_fit_data> data = getOwner() ? loadData() : nullptr;
  if (data) getOwner()->loadedSplineFitData(data.get());
  return bool(data);
}

// The owner is told to throw its data away only once unloadData() has succeeded; otherwise the
// geometry stays in memory.
bool entity_spline_fit_tpf_delegate::unload() {
  if (!getOwner() || !unloadData(getOwner()->m_data.get())) return false;
  getOwner()->throwAway();
  return true;
}

bool entity_spline_fit_tpf_delegate::dump(dump_file& out, int level, const char* name) const {
  if (!tpf_delegate::dump(out, level, name)) return false;
  out.printf("%s  delegate for spline fit = 0x%p\n", out.spaces(level + 1), getOwner());
  return true;
}

void entity_spline_fit_tpf_delegate::readTPF(tpf_read_interface& reader) {
  reader.defineAndRead(new entity_spline_fit_tpf_delegate(reader));
}

}  // namespace krModelDefn
