#include <gtest/gtest.h>

#include "support/environment/DynamicTextures.h"

namespace krSupport {
namespace {

struct Player : DynamicTextureCreator {
  explicit Player(bool& deleted) : deleted(deleted) {}
  ~Player() override { deleted = true; }
  bool load() override { return true; }
  bool start() override { return true; }
  bool show(bool on) override { return on; }
  VoidPointer texture() override { return this; }
  int width() override { return 4; }
  int height() override { return 3; }

  bool& deleted;
};

TEST(DynamicTextureCreators, DeletesACreatorOnlyWhenToldTo) {
  DynamicTextureCreators& creators = DynamicTextureCreators::instance();
  bool deleted = false;
  auto* player = new Player(deleted);
  for (const bool andDelete : {false, true}) {
    EXPECT_TRUE(creators.addCreator(u"movie", player));
    EXPECT_FALSE(creators.addCreator(u"movie", nullptr));
    EXPECT_EQ(creators.height(u"movie"), 3);
    EXPECT_TRUE(creators.removeCreator(u"movie", andDelete));
    EXPECT_EQ(deleted, andDelete);
    EXPECT_EQ(creators.height(u"movie"), -1);
    EXPECT_FALSE(creators.show(u"movie", true));
  }
  DynamicTextureCreators::destruct();
}

}  // namespace
}  // namespace krSupport
