#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Takes out vertices where faces enclose the angle or less. Each goes into a neighbour, so nothing
// opens, and only the triangles around it change. A fold stays where that would hardly shorten it,
// as around a leaf, and where triangles lie on each other but their vertices are right, as in a
// polygon that was cut up wrongly. Seams are no folds. The mesh must be manifold and wound
// consistently. Returns whether it changed.
bool meshRemoveFolds(CompactMesh& mesh, double angleDegrees);

}  // namespace krGeom
