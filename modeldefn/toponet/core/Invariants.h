#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Checks what every operation of a Topology keeps, in linear time and with any links at all:
// - each list is one ring of its count, and links lead only to listed records;
// - the ring around a vertex holds exactly the coedges of the edges that end there;
// - an edge's first coedge is one of its own, and a coedge without a loop is its edge's only one;
// - the ring of a loop holds exactly its coedges, that of a face exactly its loops.
// Returns the first fault, or null. Geometry plays no part, nor whether a loop's coedges meet.
const char* findBrokenInvariant(const Topology& topology);

}  // namespace krModeling::CNetTopo
