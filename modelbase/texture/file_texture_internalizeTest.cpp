/*
 * Checks reading picture files into a model: equal names share a texture, a moved file is found, a
 * changed one is read anew, and missing ones are counted. A second run on the same model builds on
 * the textures of the first.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include "modelbase/model/TestModels.h"

namespace krModelDefn {
namespace {

TEST(file_texture_internalize, SharesUnchangedFilesAndCountsTheRest) {
  const krOS::TestFolder folder, elsewhere;
  krOS::writeFile(folder.path(u"a.png"), "GIF8 first");
  krOS::writeFile(elsewhere.path(u"moved.png"), "GIF8 moved");
  krOS::writeFile(folder.path(u"key"), "secret");
  ASSERT_EQ(symlink("key", folder.path(u"key.tga").asUTF8()), 0);
  krOS::writeFile(folder.path(u"b.TGA"), "unmarked");
  const kr::Reference<model> m = modelShowing({u"part.tpf"}), part = new model;
  m->file.setFilename(folder.path(u"m.tpf"));
  m->file.addSearchPath(elsewhere.path());
  // The run goes into linked models too, so the none.png of `part` counts.
  m->sceneGraph.getExternalShapes()[0]->associateNewModel(part.get());
  m->unload.open();
  const auto *a = addTexturedMaterial(*m, u"a.png"), *twin = addTexturedMaterial(*m, u"a.png"),
             *moved = addTexturedMaterial(*m, u"moved.png");
  const auto* const unmarked = addTexturedMaterial(*m, u"b.TGA");
  for (const char16_t* const name : {u"package://none.png", u"key", u"key.tga"})
    addTexturedMaterial(*m, name);
  addTexturedMaterial(*part, u"none.png");

  int missing = -1, different = -1;
  EXPECT_TRUE(m->style.internalizeFileTextures(missing, different));
  EXPECT_EQ(missing, 4);
  EXPECT_TRUE(unmarked->getFileTexture());
  EXPECT_EQ(different, 0);
  EXPECT_EQ(a->getFileTexture(), twin->getFileTexture());
  EXPECT_TRUE(m->unload.areAnyFileTexturesUnloaded());
  EXPECT_EQ(moved->getFilename(), elsewhere.path(u"moved.png"));

  // The file now has 12 bytes instead of 10, so the change shows even within the same second.
  krOS::writeFile(folder.path(u"a.png"), "GIF8 changed");
  const auto* const later = addTexturedMaterial(*m, u"a.png");
  m->style.internalizeFileTextures(missing, different);
  EXPECT_EQ(different, 1);
  // With the file gone, both pictures must come from the model.
  krOS::fileDelete(folder.path(u"a.png"));
  EXPECT_EQ(pictureOf(*m, *a), "GIF8 first");
  EXPECT_EQ(pictureOf(*m, *later), "GIF8 changed");
}

}  // namespace
}  // namespace krModelDefn
