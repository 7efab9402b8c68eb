#pragma once

#include "kr/vector.h"
#include "modelbase/entity/bounding_box.h"
#include "modelbase/fit/spline_fit_data.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/tpf/unloadable_entity.h"

namespace krModelDefn {

bounding_box boxOfShell(const nq_shell* shell);  // unbounded without faces

// The NURBS approximation of one entity. Its geometry can be unloaded; kind, tolerance, box and
// number of faces stay known meanwhile.
class entity_spline_fit : public unloadable_entity {
 public:
  using ShellHandle = spline_fit_data::ShellHandle;

  explicit entity_spline_fit(persistent_entity* fitted) { setEntity(fitted); }

  // For the builder. Each takes over the geometry, in place of the fit that was there. Details and
  // stitched shells that were made of that one go with it.
  void update(double tolerance, krNQ::nqCompactSpline* spline);
  void update(double tolerance, krNQ::nqCompactSurface* surface, bool orientation);
  void update(double tolerance, krNQ::nqCompactSurface* surface, nq_face* faces, bool orientation);
  void update(double tolerance, ShellHandle shell, const kr::vector<int>& faceMapping,
              bool shellFitValid, bool orientation);
  void clear();
  // The same, but the next fit still tells whether meshes that were made of this one are current.
  void withhold();

  persistent_entity* getEntity() { return m_entity.get(); }
  const persistent_entity* getEntity() const { return m_entity.get(); }
  bool isModified() const { return m_modified; }  // the entity has changed since the fit

  bool isSpline() const { return m_facts.isSpline; }
  bool isSurface() const { return m_facts.isSurface; }
  bool isShell() const { return m_facts.isShell; }
  bool isKanvasTrimmedSurface() const { return isSurface() && isShell(); }

  // Null while unloaded, and where a damaged file lacks what the kind promises.
  krNQ::nqCompactSpline* getSpline() const { return m_data ? m_data->getSpline() : nullptr; }
  krNQ::nqCompactSurface* getSurface() const { return m_data ? m_data->getSurface() : nullptr; }
  ShellHandle getShell() const { return m_data ? m_data->getShell() : nullptr; }

  double getFitTolerance() const { return m_facts.tolerance; }        // -1 without a fit
  const bounding_box& getBoundingBox() const { return m_facts.box; }  // in the entity's own space
  int getNumFaces() const { return m_facts.numFaces; }
  bool getOrientation() const { return m_facts.orientation; }  // false: against the entity's
  bool getShellFitValid() const { return m_facts.shellFitValid; }
  // For each face of the shell the entity's face. Files don't keep it.
  void getFaceMapping(kr::vector<int>& mapping) const { mapping = m_facts.faceMapping; }

  bool isDataPresent() const override { return bool(m_data); }
  kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) override;
  void fastDestruction();

  bool dump(dump_file& out, int level, const char* name) const override;
  void writeDataToTPF(tpf_write_interface& writer) const override;
  bool readDataFromTPF(tpf_read_interface& reader) override;
  static void readTPF(tpf_read_interface& reader);

 protected:
  void throwAwayData() override;

 private:
  friend class entity_spline_fit_tpf_delegate;

  struct Facts {
    bounding_box box;
    kr::vector<int> faceMapping = {};
    double tolerance = -1;
    int numFaces = 1;
    bool shellFitValid = true;
    bool isSpline = false, isSurface = false, isShell = false;
    bool orientation = true;
  };

  void setEntity(persistent_entity* fitted);
  void setFit(Facts facts, spline_fit_data* data);
  void updateIsModified(value_modification& change);
  void loadedSplineFitData(spline_fit_data* data) { m_data = data; }

  kr::Reference<persistent_entity> m_entity;
  kr::Reference<spline_fit_data> m_data;
  Facts m_facts;
  bool m_modified = false;
  double m_withheldTolerance = -1;  // of the fit that was here; -1 for none
};

class entity_spline_fit_tpf_delegate
    : public tpf_owned_delegate<entity_spline_fit, spline_fit_data_tpf_delegate> {
 public:
  entity_spline_fit_tpf_delegate(tpf* file, entity_spline_fit* owner)
      : tpf_owned_delegate(file, owner) {}

  bool load() override;
  bool unload() override;

  bool dump(dump_file& out, int level, const char* name) const override;
  static void readTPF(tpf_read_interface& reader);

 private:
  explicit entity_spline_fit_tpf_delegate(tpf_read_interface& reader)
      : tpf_owned_delegate(reader) {}
};

}  // namespace krModelDefn
