#include "scene/lod/LodCollapse.h"
#include "scene/lod/TestLevels.h"
#include "scene/outlines/OutlineGeometryGenerator.h"

namespace krScene {
namespace {

using namespace test;
using krLinear::AffineMatrix;

// A cube from -1 to 1, each face a patch, with a triangle too many that lacks a vertex.
Ref<LodGroup> makeCube() {
  const Ref<MeshGeometry> mesh = new MeshGeometry;
  const auto data = mesh->getGeometryData();
  for (int face = 0; face < 6; ++face) {
    double corners[4][3];
    for (int i = 0; i < 4; ++i) {
      corners[i][face % 3] = face < 3 ? -1 : 1;
      corners[i][(face + 1) % 3] = i & 1 ? -1 : 1;
      corners[i][(face + 2) % 3] = i & 2 ? -1 : 1;
    }
    const int triangles[] = {0, 1, 2, 2, 1, 3, 0, 3, 1 << 28};
    data->createMesh(corners[0], 4);
    data->compactMeshes().back()->copyTriangles(3, triangles);
  }
  data->setLoadState(krSupport::GeometryData::kLoaded);
  const Ref<LodGroup> cube = new LodGroup;
  cube->insertChild(mesh);
  return cube;
}

struct Outlines : testing::Test {
  void TearDown() override { OutlineGeometryGenerator::destruct(); }

  void addLight(Light::LightType type) {
    light->setLightType(type);
    linkLightToNode(*light, *cube);
    ASSERT_TRUE(generator.addClipLight(u"cut"));
  }

  // The length of all lines in the next frame.
  double draw() {
    generator.update({{scene}});
    clean(*scene);
    double length = 0;
    for (int i = 0; i < root->childCount(); ++i)
      for (const auto& lines : levelOf(*root, i).getGeometryData()->compactMeshes())
        for (int k = 0; k < lines->getNumLineStripPoints(); k += 2)
          length += distance(lines->getVertices()[lines->getLineStripPoints()[k]].asPoint(),
                             lines->getVertices()[lines->getLineStripPoints()[k + 1]].asPoint());
    return length;
  }

