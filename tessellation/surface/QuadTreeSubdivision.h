#pragma once

#include <array>

#include "kr/vector.h"
#include "tessellation/TessellationProperties.h"
#include "tessellation/surface/SurfaceQuadAllocator.h"

namespace krTess {

// The distinct knots of one direction, at least two, with their multiplicities.
struct SurfaceBreaks {
  const kr::vector<double>& knots;
  const kr::vector<int>& multiplicities;
};

// With their samples they take more than a gigabyte.
inline constexpr int kMaxQuads = 4'000'000;

// Splits the surface's domain until the tolerances hold, or coarser ones if these take too many
// quads, and returns the root. The split flags tell which splits are needed; quads may have more
// sub-quads than that until consolidateQuadTree.
SurfaceQuad* subdivideSurface(const krNQ::nqCompactSurface& surface,
                              const TessellationProperties& properties, bool flipNormals,
                              const std::array<SurfaceBreaks, 2>& breaks,
                              SurfaceQuadAllocator& allocator, int maxQuads = kMaxQuads);

// Do the edges between the samples of such a tree have to keep the deviation? Not when the
// settings, or a limit that the subdivision met, ask for a coarser mesh.
bool promisesDeviation(const TessellationProperties& properties, const SurfaceQuad& root);

}  // namespace krTess
