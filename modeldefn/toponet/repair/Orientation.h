#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Reverses each face from which a ray along the normal crosses an odd number of faces: the normals
// of closed shells then point out of the material. A face stays as it is without a surface, and
// when no ray from it gives a clear count.
void orientOutwards(Topology& topology);

}  // namespace krModeling::CNetTopo
