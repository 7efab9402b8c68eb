#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

// Which triangles, or lines, meet each leaf of an octree over the mesh's vertices. One that fits
// into a leaf may be missing in others that it only touches. Triangles that refer to vertices which
// the mesh lacks are in none.
namespace krGeom {

void computeOctreeTris(const CompactMesh& mesh, const Octree& octree, OctreeTris& result);
void meshOctreeLines(const CompactMesh& mesh, const Octree& octree, OctreeLines& lines);

}  // namespace krGeom
