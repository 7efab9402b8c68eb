#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Reverses faces until their normals point out of the material. Two faces that share an edge with
// no third one then look the same way; where there is no inside, as on a flat sheet, that is the
// way of the most. A closed body that lies within another one is a cavity in it. Without a surface
// a face stays as it is.
void orientOutwards(Topology& topology);

}  // namespace krModeling::CNetTopo
