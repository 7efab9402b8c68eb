#pragma once

#include "modelbase/lod/mesh_detail.h"
#include "modeldefn/items/replica.h"

namespace krModelDefn {

// A shape that is given as meshes: its levels of detail in the order in which they came, none null.
class geometric_mesh : public geometric_representation_item {
 public:
  explicit geometric_mesh(const kr::Reference<mesh_detail>& detail) {
    m_details.append(*this, detail);
  }

  int getNumMeshDetails() const { return getMeshDetails().size(); }
  mesh_detail* getMeshDetail(int i) const { return getMeshDetails()[i].get(); }
  // Finds a detail by identity; -1 for none.
  int findMeshDetail(const mesh_detail* detail) const { return getMeshDetails().find(detail); }
  int findMeshDetail(const tessellation_settings* settings) const;
  virtual int addMeshDetail(const kr::Reference<mesh_detail>& detail);  // its index, or -1
  virtual void removeMeshDetail(int i);

  // The mesh's place in a scheme of the host's; the numbers are only kept.
  void getLODIndices(int& lod, int& shape, int& numLODs, int& numShapes) const {
    lod = m_lod, shape = m_shape, numLODs = m_numLODs, numShapes = m_numShapes;
  }
  void setLODIndices(int lod, int shape, int numLODs, int numShapes) {
    m_lod = lod, m_shape = shape, m_numLODs = numLODs, m_numShapes = numShapes;
  }

  // The matrix from the space of the meshes to this item's; only replicas have one.
  virtual const transformation_matrix* getTransformationMatrix() const { return nullptr; }

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 protected:
  using Details = part_list<mesh_detail, forwarding::values>;

  geometric_mesh() = default;

 private:
  friend class geometric_mesh_replica;

  virtual const Details& getMeshDetails() const { return m_details; }

  Details m_details;
  int m_lod = -1, m_shape = -1, m_numLODs = 0, m_numShapes = 0;
};

// Shows its parent's levels, which can't be changed through it.
class geometric_mesh_replica : public replica<geometric_mesh> {
 public:
  geometric_mesh_replica(const kr::Reference<geometric_mesh>& parent,
                         const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  geometric_mesh* getParentGeometricMesh() const { return getParent(); }
  bool replaceParentGeometricMesh(const kr::Reference<geometric_mesh>& parent) {
    return replaceParent(parent);
  }

  int addMeshDetail(const kr::Reference<mesh_detail>&) override { return -1; }
  void removeMeshDetail(int) override {}
  const transformation_matrix* getTransformationMatrix() const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  const Details& getMeshDetails() const override { return getParent()->getMeshDetails(); }

  mutable transformation_matrix m_product;  // with the matrices of the replicas below
};

inline bool acyclic_geometric_mesh_replica(const geometric_mesh_replica* child,
                                           const geometric_mesh* parent) {
  return child->mayHaveParent(parent);
}

}  // namespace krModelDefn
