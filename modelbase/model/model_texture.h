#pragma once

#include "modelbase/model/model_aspect.h"
#include "modelbase/model/record_table.h"

namespace krModelDefn {

class entity_bitmap_texture;

// The bitmap textures of the model's entities: one record for each that has some.
class model_texture : public model_aspect {
 public:
  using Records = record_table<const persistent_entity*, entity_bitmap_texture>;

  model_texture();
  ~model_texture();

  int getNumTextureEntities() const { return m_records.size(); }
  const Records& getRecords() const { return m_records; }
  entity_bitmap_texture* getEntityTexture(const persistent_entity* handle) const {
    return m_records.find(handle);
  }
  void newTPFEntityTextureData(entity_bitmap_texture* record);  // one without an entity is dropped
  void deleteTexture(const persistent_entity* handle);

  void fastDestruction();
  void dump(dump_file& out, int level) const;
  void writeTPF(tpf_write_interface& writer) const;

 private:
  friend class persistent_entity;

  entity_bitmap_texture* createEntityTexture(const persistent_entity* handle);

  Records m_records;
};

}  // namespace krModelDefn
