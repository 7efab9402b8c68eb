#pragma once

#include <vector>

#include "modeldefn/toponet/core/Navigation.h"

namespace krModeling::CNetTopo {

// One way to sweep a face.
struct SweepInfo {
  kr::vector<Coedge> coedges;  // of its first loop; rail k leaves the start of coedge k
  kr::vector<Edge> rails;      // one or two
};

// One rail: a wire, or an edge of one other face, at exactly one corner. Two rails, for four sides:
// the further edges at the two ends of one side, where the other corners have none. Of two faces on
// that side, first comes the one whose rail leaves most like the swept face's own side. A face of
// one closed edge is offered twice, with the same rail.
std::vector<SweepInfo> findSweeps(Face face);

}  // namespace krModeling::CNetTopo
