/*
 * Checks how the tree spreads changes, links, walks, places and compacts its members, and how
 * meshes and trimmed surfaces react to changes. Several tests build a small tree with groupOf,
 * change it and compare the text that a ChangeLog took down; the log has to exist before the
 * change it should see. The compactor tests instead compare visiblePoints from before and after,
 * along with the number of groups taken out.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/TestEntities.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/nurbs/TestShells.h"
#include "modeldefn/hierarchy/hierarchy_compactor.h"
#include "modeldefn/hierarchy/hierarchy_iterator.h"
#include "modeldefn/hierarchy/kanvas_surface.h"
#include "modeldefn/model/TestDefinition.h"
#include "modeldefn/surfaces/TestSurfaces.h"

namespace krModelDefn {

namespace {

using krLinear::AffineMatrix;
using krLinear::Point;

TEST(HierarchicalGroup, ChangesClimbAndTransformsDescend) {
  const kr::Reference position = new cartesian_point(0, 0, 0);
  const kr::Reference leaf = new hierarchical_point(position);
  const auto sibling = pointLeaf("sibling");
  const auto group = groupOf({leaf, sibling, leaf});
  const auto root = groupOf({group});
  ChangeLog atLeaf(*leaf), atSibling(*sibling), atRoot(*root);

  position->set(1, 2, 3);
  // The text is one digit longer for each level: v00 at the leaf, v0000 at the root two groups
  // higher. It comes once although the group holds the leaf twice, and the sibling hears nothing.
  EXPECT_EQ(atRoot.take(), "v0000");
  EXPECT_EQ(atLeaf.take() + atSibling.take(), "v00");

  const kr::Reference matrix = new hierarchical_transform_matrix;
  group->setLocalTransform(matrix);
  matrix->setTransformationMatrix(shift(1));
  EXPECT_EQ(atRoot.take(), "v08 v022");
  EXPECT_EQ(atLeaf.take(), "v08 v022");

  group->removeItem(0);
  EXPECT_EQ(leaf->getNumParents(), 1);
  group->replaceItem(1, sibling);
  EXPECT_EQ(leaf->getNumParents(), 0);
  EXPECT_EQ(group->numInstances(sibling.get()), 2);
  EXPECT_EQ(atRoot.take(), "v07 v07 v07");
  groupOf({leaf, leaf});
  EXPECT_EQ(leaf->getNumParents(), 0);
}

TEST(HierarchicalGroup, RefusesRingsAndNull) {
  const auto inner = groupOf<hierarchical_switch>({pointLeaf("a")});
  const auto outer = groupOf({groupOf({inner})});
  // inner would hold itself, outer holds it two levels down, and null is no item; append and
  // replace must each leave the tree as it was.
  for (const auto& refused : std::vector<kr::Reference<hierarchical_item>>{inner, outer, nullptr}) {
    inner->appendItem(refused);
    inner->replaceItem(0, refused);
  }
  ASSERT_EQ(inner->getNumItems(), 1);
  EXPECT_TRUE(dynamic_cast<hierarchical_point*>(inner->getItem(0)));
  EXPECT_EQ(outer->getNumParents(), 0);
}

TEST(HierarchicalSwitch, ChoosesTheSmallestValueAbove) {
  const auto leaf = pointLeaf("a");
  const auto choices = groupOf<hierarchical_switch>({leaf, leaf, leaf, leaf});
  for (const auto& [i, value] : {std::pair{0, 9}, {1, 1}, {2, 5}, {3, 3}})
    choices->setValue(i, value);
  // The values have to move down with their members: 9 goes, and 1, 5 and 3 now stand at places 0,
  // 1 and 2.
  choices->removeItem(0);
  ChangeLog log(*choices);
  const auto flagsFor = [&](double value) {
    choices->useChoiceForValue(value);
    std::string flags;
    for (int i = 0; i < 3; ++i) flags += choices->isEnabled(i) ? 'x' : '-';
    return flags + log.take();
  };
  // Nothing lies above 5, so all go off. Above 2 the smallest is 3, at place 2. Asking for 1
  // excludes the equal value and finds 3 again, so no message comes.
  EXPECT_EQ(flagsFor(5), "---a6");
  EXPECT_EQ(flagsFor(2), "--xa6");
  EXPECT_EQ(flagsFor(1), "--x");
}

TEST(HierarchyIterator, WalksRepeatedMembersAndPrunes) {
  const auto a = pointLeaf("a");
  const auto shared = groupOf({a, a});
  const auto root = groupOf({shared, pointLeaf("b"), shared});
  std::string levels;
  for (hierarchy_iterator at(root.get(), false); at.valid(); at.next()) {
    levels += std::to_string(at.get_item_level());
    // Only the second visit to shared has a sibling before it, so its members are skipped there:
    // 0, 1, 2, 2, then 1 for b and 1 for shared.
    if (at.get_item() == shared && at.get_prev_sibling()) at.prune();
  }
  EXPECT_EQ(levels, "012211");
}

TEST(KanvasTransform, PivotsMoveNothingAndChangesAreGathered) {
  const kr::Reference moved = new kanvas_transform;
  ChangeLog log(*moved);
  moved->setScalePivot({1, 0, 0});
  moved->setRotatePivot({0, 1, 0});
  moved->setScale({2, 3, 1});
  moved->setRotate({90, 0, 90});
  moved->setTranslate({0, 0, 10});
  EXPECT_EQ(log.take(), "");
  const auto image = [&] { return Point(2, 1, 0) * moved->evalMatrix().getMatrix(); };
  // (2, 1, 0) becomes (1, 1, 0) relative to the scale pivot, (2, 3, 0) scaled, (3, 2, 0) relative
  // to the rotate pivot, (0, 3, 2) turned and (0, 4, 12) placed.
  EXPECT_LT((image() - Point(0, 4, 12)).length(), 1e-12);
  EXPECT_TRUE(moved->evalMatrix().isNonUniformScale());

  moved->setRotatePivot({5, 6, 7});
  moved->setScalePivot({-1, 2, 4});
  moved->setTranslate({0, 0, 10});
  moved->setTranslate({0, 0, 10});
  // After the evaluations above, the first pivot and the first translation are told, the second of
  // each is not.
  EXPECT_EQ(log.take(), "v2 v2");
  EXPECT_LT((image() - Point(0, 4, 12)).length(), 1e-12);
  const Point pivot = Point(-1, 2, 4) * moved->evalMatrix().getMatrix();
  EXPECT_LT((moved->getScalePivot() - pivot.asVector()).length(), 1e-12);

  const kr::Reference large = new hierarchical_transform_matrix(
      AffineMatrix().rotateZ(0.3).rotateX(1).scale(1e3, 1e3, 1e3));
  EXPECT_TRUE(large->evalMatrix().isUniformScale());
}

TEST(HierarchyCompactor, TakesOutGroupsAndMovesNoLeaf) {
  TestDefinition d;
  const AffineMatrix turn = AffineMatrix().rotateZ(1);
  const auto shared = groupOf({pointLeaf("s", {1, 0, 0}), pointLeaf("t")});
  const auto empty = groupOf({}), twice = groupOf({pointLeaf("w")});
  const auto styled = groupOf({pointLeaf("styled")});
  const auto named = groupOf({groupOf({pointLeaf("a", {1, 0, 0})}, turn)}, shift(5));
  named->setName(new label("named"));
  const auto off = groupOf<hierarchical_switch>({pointLeaf("off")});
  off->disableAll();
  const auto root = groupOf({empty, twice, named, groupOf({empty, groupOf({pointLeaf("b")})}),
                             twice, off, styled, groupOf({shared}, shift(7)), shared, empty});
  d.product({root});
  d.style(styled.get(), painted(1));
  const Lines before = visiblePoints(*d.owner);

  // Taken out are empty, twice, the outer group of named and both groups around b. The group with
  // the shift of 7 stays, because root holds shared as well and would see it moved; the switch and
  // the styled group stay too.
  EXPECT_EQ(hierarchy_compactor(root.get(), d.presentation->getStyleSet()).doIt(), 5);
  EXPECT_EQ(visiblePoints(*d.owner), before);
  ASSERT_EQ(root->getNumItems(), 8);
  EXPECT_EQ(*root->getItem(1)->getName(), "named");
  EXPECT_EQ(hierarchy_compactor(groupOf({}).get(), nullptr).doIt(), 1);
}

TEST(HierarchyCompactor, ShowsNothingHiddenAndEmptiesNoOtherPart) {
  TestDefinition d;
  const auto hidden = groupOf({pointLeaf("hidden")}), context = groupOf({pointLeaf("context")});
  const auto both = groupOf({pointLeaf("both")});
  const auto inner = groupOf({pointLeaf("inner")}, shift(1));
  const auto outer = groupOf({groupOf({pointLeaf("outer")}, shift(1))}, shift(2));
  const auto root = groupOf({hidden, context, both, groupOf({inner}, shift(2)), outer});
  auto* const top = d.product({root});
  d.instance(top, d.product({both, inner, outer}), shift(0, 5));
  d.layer("off", {hidden.get()})->setVisible(false);
  d.style(context->getItem(0), painted(0.1))->addOverride(context.get(), painted(0.2));
  const Lines before = visiblePoints(*d.owner);
  EXPECT_EQ(before.size(), 7u);

  // Only both goes, and only from root: it keeps its member, since the second part still shows it.
  // hidden is on a layer, context begins an override, and inner and outer are content of the
  // second part, so no transform may be merged into or out of them.
  EXPECT_EQ(hierarchy_compactor(root.get(), d.presentation->getStyleSet()).doIt(), 1);
  EXPECT_EQ(visiblePoints(*d.owner), before);
}

TEST(HierarchicalMesh, AFlipOutlastsUnloading) {
  const krGeom::MeshVertex corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  const int triangle[] = {0, 1, 2};
  auto* const mesh = new krGeom::CompactMesh(3, corners, nullptr, nullptr, nullptr);
  mesh->copyTriangles(1, triangle);
  const auto leaf = createHierarchicalGeomMesh(mesh);
  mesh_detail* const detail = leaf->getMesh()->getMeshDetail(0);
  // The same detail now stands twice in the mesh but must be flipped once, as two flips would
  // cancel out.
  leaf->getMesh()->addMeshDetail(detail);
  const kr::Reference owner = new model;
  owner->unload.open();
  ASSERT_TRUE(owner->unload.unload(detail));
  leaf->flipNormal();
  ASSERT_TRUE(owner->unload.unload(detail) && detail->load());
  const auto flipped = *detail->getMeshData()->getMesh(0)->getMesh()->getTriangles();
  // Corners 0, 1, 2 give 1; the reversed order gives 2, whichever corner comes first.
  EXPECT_EQ((flipped[1] - flipped[0] + 3) % 3, 2);
}

TEST(KanvasSurface, PassesChangesOnWithoutGoingRound) {
  kr::Reference trimmed = new kanvas_surface(hillyPatch());
  const kr::Reference stage = new kanvas_trim_stage;
  const kr::Reference selector = new kanvas_trim_selector({0, 0}, true);
  const kr::Reference drawn = new kanvas_curve_on_surface(openSpline());
  stage->addSelector(selector);
  trimmed->addTrimStage(stage);
  trimmed->addCurveOnSurface(drawn);
  trimmed->addNQFace(newFacetedFace(0));
  ChangeLog log(*trimmed);
  selector->setKeep(false);
  drawn->setDashed(true);
  EXPECT_EQ(log.take(), "v000 v00");
  setGRIContext(trimmed.get(), nullptr);
  EXPECT_NE(listingOf(*trimmed).find("keep = false"), std::string::npos);
  EXPECT_EQ(drawn->getSurface(), trimmed.get());
  trimmed.reset();
  // The test still holds the curve, so the dying surface has to clear the curve's pointer to it.
  EXPECT_EQ(drawn->getSurface(), nullptr);
}

}  // namespace

}  // namespace krModelDefn