  OutlineGeometryGenerator& generator = OutlineGeometryGenerator::instance();
  Ref<Node> root = generator.getOutlineGeometryRoot();
  Ref<Light> light = make<Light>(u"cut");
  Ref<LodGroup> cube = makeCube();
  Ref<Group> scene = groupOf({light, cube});
};

TEST_F(Outlines, FollowThePlaneTheNodesAndTheirPatches) {
  light->setValueAsString(u"outlineColor", krSupport::Parameter::kDouble4, u"1 0 0 1");
  addLight(Light::kClipPlaneLight);
  EXPECT_FALSE(generator.addClipLight(u"cut") || generator.addClipLight(u"nobody"));
  EXPECT_EQ(valueOf(light->getAppearance()->getObjectProperties(), u"transparencyColor"),
            "0.9 0.765 0.765 1");
  EXPECT_NEAR(draw(), 8, 1e-5);
  clean(*root);
  draw();
  EXPECT_FALSE(root->isDirty());

  for (const auto& [z, length] : {std::pair(1.0, 8), {-1.0, 0}, {1.5, 0}, {0.3, 8}}) {
    light->setMatrix(shift(0, 0, z));
    EXPECT_NEAR(draw(), length, 1e-5) << z;
    EXPECT_EQ(root->hasChildren(), length > 0);
  }
  cube->setPatchesOneDeleted(0, true);
  EXPECT_NEAR(draw(), 6, 1e-5);
  const auto second = makeCube();
  second->setMatrix(AffineMatrix(2.0));
  scene->insertChild(second);
  linkLightToNode(*light, *second);
  EXPECT_NEAR(draw(), 22, 1e-5);
  cube->getAppearance()->removeClipLight(u"cut");
  EXPECT_NEAR(draw(), 16, 1e-5);
  light->setValueAsString(u"outlineEnable", krSupport::Parameter::kDouble, u"0.5");
  for (int frame = 0; frame < 3; ++frame) EXPECT_EQ(draw(), 0);
  light->attributes()->forceParameterDouble(u"outlineEnable", 1);
  EXPECT_NEAR(draw(), 16, 1e-5);
}

TEST_F(Outlines, FollowEditsAndForgetWhatHasLeftTheScene) {
  addLight(Light::kClipPlaneLight);
  EXPECT_NEAR(draw(), 8, 1e-5);
  const auto data = levelOf(*makeCube(), 0).getGeometryData();
  const auto stretch = [&](double by) {
    for (const auto& patch : data->compactMeshes())
      for (int i = 0; i < 4; ++i) patch->getVertices()[i].x *= by;
  };
  stretch(2);
  levelOf(*cube, 0).setGeometryData(data);
  EXPECT_NEAR(draw(), 12, 1e-5);
  stretch(2);  // in place
  levelOf(*cube, 0).requestRecompile();
  EXPECT_NEAR(draw(), 20, 1e-5);

  scene->removeChild(cube);
  EXPECT_EQ(draw(), 0) << "although the host keeps it";
  const Ref<Group> library = groupOf({cube});
  scene->insertChild(cube);
  EXPECT_NEAR(draw(), 20, 1e-5) << "although it also stands elsewhere";
  library->removeChild(cube);
  EXPECT_NEAR(draw(), 20, 1e-5);
  EXPECT_EQ(cube->refs(), 2);
}

TEST_F(Outlines, LeaveOutWhatIsBelowAHiddenGroupOrSetAsideByACollapse) {
  addLight(Light::kClipPlaneLight);
  cube->setProperty(Node::kOriginal, true);
  scene->removeChild(cube);
  const auto assembly = groupOf({groupOf({cube})});
  scene->insertChild(assembly);
  assembly->setIsVisible(false);
  EXPECT_EQ(draw(), 0);
  assembly->setIsVisible(true);
  generator.update({{scene}});
  assembly->setIsVisible(false);  // later in the same frame, whose end clears the mark
  clean(*scene);
  EXPECT_EQ(draw(), 0);
  assembly->setIsVisible(true);
  EXPECT_NEAR(draw(), 8, 1e-5);

  const Ref<LodCollapse> collapse = new LodCollapse;
  scene->insertChild(collapse);
  collapse->setCollapseGroup(assembly);
  linkLightToNode(*light, *collapse);
  EXPECT_NEAR(draw(), 8, 1e-5);
  collapse->setMatrix(shift(0, 0, 5));
  EXPECT_EQ(draw(), 0);
  collapse->setMatrix({});
  collapse->resetCollapseState();
  EXPECT_NEAR(draw(), 8, 1e-5);
}

TEST_F(Outlines, AGroupsLightCutsWhatHasItsLookFromTheGroup) {
  const Ref<Group> group = groupOf({groupOf({cube})});
  const Ref<LodGroup> painted = makeCube();
  scene->removeChild(cube);
  scene->insertChild(group);
  group->insertChild(painted);
  painted->setMaterial(makeValues(u"a", u"b"));
  group->setMaterial(makeValues(u"a", u"b"));
  light->setLightType(Light::kClipPlaneLight);
  linkLightToNode(*light, *group);
  generator.addClipLight(u"cut");
  EXPECT_NEAR(draw(), 8, 1e-5);
  const Ref<Light> other = make<Light>(u"other");
  scene->insertChild(other);
  other->setLightType(Light::kClipPlaneLight);
  other->setLightDirection(krLinear::Normal::xAxis);
  linkLightToNode(*other, *group);
  EXPECT_NEAR(draw(), 4, 1e-5);
  painted->setMaterial(nullptr);
  EXPECT_NEAR(draw(), 8, 1e-5);
}

TEST_F(Outlines, ABoxKeepsItsCornerAlsoUnderMirrors) {
  addLight(Light::kClipBoxLight);
  light->setMatrix(shift(0.5, 0.5, 0.5));
  EXPECT_NEAR(draw(), 3, 1e-5);
  cube->setMatrix(AffineMatrix().scale(-1, 1, 1));
  EXPECT_NEAR(draw(), 3, 1e-5);
  light->setMatrix(shift(0.5, 0.5, 0.5).scale(-1));
  EXPECT_NEAR(draw(), 9, 1e-5);
  light->setMatrix(shift(0.5, 0.5, 1.5));
  EXPECT_EQ(draw(), 0) << "two of its planes cut the cube, but the corner begins above it";
  EXPECT_TRUE(generator.removeClipLight(u"cut"));
  EXPECT_FALSE(root->hasChildren());
}

TEST_F(Outlines, AreOnlyWhereNoOtherLightHasTakenThePartAway) {
  addLight(Light::kClipPlaneLight);
  const Ref<Light> other = make<Light>(u"other");
  scene->insertChild(other);
  other->setLightType(Light::kClipPlaneLight);
  linkLightToNode(*other, *cube);
  EXPECT_NEAR(draw(), 8, 1e-5) << "both planes in one place";
  other->setLightPosition({0.5, 0, 0});
  other->setLightDirection(krLinear::Normal::xAxis);
  EXPECT_NEAR(draw(), 5, 1e-5);
  EXPECT_TRUE(generator.addClipLight(u"other"));
  EXPECT_NEAR(draw(), 9, 1e-5);
  EXPECT_TRUE(generator.removeClipLight(u"other"));
  other->setLightType(Light::kClipBoxLight);
  other->setMatrix(shift(0.5, 0, -0.5));
  EXPECT_NEAR(draw(), 6.5, 1e-5);
  other->setIsVisible(false);
  EXPECT_NEAR(draw(), 8, 1e-5);
}

}  // namespace
}  // namespace krScene
