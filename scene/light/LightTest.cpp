#include "scene/TestScene.h"
#include "scene/light/Light.h"
#include "scene/lod/LodCollapse.h"

namespace krScene::test {
namespace {

using krLinear::AffineMatrix;
using krLinear::equivalent;
using krLinear::Normal;
using krLinear::Point;
using krSupport::Parameter;

TEST(Light, FollowsItsAncestorsAlsoIntoAMirror) {
  const auto light = make<Light>();
  const auto inner = groupOf({}), root = groupOf({inner});
  inner->insertChild(light);
  light->setLightType(Light::kClipBoxLight);
  root->setMatrix(shift(1, 2, 3).scale(-2, 1, 1));
  EXPECT_EQ(light->getValueAsString(u"lightPosition"), u"1 2 3 1.0");
  EXPECT_EQ(light->getLightDirection(), Normal::zAxis);
  EXPECT_EQ(light->getParameterByName(u"lightAxisMajor")->getValueAsDoubleWithDefault(0, 0), -0.5);

  light->setValueAsString(u"lightDirection", Parameter::kDouble4, u"0 3 0");
  root->preMultMatrixBy(shift(1));
  EXPECT_TRUE(equivalent(light->getLightDirection(), Normal::yAxis, 1e-12));
  EXPECT_TRUE(equivalent(light->getLightPosition(), Point(-1, 2, 3), 1e-12));
}

TEST(Light, APlaneThatBecomesABoxKeepsItsTurnAndStoredAxesStay) {
  const auto light = make<Light>(), stored = make<Light>();
  light->setLightType(Light::kClipPlaneLight);
  light->setMatrix(AffineMatrix().rotate(Normal::zAxis, Normal::xAxis));
  const auto axis = [](const Light& of, const char16_t* name) {
    const auto value = of.getParameterByName(name);
    const auto at = [&](int i) { return value->getValueAsDoubleWithDefault(i, 0); };
    return Point(at(0), at(1), at(2));
  };
  light->setLightType(Light::kClipBoxLight);
  EXPECT_TRUE(equivalent(axis(*light, u"lightAxisMajor"), Point(0, 0, -1), 1e-12));
  EXPECT_TRUE(equivalent(axis(*light, u"lightAxisMinor"), Point(0, 1, 0), 1e-12));

  light->setValueAsString(u"lightAxisMajor", Parameter::kDouble4, u"0 3 0 1");
  EXPECT_TRUE(stored->setAttributes(light->attributes()));
  EXPECT_EQ(axis(*stored, u"lightAxisMajor"), Point(0, 3, 0));
}

TEST(Light, NewAttributesPlaceItAndReachTheLinkedNodes) {
  const auto light = make<Light>(u"light"), model = make<Light>();
  const auto lit = make();
  EXPECT_FALSE(linkLightToNode(*model, *lit));  // without an id no renderer finds it
  EXPECT_TRUE(linkLightToNode(*light, *lit));
  EXPECT_FALSE(light->setAttributes(makeValues(u"lightPosition", u"")));

  light->updateMatrixFromAttributes();  // changes nothing, and must not swallow the next move
  light->setMatrix(shift(9));
  EXPECT_EQ(light->getLightPosition(), Point(9, 0, 0));

  model->setLightTypeByName(u"Spot");
  model->setLightPosition({1, 2, 3});
  model->setLightDirection(Normal::xAxis);
  model->setLightDirection(Normal());  // no direction changes nothing
  EXPECT_TRUE(light->setAttributes(model->attributes()));
  EXPECT_TRUE(equivalent(Point(0, 0, 1) * worldOf(*light), Point(2, 2, 3), 1e-12));
  EXPECT_EQ(light->getLightType(), Light::kSpotLight);
  EXPECT_EQ(light->getWorldInfo(), Node::kLocator);
  EXPECT_EQ(lit->getAppearance()->getLight(u"light"), light->attributes());
}

TEST(Light, LinkedNodesHearOfMovesOnlyWhenItClipsButAlwaysOfHiding) {
  for (const auto type : {Light::kSpotLight, Light::kClipPlaneLight}) {
    const auto light = make<Light>(u"light");
    const auto linked = make();
    const Ref<ShadowCaster> caster = new ShadowCaster;
    caster->setLight(u"light");
    light->setLightType(type);
    linkLightToNode(*light, *linked);
    clean(*linked);
    light->setMatrix(shift(1));
    EXPECT_EQ(linked->isDirty(), light->isClipping());
    clean(*linked);
    light->setIsAlternateVisible(false);
    EXPECT_TRUE(linked->isDirty());
    EXPECT_EQ(light->getValueAsString(u"lightVisible"), u"0");
    EXPECT_EQ(caster->isEnabled(), light->isClipping());
  }
}

// They may be the whole scene.
TEST(Light, TellsTheNodesThatItClipsOnceOfEachMove) {
  const auto light = make<Light>();
  const auto linked = make();
  const auto inner = groupOf({light}), root = groupOf({inner});
  light->setLightType(Light::kClipPlaneLight);
  linkLightToNode(*light, *linked);
  clean(*linked);
  std::vector<Point> heard;
  OnDirty listener([&](Node*) { heard.push_back(light->getLightPosition()); });
  listener.monitorDirty(*linked);

  light->setLightPosition({0.1, 0, 0});
  light->setLightDirection(Normal::xAxis);
  light->setMatrix(shift(1));
  clean(*root);
  root->setMatrix(shift(1));
  EXPECT_EQ(heard, (std::vector<Point>{{0.1, 0, 0}, {0.1, 0, 0}, {1, 0, 0}, {2, 0, 0}}));
}

TEST(Light, WorksOnlyWhileItAndAllAboveItAreShown) {
  const auto light = make<Light>(u"light");
  const auto linked = make();
  const auto inner = groupOf({light}), group = groupOf({inner}), hidden = groupOf({});
  const Ref<LodCollapse> merged = new LodCollapse;
  hidden->setIsVisible(false);
  linkLightToNode(*light, *linked);
  const std::pair<const char*, std::function<void(bool)>> ways[] = {
      {"hidden", [&](bool on) { light->setIsVisible(on); }},
      {"deleted", [&](bool on) { light->setIsDeleted(!on); }},
      {"group hidden", [&](bool on) { group->setIsVisible(on); }},
      {"group hidden otherwise", [&](bool on) { inner->setIsAlternateVisible(on); }},
      {"group deleted", [&](bool on) { group->setIsRemoved(!on); }},
      {"moved",
       [&](bool on) {
         (on ? hidden : group)->removeChild(inner);
         (on ? group : hidden)->insertChild(inner);
       }},
      {"merged group hidden",
       [&](bool on) {
         if (!on) merged->setCollapseGroup(group);
         EXPECT_TRUE(merged->isCollapsed() && light->isWorking() != on);
         merged->setIsVisible(on);
       }},
  };
  for (const auto& [name, show] : ways)
    for (const bool on : {false, true}) {
      clean(*linked);
      show(on);
      EXPECT_EQ(light->isWorking(), on) << name;
      EXPECT_EQ(light->getValueAsString(u"lightVisible"), on ? u"1" : u"0") << name;
      EXPECT_EQ(linked->getAppearance()->getParameters()->hasParameter(u"totalExtraLights"), on);
      EXPECT_TRUE(linked->isDirty(Node::kDirtyAppearance)) << name;
    }
}

TEST(Light, IsHiddenWithAMergedGroupThatCameBelowItsOwnPart) {
  const auto light = make<Light>();
  const auto part = groupOf({light});
  const Ref<LodCollapse> merged = new LodCollapse;
  merged->insertChild(part);
  EXPECT_TRUE(merged->collapse());
  part->insertChild(merged);
  merged->setIsVisible(false);
  EXPECT_FALSE(light->isWorking());
  part->removeChild(merged);
}

// Another light may get its id, and must not shine on them.
TEST(Light, TellsTheLinkedNodesOfItsEndAndLeavesNoLink) {
  const auto linked = make();
  const auto appearance = linked->getAppearance();
  const auto group = groupOf({make<Light>(u"lamp"), make<Light>(u"plane"), make<Light>(u"sun")});
  const auto light = [&](int i) -> Light& { return dynamic_cast<Light&>(*group->getChild(i)); };
  light(1).setLightType(Light::kClipPlaneLight);
  light(2).setIsVisible(false);
  linkLightToNode(light(0), *linked);
  linkLightToNode(light(1), *linked);
  appearance->setLighting(light(2).attributes());
  clean(*linked);
  group->removeAllChildren();
  EXPECT_TRUE(linked->isDirty(Node::kDirtyAppearance));
  EXPECT_EQ(appearance->getNumLights() + appearance->getNumClipLights(), 0);
  EXPECT_FALSE(appearance->getLighting());
}

TEST(Light, OneThatTakesOverAttributesAndIdShinesWhereTheOtherDid) {
  const auto linked = make();
  auto former = make<Light>(u"lamp"), light = make<Light>();
  linkLightToNode(*former, *linked);
  EXPECT_TRUE(light->setAttributes(former->attributes()));
  former = nullptr;
  light->setUniqueId(u"lamp");
  EXPECT_EQ(linked->getAppearance()->getLight(u"lamp"), light->attributes());
  light = nullptr;
  EXPECT_EQ(linked->getAppearance()->getNumLights(), 0);
}

TEST(Light, ShownAgainBringsBackOnlyTheShadowsThatItHid) {
  const auto light = make<Light>(u"light");
  const Ref<ShadowCaster> on = new ShadowCaster, off = new ShadowCaster,
                          offLater = new ShadowCaster;
  for (const auto& caster : {on, off, offLater}) caster->setLight(u"light");
  off->setIsEnabled(false);
  light->setIsVisible(false);
  light->setIsAlternateVisible(false);
  EXPECT_FALSE(on->isEnabled());
  offLater->setIsEnabled(false);
  light->setIsVisible(true);
  EXPECT_FALSE(on->isEnabled());
  light->setIsAlternateVisible(true);
  EXPECT_TRUE(on->isEnabled());
  EXPECT_FALSE(off->isEnabled() || offLater->isEnabled());
}

TEST(Light, TakesTheMaterialOfItsGripAndLaysOverridesOverItsAttributes) {
  const auto light = make<Light>();
  const auto grip = make(Light::getGripId(Light::kLinearLight));
  grip->setMaterial(makeValues(u"a", u"b"));
  light->setLightTypeByName(u"linear");
  EXPECT_EQ(light->getBaseMaterial(), grip->getBaseMaterial());

  EXPECT_TRUE(light->setValueAsString(u"colour", Parameter::kString, u"white"));
  EXPECT_EQ(light->effectiveAttributes(), light->attributes());
  light->overriddenAttributes()->createParameter(u"colour", Parameter::kString, u"red");
  EXPECT_EQ(valueOf(light->effectiveAttributes(), u"colour"), "red");
  light->setDefaultAttributes(makeValues(u"colour", u"white"));
  EXPECT_FALSE(light->getDefaultAttributes(true));
  light->setValueAsString(u"colour", Parameter::kString, u"blue");
  EXPECT_EQ(valueOf(light->getDefaultAttributes(true), u"colour"), "white");
}

}  // namespace
}  // namespace krScene::test
