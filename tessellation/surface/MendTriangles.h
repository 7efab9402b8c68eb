#pragma once

#include "tessellation/boundary/EdgeFaceSide.h"
#include "tessellation/surface/TessQuadTreeSampleCollector.h"

// Repairs of a face's triangles, which run counter-clockwise in (u, v). The border stays as it is.
namespace krTess {

// Halves inner edges that leave the surface by more than the deviation, and those of triangles that
// are turned over. The first vertices are the border's; `successors` gives the next one of each.
void splitStrayEdges(const FaceSurface& face, const kr::vector<int>& successors, double deviation,
                     compactMeshWorkSpace& mesh);

// Where the surface has no normal, a vertex gets that of its triangles.
void fillMissingNormals(bool flipNormals, compactMeshWorkSpace& mesh);

}  // namespace krTess
