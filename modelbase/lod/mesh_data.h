#pragma once

#include "modelbase/entity/bounding_box.h"
#include "modelbase/entity/part.h"
#include "modelbase/model/tovra_mesh.h"

namespace krModelDefn {

class mesh_modification : public value_modification {
 public:
  explicit mesh_modification(const entity* origin) : value_modification(origin, mesh_changed) {}
};

// The meshes of one level of detail; of a shell, one for each face.
//
// Totals are computed when asked for, so even a const object belongs to one thread at a time. Of
// several changes in a row only the first is announced, until somebody asks for a total again.
class mesh_data : public entity {
 public:
  int getNumMesh() const { return m_meshes.size(); }
  const tovra_mesh* getMesh(int i) const { return m_meshes[i].get(); }
  tovra_mesh* getMesh(int i) { return m_meshes[i].get(); }
  int findMesh(const tovra_mesh* mesh) const { return m_meshes.find(mesh); }  // -1 for none
  int appendMesh(const kr::Reference<tovra_mesh>& mesh);  // its index; -1 for null
  void removeMesh(int i);

  int getNumVertices() const { return totals().numVertices; }
  int getNumTriangles() const { return totals().numTriangles; }  // -1 for curves from an old file
  const bounding_box& getBoundingBox() const { return totals().box; }  // the origin if no vertices
  bool hasCurveData() const { return totals().hasCurves; }
  bool hasSurfaceData() const { return totals().hasSurfaces; }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  friend class mesh_detail;

  struct Totals {
    bounding_box box;
    int numVertices = -1, numTriangles = -1;
    bool hasCurves = false, hasSurfaces = false;
  };

  const Totals& totals() const;
  Totals computeTotals() const;
  void noteMeshChange();
  void isModified(value_modification& change);
  void readMeshes(tpf_read_interface& in);

  part_list<tovra_mesh, forwarding::none> m_meshes;
  mutable Totals m_totals;
  mutable bool m_stale = true;
};

}  // namespace krModelDefn
