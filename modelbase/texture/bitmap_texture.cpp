/*
 * Stores lists of images for the entities they belong to and lets them leave memory while they
 * aren't needed. A record holds one bitmap_texture, which in turn refers to a list of images. On
 * unloading, the delegate writes the texture to a partition and the record then drops it; on
 * loading, the delegate reads it back and hands it to the record. In a file, the list and its
 * images are written ahead of the texture that refers to them. The record also listens to its
 * entity and remembers that it has changed.
 */
#include "modelbase/texture/bitmap_texture.h"

#include "image/ImagePackets.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/model/model.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/unloadable_data.h"

namespace krModelDefn {

// ---- bitmap_texture_data

krImage::Image* bitmap_texture_data::imageAt(int i) const {
  return i >= 0 && i < m_images.size() ? m_images[i].get() : nullptr;
}

void bitmap_texture_data::pushBitmap(krImage::Image* image) {
  // The list holds no nulls, so a caller may walk it until getBitmap returns null.
  if (!image) return;
  m_images.append(image);
  sendChange(value_changed);
}

void bitmap_texture_data::clearBitmaps() {
  m_images.clear();
  sendChange(value_changed);
}

void writeToPacketFile(tpf_write_interface& out, const bitmap_texture* texture) {
  ioWriteContext& context = out.context();
  const bitmap_texture_data* data = texture ? texture->getBitmapData() : nullptr;
  // A list shared by several textures is written just once. The cast gives this test and
  // startPacket the same entity pointer to go by.
  if (!data || context.isReferenceDefined(static_cast<const entity*>(data))) return;
  context.startPacket(kBitmapDataPacketType, static_cast<const entity*>(data));
  context.writeInt(data->getNumBitmaps());
  for (int i = 0; i < data->getNumBitmaps(); ++i) {
    const krImage::Image* image = data->getBitmap(i);
    // An image already known to the file is only referenced: a new list of A, B, A writes two
    // images and three references.
    if (!context.isReferenceDefined(image)) krImage::packetFile::writeImage(context, image);
    if (!context.isReferenceDefined(image)) context.invalidPacket();  // too large for the format
    context.writeReference(image, false);
  }
  context.endPacket();
}

void bitmap_texture_data::readTPF(tpf_read_interface& in) {
  const kr::Reference data(new bitmap_texture_data);
  // The list is filled before it is defined in the file. A count of zero gives an empty list,
  // which is not the same as a texture without a list.
  for (int left = in.readCount(); left > 0; --left) data->pushBitmap(in.readImageReference());
  in.defineEntity(data.get());
}

// ---- bitmap_texture

bool bitmap_texture::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  const int count = m_data ? m_data->getNumBitmaps() : 0;
  file.printf("%s  number of Bitmaps = %d\n", file.spaces(level + 1), count);
  for (int i = 0; i < count; ++i)
    file.printf("%s  bitmap[%d] = 0x%p\n", file.spaces(level + 1), i, m_data->getBitmap(i));
  return true;
}

void bitmap_texture::writeDataToTPF(tpf_write_interface& out) const {
  // Must come first: the group below only refers to the list, whose own packet is written here
  // unless it already was.
  writeToPacketFile(out, this);
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.writeReference(m_data.get());
}

bool bitmap_texture::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  m_data.set(*this, in.readReference<bitmap_texture_data>());
  return true;
}

void bitmap_texture::readTPF(tpf_read_interface& in) {
  const kr::Reference texture(new bitmap_texture);
  texture->readDataFromTPF(in);
  // A texture in a partition goes to the unload object as that partition's content; any other
  // becomes an entity defined in the file.
  if (in.isBitmapTextureDataPartition())
    in.getTPF()->getUnload().setPartitionEntity(texture);
  else
    in.defineEntity(texture.get());
}

// ---- entity_bitmap_texture

