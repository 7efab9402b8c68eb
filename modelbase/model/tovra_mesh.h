#pragma once

#include "krGeom/CompactMesh.h"
#include "modelbase/entity/entity.h"

namespace krModelDefn {

class tovra_mesh_modification : public value_modification {
 public:
  tovra_mesh_modification(const entity* origin, const krGeom::EntityModification* change)
      : value_modification(origin, mesh_changed), m_change(change) {}

  const krGeom::EntityModification* getMeshMod() const { return m_change; }

 private:
  const krGeom::EntityModification* m_change;
};

// A mesh as an entity of a model: it is saved with it, and its changes are passed on.
class tovra_mesh : public entity {
 public:
  explicit tovra_mesh(krGeom::CompactMesh* mesh) { setMesh(mesh); }

  // Never null: one that a file lacks is read as an empty mesh.
  krGeom::CompactMesh* getMesh() { return m_mesh.get(); }
  const krGeom::CompactMesh* getMesh() const { return m_mesh.get(); }

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

 protected:
  explicit tovra_mesh(tpf_read_interface&) {}

 private:
  void setMesh(krGeom::CompactMesh* mesh);
  void meshModified(krGeom::EntityModification& change);

  kr::Reference<krGeom::CompactMesh> m_mesh;
};

}  // namespace krModelDefn
