#pragma once

#include "kr/list.h"
#include "krGeom/BoundingBox.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// What meshArea measures: the triangles in space or in the UVs or STs.
enum class MeshChannel { kVertices = 0, kUVs = 2, kSTs = 3 };

// 0 without the channel. Placements move vertices only; one without a mesh has no area.
float meshArea(const CompactMesh& mesh, MeshChannel channel);
float meshArea(const MeshPlacement& placement, MeshChannel channel);
// The total and what each placement has of it. With next to no area the result is 0, and the
// fractions are the areas themselves.
float meshArea(const kr::list<MeshPlacement>& placements, MeshChannel channel,
               kr::vector<float>& fractions);

// Replace the box. It is invalid when there is nothing in it. Without a selection, which may be
// null, all vertices count.
void meshBoundingBox(const PointMesh& mesh, BoundingBox& box);
void meshBoundingBox(const PointMesh& mesh, const BitVector* selection, BoundingBox& box);
void meshBoundingBox(const PointMesh& mesh, double* min, double* max);
void meshBoundingBox(const TopoMesh& mesh, double* min, double* max);
void arrangementBoundingBox(const kr::list<MeshPlacement>& placements, BoundingBox& box);

// Of the triangles; 0 without any. The second looks at two coordinates for each vertex.
double meshLongestEdge(const CompactMesh& mesh);
double meshLongestEdge2D(const CompactMesh& mesh, const float* coords);

}  // namespace krGeom
