#pragma once

#include <vector>

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// The faces with a closed space on either side: the walls between the cells of a body, and a sheet
// that was turned all round, which lies across one. Faces without a surface count as missing. A
// body with a gap encloses nothing, and keeps all of them.
//
// A space without an outer face may be a cell or a cavity, whose walls stay. It is a cavity if
// sheets lie only across its neighbours, or if each of its walls has an edge, other than a seam,
// where only two faces meet. So clean up a hollow body that was turned from several faces before
// you delete these.
std::vector<Face> findInsideFaces(const Topology& topology);

}  // namespace krModeling::CNetTopo
