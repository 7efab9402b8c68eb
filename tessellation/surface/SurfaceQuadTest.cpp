/*
 * Builds an adaptive tree, copies it into a second allocator and clears the first. The copy must
 * then stand on its own: its leaves have to cover the domain, and its samples and edges have to
 * fit together.
 */
#include <gtest/gtest.h>

#include "tessellation/TestShells.h"
#include "tessellation/surface/SurfaceQuadIterator.h"
#include "tessellation/surface/TessSurfaceTovra.h"

namespace krTess {
namespace {

TEST(SurfaceQuad, ACopiedTreeTilesTheDomain) {
  const krNQ::nqCompactSurface surface = test::hills();
  TesselateSurface owner(surface, test::adaptive(0.002), false);
  TessSurfaceTovra builder(owner);
  SurfaceQuadAllocator work(10), own(0);
  builder.provideAllocator(&work);
  kr::vector<double> uKnots, vKnots;
  kr::vector<int> uMults, vMults;
  ASSERT_TRUE(builder.createQuadTree(uKnots, vKnots, uMults, vMults));
  SurfaceQuad* root = builder.getQuadTree()->copy(own, nullptr);
  work.clear();
  EXPECT_FALSE(work.sampleAt({0, 0})->isInitialized());
  // Negative zero must lead to the same sample as zero.
  EXPECT_EQ(own.findSample({-0.0, 0}), root->getSample(0));

  int leaves = 0, edges = 0;
  double area = 0;
  SurfaceQuadLeafIterator leaf;
  for (leaf.sampleFrom(root); leaf.valid(); leaf.next(), ++leaves)
    area += leaf.getQuad()->getUVBBox().area();
  SurfaceQuadEdgeIterator edge;
  for (edge.sampleFrom(root); edge.valid(); edge.next()) ++edges;
  EXPECT_NEAR(area, 1, 1e-12);
  EXPECT_GT(leaves, 100);
  // The outer face is not counted, hence 1: a single quad gives 4 - 4 + 1.
  EXPECT_EQ(own.getNumSamples() - edges + leaves, 1);  // Euler's formula
}

}  // namespace
}  // namespace krTess
