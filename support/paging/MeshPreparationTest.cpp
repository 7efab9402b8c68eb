#include <gtest/gtest.h>

#include "geometry/mesh/TestMeshes.h"
#include "support/paging/MeshPreparation.h"

namespace krSupport {
namespace {

using krGeom::CompactMesh;

kr::Reference<CompactMesh> sheet(int n) { return new CompactMesh(krGeom::test::makeSheet(n)); }

kr::Reference<CompactMesh> sheetOfStrips(int n) {
  const auto mesh = sheet(n);
  stripify(*mesh);
  mesh->deleteTriangles();
  return mesh;
}

kr::Reference<CompactMesh> square() {
  const auto mesh = sheet(2);
  mesh->deleteTriangles();
  mesh->getPolys() = krGeom::MeshSequence(kr::vector<kr::vector<int>>{{0, 1, 3, 2}});
  return mesh;
}

// Of what is seen from above, in whichever primitives.
double area(CompactMesh mesh) {
  mesh.fullyPopulateTriangleArray();
  double sum = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto corner = [&](int i) {
      return mesh.getVerticesRaw() + 3 * mesh.getTriangles()[t].vertices[i];
    };
    const float *a = corner(0), *b = corner(1), *c = corner(2);
    sum += ((b[0] - a[0]) * (c[1] - a[1]) - (b[1] - a[1]) * (c[0] - a[0])) / 2;
  }
  return sum;
}

TEST(MeshPreparation, MergesInOrderUpToTheBudget) {
  const CompactMeshes meshes = {sheet(3), sheet(3), new CompactMesh, sheet(3), sheet(3)};
  krUtil::BitFieldAuto deleted;
  deleted.setBit(1, true);
  CompactMeshes out;
  kr::vector<PrimitiveMap> maps;
  ASSERT_TRUE(optimizeForRender(meshes, deleted, 27, out, maps, false));
  EXPECT_TRUE(maps == (kr::vector<PrimitiveMap>{{{0, 0}, {8, 3}}, {{0, 4}}}));
  EXPECT_EQ(out[0]->getNumTriangles(), 16);
  EXPECT_EQ(out[1], meshes[4]);

  EXPECT_FALSE(optimizeForRender({sheet(3)}, {}, 9, out, maps, false));
  EXPECT_TRUE(out.isEmpty() && maps.isEmpty());
}

TEST(MeshPreparation, NoSurfaceIsLostWhateverItsPrimitives) {
  for (const bool makeStrips : {false, true}) {
    const CompactMeshes meshes = {sheet(3),  square(),          sheetOfStrips(3), sheetOfStrips(4),
                                  sheet(12), sheetOfStrips(11), square()};
    CompactMeshes out;
    kr::vector<PrimitiveMap> maps;
    ASSERT_TRUE(optimizeForRender(meshes, {}, 50, out, maps, makeStrips));
    double total = 0;
    for (const auto& mesh : out) {
      EXPECT_LE(mesh->getNumVertices(), 50);
      total += area(*mesh);
    }
    EXPECT_EQ(total, 4 + 1 + 4 + 9 + 121 + 100 + 1) << makeStrips;
    EXPECT_EQ(maps.size(), out.size());
  }
}

TEST(MeshPreparation, StripsAreMergedApartAndUVsStandInForSTs) {
  const CompactMeshes meshes = {sheetOfStrips(2), sheet(2), sheetOfStrips(2), sheet(2)};
  meshes[1]->allocSTArray();
  meshes[3]->allocUVArray();
  meshes[3]->getUVsRaw()[1] = 7;
  CompactMeshes out;
  kr::vector<PrimitiveMap> maps;
  meshConcatenate({10, 11, 12, 13}, meshes, out, maps);
  EXPECT_TRUE(maps == (kr::vector<PrimitiveMap>{{{0, 11}, {2, 13}}, {{0, 10}, {2, 12}}}));
  ASSERT_TRUE(out[0]->getSTs());
  EXPECT_EQ(out[0]->getSTsRaw()[9], 7);
  EXPECT_EQ(out[1]->getNumTriangles(), 0);
  EXPECT_EQ(area(*out[1]), 2);
}

TEST(MeshPreparation, NoMeshLosesItsPictureOrShadingToANeighbour) {
  const CompactMeshes meshes = {sheet(2), sheet(2), sheet(2), sheet(2)};
  for (const int i : {0, 2}) meshes[i]->allocUVArray();
  meshes[3]->deleteNormals();
  CompactMeshes out;
  kr::vector<PrimitiveMap> maps;
  ASSERT_TRUE(optimizeForRender(meshes, {}, 1000, out, maps, false));
  EXPECT_TRUE(maps == (kr::vector<PrimitiveMap>{{{0, 0}, {2, 2}}, {{0, 1}}, {{0, 3}}}));
  EXPECT_TRUE(out[0]->getUVs() && out[0]->getNormals() && out[1]->getNormals());
}

}  // namespace
}  // namespace krSupport
