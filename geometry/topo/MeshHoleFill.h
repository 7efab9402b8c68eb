#pragma once

#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

enum HoleQuality {
  kTriangulated = 0,  // no new vertices
  kRefined = 1,       // triangles as large as those around the hole, unless that takes millions
  kFaired = 2,        // and a smooth surface, unless that would cross itself
};

// Closes holes, given as numbers of boundary loops, and returns how many. Where each triangle has
// corners of its own, as in many files, meshCompact comes before. A seam, where the mesh has
// several vertices at each place, is no hole; a hole that seams cut into several loops is one, and
// it is enough to give one of them. Where a seam joins several holes, such as both ends of a tube,
// they are one loop of the mesh and all closed. To choose among them, find the boundaries of
// meshJoinPlaces(mesh, MeshSeams(mesh).join()) and give these. Triangles that hang in a hole by
// their corners have loops of their own: give these, too, unless all corners are on its rim, and
// what is missing around them is filled, so that they become part of the surface again. Where
// pictures or colours meet at the rim, each goes on into the hole on its side, unless a seam ends
// there. A hole that would need an edge which the mesh has already is left open. A loose triangle
// that hangs in it by two or three corners may cause that, and has to be deleted then. A loop that
// runs between regions wound against each other is left open, too: meshMakeOriented() first takes
// care of these. When the progress is cancelled the mesh stays as it was and the result is 0.
// Vertices that the loop passes twice may lose a triangle that hangs on them alone.
//
// kFaired goes on as the surface bends beside the hole. Only two rows of triangles along the rim
// tell that: a film that is spanned over a frame with one row is too flat.
int meshHoleFill(CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshAdjVertices& neighbours,
                 const MeshBoundaries& boundaries, const kr::list<int>& loops, HoleQuality quality,
                 krUtil::Progress& progress);

}  // namespace krGeom
