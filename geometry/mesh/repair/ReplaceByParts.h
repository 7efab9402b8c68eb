#pragma once

#include <vector>

#include "geometry/mesh/repair/GrownPieces.h"
#include "geometry/mesh/repair/SplitAtLines.h"

namespace krGeom {

// Puts the parts that are kept in the place of the mesh's triangles of which there are parts, and
// tidies around the lines: what floats can hardly tell goes. What the triangles show goes on in
// their parts. These are parts of `pieces.surface()`, which is the mesh without its seams. Behind
// each triangle lies the one that `backs` gives, turned over, or none if that is -1: it gets the
// same parts.
void replaceByParts(CompactMesh& mesh, const GrownPieces& pieces, const CrossingLines& lines,
                    const std::vector<TrianglePart>& parts, const std::vector<bool>& isKept,
                    const std::vector<int>& backs);

}  // namespace krGeom
