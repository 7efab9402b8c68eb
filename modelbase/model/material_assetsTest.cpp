#include <gtest/gtest.h>

#include "Components/NacreneExt/NacreneAssetInstance.h"
#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/model/TestOutput.h"

namespace krModelDefn {
namespace {

using namespace NacreneExt;

assets::IUriValue& addressesIn(const model& m) {
  auto& asset = static_cast<NacreneAssetInstance&>(*m.style.getSurfaceMaterial(0)->getAsset());
  return static_cast<assets::IUriValue&>(
      *asset.getAssetInstance()->findProperty(u"unifiedbitmap_Bitmap")->value());
}

TEST(material_assets, TheirPicturesTravelInTheModelFile) {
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

  for (const bool hostHasAFolder : {true, false}) {
    if (hostHasAFolder) model_temp_directory::instance().setProductTempDirectory(folder.path());
    ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
    krOS::fileDelete(path);
    m = readModel(folder.path(u"m.tpf"));
    model_temp_directory::destruct();
    path = addressesIn(*m).entries()[0].c_str();
    EXPECT_EQ(krOS::readFile(path), picture);
    EXPECT_EQ(path.find(folder.path()) == 0, hostHasAFolder);
  }
}

TEST(material_assets, OneThatCannotBeSavedIsReported) {
  const krOS::TestFolder folder;
  const kr::Reference<model> m = new model;
  m->style.createSurfaceMaterial(new label("a"))->setAsset(new NacreneAssetInstance(nullptr));
  const TestOutput output;
  ASSERT_TRUE(save(*m, folder.path(u"m.tpf")));
  EXPECT_TRUE(output.has("the asset of material a can not be saved"));
  EXPECT_FALSE(readModel(folder.path(u"m.tpf"))->style.getSurfaceMaterial(0)->getAsset());
}

}  // namespace
}  // namespace krModelDefn
