/*
 * Tests how styles, layers, groups, categories and textures take effect on the entities of a
 * product, and how edits show. Most tests build a small TestDefinition, style or group its leaves,
 * and compare lines of text for the visible points with what is expected. The others look at a
 * styled item by itself, or at which materials and pointers survive.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material.h"
#include "modeldefn/model/TestDefinition.h"
#include "modeldefn/presentation/traversal.h"

namespace krModelDefn {

namespace {

TEST(StyleTraversal, OutermostWinsButOverridesAndContextsReplace) {
  TestDefinition d;
  const auto a = pointLeaf("a"), b = pointLeaf("b");
  auto* const part = d.product({a, b});
  auto* const top = d.product();
  mapped_item* at[4];
  // Instance i is shifted by i along x, so the first coordinate in the lines below tells the
  // instance.
  for (int i = 0; i < 4; ++i) at[i] = d.instance(top, part, shift(i));

  // The override replaces a's own 0.1 by 0.2, but only on the way through instance 1.
  d.style(a.get(), painted(0.1))->addOverride(at[1], painted(0.2));
  // An instance lies outside its leaves, so its style beats theirs: both a and b show 0.3 at 2.
  d.style(at[2], painted(0.3));
  const auto special = painted<presentation_style_by_context>(0.4);
  special->addContextItem(at[3]->getMappingTarget());
  // Under instance 3 the context holds and b shows 0.4; at 0 and 1 it doesn't, and the plain 0.5
  // remains.
  d.style(b.get(), special)->addStyle(painted(0.5));
  EXPECT_EQ(visiblePoints(*d.owner),
            (Lines{"a 0 0 0 red 0.1", "a 1 0 0 red 0.2", "a 2 0 0 red 0.3", "a 3 0 0 red 0.1",
                   "b 0 0 0 red 0.5", "b 1 0 0 red 0.5", "b 2 0 0 red 0.3", "b 3 0 0 red 0.4"}));
}

TEST(StyleTraversal, AnOverrideBelowItsItemHoldsFromThere) {
  TestDefinition d;
  const auto a = pointLeaf("a"), b = pointLeaf("b"), c = pointLeaf("c");
  const auto inner = groupOf({a, b});
  const auto root = groupOf({inner, c});
  d.product({root});
  // addOverride returns the new override, so the second call nests the one for b in the one for
  // inner. Hence c keeps 0.1, a gets 0.2 from inner, and b gets 0.3.
  d.style(root.get(), painted(0.1))
      ->addOverride(inner.get(), painted(0.2))
      ->addOverride(b.get(), painted(0.3));
  EXPECT_EQ(visiblePoints(*d.owner),
            (Lines{"a 0 0 0 red 0.2", "b 0 0 0 red 0.3", "c 0 0 0 red 0.1"}));
}

TEST(StyledItem, MergesIntoItsOwnCopyAndForgetsTheDead) {
  auto leaf = pointLeaf("a");
  kr::Reference styled = new styled_item(leaf.get());
  const auto shared = painted(0.1);
  const kr::Reference backOnly = new presentation_style_assignment;
  // This usage names the back only, so merging it must leave the front alone.
  backOnly->setSurfaceStyle(new surface_style_usage(surface_side::negative, redStyle(0.2)));
  styled->addStyle(shared);
  styled->addStyle(backOnly);
  // Two plain styles become one, with the front of the first and the back of the second.
  ASSERT_EQ(styled->getNumStyles(), 1);
  EXPECT_EQ(redOf(styled->getStyle(0)->getSurfaceStyle(true)->getStyle()), 0.1);
  EXPECT_EQ(redOf(styled->getStyle(0)->getSurfaceStyle(false)->getStyle()), 0.2);
  // The merge went into a new assignment, so the shared one still has one usage for both sides.
  EXPECT_TRUE(shared->surfaceStyleBoth());

  const kr::Reference<styled_item> replacement = styled->addOverride(leaf.get(), shared);
  // The override is now held by the test alone. It must notice that both its parent and its item
  // are gone, rather than point at them.
  styled.reset();
  leaf.reset();
  EXPECT_FALSE(replacement->isOverride());
  EXPECT_EQ(replacement->getItem(), nullptr);
}

TEST(PropertyTraversal, KnowsWhatHoldsAtEachEntity) {
  TestDefinition d;
  const auto a = pointLeaf("a"), b = pointLeaf("b");
  const auto root = groupOf({a, b});
  const kr::Reference category = new presentation_category_assignment(nullptr, nullptr);
  category->addLayer(d.layer("inner", {a.get()}));
  category->addLayer(d.layer("outer", {root.get(), a.get()}));
  d.presentation->getCategorySet()->addCategory(category);
  const kr::Reference group = new applied_group_assignment;
  group->addItem(b.get());
  d.definition->modelGroup.addGroup(group);
  d.presentation->setTextureSet(new textured_set);
  d.presentation->getTextureSet()->addItem(new textured_item(root.get()));
  d.presentation->getTextureSet()->addItem(new textured_item(a.get()));

  struct Lister : traversal {
    Lister() {
      container.enable(), categoryTraversal.enable(), layerTraversal.enable();
      groupTraversal.enable(), textureTraversal.enable();
      connect(callback.every(), &Lister::note);
    }
    void note(entity* visited) {
      std::string line = "layers ";
      // Lists the layers from the root down to the visited entity, so a layer met twice on the way
      // appears twice.
      for (int i = 0; i < layerTraversal.getNumLayers(); ++i)
        line += std::to_string(layerTraversal.getLayerID(i));
      line += " categories " + std::to_string(categoryTraversal.getNumCategories());
      if (groupTraversal.getGroup(0)) line += " grouped";
      lines.push_back(line +
                      (textureTraversal.getTexturedItem()->getItem() == visited ? " own" : ""));
    }
    Lines lines;
  } lister;
  lister.usePresentation(d.presentation.get());
  lister.useGroups(d.definition);
  lister.traverse(root.get());
  // The layers inner and outer have the IDs 0 and 1. The root lies on outer: "1". For a, the
  // root's outer is followed by its own inner and outer: "101", with the category counted once for
  // each. b inherits the root's layer and its textured item, which therefore isn't its own.
  EXPECT_EQ(lister.lines, (Lines{"layers 1 categories 1 own", "layers 101 categories 3 own",
                                 "layers 1 categories 1 grouped"}));
  // Once the traversal is over no category holds any more, and the ID reads -1.
  EXPECT_EQ(lister.categoryTraversal.getCategoryID(0), -1);
  EXPECT_NE(listingOf(*d.definition).find("num textured items = 2"), std::string::npos);
}

TEST(ModelDefinition, EditsReachTheSceneGraph) {
  TestDefinition d;
  const auto a = pointLeaf("a");
  const auto choices = groupOf<hierarchical_switch>({a});
  d.product({choices});
  // Asked again after each edit, to see that the edit alone is enough to bring the scene graph up
  // to date.
  const auto shows = [&] { return visiblePoints(*d.owner); };
  EXPECT_EQ(shows(), Lines{"a 0 0 0"});
  choices->setLocalTransform(new hierarchical_transform_matrix(shift(2)));
  EXPECT_EQ(shows(), Lines{"a 2 0 0"});
  choices->disableAll();
  EXPECT_EQ(shows(), Lines{});
  choices->enableAll();
  styled_item* const styled = d.style(a.get());
  presentation_layer_assignment* const layer = d.layer("L", {});
  // A styled item without styles and a layer without items leave the line as it was.
  EXPECT_EQ(shows(), Lines{"a 2 0 0"});
  styled->addStyle(painted(1));
  EXPECT_EQ(shows(), Lines{"a 2 0 0 red 1"});
  layer->addItem(a.get());
  EXPECT_EQ(shows(), Lines{"a 2 0 0 red 1 on L"});
  // Hiding either the layer or the styled item is enough to hide the point, and showing it again
  // brings back the same line.
  layer->setVisible(false);
  EXPECT_EQ(shows(), Lines{});
  layer->setVisible(true);
  styled->setVisible(false);
  EXPECT_EQ(shows(), Lines{});
  styled->setVisible(true);
  EXPECT_EQ(shows(), Lines{"a 2 0 0 red 1 on L"});
  // The scene graph holds a copy of the name, so this passes only if the change of name renews it.
  a->setName(new label("new"));
  EXPECT_EQ(shows(), Lines{"new 2 0 0 red 1 on L"});
}

TEST(ModelDefinition, KeepsTheMaterialsOfOverrides) {
  kr::Reference<model_presentation> survivor;
  {
    // The block ends the definition while the survivor still holds the presentation.
    TestDefinition d;
    model_style& style = d.owner->style;
    style.createSurfaceMaterial(new label("unused"));
    const kr::Reference shader =
        style.createLayeredShader(style.createSurfaceMaterial(new label("m")));
    const kr::Reference styles = new presentation_style_assignment;
    // The material sits on the back only, and in an override, so it is kept only if the search
    // covers both sides and goes down into overrides.
    styles->setSurfaceStyle(
        new surface_style_usage(surface_side::negative, new surface_side_style(shader)));
    const auto leaf = pointLeaf("a");
    d.style(leaf.get())->addOverride(leaf.get(), styles);
    EXPECT_EQ(style.removeUnusedMaterials(), 1);
    EXPECT_TRUE(style.getSurfaceMaterial(u"m"));
    survivor = d.presentation;
  }
  EXPECT_EQ(survivor->getModelDefn(), nullptr);
}

}  // namespace

}  // namespace krModelDefn
