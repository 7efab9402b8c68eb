/*
 * Checks which file names a model's pictures get when they are written to a folder, when an equal
 * file is reused, and that a failed write loses nothing. The table's rows share one model and one
 * folder, so a row can meet the files of those before it.
 */
#include <gtest/gtest.h>

#include "modelbase/model/TestModels.h"

namespace krModelDefn {
namespace {

TEST(file_texture_externalize, ReusesEqualFilesAndOverwritesNone) {
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"a.png"), "another");
  krOS::writeFile(folder.path(u"a_dup01.png"), "picture");
  // The second row finds a_dup01.png taken and writes a_dup02.png, which the fourth, with the same
  // picture, reuses.
  const struct {
    const char16_t *name, *file;
    const char* picture;
  } cases[] = {
      {u"a.png", u"a_dup01.png", "picture"},
      {u"a_dup01.png", u"a_dup02.png", "new"},
      {u"a.png", u"a_dup03.png", "old"},
      {u"a.png", u"a_dup02.png", "new"},
      {u"a.png", u"a_dup04.png", "red"},
      {u"x\\..\\..\\wood", u"wood", "oak"},
      {u"wood", u"wood_dup01", "ash"},
      {u".profile", u"profile", "echo"},  // no shell may run it
      {u"..", u"file", "elm"},
  };
  model m;
  kr::vector<file_texture_colour_channel*> channels;
  for (const auto& c : cases) {
    channels.append(addTexturedMaterial(m, c.name));
    channels.back()->setFileTexture(newFileTexture(c.picture));
  }
  ASSERT_TRUE(m.unload.unloadEverything());

  int reused = -1, renamed = -1;
  // The folder "none" does not exist, so the pictures must stay in the model for the next call.
  EXPECT_FALSE(m.style.externalizeFileTextures(folder.path(u"none"), reused, renamed));
  ASSERT_TRUE(m.style.externalizeFileTextures(folder.path(), reused, renamed));
  EXPECT_EQ(reused, 2);
  // Six expected names carry a _dup number, the two reused ones among them.
  EXPECT_EQ(renamed, 6);
  for (int i = 0; i < channels.size(); ++i) {
    EXPECT_FALSE(channels[i]->getFileTexture()) << i;
    EXPECT_EQ(channels[i]->getFilename(), folder.path(cases[i].file)) << i;
    EXPECT_EQ(pictureOf(m, *channels[i]), cases[i].picture) << i;
  }
  EXPECT_EQ(krOS::readFile(folder.path(u"a.png")), "another");
}

TEST(file_texture_externalize, PictureStaysInTheModelWhenTheDiskIsFull) {
  const krOS::TestFolder folder;
  model m;
  file_texture_colour_channel* const channel = addTexturedMaterial(m, u"a.png");
  channel->setFileTexture(newFileTexture("picture"));
  int reused, renamed;
  // The temporary limit lasts until the call is over; "picture" has 7 bytes, more than its 3.
  const bool written =
      (FullDisk(3), m.style.externalizeFileTextures(folder.path(), reused, renamed));
  EXPECT_FALSE(written || krOS::doesFileExist(folder.path(u"a.png")));
  EXPECT_EQ(pictureOf(m, *channel), "picture");
}

}  // namespace
}  // namespace krModelDefn
