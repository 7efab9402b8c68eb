#pragma once

#include "kr/vector.h"
#include "modelbase/fit/spline_fit_data.h"
#include "modelbase/stitch/stitch_entity.h"
#include "modelbase/tpf/unloadable_entity.h"

namespace krModelDefn {

// Faces that stitching has joined, in the space of the whole model, and the member of the partition
// that each came from. The kernel shell can be unloaded.
class stitch_shell : public unsaved<unloadable_entity> {
 public:
  explicit stitch_shell(nq_shell* shell);  // takes it over

  // Null while unloaded.
  nq_shell* getShell() { return m_data ? m_data->getShell().get() : nullptr; }
  const nq_shell* getShell() const { return m_data ? m_data->getShell().get() : nullptr; }

  int getNumFaces() const { return m_faceEntities.size(); }
  int getEntityIndex(int face) const { return m_faceEntities[face]; }
  void addFaceEntityIndex(const kr::vector<int>& indices) { m_faceEntities = indices; }  // all
  // Takes over a ring of faces, which go last. The shell must be loaded.
  void addFace(nq_face* faces, int entityIndex);

  bool isDataPresent() const override { return bool(m_data); }
  void throwAwayData() override { m_data.reset(); }
  void loadedSplineFitData(spline_fit_data* data) { m_data = data; }
  kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) override;
  void fastDestruction();

  bool dump(dump_file& out, int level, const char* name) const override;

 private:
  friend class stitch_shell_tpf_delegate;

  kr::Reference<spline_fit_data> m_data;
  kr::vector<int> m_faceEntities;
};

class stitch_shell_tpf_delegate
    : public tpf_owned_delegate<stitch_shell, spline_fit_data_tpf_delegate> {
 public:
  stitch_shell_tpf_delegate(tpf* file, stitch_shell* owner) : tpf_owned_delegate(file, owner) {}

  bool load() override;
  bool unload() override;

  bool dump(dump_file& out, int level, const char* name) const override;
};

// Moves a ring of faces to the end of a shell; returns their number.
int appendFaces(nq_shell& shell, nq_face* faces);

}  // namespace krModelDefn
