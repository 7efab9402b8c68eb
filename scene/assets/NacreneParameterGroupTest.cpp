#include <gmock/gmock.h>

#include "Components/NacreneExt/NacreneAssetLibrary.h"
#include "krOS/TestFolder.h"
#include "scene/appearance/Appearance.h"
#include "scene/assets/NacreneParameterGroup.h"
#include "support/application/ApplicationSettings.h"

namespace krScene {
namespace {

using krString::IString;
using krSupport::Parameter;
using krSupport::ParameterGroup;

std::string text(const ParameterGroup& group, const IString& name) {
  const auto parameter = group.getParameterByName(name);
  return parameter ? parameter->getValueAsString().asUTF8() : "(missing)";
}

bool set(ParameterGroup& group, const IString& name, const IString& value) {
  const auto parameter = group.getParameterByName(name);
  return parameter && parameter->setValueAsString(value);
}

class NacreneParameterGroupTest : public testing::Test {
 protected:
  NacreneParameterGroupTest() { m_library.loadSystemLibrary(); }
  ~NacreneParameterGroupTest() override {
    m_library.unloadLibrary();
    m_settings.setNacreneAssetsLibraryTexture({});
    m_settings.setNacreneAssetsLibraryDefinition({});
  }

  kr::Reference<NacreneParameterGroup> make(const IString& kind) const {
    return kr::Reference(new NacreneParameterGroup(m_library.createAsset(kind)));
  }

