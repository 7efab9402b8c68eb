#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// The folds between triangles with a common edge. Triangles without area have none, nor have those
// on both sides of a seam, where a picture or the normals change and vertices are doubled: to find
// these too, ask for the folds of meshJoinPlaces(mesh, MeshSeams(mesh).join()).
namespace krGeom {

struct MeshDihedralAnglesResult {
  kr::vector<MeshLine> edges;  // as the triangle with the lower number winds

  // The triangles on both sides of the edges, ascending.
  void getAdjacentTriangles(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                            kr::vector<int>& out) const;
};

// The largest angle between the normals of two neighbours, in radians; 0 without any.
double meshMaxDihedralAngle(const CompactMesh& mesh, const MeshAdjTris& adjacency);

// The edges at which the faces enclose the limit or less; plane ones enclose 180 degrees. Only
// between neighbours that are wound the same way.
void meshFindAnglesLessThan(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                            double limitDegrees, MeshDihedralAnglesResult& result);

}  // namespace krGeom
