#pragma once

#include "krNQ/NQShared.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "modelbase/entity/entity.h"
#include "modelbase/tpf/tpf_delegate.h"

namespace krModelDefn {

// The NURBS geometry of one fit: a curve, a surface, a surface with its trimmed face, or a shell.
class spline_fit_data : public entity {
 public:
  using ShellHandle = krNQ::NQSharedHandle<nq_shell>;

  // Each takes over what it is given, in place of all that was there.
  void update(krNQ::nqCompactSpline* spline);
  void update(krNQ::nqCompactSurface* surface);
  // The ring of faces becomes a shell, and each of them gets a copy of the surface.
  void update(krNQ::nqCompactSurface* surface, nq_face* faces);
  void update(ShellHandle shell);
  void clear();

  krNQ::nqCompactSpline* getSpline() const { return m_spline.get(); }
  krNQ::nqCompactSurface* getSurface() const { return m_surface.get(); }
  ShellHandle getShell() const { return m_shell; }

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

 private:
  kr::Reference<krNQ::nqCompactSpline> m_spline;
  kr::Reference<krNQ::nqCompactSurface> m_surface;
  ShellHandle m_shell;
};

class spline_fit_data_tpf_delegate : public tpf_delegate {
 protected:
  using tpf_delegate::tpf_delegate;

  bool unloadData(spline_fit_data* data) { return writePartition(tpfSplineFitPartition, data); }
  kr::Reference<spline_fit_data> loadData() const {
    return readPartition<spline_fit_data>(tpfSplineFitPartition);
  }
};

}  // namespace krModelDefn
