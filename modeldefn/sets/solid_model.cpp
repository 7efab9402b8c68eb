/*
 * Lets solids and sheets gain and lose shells, prints them and walks over them. Adding goes
 * through one helper, and an edit that changes a list ends with a message to the entity's
 * listeners. Each dump asks its base class first and prints its own lines only if that answers
 * true. The walk over a solid marks its voids, so that a visitor can tell them from the outer
 * shell.
 */
#include "modeldefn/sets/solid_model.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

namespace {

template <class Shell>
void addOnce(entity& owner, part_list<Shell>& shells, Shell* shell) {
  // A null or repeated shell leaves the list as it was and sends no message.
  if (!shell || shells.find(shell) >= 0) return;
  shells.append(owner, shell);
  owner.sendEntityAttributeAssignment(shell);
}

}  // namespace

void manifold_solid_brep::addVoid(const kr::Reference<oriented_closed_shell>& shell) {
  addOnce(*this, m_voids, shell.get());
}

void manifold_solid_brep::removeVoid(int i) {
  // i must be the index of a void; the -1 of a findVoid that found nothing must not get here.
  m_voids.erase(i);
  sendEntityAttributeAssignment(nullptr);
}

bool manifold_solid_brep::dump(dump_file& file, int level, const char* name) const {
  if (!solid_model::dump(file, level, name)) return false;
  file.dumpPart(m_outer.get(), level + 1, "outer");
  file.printf("%s  number of voids = %d\n", file.spaces(level + 1), getNumVoids());
  for (const auto& shell : m_voids) file.dumpPart(shell.get(), level + 1, "inner");
  return true;
}

void manifold_solid_brep::traverse_container(traversal_base& traversal) {
  traversal.traverse(m_outer.get());
  if (m_voids.isEmpty()) return;
  // The state is changed only after the outer shell is done, and set back after the last void, or
  // the next solid's outer shell would pass for a void.
  traversal.brep.setClosedShellInner();
  for (const auto& shell : m_voids) traversal.traverse(shell.get());
  traversal.brep.setClosedShellOuter();
}

// The list's type is named because deduction would find both connected_face_set and open_shell for
// Shell and fail.
void shell_based_surface_model::addShell(const kr::Reference<open_shell>& shell) {
  addOnce<connected_face_set>(*this, m_shells, shell.get());
}

void shell_based_surface_model::addShell(const kr::Reference<closed_shell>& shell) {
  addOnce<connected_face_set>(*this, m_shells, shell.get());
}

void shell_based_surface_model::removeShell(int i) {
  m_shells.erase(i);
  sendEntityAttributeAssignment(nullptr);
}

bool shell_based_surface_model::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  file.printf("%s  num of shells = %d\n", file.spaces(level + 1), getNumShells());
  for (const auto& shell : m_shells) file.dumpPart(shell.get(), level + 1);
  return true;
}

void shell_based_surface_model::traverse_container(traversal_base& traversal) {
  for (const auto& shell : m_shells) traversal.traverse(shell.get());
}

bool solid_replica::dump(dump_file& file, int level, const char* name) const {
  if (!solid_model::dump(file, level, name)) return false;
  file.dumpPart(getTransformation(), level + 1, "transform");
  file.dumpPart(getParent(), level + 1, "parent solid");
  return true;
}

bool shell_based_surface_model_replica::dump(dump_file& file, int level, const char* name) const {
  // The base here is a sheet, so the count of shells is printed before the transformation.
  if (!shell_based_surface_model::dump(file, level, name)) return false;
  file.dumpPart(getTransformation(), level + 1, "transform");
  file.dumpPart(getParent(), level + 1, "parent sheet");
  return true;
}

}  // namespace krModelDefn
