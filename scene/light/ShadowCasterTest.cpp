#include "scene/TestScene.h"
#include "scene/light/Light.h"

namespace krScene::test {
namespace {

class ShadowCasterTest : public testing::Test {
 protected:
  ShadowCasterTest() {
    model->insertChild(part);
    model->insertChild(masked);
    masked->setVisibilityMask(2);
    caster->addCasterNode(u"model");
    caster->addReceiverNode(u"model");
  }

  // The caster's flags after a change.
  std::string flagsAfter(const std::function<void()>& change) {
    clean(*model), clean(*light);
    caster->setAllDirty(false);
    change();
    std::string flags;
    for (int flag = 0; flag < 6; ++flag)
      if (caster->isDirty(ShadowCaster::DirtyFlag(flag))) flags += '0' + flag;
    return flags;
  }

  Ref<Group> model = make<Group>(u"model");
  const Ref<Node> part = make(), masked = make();
  const Ref<Light> light = make<Light>(u"light");
  const Ref<ShadowCaster> caster = new ShadowCaster;
};

TEST_F(ShadowCasterTest, OnlyChangesThatMatterSetItsFlags) {
  caster->setLight(u"light");
  const auto lamp = make<Light>();
  EXPECT_EQ(flagsAfter([&] { part->setMatrix(shift(1)); }), "12");
  EXPECT_EQ(flagsAfter([&] { part->setMaterial(makeValues(u"a", u"b")); }), "");
  EXPECT_EQ(flagsAfter([&] { model->insertChild(lamp); }), "");
  EXPECT_EQ(flagsAfter([&] { lamp->setMatrix(shift(1)); }), "");
  EXPECT_EQ(flagsAfter([&] { model->removeChild(masked); }), "12");
  EXPECT_EQ(flagsAfter([&] { light->setMatrix(shift(1)); }), "3");
  EXPECT_EQ(flagsAfter([&] { caster->setShadowDensity(0.7000001f); }), "");
  EXPECT_EQ(flagsAfter([&] { caster->setShadowSoftness(16); }), "5");
  EXPECT_EQ(caster->getLightRadius(), 0.5f);
  caster->removeCasterNode(u"model");
  EXPECT_EQ(flagsAfter([&] { part->setIsVisible(false); }), "2");
  EXPECT_EQ(flagsAfter([&] { model.reset(); }), "2");
  EXPECT_EQ(caster->getNumReceiverNodes(), 0);
}

TEST_F(ShadowCasterTest, LinksTheLeavesOfItsViewUnderItsLight) {
  const Ref<Appearance> appearance = part->getAppearance();
  EXPECT_FALSE(appearance->hasShadowing());
  EXPECT_TRUE(caster->setLight(u"light"));
  EXPECT_EQ(appearance->getShadowing(u"light")->getShadowCaster(), caster.get());
  EXPECT_FALSE(masked->getAppearance()->hasShadowing());
  clean(*model);
  caster->notifyReceivers();
  EXPECT_TRUE(part->isDirty(Node::kDirtyAppearance));

  const Ref<ShadowCaster> copy = new ShadowCaster(*caster);
  EXPECT_EQ(appearance->getShadowing(u"light")->getShadowCaster(), caster.get());
  copy->rebind();
  EXPECT_EQ(appearance->getShadowing(u"light")->getShadowCaster(), copy.get());
  copy->resetReceiverNodes();
  EXPECT_FALSE(appearance->hasShadowing());
}

TEST_F(ShadowCasterTest, IsOffWhileItsLightIsHidden) {
  light->setIsVisible(false);
  caster->setLight(u"light");
  EXPECT_FALSE(caster->isEnabled());
  light->setIsVisible(true);
  EXPECT_TRUE(caster->isEnabled());
}

TEST_F(ShadowCasterTest, FollowsALightThatMovesWhileNothingIsDrawn) {
  const auto lamps = groupOf({light});
  caster->setLight(u"light");
  const std::function<void()> moves[] = {
      [&] { lamps->setMatrix(shift(1)); },
      [&] { light->setMatrix(shift(1)); },
      [&] { light->setLightDirection(krLinear::Normal::xAxis); },
      [&] { light->setAttributes(make<Light>()->attributes()); },
  };
  for (const auto& move : moves) {
    for (const Ref<Node>& node : {Ref<Node>(lamps), Ref<Node>(light)}) node->setAllDirty(true);
    caster->setAllDirty(false);
    move();
    EXPECT_TRUE(caster->isDirty(ShadowCaster::kDirtyLight)) << &move - moves;
  }
}

TEST_F(ShadowCasterTest, LeavesItsOldLightOnceTheNewOneIsFound) {
  caster->setLight(u"light");
  EXPECT_FALSE(caster->setLight(u"later"));
  EXPECT_FALSE(part->getAppearance()->getShadowing(u"light"));
  EXPECT_EQ(light->getShadowCasters().size(), 1);
  const auto later = make<Light>(u"later");
  caster->rebind();
  EXPECT_EQ(light->getShadowCasters().size(), 0);
  EXPECT_TRUE(later->getShadowCasters().contains(caster));
}

}  // namespace
}  // namespace krScene::test
