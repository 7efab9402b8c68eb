/*
 * Keeps the bounds of faces, prints and traverses them and tells of changes. An oriented_face
 * derives its bounds from its element when they are read, and derives them anew after the element
 * has reported a change. Whether a face agrees with its surface is found by going down through the
 * oriented faces to the one at the bottom.
 */
#include "modeldefn/topology/face.h"

#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/topology/reversal.h"

namespace krModelDefn {

void face_bound::setOrientation(bool orientation) {
  // Silent if the value stays the same, unlike face_surface::setSameSense(), which sends a message
  // at every call.
  if (std::exchange(m_orientation, orientation) != orientation) sendChange(value_changed);
}

bool face_bound::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  file.printf("%s  orientation = %s\n", file.spaces(level + 1), file.dump_bool(m_orientation));
  file.dumpPart(getBoundary(), level + 1, "bound");
  return true;
}

void face_bound::traverse_internal(traversal_base& traversal) { traversal.traverse(getBoundary()); }

face::face(const reference_list<face_bound>& bounds) {
  m_bounds.assign(*this, bounds);
  if (!bounds.isEmpty()) return;
  const label* name = getName();
  krOS::AppOutput::getInstance().channel(1)(
      "Warning: Face[%s] contains zero boundaries.\n",
      name && !name->isEmpty() ? name->asMultibyte() : "(no name)");
}

void face::replaceBoundaries(const reference_list<face_bound>& bounds) {
  m_bounds.assign(*this, bounds);
  sendChange(value_changed);
}

bool face::dump(dump_file& file, int level, const char* name) const {
  if (!topological_representation_item::dump(file, level, name)) return false;
  // Reads the stored list and not getBoundaries(), so a dump derives nothing here: an
  // oriented_face whose bounds were never read shows 0.
  file.printf("%s  number of bounds = %d\n", file.spaces(level + 1), m_bounds.items().size());
  for (const auto& bound : m_bounds.items()) file.dumpPart(bound.get(), level + 1, "face bound");
  return true;
}

void face::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getFaceGeometry());
  // The count is asked for again at each step and the bound is held during its visit, so a visit
  // may change the list.
  for (int i = 0; i < getNumBoundaries(); ++i)
    traversal.traverse(kr::Reference(getBoundary(i)).get());
}

void face_surface::setSameSense(bool sameSense) {
  m_sameSense = sameSense;
  sendChange(value_changed);
}

bool face_surface::dump(dump_file& file, int level, const char* name) const {
  if (!face::dump(file, level, name)) return false;
  file.printf("%s  same_sense = %s\n", file.spaces(level + 1), file.dump_bool(m_sameSense));
  file.dumpPart(getFaceGeometry(), level + 1, "face_geometry");
  return true;
}

bool oriented_face::getOrientation() const {
  return getElementOrientation() == has_surface_sense(*m_element);
}

void oriented_face::setOrientation(bool orientation) {
  m_derived.setOrientation(orientation);
  sendChange(value_changed);
}

void oriented_face::updateFaceBoundaries() const {
  // Built from the element's current bounds, which an oriented element first derives in turn. The
  // cast is needed because this happens within a const read.
  m_derived.update(
      [this](bool keep) { return conditional_reverse(keep, m_element->getBoundaries()); },
      [this](const auto& bounds) { const_cast<oriented_face*>(this)->replaceBoundaries(bounds); });
}

void oriented_face::isModified(value_modification& change) {
  // Invalidated first, so a listener that reads the bounds on this message gets new ones.
  m_derived.invalidate();
  resendMessage(change);
}

bool oriented_face::dump(dump_file& file, int level, const char* name) const {
  if (!face::dump(file, level, name)) return false;
  file.printf("%s  oriented face orientation = %s\n", file.spaces(level + 1),
              file.dump_bool(getElementOrientation()));
  file.dumpPart(getFaceElement(), level + 1, "face element");
  return true;
}

bool has_surface_sense(const face& asked) {
  if (const auto* onSurface = dynamic_cast<const face_surface*>(&asked))
    return onSurface->getSameSense();
  const auto* oriented = dynamic_cast<const oriented_face*>(&asked);
  // getOrientation() calls back here for its element, one level deeper. Two turns cancel out: over
  // a face_surface with true, an inner flag of false gives false, and an outer flag of false on
  // top gives true.
  return !oriented || oriented->getOrientation();
}

}  // namespace krModelDefn
