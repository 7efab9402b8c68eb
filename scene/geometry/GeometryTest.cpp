#include <gmock/gmock.h>

#include "krOS/TestFolder.h"
#include "scene/TestScene.h"
#include "scene/geometry/CircleGeometry.h"
#include "scene/geometry/DecalLocator.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/geometry/RpcGeometry.h"
#include "scene/geometry/TextGeometry.h"

namespace krScene::test {
namespace {

template <class T>
void expectOwnFlags(unsigned whenNew, unsigned all) {
  const auto node = make<T>();
  EXPECT_EQ(flagsOf(*node).size(), 10 + whenNew) << node->getNodeType();
  node->setAllDirty(false);
  EXPECT_FALSE(node->isDirty()) << node->getNodeType();
  const Ref<T> copy = new T(*node);
  *node = *copy;
  EXPECT_EQ(flagsOf(*copy).size(), 10 + all) << node->getNodeType();
  EXPECT_EQ(flagsOf(*node).size(), 10 + all) << node->getNodeType();
}

TEST(Geometry, LeavesRaiseAndClearTheirOwnFlags) {
  expectOwnFlags<PointGeometry>(3, 3);
  expectOwnFlags<CircleGeometry>(2, 2);
  expectOwnFlags<TextGeometry>(3, 3);
  expectOwnFlags<ImageGeometry>(1, 1);
  expectOwnFlags<RpcGeometry>(0, 1);
  expectOwnFlags<DecalLocator>(1, 1);
}

TEST(ImageGeometry, KeepsItsSettingsInItsMaterial) {
  const auto image = make<ImageGeometry>();
  image->setWrapMode(u"Clamp");
  EXPECT_FALSE(image->hasMaterial());
  image->useColor(true);
  image->setMinFilterMode(u"Linear");
  const auto material = image->getBaseMaterial();
  EXPECT_EQ(valueOf(material, u"wrapMode") + valueOf(material, u"minFilter"), "ClampLinear");
  EXPECT_EQ(valueOf(material, u"imageColor"), "0.000000 0.000000 0.000000 1.000000");
  image->useColor(false);
  EXPECT_EQ(valueOf(material, u"imageColor"), "missing");
}

TEST(ImageGeometry, CopiesHaveTheirOwnPicture) {
  const auto image = make<ImageGeometry>(), assigned = make<ImageGeometry>();
  image->setImagePath(u"a.png");
  const Ref<ImageGeometry> copy = new ImageGeometry(*image);
  *assigned = *image;
  for (const auto& other : {copy, assigned}) {
    EXPECT_EQ(valueOf(other->getBaseMaterial(), u"src"), "a.png");
    other->setImagePath(u"b.png");
    EXPECT_EQ(valueOf(image->getBaseMaterial(), u"src"), "a.png");
  }
  image->setMaterial(new krSupport::ValueParameterGroup(u"the host's", u"Images", u"material"));
  const Ref<ImageGeometry> sharing = new ImageGeometry(*image);
  EXPECT_EQ(sharing->getBaseMaterial(), image->getBaseMaterial());
}

TEST(ImageGeometry, TheSamePathAgainCountsUnlessTheFileIsKnownToBeUnchanged) {
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"there.png"), "x");
  const auto image = make<ImageGeometry>();
  for (const auto& [name, marks] : {std::pair(u"missing.png", true), {u"there.png", false}}) {
    image->setImagePath(folder.path(name));
    EXPECT_EQ(valueOf(image->getBaseMaterial(), u"src"), folder.path(name).asUTF8());
    clean(*image);
    image->setImagePath(folder.path(name));
    EXPECT_EQ(image->isDirty(Node::kDirtyImage), marks);
  }
  krOS::writeFile(folder.path(u"there.png"), "renewed at once");
  image->setImagePath(folder.path(u"there.png"));
  EXPECT_TRUE(image->isDirty(Node::kDirtyImage));
}

TEST(DecalLocator, FollowsItsModelAndItsMaterial) {
  const auto decal = make<DecalLocator>();
  decal->setModelNodeId(u"model");
  EXPECT_FALSE(decal->isDisplayed());
  const auto root = groupOf({make(u"model")});
  EXPECT_TRUE(decal->isDisplayed());
  root->setIsVisible(false);
  EXPECT_FALSE(decal->isDisplayed());

  decal->setBaseMaterial(makeValues(u"a", u"b"));
  decal->setLabel(u"Logo");
  EXPECT_EQ(decal->getBaseMaterial()->getLabel(), u"Logo");
  decal->setBaseMaterial(nullptr);
  EXPECT_TRUE(decal->hasDefaultLabel());
}

}  // namespace
}  // namespace krScene::test
