/*
 * Implements what the leaves of the tree do beyond holding their content. Setters store the new
 * value before they send a change, so that listeners who look at the leaf find the new state. A
 * mesh leaf can also turn its meshes over, and puts its matrix on the traversal's stack.
 */
#include "modeldefn/hierarchy/hierarchical_geometry.h"

#include "geometry/mesh/editing/MeshWinding.h"
#include "kr/unordered_map.h"
#include "modelbase/model/tovra_mesh.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/topology/shell.h"

namespace krModelDefn {

void hierarchical_surface::setOrientation(bool orientation) {
  m_orientation = orientation;
  sendChange(value_changed);
}

void hierarchical_surface::dumpValues(dump_file& file, int level) const {
  file.printf("%s  orientation = %s\n", file.spaces(level), file.dump_bool(m_orientation));
}

hierarchical_brep::hierarchical_brep(const kr::Reference<curve_bounded_surface>& held)
    : hierarchical_leaf(held) {}
hierarchical_brep::hierarchical_brep(const kr::Reference<face>& held) : hierarchical_leaf(held) {}
hierarchical_brep::hierarchical_brep(const kr::Reference<open_shell>& held)
    : hierarchical_leaf(held) {}
// The other constructors leave the flag false, and `dumpValues` prints it for a closed shell only.
hierarchical_brep::hierarchical_brep(const kr::Reference<closed_shell>& held, bool outer)
    : hierarchical_leaf(held), m_closedOuter(outer) {}

curve_bounded_surface* hierarchical_brep::getCurveBoundedSurface() const {
  return dynamic_cast<curve_bounded_surface*>(content());
}
face* hierarchical_brep::getFace() const { return dynamic_cast<face*>(content()); }
open_shell* hierarchical_brep::getOpenShell() const { return dynamic_cast<open_shell*>(content()); }
closed_shell* hierarchical_brep::getClosedShell() const {
  return dynamic_cast<closed_shell*>(content());
}

void hierarchical_brep::dumpValues(dump_file& file, int level) const {
  if (getClosedShell())
    file.printf("%s  isOuter = %s\n", file.spaces(level), file.dump_bool(m_closedOuter));
}

void hierarchical_geometric_mesh::flipNormal() {
  kr::unordered_set<const krGeom::CompactMesh*> flipped;  // levels may share meshes
  for (int level = 0; level < getMesh()->getNumMeshDetails(); ++level) {
    mesh_detail* const detail = getMesh()->getMeshDetail(level);
    // A level must be in memory to be turned. One that has no data even after loading is passed
    // over by the test in the loop below.
    if (!detail->isLoaded()) detail->load();
    mesh_data* const data = detail->getMeshData();
    for (int i = 0; data && i < data->getNumMesh(); ++i) {
      krGeom::CompactMesh* const mesh = data->getMesh(i)->getMesh();
      // `insert` reports true only for a mesh not met before. A second reversal would undo the
      // first, so a mesh that two levels share is turned once.
      if (flipped.insert(mesh).second) krGeom::meshReverseWinding(*mesh, true);
    }
  }
}

bool hierarchical_geometric_mesh::traverse_xform(traversal_base& traversal, bool entering) {
  const transformation_matrix* const matrix = getMesh()->getTransformationMatrix();
  // False tells that nothing was pushed. The matrix must not appear or vanish between entering and
  // leaving, or pushes and pops would no longer match.
  if (!matrix) return false;
  if (entering)
    traversal.xform.pushTransform(this, *matrix);
  else
    traversal.xform.popTransform(this);
  return true;
}

kr::Reference<hierarchical_geometric_mesh> createHierarchicalGeomMesh(krGeom::CompactMesh* mesh) {
  if (!mesh) return nullptr;
  // Wraps from the inside out: mesh, data, level of detail, entity, leaf.
  const kr::Reference data = new mesh_data;
  data->appendMesh(new tovra_mesh(mesh));
  return new hierarchical_geometric_mesh(new geometric_mesh(new mesh_detail(data, nullptr)));
}

void hierarchical_shell::replaceShell(const ShellHandle& shell) {
  m_shell = shell;
  sendChange(value_changed);
}

void hierarchical_shell::setOrientation(bool orientation) {
  m_orientation = orientation;
  sendChange(value_changed);
}

void hierarchical_shell::setFaceStyles(const FaceStyles& styles) {
  m_faceStyles = styles;
  // Styles alter the look and not the shape, hence another kind of change than the setters above
  // send.
  sendChange(appearance_changed);
}

void hierarchical_shell::setFaceStyles(const kr::vector<const surface_side_style*>& styles) {
  FaceStyles held;
  // The list holds references to non-const styles, so const is cast away. Null entries are kept,
  // as each style belongs to the face at its index.
  for (const surface_side_style* style : styles)
    held.append(const_cast<surface_side_style*>(style));
  setFaceStyles(held);
}

bool hierarchical_shell::dump(dump_file& file, int level, const char* name) const {
  if (!hierarchical_geometry::dump(file, level, name)) return false;
  file.printf("%s  NQ_SHELL = 0x%p\n", file.spaces(level + 1), m_shell.get());
  file.printf("%s  orientation = %s\n", file.spaces(level + 1), file.dump_bool(m_orientation));
  return true;
}

}  // namespace krModelDefn
