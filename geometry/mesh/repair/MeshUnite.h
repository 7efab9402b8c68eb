#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Splits triangles that pass through each other along their common lines, and keeps of the bodies
// what lies outside: those that crossed become one. Sheets stay whole.
//
// A body that is inside out takes away from the others if more than half of it lies in them, like a
// cavity, a socket or a hole; else it is turned, with all that lies in it. So one that was wound
// wrongly and lies mostly in another is taken for a socket, and a hole that is drawn mostly beyond
// the surface for a plug. A hole may lead through a cavity. Nothing is taken away from what stands
// in a socket, like a bolt in its hole.
//
// So where hollow pipes cross, the wall of each stays in the other. For a free passage unite their
// outsides, then their insides, and take these away at last.
//
// What is inside out and crossed by nothing stays so, like a mirrored part, or a room that is to be
// seen from inside; but where furniture touches its walls, the room is turned.
//
// Where a body passes through itself and is inside out behind that, this part goes. If that is more
// than a thousandth of the volume, as of thin walls whose sides have changed places, the body stays
// as it is instead.
//
// False if something crosses that had to stay so.
bool meshUniteBodies(CompactMesh& mesh);

// Whether bodies have more in common than an edge, so that uniting makes them one: sides that lie
// on each other, or their whole place.
bool meshHasTouchingBodies(const CompactMesh& mesh);

}  // namespace krGeom
