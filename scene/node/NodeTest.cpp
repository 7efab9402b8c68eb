/*
 * Tests nodes in small graphs: dirty flags and properties, ids and labels, copying, matrices and
 * pivots, hierarchy flags and boxes, and at the end metadata. Tests that check what a single
 * change marks clean the graph first, since earlier steps leave flags behind. Expected matrix
 * products are written in the order in which they act on a point, from left to right.
 */
#include <gmock/gmock.h>

#include <string>

#include "scene/TestScene.h"
#include "scene/node/Import.h"

namespace krScene::test {
namespace {

using krLinear::AffineMatrix;
using krLinear::equivalent;
using krLinear::Normal;
using krLinear::Point;
using testing::ElementsAre;

TEST(Node, ChangesClimbWithTheirKind) {
  // After the flag come the values expected at the leaf's parent, the quiet group and the root.
  // The quiet group receives an appearance change as 8, like the parent, but the root above it
  // gets 9; a change of children arrives as 7 at all three.
  const struct {
    int flag, ofParent, ofQuietGrandparent, ofRoot;
  } cases[] = {{Node::kDirtyChildren, 7, 7, 7},
               {Node::kDirtyAppearance, 8, 8, 9},
               {Node::kDirtyQuietSomething, 9, 9, 9},
               {40, 8, 8, 9}};
  const auto leaf = make();
  const auto parent = groupOf({leaf}), quiet = groupOf({parent}), root = groupOf({quiet});
  quiet->setQuietDirtyPropagation(true);
  for (const auto& c : cases) {
    clean(*root);
    leaf->setDirty(c.flag);
    EXPECT_THAT(flagsOf(*parent), ElementsAre(c.ofParent));
    EXPECT_THAT(flagsOf(*quiet), ElementsAre(c.ofQuietGrandparent));
    EXPECT_THAT(flagsOf(*root), ElementsAre(c.ofRoot));
    // False gives the child next below the root, true goes on down to where the change began.
    EXPECT_EQ(root->getLastDirtySource(false), quiet.get());
    EXPECT_EQ(root->getLastDirtySource(true), leaf.get());
  }
}

TEST(Node, PropertiesMarkAndReachThroughTheGraph) {
  const auto leaf = make();
  const auto root = groupOf({groupOf({leaf})});
  clean(*root);
  root->setProperty(Node::kSelected, true);
  // With true as second argument the whole subtree must have the property, and so far only the
  // root was given it.
  EXPECT_FALSE(root->hasProperty(Node::kSelected, true));
  EXPECT_TRUE(root->setProperty(Node::kSelected, true, true));
  EXPECT_TRUE(root->hasProperty(Node::kSelected, true));
  EXPECT_THAT(flagsOf(*leaf), ElementsAre(Node::kDirtyIsSelected));

  EXPECT_TRUE(leaf->isWorldVisible());
  root->setIsRemoved(true);
  EXPECT_FALSE(leaf->isWorldVisible() || root->hasProperty(Node::kSelectable));

  EXPECT_EQ(leaf->getWorldInfo(), Node::kWorldTypeNotSet);
  leaf->setProperty(Node::kUnderlay, true);
  // The second world type replaces the first.
  leaf->setProperty(Node::kDefault, true);
  EXPECT_EQ(leaf->getWorldInfo(), Node::kDefault);
}

TEST(Node, TheNewestHolderOfAnIdWins) {
  const auto a = make(u"x"), b = make(u"y");
  // b takes x over from a. Of the ids asked for below, y has no holder any more and the empty one
  // finds nothing, so the count is 1.
  b->setId(a->getId());
  EXPECT_FALSE(a->hasUniqueId());
  kr::vector<Ref<Node>> found;
  EXPECT_EQ(Node::getNodesById({u"y", u"x", u""}, found), 1);
  EXPECT_EQ(found[0], b);
}

TEST(Node, GeneratesTheLowestFreeCopyNumber) {
  std::vector<Ref<Node>> nodes;
  for (int i = 0; i < 6; ++i) nodes.push_back(make(Node::generateUniqueId(u"n::w")));
  // The first node gets the plain id and the second [0], so the sixth has [4] and nodes[3] has
  // [2].
  EXPECT_EQ(nodes[5]->getUniqueId(), u"n::w[4]");
  nodes[3].reset();
  // No node is made with these ids, so [2] stays free throughout. From [3] the count passes [4]
  // and gives [5]; from [0] it passes [1] and gives [2], although the search before had moved on
  // to higher numbers.
  EXPECT_EQ(Node::generateUniqueId(u"n::w").getFullId(), u"n::w[2]");
  EXPECT_EQ(Node::generateUniqueId(u"n::w[3]").getFullId(), u"n::w[5]");
  EXPECT_EQ(Node::generateUniqueId(u"n::w[0]").getFullId(), u"n::w[2]");

  // An id without a base, a number at the limit of a 32-bit int, and one with too many digits for
  // the registry's runs. From the second round on the id itself is taken and has to be changed.
  for (const char16_t* id : {u"[7]", u"w[2147483647]", u"w[99999999999999999999]"})
    for (int i = 0; i < 3; ++i) {
      const krSupport::Id free = Node::generateUniqueId(id);
      EXPECT_FALSE(free.isEmpty() || Node::getNodeById(free));
      nodes.push_back(make(free));
    }
}

TEST(Node, TakesItsLabelFromTheOriginalOrTheId) {
  // The file's root takes the file name, and the wheel what follows it. The third id loses the
  // part in braces, the text up to the double colon and the copy number, but keeps its single
  // colon.
  EXPECT_EQ(make(u"car.tpf:fileroot[2]")->getLabel(), u"car.tpf");
  EXPECT_EQ(make(u"a:b.tpf:wheel")->getLabel(), u"wheel");
  EXPECT_EQ(make(u"{s}n::a:b.c[1]")->getLabel(), u"a:b.c");
  EXPECT_STREQ(makeMesh()->getNodeType(), "MeshGeometry");

  const auto original = make(), copy = make(u"copy");
  copy->setOriginalNode(original);
  original->setOriginalNode(copy);  // a ring
  EXPECT_FALSE(original->getOriginalNode());
  original->setLabel(u"Wheel");
  original->setMetaData(new MetaData(u"about"));
  // This equals the label of the original, so it still counts as the default.
  copy->setLabel(u"Wheel");
  EXPECT_TRUE(copy->hasDefaultLabel());
  EXPECT_EQ(copy->getLabel(), u"Wheel");
  EXPECT_EQ(copy->getMetaData(), original->getMetaData());
}

TEST(Node, CopiesShareTheAppearanceButNoIdentity) {
  const auto source = make(u"source"), assigned = make(u"assigned");
  source->setIsDemo(true);
  source->setMatrix(shift(1));
  source->setObjectPivot({1, 2, 3});
  source->setNamedMatrix(u"n", shift(5));
  const auto formerAppearance = assigned->getAppearance();
  *assigned = *source;
  EXPECT_EQ(formerAppearance->getOwnerCount(), 0);
  EXPECT_EQ(assigned->getUniqueId(), u"assigned");

  for (const Ref<Node>& copy : {Ref<Node>(new Node(*source)), assigned}) {
    Point pivot;
    copy->getWorldPivot(pivot);
    // The local matrix is copied but not the named one: x is 1 + 1 = 2, and the named shift would
    // have made it 7.
    EXPECT_EQ(pivot, Point(2, 2, 3));
    EXPECT_FALSE(copy->getIsDemo());
    clean(*copy);
    source->setMaterial(makeValues(u"a", u"b"));
    // The source's change reaches the copy because both share one appearance.
    EXPECT_THAT(flagsOf(*copy), ElementsAre(Node::kDirtyAppearance));
  }
}

TEST(Node, NamedMatricesActAfterAllLocalOnesFromTheRootDown) {
  const auto leaf = make();
  const auto root = groupOf({leaf});
  const AffineMatrix turn = AffineMatrix().rotateZ(1), grow = AffineMatrix(2);
  leaf->setMatrix(shift(1));
  root->setMatrix(turn);
  root->setNamedMatrix(u"n", grow);
  leaf->applyNamedWorldTransform(u"n", shift(0, 1));
  leaf->applyNamedWorldTransform(u"n", turn);
  // The leaf's local matrix acts first, then the root's, then the root's named one, and last the
  // two that were multiplied together under the leaf's name.
  EXPECT_TRUE(equivalent(worldOf(*leaf), shift(1) * turn * grow * shift(0, 1) * turn, 1e-12));

  EXPECT_TRUE(leaf->setWorldTransformInclusive(shift(7)));
  EXPECT_TRUE(equivalent(worldOf(*leaf), shift(7), 1e-12));
  root->setMatrix(AffineMatrix(0.0));
  EXPECT_FALSE(leaf->setWorldTransformInclusive(shift(8)));

  // Setting an equal matrix and removing an identity move nothing, so neither may mark the root.
  leaf->setNamedMatrix(u"none", {});
  clean(*root);
  root->setNamedMatrix(u"n", grow);
  EXPECT_TRUE(leaf->removeNamedMatrix(u"none"));
  EXPECT_FALSE(root->isDirty());
}

TEST(Node, RelatesMatrixAndPivotToOriginalAndParent) {
  const auto original = make(), copy = make();
  const auto root = groupOf({copy});
  original->setMatrix(AffineMatrix().scale(-2, 2, 2));
  copy->setOriginalNode(original);
  copy->setMatrixRelativeToOriginal(shift(1));
  // The origin first moves to 1 and is then scaled by -2.
  EXPECT_EQ(Point() * worldOf(*copy), Point(-2, 0, 0));
  AffineMatrix relative;
  copy->getMatrixRelativeToOriginal(relative);
  EXPECT_EQ(relative, shift(1));
  // Both determinants are negative, so the two agree; the identity given in the next call has a
  // positive one.
  EXPECT_FALSE(copy->getIsMirroredRelativeToOriginal({}, false));
  EXPECT_TRUE(copy->getIsMirroredRelativeToOriginal({}, true));

  root->setMatrix(AffineMatrix().rotateZ(std::numbers::pi / 2).scale(3, 1, 1));
  Normal x, y, z;
  copy->setWorldPivotAxis(Normal(1, 1, 0), Normal(-1, 1, 0), Normal::zAxis);
  copy->getPivotAxis(x, y, z);
  // The root's quarter turn is undone, so (1, 1, 0) becomes (1, -1, 0). Its scale of 3 has no part
  // in this.
  EXPECT_TRUE(equivalent(x, Normal(1, -1, 0), 1e-12));
  copy->getWorldPivotAxis(x, y, z);
  EXPECT_TRUE(equivalent(y, Normal(-1, 1, 0), 1e-12));
}

TEST(Node, ACopyKeepsItsHierarchyOnceItDiffersFromItsOriginal) {
  const auto part = make(), partCopy = make();
  const auto original = groupOf({part}), copy = groupOf({partCopy});
  const Ref<Import> import = new Import(u"file");
  import->insertChild(copy);
  copy->setOriginalNode(original);
  partCopy->setOriginalNode(part);
  partCopy->setMaintainSceneHierarchyIfNeeded();
  EXPECT_FALSE(import->getMaintainSceneHierarchy());

  // The part now has an original from outside the original's group. The flag goes to the groups
  // above it, not to the part itself.
  partCopy->setOriginalNode(make());
  partCopy->setMaintainSceneHierarchyIfNeeded();
  EXPECT_FALSE(partCopy->getMaintainSceneHierarchy());
  EXPECT_TRUE(copy->getMaintainSceneHierarchy() && import->getMaintainSceneHierarchy());
  EXPECT_TRUE(copy->isMaintainSceneHierarchyFlagConsistent());
  import->setMaintainSceneHierarchy(false, false);
  EXPECT_FALSE(copy->isMaintainSceneHierarchyFlagConsistent());
}

TEST(Node, TakesItsBoxFromTheBridgeAlsoWhenThatComesLate) {
  const auto leaf = make();
  const auto root = groupOf({leaf, makeMesh()});
  root->setMatrix(shift(10));
  const Ref<BoundingBoxBridge> bridge = new BoundingBoxBridge;
  leaf->setBridge(bridge);
  // The bridge has no box yet, so only the mesh counts: 1 + 10.
  EXPECT_EQ(root->updateBoundingBox(true).max.x, 11);

  bridge->setBoundingBox({{0, 0, 0}, {5, 5, 5}});
  bridge->setIsWorldspaceBoundingBox(false);
  // With false the new box isn't fetched yet. With true the bridge's local 5 and the root's shift
  // of 10 give 15.
  EXPECT_TRUE(leaf->updateBoundingBox(false).isUnbounded());
  EXPECT_EQ(leaf->updateBoundingBox(true).max.x, 15);
  EXPECT_EQ(root->updateBoundingBox(true).max.x, 15);
}

TEST(MetaData, ReadsMissingValuesAsEmptyAndListsItsXML) {
  const Ref<MetaData> data = new MetaData(u"m");
  data->createParameter(u"Family Name", krSupport::Parameter::kString, u"Door");
  // The type was never given, reads as empty and adds nothing.
  EXPECT_EQ(data->getObjectFamily() + data->getObjectType(), u"Door");
  kr::list<Ref<MetaData>> list;
  list.append(data);
  list.append(data);
  EXPECT_EQ(MetaData::listToStringXML(list), data->asXML() + u"\n" + data->asXML() + u"\n");
}

}  // namespace
}  // namespace krScene::test
