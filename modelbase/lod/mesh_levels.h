#pragma once

#include "modelbase/lod/mesh_detail.h"
#include "modelbase/model/persistent_entity.h"

// The tessellations of one entity. A change of any mesh is passed on through its data, its detail,
// the levels and the record, also after reading. Boxes are computed when asked for, so even const
// objects belong to one thread at a time.
namespace krModelDefn {

// A box that is kept until it is declared stale.
struct cached_box {
  void write(tpf_write_interface& out) const;
  void read(tpf_read_interface& in);

  bounding_box box;
  bool stale = true;
};

// The levels of detail, the coarsest first.
class mesh_levels : public entity {
 public:
  int getNumDetails() const { return m_details.size(); }
  const mesh_detail* getDetail(int i) const { return m_details[i].get(); }
  mesh_detail* getDetail(int i) { return m_details[i].get(); }
  // By identity, not by equal values; -1 for none.
  int findDetail(const mesh_detail* detail) const { return m_details.find(detail); }
  int findDetail(const tessellation_settings* settings) const;

  // Goes ahead of the first detail with more vertices. Its index; -1 for null.
  int addDetail(const kr::Reference<mesh_detail>& detail);
  void removeDetail(int i);

  const bounding_box& getBoundingBox() const;  // of all details; unbounded without vertices

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  void isModified(value_modification& change);

  part_list<mesh_detail, forwarding::none> m_details;
  mutable cached_box m_bounds;
};

// The record that a model keeps for an entity that has levels of detail. Make one with
// persistent_entity::createEntityLOD.
class entity_lod : public entity {
 public:
  explicit entity_lod(persistent_entity* owner) : m_entity(owner) {}

  const persistent_entity* getEntity() const { return m_entity.get(); }
  persistent_entity* getEntity() { return m_entity.get(); }
  const mesh_levels* getMeshLevels() const { return m_levels.get(); }  // null until created
  mesh_levels* getMeshLevels() { return m_levels.get(); }
  mesh_levels* createMeshLevels();  // unless there are some
  void followEntity();              // gains and loses details with the entity from now on

  const bounding_box& getBoundingBox() const;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  void isModified(value_modification& change);
  void entityModified(value_modification& change);

  kr::Reference<persistent_entity> m_entity;
  part<mesh_levels, forwarding::none> m_levels;
  mutable cached_box m_bounds;
};

}  // namespace krModelDefn
