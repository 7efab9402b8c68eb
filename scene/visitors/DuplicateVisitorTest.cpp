#include "scene/TestScene.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/light/Light.h"
#include "scene/lod/LodGroup.h"
#include "scene/visitors/DuplicateVisitor.h"

namespace krScene::test {
namespace {

using V = DuplicateVisitor;

template <class T>
Ref<T> duplicateOf(const Ref<T>& original, DuplicateVisitor&& visitor) {
  original->accept(visitor);
  return dynamic_cast<T*>(visitor.getDuplicate(original).get());
}

TEST(DuplicateVisitor, ASharedGroupGetsOneDuplicateWithItsChildrenOnce) {
  const auto wheel = make<LodGroup>(u"Wheel");
  const auto mesh = makeMesh();
  wheel->insertChild(mesh);
  wheel->setMatrix(shift(2));
  const auto root = groupOf({groupOf({wheel}), wheel, make<TextGeometry>()});
  V visitor(V::kDuplicateHierarchy | V::kDuplicateRename | V::kDuplicateShareGeometry |
            V::kDuplicateMatrix);
  visitor.setIsMirroring(true);
  root->accept(visitor);

  EXPECT_EQ(visitor.getDuplicatedNodeCount(), 5);
  const Ref<Node> copy = visitor.getDuplicate(root)->getChild(1);
  EXPECT_EQ(copy->getUniqueId(), u"Wheel[0]");
  EXPECT_EQ(copy->getLabel(), u"Wheel-MIRRORED");
  EXPECT_EQ(worldOf(*copy), shift(2));
  EXPECT_EQ(copy->parentCount(), 2);
  EXPECT_EQ(copy->childCount(), 1);
  EXPECT_EQ(mesh->getGeometryData()->getOwnerCount(), 2);
  EXPECT_STREQ(visitor.getDuplicate(root)->getChild(2)->getNodeType(), "Node");
}

TEST(DuplicateVisitor, LeavesOutWhatIsSkippedOrNotAskedFor) {
  struct WithoutHidden : V {
    WithoutHidden() : V(kDuplicateHierarchy) {}
    bool skip(const Node& node) override { return !node.getIsVisible(); }
  };
  const auto root = groupOf({make(), groupOf({make()})});
  root->getChild(1)->setIsVisible(false);
  root->setMatrix(shift(1));
  EXPECT_EQ(duplicateOf(root, WithoutHidden())->childCount(), 1);
  const auto bare = duplicateOf(root, V(0));
  EXPECT_EQ(bare->childCount(), 0);
  EXPECT_EQ(worldOf(*bare), shift(0));
}

TEST(DuplicateVisitor, SharesMaterialsCopiesPropertiesAndLeavesTheOriginalAlone) {
  const auto mesh = makeMesh();
  const Ref<Appearance> from = mesh->getAppearance();
  from->insertLayerMaterial(makeValues(u"a", u"1"), 0);
  from->insertLayerMaterial(makeValues(u"b", u"2"), 1);
  from->setMaterial(from->getLayerMaterial(1));
  from->setLayerVisible(0, false);
  from->forceAssociationProperty(1, u"c", krSupport::Parameter::kString, u"3");
  from->forceDrawPropertyS(u"shadowReceiver", u"sun");
  const krString::IString key = from->getEffectKey(true);

  const int options = V::kDuplicateAppearance | V::kDuplicateObjectProperties;
  const Ref<Appearance> to = duplicateOf(mesh, V(options))->getAppearance();
  EXPECT_EQ(to->getEffectKey(true), key);
  EXPECT_EQ(to->getMaterial(), from->getMaterial());
  EXPECT_NE(to->getLayerAssociations(1), from->getLayerAssociations(1));
  const auto unshadowed = duplicateOf(mesh, V(options | V::kDuplicateShadowReceiver));
  EXPECT_EQ(valueOf(unshadowed->getAppearance()->getParameters(), u"shadowReceiver"), "");
  EXPECT_EQ(duplicateOf(mesh, V(V::kDuplicateCopyConstruct))->getAppearance(), from);
  EXPECT_EQ(from->getEffectKey(true), key);
}

TEST(DuplicateVisitor, ADuplicateClipPlaneClipsTheSameNodes) {
  const auto plane = make<Light>(u"plane");
  const auto clipped = make();
  plane->setLightTypeByName(u"clipplane");
  plane->setLightPosition({1, 2, 3});
  linkLightToNode(*plane, *clipped);
  const auto copy = duplicateOf(plane, V(V::kDuplicateRename));
  EXPECT_EQ(copy->getLightPosition(), plane->getLightPosition());
  EXPECT_EQ(clipped->getAppearance()->getClipLight(u"plane[0]"), copy->attributes());
}

TEST(DuplicateVisitor, LightsReachDuplicatesAndTheirOwnDuplicatesOnlyThose) {
  const auto lightOf = [](Light::LightType type, const char16_t* id) {
    const auto light = make<Light>(id);
    light->setLightType(type);
    return light;
  };
  for (const auto type : {Light::kSpotLight, Light::kClipPlaneLight}) {
    const auto before = lightOf(type, u"before"), after = lightOf(type, u"after"),
               outside = lightOf(type, u"outside");
    const auto lit = make(), floor = make();
    for (const auto& light : {before, after, outside}) linkLightToNode(*light, *lit);
    linkLightToNode(*after, *floor);
    const auto idsOn = [&](const Node& node) {
      krString::IString ids;
      const auto appearance = node.getAppearance();
      for (const auto* lights : {&appearance->getLightMap(), &appearance->getClipLightMap()})
        for (const auto& [id, values] : *lights) {
          const Ref<Node> light = Node::getNodeById(id);
          ids += id + (dynamic_cast<Light&>(*light).attributes() == values ? u" " : u"! ");
        }
      return ids;
    };
    const auto copy =
        duplicateOf(groupOf({before, lit, after}),
                    V(V::kDuplicateHierarchy | V::kDuplicateRename | V::kDuplicateAppearance));
    EXPECT_EQ(idsOn(*lit), u"after before outside ");
    EXPECT_EQ(idsOn(*copy->getChild(1)), u"after[0] before[0] outside ");
    EXPECT_EQ(idsOn(*floor), before->isClipping() ? u"after after[0] " : u"after ");
    EXPECT_EQ(idsOn(*duplicateOf(lit, V(V::kDuplicateAppearance))), u"after before outside ");
  }
}

TEST(DuplicateVisitor, DuplicatesHaveTheDuplicateSunAndKeepItWithoutTheOriginal) {
  Ref<Node> copy;
  {
    const auto sun = make<Light>(u"sun");
    sun->attributes()->setName(u"sun");
    sun->setProperty(Node::kEnvironment, true);
    sun->setIsLightOn(false);
    sun->attributes()->forceParameter(u"explicitLightType", krSupport::Parameter::kString, u"none");
    sun->overriddenAttributes()->createParameter(u"lightColor", krSupport::Parameter::kDouble,
                                                 u"2");
    const auto before = make(), after = make();
    for (const auto& node : {before, after}) node->getAppearance()->setLighting(sun->attributes());
    copy = duplicateOf(groupOf({before, sun, after}),
                       V(V::kDuplicateHierarchy | V::kDuplicateRename | V::kDuplicateAppearance));
    EXPECT_EQ(before->getAppearance()->getLighting(), sun->attributes());
  }
  EXPECT_EQ(copy->getChild(1)->getWorldInfo(), Node::kEnvironment);
  const auto& light = dynamic_cast<Light&>(*copy->getChild(1));
  EXPECT_FALSE(light.isLightOn());
  EXPECT_EQ(light.getValueAsString(u"explicitLightType"), u"none");
  EXPECT_TRUE(light.effectiveAttributes()->hasParameter(u"lightColor"));
  const auto sun = light.attributes();
  EXPECT_EQ(sun->getName(), u"sun[0]");
  for (const int lit : {0, 2}) {
    EXPECT_EQ(copy->getChild(lit)->getAppearance()->getLighting(), sun);
    EXPECT_EQ(copy->getChild(lit)->getAppearance()->getNumLights(), 0);
  }
}

TEST(DuplicateVisitor, CopyNumbersComeFromTheVisitorOrTheModel) {
  const auto node = make(u"n[1]");
  EXPECT_EQ(duplicateOf(node, DuplicateModelVisitor(u"7", V::kDuplicateRename))->getId(),
            krSupport::Id(u"n[7]"));
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"", u"n[2]"}, {u"car", u"n[5]"}, {u"unknown", u"n"}};
  for (const auto& [model, id] : cases) {
    DuplicateSubgraphVisitor visitor(u"7", V::kDuplicateRename);
    visitor.registerModelImportId(u"car", u"5");
    node->setModelId(krSupport::Id(model));
    EXPECT_EQ(duplicateOf(node, std::move(visitor))->getUniqueId(), id);
  }
}

}  // namespace
}  // namespace krScene::test
