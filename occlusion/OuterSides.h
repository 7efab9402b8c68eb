#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

// Where normals may point to either side of a surface (Options::bothSides), the more open side
// counts. There are two exceptions:
// - Closed pieces take light from outside only, however near a floor may be there.
// - Grounds keep the side of their normals, so that what stands on them leaves its shadow. They are
//   open sheets with nothing behind them; the bake's own rays find them.
namespace krOcclusion {

// A channel of one float for each vertex: 1 where the side of its normal counts, -1 where it is the
// other one, 0 where the more open one does.
const krString::CString& outerSideAttrName();

// Adds the channel to the patches of one part, which join where their vertices are at one place.
// Normals that point inwards beside others that don't may be those of a hollow, such as a room.
void findOuterSides(const kr::vector<kr::Reference<krGeom::CompactMesh>>& patches);

// Of nearly all vertices of a patch that has the channel, else 0.
float commonOuterSide(const krGeom::CompactMesh& patch);

}  // namespace krOcclusion
