#pragma once

#include <vector>

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// The faces with a closed space on either side: the walls between the cells of a body, and a sheet
// that was turned all round, which lies across one. Faces without a surface count as missing. A
// body with a gap encloses nothing, and keeps all of them. A pocket under its lid is a cell like
// others: to keep it, delete the lid first.
//
// A space without an outer face may also be a cavity, whose walls stay. It is one if sheets lie
// only across its neighbours, if each of its walls has an edge, other than a seam, where only two
// faces meet, or if it was a pocket of a cleaned body before a plate was extruded over it. So leave
// the sheet in a hollow body that was turned from several faces: it goes with the walls. And clean
// a housing while it is open, with all that stands in it: floor, walls and lid at once have the
// faces of a full block, and are filled.
std::vector<Face> findInsideFaces(const Topology& topology);

}  // namespace krModeling::CNetTopo
