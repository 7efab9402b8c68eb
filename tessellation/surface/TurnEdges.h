#pragma once

#include <array>

#include "tessellation/boundary/EdgeFaceSide.h"
#include "tessellation/surface/TessQuadTreeSampleCollector.h"

namespace krTess {

// The numbers of the faces beyond the border before and behind one of its points, -1 for none.
using NeighbourFaces = std::array<int, 2>;

// Turns inner edges of a face for triangles that have all corners on its border and stand up from
// the surface. Where the border is bent in a plane across the surface, as along a mitre or the bow
// of a boat, they would lie in that plane, back to back with those of the neighbouring face. The
// first vertices are the border's, and `successors` gives the next one of each.
void turnEdgesAtBorder(const FaceSurface& face, const kr::vector<int>& successors,
                       const kr::vector<NeighbourFaces>& neighbours, compactMeshWorkSpace& mesh);

}  // namespace krTess
