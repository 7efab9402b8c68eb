/*
 * Checks that the pictures of material assets survive saving and reading: with and without a
 * folder set by the host, after the temporary folder has gone, and with several threads reading at
 * once. These tests point the bitmap of a material's asset at a small file, save the model, read
 * it and compare the bytes at the address found then. The last test checks the report about an
 * asset that can't be packed.
 */
#include <gtest/gtest.h>

#include <thread>

#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/model/TestOutput.h"

namespace krModelDefn {
namespace {

using namespace NacreneExt;

// The first material must have a NacreneAssetInstance with this property. The reference leads into
// the asset itself, so it serves for setting the address as well as for reading it.
assets::IUriValue& addressesIn(const model& m) {
  auto& asset = static_cast<NacreneAssetInstance&>(*m.style.getSurfaceMaterial(0)->getAsset());
  return static_cast<assets::IUriValue&>(
      *asset.getAssetInstance()->findProperty(u"unifiedbitmap_Bitmap")->value());
}

TEST(material_assets, TheirPicturesTravelInTheModelFile) {
  // The first eight bytes are the PNG signature. Plain text may follow, as the test just compares
  // bytes.
  const std::string picture = "\x89PNG\r\n\x1a\n and so on";
  const krOS::TestFolder folder;
  NacreneAssetLibrary library;
  ASSERT_TRUE(library.loadSystemLibrary());
  kr::Reference<model> m = new model;
  m->style.createSurfaceMaterial(new label("a"))
      ->setAsset(new NacreneAssetInstance(library.createAsset(u"UnifiedBitmap")));
  krString::IString path = folder.path(u"a.png");
  krOS::writeFile(path, picture);
  addressesIn(*m).set(path.asWChar(), 0);

  // The second round saves the model that the first one read, so its picture is then the one
  // unpacked into the host's folder.
  for (const bool hostHasAFolder : {true, false}) {
    if (hostHasAFolder) model_temp_directory::instance().setProductTempDirectory(folder.path());
    ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
    // With the source gone, the bytes can only come from the model file.
    krOS::fileDelete(path);
    m = readModel(folder.path(u"m.tpf"));
    model_temp_directory::destruct();
    path = addressesIn(*m).entries()[0].c_str();
    EXPECT_EQ(krOS::readFile(path), picture);
    // Position 0 means that the path begins with the test folder, as it should in the first round
    // but not in the second.
    EXPECT_EQ(path.find(folder.path()) == 0, hostHasAFolder);
  }
}

// Many systems remove old files from there, and a host may stay open over the holidays.
TEST(material_assets, NothingIsLostWhenTheTemporaryFolderIsTidiedUp) {
  const std::string picture = "\x89PNG\r\n\x1a\n and so on";
  NacreneAssetLibrary library;
  ASSERT_TRUE(library.loadSystemLibrary());
  kr::Reference<model> m = new model;
  FixedTree::giveTo(*m, [](FixedTree& tree) {
    scene_node* const node = tree->newMesh(tree.thing());
    addSquare(node, "fine", 2);
    return node;
  });
  m->style.createSurfaceMaterial(new label("a"))
      ->setAsset(new NacreneAssetInstance(library.createAsset(u"UnifiedBitmap")));
  // Just the folder part of this name is used, to learn where temporary files go.
  const krOS::Filename temporaryFolder = krOS::createTmpFilename(u"x", u"x").dirname();
  {
    const krOS::TestFolder folder;
    krOS::writeFile(folder.path(u"a.png"), picture);
    addressesIn(*m).set(folder.path(u"a.png").asWChar(), 0);
    ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
    m = readModel(folder.path(u"m.tpf"));
  }
  ASSERT_TRUE(m->unload.unloadEverything());
  krOS::File(temporaryFolder).deleteSelf(krOS::File::kWithContents);

  const krOS::TestFolder folder;
  ASSERT_TRUE(save(*m, folder.path(u"package"), kPackage));
  m = readModel(folder.path(u"package"));
  EXPECT_EQ(krOS::readFile(addressesIn(*m).entries()[0].c_str()), picture);
  mesh_detail* const detail = m->lod.getAllDetails()[0];
  // The triangles are counted only if loading succeeds; addSquare made two.
  EXPECT_TRUE(detail->load() && detail->getNumTriangles() == 2);
}

// The first ones to be unpacked make the folder for the pictures.
TEST(material_assets, SeveralThreadsMayReadAtOnce) {
  const std::string picture = "\x89PNG\r\n\x1a\n and so on";
  const krOS::TestFolder folder;
  NacreneAssetLibrary library;
  ASSERT_TRUE(library.loadSystemLibrary());
  krOS::writeFile(folder.path(u"a.png"), picture);
  {
    const kr::Reference<model> m = new model;
    m->style.createSurfaceMaterial(new label("a"))
        ->setAsset(new NacreneAssetInstance(library.createAsset(u"UnifiedBitmap")));
    addressesIn(*m).set(folder.path(u"a.png").asWChar(), 0);
    ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  }
  krString::IString path;
  for (int round = 0; round < 20; ++round) {
    std::vector<std::jthread> readers;
    for (int i = 0; i < 8; ++i) {
      readers.emplace_back([&, i] {
        const kr::Reference<model> m = readModel(folder.path(u"m.tpf"));
        const krString::IString unpacked = addressesIn(*m).entries()[0].c_str();
        EXPECT_EQ(krOS::readFile(unpacked), picture);
        // One thread alone writes the path, and it is read after all have been joined, so it needs
        // no lock.
        if (i == 0) path = unpacked;
      });
    }
    // Destroying a jthread joins it, so all eight reads are over before the folder goes.
    readers.clear();
    // The next round's readers find the folder missing and compete to make a new one.
    krOS::File(krOS::Filename(path).dirname().dirname()).deleteSelf(krOS::File::kWithContents);
  }
}

TEST(material_assets, OneThatCannotBeSavedIsReported) {
  const krOS::TestFolder folder;
  const kr::Reference<model> m = new model;
  // The instance itself isn't null, so it passes the check for an asset and fails when it is
  // registered.
  m->style.createSurfaceMaterial(new label("a"))->setAsset(new NacreneAssetInstance(nullptr));
  // Must exist before the saving, whose messages it catches.
  const TestOutput output;
  ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  EXPECT_TRUE(output.has("the asset of material a can not be saved"));
  EXPECT_FALSE(readModel(folder.path(u"m.tpf"))->style.getSurfaceMaterial(0)->getAsset());
}

}  // namespace
}  // namespace krModelDefn
