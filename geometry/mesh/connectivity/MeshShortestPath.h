#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Ways along the edges of a mesh. They end at a seam, where a picture or the normals change and
// vertices are doubled: to pass it, ask for the ways of meshJoinPlaces(mesh, places) from places(v)
// on, where places is MeshSeams(mesh).join().
namespace krGeom {

// For each vertex the length of the shortest way from the source and the vertex before it on that
// way; the source itself for the source. Where there is no way they are DBL_MAX and -1.
void meshSingleSourceShortestPath(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                                  int source, Array<double>& distances, Array<int>& previous);

// The vertices from source to target with both ends, so the source twice if they are the same.
// Empty when there is no way.
void meshShortestPathBetweenVertices(const CompactMesh& mesh, const MeshAdjVertices& neighbours,
                                     int source, int target, Array<int>& path);

}  // namespace krGeom
