#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Reverses each face from which a ray along the normal crosses an odd number of faces: the normals
// of closed shells then point out of the material. Where no ray gives a clear count, as from a face
// without area, the face follows its neighbours. Without a surface it stays as it is.
void orientOutwards(Topology& topology);

}  // namespace krModeling::CNetTopo
