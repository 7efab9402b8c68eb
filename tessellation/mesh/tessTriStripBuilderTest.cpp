/*
 * Builds strips from small regions and checks the compact mesh by its strip lengths, vertex count
 * and measured area, which together show whether triangles were lost, doubled or joined across a
 * seam.
 */
#include <gtest/gtest.h>

#include "tessellation/TestMeasures.h"
#include "tessellation/mesh/RegionExport.h"
#include "tessellation/mesh/TestRegions.h"
#include "tessellation/mesh/tessTriStripBuilder.h"

namespace krTess::test {
namespace {

std::vector<int> stripLengths(const krGeom::CompactMesh& mesh) {
  return {mesh.getTriStripLengths(), mesh.getTriStripLengths() + mesh.getNumTriStrips()};
}

TEST(tessTriStripBuilder, CoversAGridOnceWithItsWinding) {
  FlatRegion flat;
  // As 7 and 100 share no factor, i * 7 % 100 visits each column once per row. This fills a grid
  // of 100 by 4 in scattered order, so neighbours are rarely consecutive faces.
  for (int i = 0; i < 400; ++i) flat.square(i * 7 % 100, i / 100);
  flat->triangulate(false);
  flat->face(117)->setIsIn(false);
  const kr::Reference<krGeom::CompactMesh> mesh = new krGeom::CompactMesh;
  tessTriStripBuilder builder;
  // The second run must give the same numbers, so neither builder nor mesh may carry anything
  // over.
  for (int run = 0; run < 2; ++run) {
    builder.build(flat.region.get(), mesh.get());
    const Measures measures = measure({mesh});
    EXPECT_EQ(measures.triangles, 799);
    // The outline has 2 * (100 + 4) edges, and the triangle taken out of the interior opens three
    // more.
    EXPECT_EQ(measures.openEdges, 2 * 104 + 3);
    EXPECT_EQ(measures.backwardArea, 0);
    EXPECT_EQ(mesh->getNumVertices(), 101 * 5);
    EXPECT_EQ(std::ranges::max(stripLengths(*mesh)), 16);
    EXPECT_LT(mesh->getNumTriStrips(), 100);
  }
}

TEST(tessTriStripBuilder, SeamsEndStripsAndCollapsedQuadsComeLast) {
  FlatRegion flat;
  const tessMeshCorner pole = flat.at(5, 1), otherPole{pole.vertex, flat.at(6, 1).uv, pole.normal};
  const tessMeshCorner collapsed[] = {flat.at(5, 0), flat.at(6, 0), otherPole, pole};
  flat->createFace(collapsed);
  flat.square(8, 0);  // is left out
  flat.polygon({{0, 0}, {1, 0}, {1, 1}});
  flat.polygon({{0, 0}, {1, 1}, {0, 1}});
  // Shares the vertices at (1, 0) and (1, 1) with the first triangle but has other (u, v) records
  // there, so it needs its own strip. With the collapsed quad this makes 4 + 3 + 3 = 10 vertices.
  flat->createTriangle(flat.at(1, 1).vertex, flat.at(3, 1).uv, flat.at(1, 0).vertex,
                       flat.at(3, 0).uv, flat.at(2, 0).vertex, flat.at(2, 0).uv);
  const kr::Reference<krGeom::CompactMesh> mesh = new krGeom::CompactMesh;
  tessTriStripBuilder().build(flat.region.get(), mesh.get());
  EXPECT_EQ(stripLengths(*mesh), (std::vector{4, 3, 3}));
  EXPECT_EQ(mesh->getNumVertices(), 10);
  EXPECT_EQ(measure({mesh}).area, 2);

  tessRegionUVRectanglesToData(flat.region.get(), mesh.get(), true);
  EXPECT_EQ(stripLengths(*mesh), (std::vector{4, 3, 3, 3, 3}));
  EXPECT_EQ(measure({mesh}).area, 3);
}

}  // namespace
}  // namespace krTess::test
