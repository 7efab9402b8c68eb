#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// Makes one mesh of all its bodies, in their order: of those at a place the last one counts. One
// that is inside out is a tool. It takes away from all before it, however far it reaches; what
// comes after it stands in the hole. So a hole of 2 mm gets into a plate:
//
//   meshReverseWinding(drill, true);
//   kr::list<MeshPlacement> parts;
//   parts.append({{}, &plate});
//   parts.append({{}, &drill});
//   CompactMesh result;
//   meshConcatenate(result, parts, nullptr, nullptr);
//   if (!meshUniteBodies(result)) tell("The hole can't be drilled.");
//
// The triangles of a body follow each other and close it; their corners need not be joined. Where
// they aren't, the result's aren't either: meshCompact does that, before or after. Slits narrower
// than 4e-6 of the largest coordinate are closed first where that makes a body, as where a corner
// was rounded or a face is divided in another way than its neighbours. What is no body then, if
// only for one missing triangle, is a sheet, which stays whole, also where a tool passes. The
// cavity of a hollow body is a tool, too, and comes after its walls. An axle that comes between its
// two wheels is drilled by the second wheel's bore: list it last, or unite each wheel by itself
// before.
//
// What comes from a file goes through MeshRepair first. Its bodies may come in any order: an
// ashtray that lists its bowl before its walls would get it filled.
//
// False if nothing is left, or if something crosses that had to stay so: hundreds of leaves through
// each other, or a body that passes through itself and is inside out behind that, as thin walls
// whose sides have changed places. If that is less than a thousandth of the volume and a fiftieth
// of the surface, it goes instead. What is thinner than some 3e-6 of the largest coordinate of all
// that touches it stays, too.
//
// Sides may move by some 2e-6 of that coordinate. So parts are best cut near the origin, and placed
// by matrices: 1 km away, sheet metal of 2 mm can't be cut.
bool meshUniteBodies(CompactMesh& mesh);

// The same for what a file holds, as MeshRepair needs it: order means nothing, and there are no
// tools. A place is solid if it lies in more bodies than cavities, of which several that cross in
// one body count once. What is inside out is a cavity if it lies mostly in a larger body that isn't
// hollow there; else it was wound wrongly. Then it is turned with all that lies in it, if anything
// crosses or touches it, or if it stands by itself. So a drill that is longer than its plate is
// thick becomes a plug there, and a closed body that is drawn for both sides keeps the outer one.
// Only what crosses or touches becomes one: a body inside another that it doesn't touch stays.
bool meshUniteFoundBodies(CompactMesh& mesh);

// Puts the largest body first, if there are cavities: so these come after their walls, and what
// stands in them after both. Sheets come before all, in their order; after a cut that alone is a
// reason to sort. What was found in a file may hold hollow bodies inside solid ones: their cavities
// come before these, where they take nothing away. Returns whether anything has moved.
bool meshSortBodies(CompactMesh& mesh, bool isFound);

}  // namespace krGeom
