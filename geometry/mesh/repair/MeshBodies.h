#pragma once

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "krGeom/CompactMesh.h"

namespace krGeom {

// Whether the surface has no border. It goes on over seams, and if wanted over cuts.
bool meshIsClosed(const CompactMesh& mesh, MeshSeams::Kind kind);

// Makes one vertex of those that agree at the corners of bodies, where each triangle has its own.
// Sheets keep theirs, and with them how their triangles are wound and what is drawn for both sides.
// Returns whether there were any.
bool meshJoinCorners(CompactMesh& mesh);
// Whether triangles of such a body are wound differently, which their neighbours don't show.
bool meshHasTurnedTriangles(const CompactMesh& mesh);

// Gives each body and sheet vertices of its own where it shares some with others, as in meshes from
// STL files, and so makes it a surface. What is there twice goes first, but for the common walls of
// bodies, and for leaves that are to be seen from both sides. Where a surface would have one side
// only, it is cut open. If triangles may be added, they close it again (meshCloseTwists), and give
// inner walls their other side (meshMissingWalls). Returns whether the mesh has changed.
bool meshSeparateBodies(CompactMesh& mesh, bool addsTriangles);

}  // namespace krGeom
