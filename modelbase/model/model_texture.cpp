/*
 * Keeps one bitmap texture record for an entity handle, in a table with the handle as its key.
 * createEntityTexture returns the known record, or adds one and announces that through the model.
 * Records read from a file come in through newTPFEntityTextureData, which sends no message. The
 * other methods pass over the table to tear down, dump or write the records.
 */
#include "modelbase/model/model_texture.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/record_modification.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/texture/bitmap_texture.h"

namespace krModelDefn {

model_texture::model_texture() = default;
model_texture::~model_texture() = default;

entity_bitmap_texture* model_texture::createEntityTexture(const persistent_entity* handle) {
  if (entity_bitmap_texture* const known = getEntityTexture(handle)) return known;
  const kr::Reference<entity_bitmap_texture> record =
      new entity_bitmap_texture(const_cast<persistent_entity*>(handle));
  // In the table before the message goes out, so that whoever hears of the change can already find
  // the record.
  m_records.put(handle, record);
  record_modification change(m_owner);
  m_owner->sendMessage(change);
  return record.get();
}

void model_texture::deleteTexture(const persistent_entity* handle) { m_records.erase(handle); }

void model_texture::newTPFEntityTextureData(entity_bitmap_texture* record) {
  if (record->getEntity()) m_records.put(record->getEntity(), record);
}

void model_texture::fastDestruction() {
  for (const auto& entry : m_records) entry.record->fastDestruction();
}

void model_texture::dump(dump_file& out, int level) const {
  out.printf("%s  number of bitmap texture records = %d\n", out.spaces(level + 1),
             m_records.size());
  for (const auto& [handle, record] : m_records) {
    out.printf("%s  Bitmap texture detail for item 0x%p\n", out.spaces(level + 1), handle);
    record->dump(out, level + 1, nullptr);
  }
}

void model_texture::writeTPF(tpf_write_interface& writer) const {
  for (const auto& entry : m_records) entry.record->writeTPF(writer, true);
}

}  // namespace krModelDefn
