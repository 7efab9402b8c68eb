#include <gtest/gtest.h>

#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/mirror/DynTextureManager.h"
#include "scene/TestScene.h"

namespace krDrawBridge {
namespace {

using krScene::test::Ref;

class DynTextures : public testing::Test {
 protected:
  DynTextures() {
    wearFilm();
    effect->Parameters().Add(
        new AParameter(Intern(u"diffuseTexture"), nullptr, AParameter::kTexture2D, false, 0));
  }

  void wearFilm() {
    const auto material = krScene::test::makeValues(u"diffuseTexture", u"dtx:film");
    material->createParameter(u"diffuseSource", krSupport::Parameter::kString, u"texture");
    appearance->setMaterial(material);
  }

  // As the effect factory does it, from a copy of the appearance.
  AutoPtr<EffectInstance> newInstance() {
    const AutoPtr<EffectInstance> instance = effect->NewInstance();
    manager->updateDynTextureData(new krScene::Appearance(*appearance), -1, instance);
    return instance;
  }

  static ASimpleTexture* textureOf(EffectInstance* instance) {
    const TextureInstance* texture = instance->Values().AsTexture(0);
    return texture ? queryAs<ASimpleTexture>(texture->TheTexture()) : nullptr;
  }

  Ref<DynTextureManager> manager = new DynTextureManager(*drawing::device());
  krSupport::DynamicTextures host;
  const Ref<krScene::Appearance> appearance = new krScene::Appearance;
  const AutoPtr<ARenderEffect> effect = new ARenderEffect(drawing::device());
  unsigned char pixels[2 * 2 * 4] = {7};
};

TEST_F(DynTextures, AreUploadedOnceForEachChange) {
  EXPECT_FALSE(host.create(u"film", 1, 2));
  ASSERT_TRUE(host.create(u"film", 2, 2) && host.set(u"film", pixels));
  const auto first = newInstance(), second = newInstance();
  EXPECT_FALSE(manager->updateAllDynamicTextures());

  for (const int value : {7, 9}) {
    pixels[0] = value;
    host.modified(u"film");
    EXPECT_TRUE(host.isModified(u"dtx:film"));
    ASSERT_TRUE(manager->updateAllDynamicTextures());
    EXPECT_EQ(textureOf(first)->Pixels(0)[0], value);
    EXPECT_EQ(textureOf(first), textureOf(second));
    EXPECT_FALSE(manager->updateAllDynamicTextures());
  }
}

TEST_F(DynTextures, ReachAllThatShowThemAtAnyTime) {
  const auto before = newInstance();
  host.create(u"film", 2, 2);
  host.set(u"film", pixels);
  host.modified(u"film");
  ASSERT_TRUE(manager->updateAllDynamicTextures());
  EXPECT_EQ(textureOf(before)->Pixels(0)[0], 7);

  wearFilm();  // an equal material, so the effect stays
  host.modified(u"film");
  EXPECT_TRUE(manager->updateAllDynamicTextures());

  manager = new DynTextureManager(*drawing::device());  // for another viewer
  const auto after = newInstance();
  ASSERT_TRUE(manager->updateAllDynamicTextures());
  EXPECT_EQ(textureOf(after)->Pixels(0)[0], 7);
  EXPECT_TRUE(host.modified(u"film"));
}

TEST_F(DynTextures, ForgetPixelsThatNoLongerFit) {
  host.create(u"film", 2, 2);
  const auto instance = newInstance();
  const struct {
    int width, format;
    bool kept;
  } cases[] = {{2, -1, true}, {2, -2, false}, {64, -2, false}};
  for (const auto& c : cases) {
    host.set(u"film", pixels);
    host.createWithFormat(u"film", c.width, 2, c.format);
    host.modified(u"film");
    EXPECT_EQ(manager->updateAllDynamicTextures(), c.kept) << c.width << ' ' << c.format;
  }
}

TEST_F(DynTextures, AreBoundAsLongAsAnEffectShowsThem) {
  host.create(u"film", 2, 2);
  AutoPtr<EffectInstance> instance = newInstance();
  EXPECT_TRUE(host.isBound(u"film"));
  instance = nullptr;
  EXPECT_FALSE(host.areAnyBound());

  instance = newInstance();
  appearance->getMaterial()->getParameterByName(u"diffuseSource")->setValueAsString(u"color");
  instance = newInstance();
  EXPECT_FALSE(host.areAnyBound());

  manager.reset();
  EXPECT_FALSE(host.create(u"film", 2, 2));
}

}  // namespace
}  // namespace krDrawBridge