void entity_bitmap_texture::setEntity(persistent_entity* owner) {
  m_entity = owner;
  // The owner is null when readTPF makes a record. The real entity then comes with the data, and
  // listening starts at that point.
  if (owner) listenTo(owner->valueSignal, &entity_bitmap_texture::updateIsModified);
}

void entity_bitmap_texture::updateIsModified(value_modification& change) {
  m_entityModified = true;
  // Passes the entity's message on, so whoever watches the record hears of it too.
  resendMessage(change);
}

void entity_bitmap_texture::setBitmapTexture(const kr::Reference<bitmap_texture>& texture) {
  // The delegate stands for the earlier texture in its partition. If it stayed, a later load could
  // bring that one back over the new one.
  setDelegate(nullptr);
  m_texture.set(*this, texture);
}

void entity_bitmap_texture::fastDestruction() {
  // This extra reference is never given back, so the count can't fall to zero.
  if (m_texture) m_texture->ref();
}

kr::Reference<tpf_delegate> entity_bitmap_texture::createTPFDelegate(tpf* file) {
  return new entity_bitmap_texture_tpf_delegate(file, this);
}

void entity_bitmap_texture::throwAwayData() {
  if (m_texture) m_texture.replace(*this, nullptr);
}

bool entity_bitmap_texture::dump(dump_file& file, int level, const char* role) const {
  if (!unloadable_entity::dump(file, level, role)) return false;
  if (m_entity) m_entity->dump(file, level + 1);
  file.printf("%s  modified = %s\n", file.spaces(level + 1), file.dump_bool(m_entityModified));
  file.dumpPart(m_texture.get(), level + 1);
  if (!m_texture) file.printf("%s  <no data present>\n", file.spaces(level + 1));
  return true;
}

void entity_bitmap_texture::writeDataToTPF(tpf_write_interface& out) const {
  unloadable_entity::writeDataToTPF(out);
  const sub_packet group(out);
  out.context().writeReference(m_entity.get(), false);
  // The lambda looks up m_texture when writeData calls it, so it gives the texture present at that
  // moment and not one fetched too early.
  writeData(out, *this, [this] { return m_texture.get(); });
  out.writePassing(m_entityModified);
}

bool entity_bitmap_texture::readDataFromTPF(tpf_read_interface& in) {
  if (!unloadable_entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  setEntity(in.readReference<persistent_entity>());
  loadedBitmapData(in.readReference<bitmap_texture>());
  // Read after setEntity, so the stored flag overrides one that updateIsModified may have set
  // since listening began.
  m_entityModified = in.context().readBool();
  return true;
}

void entity_bitmap_texture::readTPF(tpf_read_interface& in) {
  entity_bitmap_texture* record = in.defineAndRead(new entity_bitmap_texture(nullptr));
  if (in.getModel()) in.getModel()->texture.newTPFEntityTextureData(record);
}

// ---- entity_bitmap_texture_tpf_delegate

bool entity_bitmap_texture_tpf_delegate::load() {
  const kr::Reference<bitmap_texture> texture = getOwner() ? loadData() : nullptr;
  // Not setBitmapTexture, which would take this delegate away from its owner in the middle of the
  // load.
  if (texture) getOwner()->loadedBitmapData(texture);
  return bool(texture);
}

bool entity_bitmap_texture_tpf_delegate::unload() {
  // The order matters: the owner drops its texture only after the partition has been written. If
  // writing fails, the texture stays in memory.
  if (!getOwner() || !unloadData(getOwner()->getBitmaptextures())) return false;
  getOwner()->throwAway();
  return true;
}

bool entity_bitmap_texture_tpf_delegate::dump(dump_file& file, int level, const char* role) const {
  if (!tpf_delegate::dump(file, level, role)) return false;
  file.printf("%s  delegate for bitmap = 0x%p\n", file.spaces(level + 1), getOwner());
  return true;
}

void entity_bitmap_texture_tpf_delegate::readTPF(tpf_read_interface& in) {
  in.defineAndRead(new entity_bitmap_texture_tpf_delegate(in));
}

}  // namespace krModelDefn
