#pragma once

#include <vector>

#include "geometry/mesh/repair/SplitAtLines.h"

namespace krGeom {

// Puts the parts that are kept in the place of the mesh's triangles of which there are parts, and
// tidies around the lines: what floats can hardly tell goes. What the triangles show goes on in
// their parts. `surface` is the mesh without its seams; `nextSide` leads around each edge, from one
// side of a part (3 part + corner) to the next one.
void replaceByParts(CompactMesh& mesh, const CompactMesh& surface, const CrossingLines& lines,
                    const std::vector<TrianglePart>& parts, const std::vector<int>& nextSide,
                    const std::vector<bool>& isKept);

}  // namespace krGeom
