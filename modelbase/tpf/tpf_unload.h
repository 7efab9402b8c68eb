#pragma once

#include <cstdint>

#include "kr/vector.h"
#include "modelbase/entity/entity.h"

namespace krGeom {
class CompactMesh;
}

namespace krModelDefn {

class tpf;
class tovra_mesh;

// Where the readers of a partition of unloaded data leave what they have read. The file empties it
// before and after each such partition.
class tpf_unload {
 public:
  void setOwner(tpf* owner) { m_owner = owner; }

  // Of the file's output; -1 and false without one.
  std::int64_t tell() const;
  bool seek(std::int64_t position);

  void appendMesh(const kr::Reference<tovra_mesh>& mesh);
  int getNumMesh() const { return m_meshes.size(); }
  tovra_mesh* getMesh(int i) const;
  void clearMeshArray() { m_meshes.clear(); }
  krGeom::CompactMesh* getLastCompactMesh() const;  // of the partition being read, or null

  entity* getPartitionEntity() const { return m_partitionEntity.get(); }
  void setPartitionEntity(kr::Reference<entity> read) { m_partitionEntity = std::move(read); }

 private:
  tpf* m_owner = nullptr;
  kr::vector<kr::Reference<entity>> m_meshes;
  kr::Reference<entity> m_partitionEntity;
};

}  // namespace krModelDefn
