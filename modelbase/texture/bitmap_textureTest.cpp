/*
 * Drives a record through repeated unloading and loading and checks that changes made in between
 * come back from the partition. Each step changes the loaded texture, forces the round trip and
 * reads the pixels anew. The end checks the separate flag for changes of the entity.
 */
#include <gtest/gtest.h>

#include "modelbase/scene/TestScene.h"
#include "modelbase/texture/bitmap_texture.h"

namespace krModelDefn {
namespace {

krImage::Image* newImage(float value) {
  auto* image = new krImage::TypedImage<float>(1, 1);
  *static_cast<float*>(image->data()) = value;
  return image;
}

std::vector<float> pixelsOf(const entity_bitmap_texture& record) {
  std::vector<float> pixels;
  // The texture must be loaded. Its list may be null, which gives no pixels, just as an empty list
  // does.
  const bitmap_texture_data* data = record.getBitmaptextures()->getBitmapData();
  for (int i = 0; data && data->getBitmap(i); ++i)
    pixels.push_back(*static_cast<const float*>(data->getBitmap(i)->data()));
  return pixels;
}

TEST(entity_bitmap_texture, NoChangeIsDroppedByUnloading) {
  TestScene s;
  persistent_entity* shown = s.point()->getEntity();
  entity_bitmap_texture& record = *shown->createEntityTexture();
  s.owner->unload.open();
  const auto afterUnloading = [&] {
    // The && chain fixes the order: unload, see that the texture is gone, load again.
    EXPECT_TRUE(s.owner->unload.unload(&record) && !record.getBitmaptextures() && record.load());
    return pixelsOf(record);
  };
  // A lambda and not a pointer, since loading makes a new list.
  const auto data = [&] { return record.getBitmaptextures()->getBitmapData(); };
  using Pixels = std::vector<float>;

  record.setBitmapTexture(new bitmap_texture);
  EXPECT_EQ(afterUnloading(), Pixels());
  record.getBitmaptextures()->setBitmapData(new bitmap_texture_data);
  EXPECT_EQ(afterUnloading(), Pixels());
  // An empty list must come back as a list, which the equal pixel vectors can't show.
  ASSERT_TRUE(data());
  data()->pushBitmap(newImage(1));
  data()->pushBitmap(newImage(2));
  data()->pushBitmap(data()->getBitmap(0));
  EXPECT_EQ(afterUnloading(), Pixels({1, 2, 1}));
  data()->clearBitmaps();
  // If clearing weren't announced, the partition's old 1, 2, 1 could come back.
  EXPECT_EQ(afterUnloading(), Pixels());

  // Changes of the texture don't count; only a message from the entity sets the flag.
  EXPECT_FALSE(record.isModified());
  value_modification change(shown->getEntity(), value_changed);
  shown->getEntity()->sendMessage(change);
  EXPECT_TRUE(record.isModified());
}

}  // namespace
}  // namespace krModelDefn