  NacreneExt::NacreneAssetLibrary m_library;
  krSupport::ApplicationSettings& m_settings = krSupport::ApplicationSettings::instance();
};

TEST_F(NacreneParameterGroupTest, ItsValuesAreInAnAppearancesKeyButNotInItsView) {
  Appearance appearance;
  appearance.setMaterial(make(u"Generic"));
  set(*appearance.getMaterial(), u"material_Metallic", u"1");
  EXPECT_EQ(appearance.getParameters()->getParameterCount(), 0);
  EXPECT_THAT(appearance.getEffectKey(false).asUTF8(),
              testing::HasSubstr("_material_Metallic_1.0"));
}

TEST_F(NacreneParameterGroupTest, TextsBecomeValuesOfThePropertysKind) {
  const struct {
    const char16_t *kind, *name, *given;
    bool taken;
    const char* read;
    Parameter::Type type;
  } cases[] = {
      {u"Generic", u"material_Metallic", u" -1 0", true, "1.0", Parameter::kDouble},
      {u"MetallicPaint", u"material_Flecks", u"abc 1", true, "0.0", Parameter::kDouble},
      {u"MetallicPaint", u"material_Flecks", u" ", false, "1.0", Parameter::kDouble},
      {u"Tile", u"map_Seed", u"1.9\t-1.9 123456789", true, "1 -1 123456789", Parameter::kDouble3},
      {u"Noise", u"map_NoiseType", u"1e99", true, "2147483647", Parameter::kDouble},
      {u"Metal", u"material_Roughness", u"0.1 2 3 4 5", true, "0.1 2 3 4 5", Parameter::kUnknown},
      {u"Wood", u"map_Color1", u"0.5 0.25 0", true, "0.5 0.25 0 1", Parameter::kDouble3},
      {u"Wood", u"map_Color1", u"1 0 0 0 0 1 0", true, "1 0 0 0", Parameter::kDouble3},
      {u"Wave", u"map_Color1", u"1 2 3 4 5 6 7 8", true, "1 2 3 4 5 6 7 8", Parameter::kDouble3},
      {u"Wave", u"map_Color1", u"1 2", false, "0 0 0 1", Parameter::kDouble3},
      {u"Metal", u"material_Bump", u"1", false, "", Parameter::kUnknown},
      {u"UnifiedBitmap", u"unifiedbitmap_Bitmap", u"/a/../b.png", true, "/b.png", Parameter::kFile},
  };
  for (const auto& c : cases) {
    const auto parameter = make(c.kind)->getParameterByName(c.name);  // outlives its group
    parameter->getValueAsString();
    EXPECT_EQ(parameter->setValueAsString(c.given), c.taken) << c.read;
    EXPECT_STREQ(parameter->getValueAsString().asUTF8(), c.read);
    EXPECT_EQ(parameter->getType(), c.type) << c.read;
  }
}

TEST_F(NacreneParameterGroupTest, PicturesOfTheLibraryAreStoredRelativeToIt) {
  const krOS::TestFolder folder;
  for (const char16_t* name : {u"Tex", u"Tex/1", u"Defs"})
    krOS::Filename(folder.path(name)).makeDir();
  for (const char16_t* name : {u"Tex/1/a.png", u"Defs/b.png"})
    krOS::writeFile(folder.path(name), "");
  m_settings.setNacreneAssetsLibraryTexture(folder.path(u"Tex/"));
  m_settings.setNacreneAssetsLibraryDefinition(folder.path(u"Defs"));
  const auto group = make(u"UnifiedBitmap");
  const IString name = u"unifiedbitmap_Bitmap";
  const auto& entries =
      group->getAssetInstance()->properties()[0]->valueAs<assets::IUriValue>()->entries();

  set(*group, name, folder.path(u"TEX\\2\\a.png"));
  EXPECT_THAT(entries, testing::ElementsAre(u"1/a.png", u"2/a.png", u"3/a.png"));
  EXPECT_EQ(text(*group, name), folder.path(u"Tex/1/a.png").asUTF8());
  set(*group, name, folder.path(u"Defs/b.png"));
  EXPECT_THAT(entries, testing::ElementsAre(u"b.png"));
  EXPECT_EQ(text(*group, name), folder.path(u"Defs/b.png").asUTF8());
  for (const IString& other : {folder.path(u"Tex/own.png"), folder.path(u"Defs2/c.png"),
                               IString(u"nowhere.png"), IString()}) {
    set(*group, name, other);
    EXPECT_EQ(text(*group, name), other.asUTF8());
  }
}

TEST_F(NacreneParameterGroupTest, SwitchingTheSourceKeepsEachMapAlsoInAClone) {
  const auto group = make(u"Generic");
  const IString source = u"material_Color_source", picture = u"material_Color_unifiedbitmap_Bitmap";
  EXPECT_EQ(text(*group, source), "color");
  EXPECT_FALSE(set(*group, source, u"value") || set(*group, source, u"Metal"));
  ASSERT_TRUE(set(*group, source, u"UnifiedBitmap"));
  EXPECT_EQ(text(*group, u"material_Color_map_Width"), "10");  // 100 mm
  EXPECT_FALSE(group->getParameterByName(source)->checkConnectAssetValid());
  set(*group, picture, u"/oak.png");
  EXPECT_TRUE(group->getParameterByName(source)->checkConnectAssetValid());
  ASSERT_TRUE(set(*group, source, u"color") && set(*group, source, u"Checker"));
  EXPECT_EQ(text(*group, picture), "(missing)");

  const auto clone = group->clone();
  EXPECT_TRUE(group->operator==(*clone));
  m_library.unloadLibrary();
  EXPECT_FALSE(set(*clone, source, u"Wood"));
  EXPECT_EQ(text(*clone, source), "Checker");
  ASSERT_TRUE(set(*clone, source, u"UnifiedBitmap") && set(*group, source, u"UnifiedBitmap"));
  EXPECT_EQ(text(*clone, picture), "/oak.png");
  set(*clone, picture, u"/ash.png");
  EXPECT_FALSE(group->isEquivalent(*clone));
}

TEST_F(NacreneParameterGroupTest, MapsOfMapsAreWalkedAndFoundByPath) {
  const auto group = make(u"Mirror");
  set(*group, u"material_Color_source", u"Checker");
  set(*group, u"material_Color_map_Color2_source", u"Wood");
  set(*group, u"material_Color_source", u"Wave");
  EXPECT_EQ(text(*group, u"material_Color_map_Color2_source"), "color");
  set(*group, u"material_Color_map_Color2_source", u"Speckle");
  EXPECT_TRUE(group->createParameter(u"z", Parameter::kString, u"own"));
  EXPECT_FALSE(group->createParameter(u"z", Parameter::kString, u"other"));

  std::vector<std::string> names;
  for (const auto all = group->getIterator(); const auto parameter = all->next();) {
    names.push_back(parameter->getName().asUTF8());
    EXPECT_TRUE(parameter->operator==(*group->getParameterByName(parameter->getName())));
  }
  EXPECT_EQ(group->getParameterCount(), std::ssize(names));
  EXPECT_EQ(names.back(), "material_TintColor");
  names.resize(7);
  EXPECT_THAT(names, testing::ElementsAre("z", "material_Color", "material_Color_source",
                                          "material_Color_map_Color1", "material_Color_map_Color2",
                                          "material_Color_map_Color2_source",
                                          "material_Color_map_Color2_map_Color1"));

  kr::list<IString> paths;
  group->getNacreneLinkedParametersPaths(paths, u"map_Size");
  EXPECT_THAT(paths, testing::ElementsAre(u"material_Color", u"material_Color|map_Color2"));
  EXPECT_TRUE(set(*group, u"material_Color|map_Color2:map_Size", u"7"));
  EXPECT_EQ(text(*group, u"material_Color_map_Color2_map_Size"), "7");
  set(*group, u"material_Color_source", u"none");
  EXPECT_EQ(text(*group, u"material_Color|map_Color2:map_Size"), "(missing)");
}

TEST_F(NacreneParameterGroupTest, TellsOfItsAsset) {
  m_settings.setNacreneAssetsLibraryDefinition(u"/defs");
  const auto group = make(u"MetallicPaint");
  EXPECT_EQ(group->getLabel(), u"Metallic paint");
  EXPECT_TRUE(make(group->getType())->operator==(*group));
  EXPECT_EQ(group->getUIDefinition(0), u"/defs/MetallicPaint");
  EXPECT_EQ(group->getUIDefinition(1), u"");
  EXPECT_EQ(text(*group, u"keyword"), "paint car ");
  EXPECT_EQ(text(*group, u"thumbnail"), "(missing)");
  EXPECT_EQ(text(*group, u"material_FleckSize"), "0.01");

  const auto empty = make(u"unknown");
  EXPECT_EQ(empty->getParameterCount(), 0);
  EXPECT_EQ(text(*empty, u"a:b") + text(*empty, u"description"), "(missing)(missing)");
  EXPECT_FALSE(empty->clone());
}

}  // namespace
}  // namespace krScene
