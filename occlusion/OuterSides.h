#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

// Where normals may point to either side of a surface (Options::bothSides), a closed piece takes
// light from outside only, however near a floor may be there. Elsewhere the more open side counts.
namespace krOcclusion {

// A channel of one float for each vertex: 1 where its normal points out of a closed piece, -1 where
// it points into it, else 0.
const krString::CString& outerSideAttrName();

// Adds the channel to the patches of one part, which join where their vertices are at one place.
void findOuterSides(const kr::vector<kr::Reference<krGeom::CompactMesh>>& patches);

// Of nearly all vertices of a patch that has the channel, else 0.
float commonOuterSide(const krGeom::CompactMesh& patch);

}  // namespace krOcclusion
