#pragma once

#include "tessellation/boundary/EdgeFaceSide.h"
#include "tessellation/surface/TessQuadTreeSampleCollector.h"

namespace krTess {

// Turns inner edges of a face for triangles that have all corners on its border and stand up from
// the surface. Where the border is bent in a plane across the surface, as along a mitre, they would
// lie in that plane, back to back with those of the neighbouring face. The first vertices are the
// border's, and `successors` gives the next one of each.
void turnEdgesAtBorder(const FaceSurface& face, const kr::vector<int>& successors,
                       compactMeshWorkSpace& mesh);

}  // namespace krTess
