#pragma once

#include "kr/list.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// The rims of the holes that have these boundary loops. A loop follows its piece of the surface, so
// where pieces only touch at corners, like a triangle that hangs in a hole, one goes round the hole
// and one round the triangle. The holes lie between: from such a corner each rim goes on along the
// piece that comes next around it. Such a ring may pass a vertex twice. Loops that touch no other
// one stay as they are, and so do those of bodies that touch. What hangs by all of its corners
// counts without being listed.
kr::vector<kr::vector<int>> findHoleRings(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                          const MeshBoundaries& boundaries,
                                          const kr::list<int>& loops);

}  // namespace krGeom
