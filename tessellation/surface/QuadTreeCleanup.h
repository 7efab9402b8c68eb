#pragma once

#include "tessellation/surface/SurfaceQuadAllocator.h"

// The steps that follow subdivideSurface, in this order.
namespace krTess {

// Drops a split that only served to measure, if the halves on its two sides are divided alike.
// The halves that stay still have their old corners.
void consolidateQuadTree(SurfaceQuad* quad);

// Stretches the subtree over the box, with the samples that the dropped halves have left behind.
void assignCornerSamples(SurfaceQuad* quad, const krLinear::Range2d& box,
                         const SurfaceQuadAllocator& allocator);

// On a closed surface, gives the samples that stand for one point the same point and normal.
void reconcileSeamsAndPoles(SurfaceQuad* root);

}  // namespace krTess
