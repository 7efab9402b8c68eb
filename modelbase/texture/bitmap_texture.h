#pragma once

#include "image/Image.h"
#include "modelbase/entity/part.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/tpf/unloadable_entity.h"

// Pictures that belong to one entity of a model, such as its baked occlusion. Viewers don't look
// for them: the host writes that into a file again, names it in the LodGroup's draw property
// "occlusionTexture", with "occlusionSource" = "texture", and sets the bake's texture transforms.
namespace krModelDefn {

// A list of images. Changes of the list are announced; changes of pixels can't be, so set the
// data on its texture again after making any, or unloading may drop them.
class bitmap_texture_data : public entity {
 public:
  int getNumBitmaps() const { return m_images.size(); }
  const krImage::Image* getBitmap(int i) const { return imageAt(i); }  // null outside the list
  krImage::Image* getBitmap(int i) { return imageAt(i); }
  void pushBitmap(krImage::Image* image);  // held by reference; null is ignored
  void clearBitmaps();

  static void readTPF(tpf_read_interface& in);

 private:
  krImage::Image* imageAt(int i) const;

  kr::vector<kr::Reference<krImage::Image>> m_images;
};

inline constexpr char kBitmapDataPacketType[] = "kr.components.tovra.bitmap.data";

// What is unloaded and loaded in one piece.
class bitmap_texture : public entity {
 public:
  const bitmap_texture_data* getBitmapData() const { return m_data.get(); }  // may be null
  bitmap_texture_data* getBitmapData() { return m_data.get(); }
  void setBitmapData(const kr::Reference<bitmap_texture_data>& data) {
    m_data.replace(*this, data);
  }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  part<bitmap_texture_data, forwarding::values> m_data;
};

// The packets of the texture's images and their list.
void writeToPacketFile(tpf_write_interface& out, const bitmap_texture* texture);

// The record that a model keeps for an entity that has a texture. Make one with
// persistent_entity::createEntityTexture.
class entity_bitmap_texture : public unloadable_entity {
 public:
  explicit entity_bitmap_texture(persistent_entity* owner) { setEntity(owner); }

  const persistent_entity* getEntity() const { return m_entity.get(); }
  persistent_entity* getEntity() { return m_entity.get(); }
  bool isModified() const { return m_entityModified; }  // the entity has changed under its texture

  const bitmap_texture* getBitmaptextures() const { return m_texture.get(); }  // null if unloaded
  bitmap_texture* getBitmaptextures() { return m_texture.get(); }
  void setBitmapTexture(const kr::Reference<bitmap_texture>& texture);  // forgets an unloaded one

  void fastDestruction();  // for the end of a process: the texture will never be freed

  kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) override;
  bool isDataPresent() const override { return bool(m_texture); }
  void throwAwayData() override;

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 private:
  friend class entity_bitmap_texture_tpf_delegate;

  void setEntity(persistent_entity* owner);
  void loadedBitmapData(const kr::Reference<bitmap_texture>& texture) {
    m_texture.set(*this, texture);
  }
  void updateIsModified(value_modification& change);

  kr::Reference<persistent_entity> m_entity;
  part<bitmap_texture, forwarding::values> m_texture;
  bool m_entityModified = false;
};

// Base of the delegates that keep a bitmap_texture in a partition.
class bitmap_texture_tpf_delegate : public tpf_delegate {
 public:
  bool unloadData(bitmap_texture* texture) {
    return writePartition(tpfBitmapTexturePartition, texture);
  }
  kr::Reference<bitmap_texture> loadData() {
    return readPartition<bitmap_texture>(tpfBitmapTexturePartition);
  }

 protected:
  explicit bitmap_texture_tpf_delegate(tpf* file) : tpf_delegate(file) {}
  explicit bitmap_texture_tpf_delegate(tpf_read_interface& in) : tpf_delegate(in) {}
};

class entity_bitmap_texture_tpf_delegate
    : public tpf_owned_delegate<entity_bitmap_texture, bitmap_texture_tpf_delegate> {
 public:
  entity_bitmap_texture_tpf_delegate(tpf* file, entity_bitmap_texture* owner)
      : tpf_owned_delegate(file, owner) {}

  bool load() override;
  bool unload() override;

  bool dump(dump_file& file, int level, const char* role) const override;
  static void readTPF(tpf_read_interface& in);

 protected:
  explicit entity_bitmap_texture_tpf_delegate(tpf_read_interface& in) : tpf_owned_delegate(in) {}
};

}  // namespace krModelDefn
