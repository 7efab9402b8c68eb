#pragma once

#include "kr/ReferenceCount.h"
#include "krOS/Uuid.h"
#include "krRTB/Signal.h"

namespace krModelDefn {

class appearance_modification;
class dump_file;
class entity;
class entity_bitmap_texture;
class entity_lod;
class entity_spline_fit;
class model;
class tpf_read_interface;
class tpf_write_interface;
class value_modification;

// A model's lasting handle on an entity: it stays the same across files, and the model keeps the
// entity's meshes, fit and bitmaps under it. It passes the entity's changes on as they are.
// model_persistent_entity makes the handles. One may outlive both its entity and its model.
class persistent_entity : public kr::ReferenceCount {
 public:
  ~persistent_entity() override;
  persistent_entity(const persistent_entity&) = delete;
  persistent_entity& operator=(const persistent_entity&) = delete;

  // Null after the entity's death, and when it was read from a file that lacks the entity.
  entity* getEntity() { return m_entity; }
  const entity* getEntity() const { return m_entity; }
  model* getModel() { return m_model; }
  const model* getModel() const { return m_model; }

  // The numbers of handle and entity in the file written or read last; 0 for none.
  int getPersistentReference() const { return m_persistentReference; }
  int getEntityReference() const { return m_entityReference; }
  int getVersion() const { return m_version; }  // rises with the first edit after each saving
  void noteEdit();                              // one of which the entity sends no change

  bool validUUID() const { return m_uuid.valid(); }
  const krOS::Uuid& getUUID() const;                     // made when first asked for
  bool setUUID(const unsigned int* words, int version);  // false when it has one

  // All are null without a model.
  entity_lod* getEntityLOD() const;
  entity_lod* createEntityLOD();
  entity_spline_fit* getEntitySplineFit() const;
  entity_bitmap_texture* getEntityTexture() const;
  entity_bitmap_texture* createEntityTexture();

  void dump(dump_file& out, int level) const;

  // Makes sure that the file can refer to the handle. One of another model is written as its UUID,
  // and the file can then only be read while that model is loaded.
  void writeTPF(tpf_write_interface& writer) const;
  static void readTPF(tpf_read_interface& reader);

  mutable krRTB::SignalArg<persistent_entity*> destroySignal;
  mutable krRTB::SignalArg<value_modification&> valueSignal;
  mutable krRTB::SignalArg<appearance_modification&> appearanceSignal;

 protected:
  persistent_entity(model* owner, entity* e);

  void writeDefinitionToTPF(tpf_write_interface& writer) const;
  static kr::Reference<persistent_entity> readDefinitionFromTPF(tpf_read_interface& reader,
                                                                model* owner);
  void writeReferenceToTPF(tpf_write_interface& writer) const;
  static krOS::Uuid readReferenceFromTPF(tpf_read_interface& reader);

 private:
  friend class model_persistent_entity;
  struct Slots;

  void registerUUID() const;
  void resendValue(value_modification& change);
  void resendAppearance(appearance_modification& change);
  void entityDestroyed(entity*);

  krRTB::SignalClient m_client;
  model* m_model;
  entity* m_entity;
  int m_position = -1;  // among the model's handles; -1 after the entity's death
  mutable int m_persistentReference = 0, m_entityReference = 0;
  mutable krOS::Uuid m_uuid;
  int m_version = 0;
  mutable bool m_modified = false;
  bool m_isEntityMissing = false;  // in the file from which the handle was read
};

}  // namespace krModelDefn
