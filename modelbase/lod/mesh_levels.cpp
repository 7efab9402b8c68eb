/*
 * Keeps the details of an entity ordered by vertex count and caches the box around them. An
 * entity_lod ties such a list to its entity: it listens to the entity's signal and adds or removes
 * details as they join or leave it. Changes travel the other way as well, from a detail through
 * mesh_levels to entity_lod, which tells the model; each step marks its cached box as stale before
 * passing the message on.
 */
#include "modelbase/lod/mesh_levels.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"

namespace krModelDefn {

// The box follows only if the flag says that it is valid, and read() relies on the same rule.
// Writing doesn't compute a stale box.
void cached_box::write(tpf_write_interface& out) const {
  const no_edit all(out);
  out.context().writeBool(stale);
  if (!stale) box.writeDataToTPF(out);
}

void cached_box::read(tpf_read_interface& in) {
  stale = in.context().readBool();
  if (!stale) box.readDataFromTPF(in);
}

// ---- mesh_levels

int mesh_levels::findDetail(const tessellation_settings* settings) const {
  // Null finds nothing, even if a detail was made without settings.
  for (int i = 0; settings && i < getNumDetails(); ++i)
    if (getDetail(i)->getTessellationSettings() == settings) return i;
  return -1;
}

// Goes behind all those with as many vertices or fewer: with 10, 50, 50 and 200 there, a new 50
// gets index 3. It is appended first and then rotated into place, which moves the 200 to index 4.
// An unknown count of -1 comes before the known ones. The place is chosen once; later changes to a
// detail don't sort the list again.
int mesh_levels::addDetail(const kr::Reference<mesh_detail>& detail) {
  if (!detail) return -1;
  const int numVertices = detail->getNumVertices();
  int index = 0;
  while (index < getNumDetails() && getDetail(index)->getNumVertices() <= numVertices) ++index;
  m_details.append(*this, detail, &mesh_levels::isModified);
  std::rotate(m_details.begin() + index, m_details.end() - 1, m_details.end());
  // Before the message, so that a listener asking for the box gets the new one.
  m_bounds.stale = true;
  sendMembership(detail.get(), true);
  return index;
}

void mesh_levels::removeDetail(int i) {
  // Keeps the detail alive for the message after the list has let go of it.
  const kr::Reference<mesh_detail> detail = m_details[i].reference();
  m_details.erase(i);
  m_bounds.stale = true;
  sendMembership(detail.get(), false);
}

const bounding_box& mesh_levels::getBoundingBox() const {
  if (std::exchange(m_bounds.stale, false)) {
    m_bounds.box.setUnbounded();
    // A detail without vertices may have its box at the origin, which would stretch the result to
    // there. A count of -1 is left out too. If no detail counts, the box stays unbounded.
    for (const auto& detail : m_details)
      if (detail->getNumVertices() > 0) m_bounds.box.unite(detail->getBoundingBox());
  }
  return m_bounds.box;
}

void mesh_levels::isModified(value_modification& change) {
  m_bounds.stale = true;
  resendMessage(change);
}

bool mesh_levels::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  file.printf("%s  number of levels = %d\n", file.spaces(level + 1), getNumDetails());
  for (const auto& detail : m_details) file.dumpPart(detail.get(), level + 1);
  return true;
}

void mesh_levels::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeInt(getNumDetails());
  for (const auto& detail : m_details) out.writePart(detail.get());
  m_bounds.write(out);
}

bool mesh_levels::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  // Keeps the order of the file and sends no membership messages, unlike addDetail(). Null
  // references are dropped, so the list can be shorter than the count.
  for (int left = in.readCount(); left > 0; --left)
    if (auto* detail = in.readReference<mesh_detail>())
      m_details.append(*this, detail, &mesh_levels::isModified);
  m_bounds.read(in);
  return true;
}

void mesh_levels::readTPF(tpf_read_interface& in) { in.defineAndRead(new mesh_levels); }

// ---- entity_lod

mesh_levels* entity_lod::createMeshLevels() {
  if (!m_levels) m_levels.set(*this, new mesh_levels, &entity_lod::isModified);
  return m_levels.get();
}

void entity_lod::followEntity() { listenTo(m_entity->valueSignal, &entity_lod::entityModified); }

// Looks at the root of the change, as it may arrive wrapped in others, and ignores whatever isn't
// about a mesh_detail. The position is checked first, so hearing twice of the same addition or
// removal does no harm.
void entity_lod::entityModified(value_modification& change) {
  const auto* const membership = dynamic_cast<const membership_modification*>(change.getRoot());
  const auto* const detail =
      membership ? dynamic_cast<const mesh_detail*>(membership->getItem()) : nullptr;
  if (!detail) return;
  mesh_levels& levels = *createMeshLevels();
  const int position = levels.findDetail(detail);
  if (membership->isAdd() && position < 0) levels.addDetail(const_cast<mesh_detail*>(detail));
  if (membership->isRemove() && position >= 0) levels.removeDetail(position);
}

const bounding_box& entity_lod::getBoundingBox() const {
  // Without levels the box is a default one; creating them here would change the record just by
  // asking.
  if (std::exchange(m_bounds.stale, false))
    m_bounds.box = m_levels ? m_levels->getBoundingBox() : bounding_box();
  return m_bounds.box;
}

void entity_lod::isModified(value_modification& change) {
  m_bounds.stale = true;
  // The record may have no entity, or the entity no model; then only the record's own listeners
  // hear of the change.
  if (model* const owner = m_entity ? m_entity->getModel() : nullptr)
    owner->lod.noteChange(*m_entity, value_modification(this, change, value_changed));
  resendMessage(change);
}

bool entity_lod::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  if (m_entity) m_entity->dump(file, level + 1);
  getBoundingBox().dump(file, level + 1, "bounding box");
  file.dumpPart(m_levels.get(), level + 1);
  return true;
}

void entity_lod::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeReference(m_entity.get(), false);
  out.writePart(m_levels.get());
  m_bounds.write(out);
}

bool entity_lod::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_entity = in.readReference<persistent_entity>();
  // Connects isModified just as createMeshLevels() does, so that levels from a file report their
  // changes too.
  m_levels.set(*this, in.readReference<mesh_levels>(), &entity_lod::isModified);
  m_bounds.read(in);
  return true;
}

void entity_lod::readTPF(tpf_read_interface& in) {
  // The entity is null only until the data has been read; the model gets the record after that,
  // when it can tell which entity it belongs to.
  entity_lod* record = in.defineAndRead(new entity_lod(nullptr));
  if (in.getModel()) in.getModel()->lod.newTPFEntityLod(record);
}

}  // namespace krModelDefn
