#pragma once

#include "krLinear/Matrix.h"
#include "modelbase/entity/entity.h"

namespace krModelDefn {

class entity_spline_fit;
class persistent_entity;

// Base of the results of stitching, which no file keeps.
template <class Entity>
class unsaved : public Entity {
 public:
  void writeTPF(tpf_write_interface&, bool) const override {}
  void writeDataToTPF(tpf_write_interface&) const override {}
  bool readDataFromTPF(tpf_read_interface&) override { return true; }
};

// A member of a stitch partition: an entity and where the scene graph shows it. It passes the
// entity's changes on. Entity and fit are borrowed; the model drops its results before its fits.
class stitch_entity : public unsaved<entity> {
 public:
  stitch_entity(persistent_entity* source, const krLinear::AffineMatrix& placement,
                bool orientation);

  persistent_entity* getEntity() { return m_entity; }
  const persistent_entity* getEntity() const { return m_entity; }
  const krLinear::AffineMatrix& getPlacement() const { return m_placement; }
  bool getOrientation() const { return m_orientation; }  // of the fit
  // Mirroring turns a surface's normal to the other side of the body. Such a member is turned over
  // while it is stitched, or it would seem to disagree with its neighbours.
  bool isMirrored() const { return m_placement.det3x3() < 0; }

  int getNumFaces() const { return m_numFaces; }  // that it gave to its partition
  void setNumFaces(int count) { m_numFaces = count; }

  void load();    // the fit's geometry
  void unload();  // if `load` had to fetch it

  bool dump(dump_file& out, int level, const char* name) const override;

 private:
  krLinear::AffineMatrix m_placement;
  persistent_entity* m_entity;
  entity_spline_fit* m_fit = nullptr;
  int m_numFaces = 0;
  bool m_fitWasLoaded = true;
  bool m_orientation;
};

}  // namespace krModelDefn
