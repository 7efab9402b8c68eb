#pragma once

#include "geometry/plane/TriangulatePolygon.h"
#include "krGeom/BoundingBox.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/MeshCoord.h"

// Small questions about the triangles of a mesh. Indices are trusted.
namespace krGeom {

// Each edge once, its smaller vertex first, in ascending order. The caller frees `lines` with
// delete[]; it is null without triangles.
void meshTrianglesAsLines(const CompactMesh& mesh, int& numLines, int*& lines);

// Fills an empty triangle list from the polygons, which stay. Without it most functions see nothing
// of them.
void meshTriangulate(CompactMesh& mesh);
void meshTriangulate(CompactMesh& mesh, Remap& triangleToPolygon);

// Whether the surface is there only as polygons, strips or fans.
inline bool lacksTriangles(const CompactMesh& mesh) {
  return mesh.getNumTriangles() == 0 && mesh.hasSurfaceData();
}

// Whether the mesh has the vertices that the triangle refers to. What comes from files and hosts
// may refer to others, so ask before anything below.
inline bool hasCorners(const CompactMesh& mesh, const MeshTriangle& triangle) {
  const unsigned count = mesh.getNumVertices();
  return unsigned(triangle[0]) < count && unsigned(triangle[1]) < count &&
         unsigned(triangle[2]) < count;
}

void meshTriBoundingBox(const MeshVertex* vertices, const MeshTriangle& triangle, BoundingBox& box);
void meshTriBoundingBoxes(const MeshVertex* vertices, const MeshTriangle* triangles, int count,
                          BoundingBox* boxes);

// The triangle of the result is -1 when this one has no area.
MeshCoord meshTriClosestPt(const float* vertices, const int* triangles, int triangle,
                           const krLinear::Point& p);

inline krLinear::Point cornerPoint(const float* vertices, int vertex) {
  return krLinear::Point(krLinear::PointFlt(vertices + 3L * vertex));
}

// (0, 0, 1) for a triangle without area, as triNormal gives it.
inline krLinear::Normal meshTriNormal(const float* vertices, const int* triangle) {
  return triNormal(cornerPoint(vertices, triangle[0]), cornerPoint(vertices, triangle[1]),
                   cornerPoint(vertices, triangle[2]), true);
}

// Invalid for a triangle without area.
inline krLinear::Normal trueTriNormal(const float* vertices, const MeshTriangle& triangle) {
  return triNormal(cornerPoint(vertices, triangle[0]), cornerPoint(vertices, triangle[1]),
                   cornerPoint(vertices, triangle[2]), false);
}

}  // namespace krGeom
