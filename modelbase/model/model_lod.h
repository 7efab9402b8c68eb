#pragma once

#include "krOS/Uuid.h"
#include "modelbase/model/model_aspect.h"
#include "modelbase/model/record_table.h"

namespace krModelDefn {

class entity_lod;
class mesh_detail;
class tessellation_settings;
class value_modification;

// The levels of detail of the model's entities: one record for each that has some.
class model_lod : public model_aspect {
 public:
  using Records = record_table<const persistent_entity*, entity_lod>;

  model_lod();
  ~model_lod();

  int getNumLODEntities() const { return m_records.size(); }
  const Records& getRecords() const { return m_records; }
  kr::vector<mesh_detail*> getAllDetails() const;
  entity_lod* getEntityLOD(const persistent_entity* handle) const { return m_records.find(handle); }
  entity_lod* createEntityLOD(const persistent_entity* handle);  // unless there is one
  void newTPFEntityLod(entity_lod* record);                      // one without an entity is dropped

  // Tessellates the stitched shells and the fits of all curves, surfaces and shells of the scene
  // graph, visible or not, that have no detail with these settings; after a change of the settings
  // all of them. Those in a disabled choice of a switch get theirs by the next call after it is
  // enabled. Loaded external models do the same with their settings of that name, which become
  // equal to these. False without settings or graph, and when a fit of this model fails.
  bool createLevel(tessellation_settings* settings);

  // Removes the details made with these settings, and records that are then empty. Returns the
  // number of details. Those of entities without a fit, which can't be made anew, may stay.
  int deleteLevel(const tessellation_settings* settings, bool onlyOfFits = false);
  // All that the entity has, or only those that end with its fit. The model remembers these.
  void deleteDetails(const persistent_entity* handle, bool onlyOfFit = false);
  // For saving: makes those anew that ended with a fit and were not made again since.
  void renewDetails();
  bool hasEndedDetails() const;
  bool hasLevel(const tessellation_settings& settings) const;
  void noteRenewed(const tessellation_settings* settings, const persistent_entity* handle);
  // Whether createLevel() would give the entity the same meshes again, unless the host has changed
  // them.
  bool isMadeOfFit(const persistent_entity& handle) const;
  void noteChange(const persistent_entity& handle, const value_modification& change);
  int getLastChange() const { return m_lastChange; }  // of any detail, also of new ones

  void fastDestruction();
  void dump(dump_file& out, int level) const;
  void writeTPF(tpf_write_interface& writer) const;
  void writeHostMeshes(tpf_write_interface& writer) const;
  void readHostMeshes(tpf_read_interface& reader);

 private:
  void erase(const entity_lod& record);

  Records m_records;
  // Whose details ended with their fit and were not made again since, by their settings.
  kr::unordered_map<kr::Reference<const tessellation_settings>,
                    kr::unordered_set<kr::Reference<const persistent_entity>>>
      m_ended;
  int m_lastChange = 0;
  // Stands for all that the host has ever done to meshes where others are made of fits, and for its
  // settings without a level. It is another one after each such edit.
  mutable krOS::Uuid m_hostMeshes;
  mutable bool m_areHostMeshesNew = false;
};

}  // namespace krModelDefn
