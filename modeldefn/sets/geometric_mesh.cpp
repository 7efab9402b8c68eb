/*
 * Manages the levels of detail of a mesh and announces their coming and going. A replica keeps no
 * levels of its own: it reads its parent's and adds a transformation, which is combined with those
 * of the replicas below it on request.
 */
#include "modeldefn/sets/geometric_mesh.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

// Compares settings by address and returns the first match. It reads through the virtual list, so
// it also works on a replica.
int geometric_mesh::findMeshDetail(const tessellation_settings* settings) const {
  for (int i = 0; i < getNumMeshDetails(); ++i)
    if (getMeshDetail(i)->getTessellationSettings() == settings) return i;
  return -1;
}

int geometric_mesh::addMeshDetail(const kr::Reference<mesh_detail>& detail) {
  if (!detail) return -1;
  // The size before appending is the new index. Duplicates aren't refused.
  const int index = m_details.size();
  m_details.append(*this, detail);
  sendMembership(detail.get(), true);
  return index;
}

void geometric_mesh::removeMeshDetail(int i) {
  // Keeps the detail alive past the erasure, since the message still names it. The index isn't
  // checked.
  const kr::Reference removed = m_details[i].get();
  m_details.erase(i);
  sendMembership(removed.get(), false);
}

bool geometric_mesh::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  const char* const indent = file.spaces(level + 1);
  file.printf("%s  lod index = %d\n", indent, m_lod);
  file.printf("%s  lod shape index = %d\n", indent, m_shape);
  file.printf("%s  total number of LODs = %d\n", indent, m_numLODs);
  file.printf("%s  total number of LOD Shapes = %d\n", indent, m_numShapes);
  // This is the object's own list, which stays empty in a replica; there the parent is dumped
  // instead.
  file.printf("%s  number of levels = %d\n", indent, m_details.size());
  for (const auto& detail : m_details) file.dumpPart(detail.get(), level + 1);
  return true;
}

void geometric_mesh::traverse_internal(traversal_base& traversal) {
  for (const auto& detail : m_details) traversal.traverse(detail.get());
}

const transformation_matrix* geometric_mesh_replica::getTransformationMatrix() const {
  const transformation_matrix& own = getTransformation()->evalMatrix();
  const transformation_matrix* const inner = getParent()->getTransformationMatrix();
  // The parent is no replica, so nothing needs combining and m_product stays unused.
  if (!inner) return &own;
  // The parent's matrix acts first: a shift by 10 below a doubling takes x = 1 to (1 + 10) * 2 =
  // 22. The product is formed anew at each call, so a pointer from an earlier call sees its matrix
  // overwritten.
  m_product = *inner;
  m_product.postMult(own);
  return &m_product;
}

bool geometric_mesh_replica::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_mesh::dump(file, level, name)) return false;
  file.dumpPart(getTransformation(), level + 1, "transform");
  file.dumpPart(getParent(), level + 1, "parent geometric mesh");
  return true;
}

void geometric_mesh_replica::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getTransformation());
  traversal.traverse(getParent());
}

}  // namespace krModelDefn
