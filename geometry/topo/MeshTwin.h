#pragma once

#include "krGeom/TopoMesh.h"

namespace krGeom {

// Links half-edges that join the same two vertices and have no twin yet, whichever way they run.
// Where there are more than two they are taken in pairs. Sends one notice if it linked any.
void meshTwin(TopoMesh& mesh);

// The same for editors that send their own notice. Whether it linked any.
bool linkTwins(TopoMesh& mesh);

}  // namespace krGeom
