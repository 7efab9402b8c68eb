#pragma once

#include <span>

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "modelbase/model/hash_by_place.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

// Holds the model's persistent_entity handles, one for each entity that was asked for, until the
// entity dies.
class model_persistent_entity : public model_aspect {
 public:
  model_persistent_entity();
  virtual ~model_persistent_entity();

  persistent_entity* getPersistent(const entity* e) const;  // null for none
  persistent_entity* createPersistent(const entity* e);     // the one it has, or a new one

  // By the number of the handle, or of its entity, in the file written or read last.
  persistent_entity* getPersistentFromPRef(int number) const;
  persistent_entity* getPersistentFromERef(int number) const;
  void resetTPFReferences();

  void dropRecordsOfDead();  // fits, meshes and bitmaps of entities that have died in this model
  void clearOwner();         // of the handles, when the model dies
  void fastDestruction();
  void dump(dump_file& out, int level) const;

  void writeTPF(tpf_write_interface& writer) const;
  static void readTPF(tpf_read_interface& reader);

 private:
  friend class persistent_entity;

  void newEntity(persistent_entity* handle);
  void entityDestroyed(persistent_entity& handle);
  void newTPFReferences(persistent_entity& handle);
  void forgetTPFReferences(persistent_entity& handle);
  static void writeDefinitions(tpf_write_interface& writer,
                               std::span<const kr::Reference<persistent_entity>> handles);

  kr::vector<kr::Reference<persistent_entity>> m_handles;
  kr::unordered_map<const entity*, persistent_entity*, hash_by_place> m_byEntity;
  kr::unordered_map<int, persistent_entity*> m_byPersistentReference, m_byEntityReference;
  kr::unordered_set<persistent_entity*> m_outlived;  // held by others after their entity's death
};

}  // namespace krModelDefn
