#pragma once

#include <utility>
#include <vector>

#include "geometry/mesh/repair/GrownPieces.h"
#include "krGeom/CompactMesh.h"

namespace krGeom {

// What the bodies of a mesh from a file mean to each other. Their order means nothing there, and
// there are no tools: what is inside out is a cavity, or was wound wrongly.
struct FoundBodies {
  std::vector<bool> isToTurn;                 // pieces; if there are any, all else is left open
  std::vector<std::pair<int, int>> touching;  // those that cross or touch, or are in one
                                              // place, and cavities with what is around them
  std::vector<std::vector<int>> holders;      // the bodies in which each cavity mostly lies
};

// Brings the pieces into an order that suits how they are united: what is hollow, each with its
// cavities, then all others. What is inside out though nothing crosses it, as a room that is to be
// seen from inside, becomes a sheet, unless it stands by itself. The pieces grow for that.
FoundBodies findBodies(GrownPieces& pieces);

// Whether bodies have more in common than an edge, so that uniting makes them one: sides that lie
// on each other, or their whole place. Also if one stands inside out by itself, and so is turned.
bool meshHasTouchingBodies(const CompactMesh& mesh);

}  // namespace krGeom
