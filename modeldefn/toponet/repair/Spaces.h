#pragma once

#include <vector>

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// The faces with a closed space on either side: the walls between the cells of a body, and a sheet
// that was turned all round, which lies across one. Faces without a surface count as missing. A
// body with a gap encloses nothing, and keeps all of them. A pocket under its lid is a cell like
// others: to keep it, delete the lid first. So is one under a plate that was extruded from several
// faces, as a pin that was sunk there has the same faces.
//
// A space without an outer face may also be a cavity, whose walls stay. It is one if sheets lie
// only across its neighbours, or if each of its walls has an edge, other than a seam, where only
// two faces meet. So leave the sheet in a hollow body that was turned from several faces: it goes
// with the walls.
std::vector<Face> findInsideFaces(const Topology& topology);

}  // namespace krModeling::CNetTopo
