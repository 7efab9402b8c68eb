#pragma once

#include "modelbase/lod/mesh_data.h"
#include "modelbase/lod/tessellation_settings.h"
#include "modelbase/tpf/unloadable_entity.h"

namespace krModelDefn {

class mesh_detail_tpf_delegate;

// One level of detail: the meshes made with one tessellation_settings. They can be unloaded; their
// counts and box stay known.
class mesh_detail : public unloadable_entity {
 public:
  mesh_detail(const kr::Reference<mesh_data>& data,
              const kr::Reference<tessellation_settings>& settings);  // which may be null
  explicit mesh_detail(mesh_detail_tpf_delegate* delegate);           // unloaded

  // These never load. Counts are -1, and the box is unbounded, when the data is gone for good.
  int getNumMeshes() const { return retained().numMeshes; }
  int getNumVertices() const { return retained().numVertices; }
  int getNumTriangles() const { return retained().numTriangles; }
  const bounding_box& getBoundingBox() const { return retained().box; }
  bool hasCurveData() const { return retained().hasCurves; }
  bool hasSurfaceData() const { return retained().hasSurfaces; }

  // Null while unloaded; see load().
  const mesh_data* getMeshData() const { return m_data.get(); }
  mesh_data* getMeshData() { return m_data.get(); }
  const tessellation_settings* getTessellationSettings() const { return m_settings.get(); }

  // Whether it shows what the entity's fit shows, or an earlier shape: a new fit ends it. Others
  // are the host's own meshes of the present shape. Not saved, as a file's model gets no new fits.
  bool endsWithFit() const { return m_endsWithFit; }
  void setEndsWithFit() { m_endsWithFit = true; }

  kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) override;
  bool isDataPresent() const override { return bool(m_data); }
  void throwAwayData() override;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  friend mesh_detail_tpf_delegate;

  struct Retained : mesh_data::Totals {
    int numMeshes = -1;
  };

  const Retained& retained() const;
  void loadedMeshData(const kr::Reference<mesh_data>& data);

  part<mesh_data, forwarding::values> m_data;
  kr::Reference<tessellation_settings> m_settings;
  bool m_endsWithFit = false;
  mutable Retained m_retained;
};

class mesh_detail_tpf_delegate : public tpf_owned_delegate<mesh_detail> {
 public:
  mesh_detail_tpf_delegate(tpf* file, mesh_detail* owner) : tpf_owned_delegate(file, owner) {}

  bool load() override;
  bool unload() override;

  bool dump(dump_file& file, int level, const char* role) const override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit mesh_detail_tpf_delegate(tpf_read_interface& in) : tpf_owned_delegate(in) {}
};

}  // namespace krModelDefn
