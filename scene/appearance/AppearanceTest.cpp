/*
 * Checks appearances, the parameter groups they hold and the catalog of built-in materials, with
 * real nodes and lights where dirty flags or links matter. The cases hand groups to their subject,
 * then read back a flat view, an effect key, a comparison or a single value. Views are asked for
 * again after a change, since each shows only the state at the time of the call. The configuration
 * switch and the catalog are shared by the whole process, so the cases that touch them leave the
 * switch off and destroy the catalog.
 */
#include <gmock/gmock.h>

#include <functional>

#include "scene/TestScene.h"
#include "scene/appearance/MaterialCatalog.h"
#include "scene/light/Light.h"
#include "support/application/SystemInformation.h"

namespace krScene::test {
namespace {

using krSupport::Parameter;

TEST(Appearance, ChangesOfEveryHeldGroupReachTheNodeUntilItIsLetGo) {
  const auto node = make();
  const Ref<Appearance> appearance = node->getAppearance();
  // Both the node and the appearance are cleaned first, so a true result can only come from this
  // one dirtyOwners() call and not from an earlier step or group.
  const auto reachesNode = [&](const Appearance::Material& group) {
    clean(*node);
    appearance->clearDirtyFlags();
    group->dirtyOwners();
    return node->isDirty(Node::kDirtyAppearance) &&
           appearance->isFlagDirty(Appearance::kDirtyParameters);
  };
  // This group is held in two places, as the material and as that of layer 0. Letting go of one
  // place must not cut the link that the other still needs.
  const auto twice = makeValues(u"a", u"1"), light = makeValues(u"b", u"2");
  appearance->setMaterial(twice);
  appearance->insertLayerMaterial(twice, 0);
  appearance->addLight(u"light", light);
  appearance->forceDrawPropertyD(u"c", 3);
  const Appearance::Material layerStyle = appearance->getLayerStyleProperties(0);
  const Appearance::Material held[] = {twice,
                                       light,
                                       layerStyle,
                                       appearance->getObjectProperties(),
                                       appearance->getObjectAssociations(),
                                       appearance->getStyleProperties()};
  for (const auto& group : held) EXPECT_TRUE(reachesNode(group));

  appearance->clearLayerMaterials();
  appearance->removeLight(u"light");
  EXPECT_TRUE(reachesNode(twice));
  // The layer took its style group with it, so a caller that still keeps a reference to that group
  // no longer dirties the node through it.
  EXPECT_FALSE(reachesNode(layerStyle) || reachesNode(light));
  appearance->setMaterial(nullptr);
  EXPECT_FALSE(reachesNode(twice));
}

// The index passed in counts the layers as they stand before the move. With a at 0 and b at 1,
// inserting a at 2 returns 2, yet a ends at 1 once its old place is gone. An index past the end,
// or the place that the layer already has, gives -1.
TEST(Appearance, InsertingALayerAgainMovesIt) {
  Appearance appearance;
  const auto a = makeValues(u"a", u""), b = makeValues(u"b", u"");
  EXPECT_EQ(appearance.insertLayerMaterial(a, 1), -1);
  EXPECT_EQ(appearance.insertLayerMaterial(a, 0), 0);
  EXPECT_EQ(appearance.insertLayerMaterial(a, 0), -1);
  EXPECT_EQ(appearance.insertLayerMaterial(b, 1), 1);
  EXPECT_EQ(appearance.insertLayerMaterial(a, 2), 2);
  EXPECT_EQ(appearance.getLayerIndex(b), 0);
  EXPECT_EQ(appearance.getTopMaterial(), a);

  EXPECT_TRUE(appearance.forceAssociationProperty(1, u"p", Parameter::kString, u"v"));
  EXPECT_FALSE(appearance.forceAssociationProperty(2, u"p", Parameter::kString, u"v"));
  // The return value is the index that b had. Layer a then slides from 1 to 0 and must bring its
  // own associations along, so "p" is now found at 0.
  EXPECT_EQ(appearance.deleteLayerMaterial(b), 0);
  EXPECT_EQ(valueOf(appearance.getLayerParameters(0), u"p"), "v");
  EXPECT_FALSE(appearance.getLayerParameters(1) || appearance.getLayerParameters(-1));
}

TEST(Appearance, CopiesShareGroupsAndKeepTheirOwnOwners) {
  const auto source = make(), target = make();
  source->setMaterial(makeValues(u"a", u"1"));
  target->setMaterial(makeValues(u"a", u"1"));
  Appearance &from = *source->getAppearance(), &to = *target->getAppearance();
  EXPECT_TRUE(from == to);
  from.insertLayerMaterial(makeValues(u"b", u"2"), 0);
  to.insertLayerMaterial(makeValues(u"b", u"2"), 0);
  // The two new layers hold equal values in separate groups, and that is enough to make the
  // appearances unequal, although separate but equal materials passed above.
  EXPECT_FALSE(from == to);

  const Appearance copy = from;
  to = from;
  EXPECT_TRUE(copy == from && to == from);
  // Owners are not copied: no node holds this copy, so it has none. The style group, in contrast,
  // is shared and counts from, copy and to as its three owners.
  EXPECT_EQ(copy.getOwnerCount(), 0);
  EXPECT_EQ(from.getStyleProperties()->getOwnerCount(), 3);
  clean(*source), clean(*target);
  // The assignment replaced what to holds but not whom it reports to, so the change dirties target
  // alone.
  to.setDrawState(Appearance::kDrawSolid, true);
  EXPECT_TRUE(target->isDirty() && !source->isDirty());
}

// The style's blue beats the material's red because the style is added to the view first. In the
// key, alpha still precedes color, and "private" is absent because property 2 withholds it. The
// expected strings need LinearizeInput to be off, as it would add a suffix for each layer.
TEST(Appearance, TheKeyHoldsEachVisibleLayerWithTheFirstOfEachName) {
  Appearance appearance;
  EXPECT_EQ(appearance.getEffectKey(true), u"0_0");
  const auto material = makeValues(u"color", u"red");
  material->createParameter(u"alpha", Parameter::kDouble, u"1");
  material->createParameter(u"private", Parameter::kString, u"x")->setProperty(2, true);
  appearance.setMaterial(material);
  appearance.setStyleProperties(makeValues(u"color", u"blue"));
  appearance.insertLayerMaterial(makeValues(u"color", u"green"), 0);
  appearance.setDrawStates(16);
  appearance.setStyleType(2, false);
  EXPECT_EQ(appearance.getEffectKey(false), u"16_2_alpha_1_color_blue");
  EXPECT_EQ(appearance.getEffectKey(true), u"16_2_alpha_1_color_blue_color_green");
  appearance.setLayerVisible(0, false);
  EXPECT_EQ(appearance.getEffectKey(true), appearance.getEffectKey(false));
}

TEST(Appearance, LooksLikeAnotherWhoseGroupsHoldTheSameForTheRenderer) {
  // These two are captured by the edits, so both appearances receive the very same group; the
  // other edits make a separate, equal group for each.
  const auto layer = makeValues(u"color", u"green"), cut = makeValues(u"lightPosition", u"0 0 0");
  const std::function<void(Appearance&)> edits[] = {
      [](auto& a) { a.setMaterial(makeValues(u"color", u"red")); },
      [](auto& a) { a.forceDrawPropertyS(u"normal", u"automatic"); },
      [](auto& a) { a.forceAssociationProperty(-1, u"shift", Parameter::kDouble, u"1"); },
      [](auto& a) { a.setLighting(makeValues(u"lightColor", u"1 1 1")); },
      [](auto& a) { a.setDrawStates(Appearance::kDrawSolid); },
      [](auto& a) { a.setStyleType(2, false); },
      [&](auto& a) { a.addClipLight(u"cut", cut); },
      [&](auto& a) { a.insertLayerMaterial(layer, 0); },
      [](auto& a) { a.setLayerVisible(0, false); },
  };
  Appearance one, other;
  // Asking creates an empty style group in one but not in other, which must not count as a
  // difference.
  one.getStyleProperties();
  EXPECT_TRUE(one.looksLike(other));
  // Each edit goes to one appearance, then to the other, so every round starts from a matching
  // pair. The order matters: the layer has to be inserted before it can be hidden.
  for (std::size_t i = 0; i < std::size(edits); ++i) {
    edits[i](one);
    EXPECT_FALSE(one.looksLike(other)) << i;
    edits[i](other);
    EXPECT_TRUE(one.looksLike(other)) << i;
  }
  one.getObjectProperties()->getParameterByName(u"normal")->setProperty(2, true);
  EXPECT_FALSE(one.looksLike(other));
}

TEST(Appearance, TheViewNumbersTheVisibleClipLights) {
  const auto node = make();
  const auto lights = groupOf({});
  for (const char16_t* id : {u"a", u"b", u"c", u"lamp"}) {
    const auto light = make<Light>(id);
    // A one-letter id has its terminator at index 1, so a, b and c become clip planes and "lamp" a
    // spot light.
    light->setLightType(id[1] ? Light::kSpotLight : Light::kClipPlaneLight);
    // The child index serves as x, which lets the view's positions tell the lights apart: c has 2.
    light->setLightPosition({double(lights->insertChild(light)), 0, 0});
    linkLightToNode(*light, *node);
  }
  // With a hidden, b becomes clip light 00 and c becomes 01, so no number is left unused.
  lights->getChild(0)->setIsVisible(false);
  const auto own = makeValues(u"a", u"");
  own->forceParameterDouble(u"totalClipLights", 9);
  node->setMaterial(own);

  const auto view = node->getAppearance()->getParameters();
  EXPECT_EQ(valueOf(view, u"totalClipLights"), "2");
  EXPECT_EQ(valueOf(view, u"totalExtraLights"), "1");
  EXPECT_EQ(valueOf(view, u"clipPosition01"), "2 0 0 1");
  EXPECT_EQ(valueOf(view, u"explicitClipType00"), "clipplane");
  EXPECT_EQ(valueOf(view, u"clipPosition02"), "missing");
  // The view replaced the total with its own parameter; writing into the shared one would have
  // changed the material's 9.
  EXPECT_EQ(valueOf(own, u"totalClipLights"), "9");
}

// The id "a lamp" sorts before "sun", so the sun's colour can only win through its environment
// property. Once the sun has no caster the lamp's is used, and with none left the shadow
// parameters vanish.
TEST(Appearance, TheViewTakesTheShadowOfTheEnvironment) {
  const auto floor = make(u"floor");
  const auto lamp = make<Light>(u"a lamp"), sun = make<Light>(u"sun");
  sun->setProperty(Node::kEnvironment, true);
  for (const auto& light : {lamp, sun}) {
    const Ref<ShadowCaster> caster = new ShadowCaster;
    caster->setShadowColour(light == sun ? 0.5f : 0, 0.02f, 1);
    caster->setExposureScale(2);
    caster->setLight(light->getUniqueId());
    caster->addReceiverNode(u"floor");
  }
  const auto shadow = [&](const char16_t* name) {
    return valueOf(floor->getAppearance()->getParameters(), name);
  };
  auto& system = krSupport::SystemInformation::instance();
  system.setConfigSwitch(u"LinearizeInput", true);
  EXPECT_EQ(shadow(u"envShadowColor"), "0.500000 0.020000 1.000000");
  // With exposure 2, 0.5 becomes 0.214041 * 2, 0.02 becomes 0.02 / 12.92 * 2, and 1 becomes 2.
  // With the switch off, neither the curve nor the exposure applies.
  EXPECT_EQ(shadow(u"GPUenvShadowColor"), "0.428082 0.003096 2.000000");
  system.setConfigSwitch(u"LinearizeInput", false);
  sun->resetShadowCasters();
  EXPECT_EQ(shadow(u"GPUenvShadowColor"), "0.000000 0.020000 1.000000");
  lamp->resetShadowCasters();
  EXPECT_EQ(shadow(u"envShadowIntensity"), "missing");
}

TEST(ObjectProperties, FlipsNormalsAndFindsOcclusionFiles) {
  const Ref<ObjectProperties> properties = new ObjectProperties(u"", u"draw");
  // The automatic modes do not survive a flip: each ends as a fixed "none" or "reverse", so
  // flipping twice does not restore them.
  const std::pair<const char16_t*, const char*> flips[] = {{u"none", "reverse"},
                                                           {u"reverse", "none"},
                                                           {u"automatic", "none"},
                                                           {u"automaticReversed", "reverse"}};
  for (const auto& [before, after] : flips) {
    properties->forceParameter(u"normal", Parameter::kString, before);
    properties->doFlipNormals();
    EXPECT_EQ(valueOf(properties, u"normal"), after);
  }
  properties->forceParameter(u"occlusionTexture", Parameter::kString, u"a.tiff");
  // A file name alone does not count; occlusionSource must also say "texture".
  EXPECT_FALSE(properties->hasOcclusionTexture());
  properties->forceParameter(u"occlusionSource", Parameter::kString, u"texture");
  properties->forceParameter(u"occlusionAttributes[2]", Parameter::kString, u"b.aov");
  krString::IString texture, values;
  EXPECT_TRUE(properties->getOcclusionTexture(texture));
  EXPECT_TRUE(properties->getOcclusionAttributesIndexed(2, values));
  EXPECT_EQ(texture + values, u"a.tiffb.aov");
}

TEST(ObjectAssociations, AreDefaultWhileAllAreTheIdentity) {
  const Ref<ObjectAssociations> associations = new ObjectAssociations(u"a");
  associations->setDecalMatrix({});
  EXPECT_TRUE(associations->areAllParametersDefault());
  // Twelve numbers, the last three being the offset; the 5 there is all that differs from the
  // identity.
  associations->setBumpMatrixFromString(u"1 0 0 0 1 0 0 0 1 0 0 5");
  // The temporary returned by clone() lives until the end of this statement, long enough for the
  // new reference to take hold of the object.
  const Ref<ObjectAssociations> clone =
      dynamic_cast<ObjectAssociations*>(associations->clone().get());
  EXPECT_FALSE(clone->areAllParametersDefault());
}

TEST(MaterialCatalog, BuildsAMissingMaterialOnce) {
  MaterialCatalog& catalog = MaterialCatalog::instance();
  const auto first = catalog.getHighlightMaterial();
  EXPECT_EQ(catalog.getHighlightMaterial(), first);
  catalog.setHighlightMaterial(nullptr);
  // As first still keeps the old group alive, the new one cannot reuse its address and pass for
  // it.
  EXPECT_NE(catalog.getHighlightMaterial(), first);
  EXPECT_EQ(valueOf(catalog.getHighlightMaterial(), u"brightColor"), "1 0 1 1");
  // A null table is ignored, so no entry appears under the name.
  catalog.setMaterialTable(u"none", nullptr);
  EXPECT_EQ(catalog.getMaterialTableCount(), 0);
  MaterialCatalog::destruct();
}

}  // namespace
}  // namespace krScene::test
