#pragma once

#include "geometry/mesh/repair/GrownPieces.h"
#include "geometry/mesh/repair/MeshPieces.h"

namespace krGeom {

// A body has a sheet if one hangs on it or reaches into it with a corner.
enum class SlitsOf { kAllBodies, kBodiesWithoutSheets };

// Closes slits that are as narrow as rounding makes them (lengths::kTouching), and than half of the
// sides at their corners, where a body comes out of it. They are left where a corner was rounded,
// and where a face is divided in another way than those beside it. Corners come to one place, sides
// are divided where others have a corner, and needles along the body go. Sheets stay as they are.
// The parts of a triangle follow each other. Returns whether the mesh has changed.
bool meshCloseSlits(CompactMesh& mesh, const GrownPieces& pieces,
                    SlitsOf which = SlitsOf::kAllBodies);
bool meshCloseSlits(CompactMesh& mesh, const MeshPieces& pieces,
                    SlitsOf which = SlitsOf::kAllBodies);

}  // namespace krGeom
