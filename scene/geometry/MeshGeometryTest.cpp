#include "scene/TestScene.h"

namespace krScene::test {
namespace {

using krSupport::GeometryData;

TEST(MeshGeometry, ConvertsPatchesByElement) {
  const auto mesh = make<MeshGeometry>();
  mesh->getPatchMap() = {{{0, 4}, {10, 7}, {25, 2}}, {{5, 3}}, {}};
  const int cases[][3] = {{0, 9, 4}, {0, 10, 7}, {0, 24, 7}, {0, 25, 2},
                          {1, 0, 3}, {2, 0, 2},  {3, 0, 3},  {-1, 0, -1}};
  for (const auto& [patch, element, expected] : cases)
    EXPECT_EQ(mesh->convertOptimizedPatchIndex(patch, element), expected);
  mesh->setGeometryData(nullptr);
  EXPECT_EQ(mesh->convertOptimizedPatchIndex(0, 0), 0);
}

TEST(MeshGeometry, IsDegenerateOnlyWhenLoadedWithoutArea) {
  EXPECT_FALSE(make<MeshGeometry>()->isDegenerate());
  const auto mesh = makeMesh(0);
  EXPECT_TRUE(mesh->isDegenerate());
  const auto faulty = makeMesh(0);
  faulty->getGeometryData()->compactMeshes()[0]->getTrianglesRaw()[1] = 1 << 28;
  EXPECT_FALSE(faulty->isDegenerate());
  addTriangle(*mesh->getGeometryData(), 1);
  EXPECT_FALSE(mesh->isDegenerate());
  EXPECT_EQ(mesh->getGeometryData()->getGuardCount(), 0);
}

TEST(MeshGeometry, CopiesGetDataOfTheirOwn) {
  const auto source = makeMesh(), assigned = makeMesh();
  source->setState(MeshGeometry::kCompiled);
  source->setDoubleSided(false);
  EXPECT_EQ(source->getState(), MeshGeometry::kUncompiled);
  source->setState(MeshGeometry::kCompiled);
  const Ref<GeometryData> former = assigned->getGeometryData();
  *assigned = *source;
  EXPECT_EQ(former->getOwnerCount(), 0);
  for (const auto& copy : {assigned, Ref<MeshGeometry>(new MeshGeometry(*source))}) {
    EXPECT_EQ(copy->getGeometryData()->getVertexCount(), 0);
    EXPECT_EQ(copy->getState(), MeshGeometry::kUncompiled);
    EXPECT_FALSE(copy->getDoubleSided());
  }
}

TEST(MeshGeometry, NewDataReachesTheBoxesAbove) {
  const auto mesh = makeMesh(1);
  const auto root = groupOf({mesh});
  root->updateBoundingBox(true);
  mesh->setGeometryData(makeMesh(4)->getGeometryData());
  EXPECT_EQ(root->updateBoundingBox(true).max.x, 4);
}

// Whether it was never built, or waits to be built again.
TEST(MeshGeometry, EachEditInPlaceReachesTheBoxesAbove) {
  for (const auto state : {MeshGeometry::kUncompiled, MeshGeometry::kCompiled}) {
    const auto rope = makeMesh(1);
    const auto root = groupOf({rope});
    rope->setState(state);
    for (const double sag : {2, 3, 4}) {
      const double corners[] = {0, 0, 0, 1, 0, 0, 1, 1, -sag};
      rope->getGeometryData()->updateMesh(corners, 3);
      rope->getGeometryData()->setLoadState(GeometryData::kLoaded);
      rope->requestRecompile();
      EXPECT_EQ(root->updateBoundingBox(false).min.z, -sag) << state;
    }
  }
}

}  // namespace
}  // namespace krScene::test
