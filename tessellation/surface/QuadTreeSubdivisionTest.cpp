/*
 * Subdivides two shapes into quad trees and checks how the quads are spent. Under a tight limit
 * the tree has to report that it was cut short and still be refined everywhere, and closing a
 * turned profile must hardly raise the number of leaves.
 */
#include <gtest/gtest.h>

#include "krLinear/operations.h"
#include "tessellation/TestShells.h"
#include "tessellation/curve/splineWrapper.h"
#include "tessellation/surface/QuadTreeSubdivision.h"

namespace krTess {
namespace {

TEST(QuadTreeSubdivision, IsCoarserEverywhereWhenThereWouldBeTooManyQuads) {
  constexpr int kFew = 5000;
  const krNQ::nqCompactSurface ring = test::compact(test::torus(5, 1));
  kr::vector<double> us, vs;
  kr::vector<int> uMults, vMults;
  getSurfaceBreaks(ring, 0, us, uMults);
  getSurfaceBreaks(ring, 1, vs, vMults);
  SurfaceQuadAllocator allocator(1000);
  SurfaceQuad* root = subdivideSurface(ring, test::adaptive(1e-4), false,
                                       {{{us, uMults}, {vs, vMults}}}, allocator, kFew);
  EXPECT_TRUE(root->isCutShort());
  // With kFew at 5000 this asks for more than 1250 quads, so a tree that gave up early fails.
  EXPECT_GT(allocator.getNumQuads(), kFew / 4);
  double widest = 0;
  root->forEachQuad([&](const SurfaceQuad& quad) {
    // Corners 0 and 3 are opposite, so this is a leaf's diagonal in space. One region left coarse
    // is enough to exceed the bound.
    if (quad.isLeafQuad())
      widest = std::max(widest, distance(quad.getSample(0)->point, quad.getSample(3)->point));
  });
  EXPECT_LT(widest, 1.5);
}

// It sweeps nothing but a line, whose normals are rounding.
TEST(QuadTreeSubdivision, ASideOnTheAxisOfATurnedProfileCostsNothing) {
  int leaves[2] = {};
  for (int closed : {0, 1}) {
    const krNQ::nqCompactSurface surface = test::turnedHouse(1, closed);
    kr::vector<double> us, vs;
    kr::vector<int> uMults, vMults;
    getSurfaceBreaks(surface, 0, us, uMults);
    getSurfaceBreaks(surface, 1, vs, vMults);
    SurfaceQuadAllocator allocator(1000);
    subdivideSurface(surface, test::adaptive(0.01, 10), false, {{{us, uMults}, {vs, vMults}}},
                     allocator, 100000)
        ->forEachQuad([&](const SurfaceQuad& quad) { leaves[closed] += quad.isLeafQuad(); });
  }
  EXPECT_LT(leaves[1], 1.1 * leaves[0]);
}

}  // namespace
}  // namespace krTess
