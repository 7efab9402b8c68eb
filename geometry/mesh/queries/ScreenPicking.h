#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/MeshCoord.h"
#include "krLinear/Line.h"

// The triangle that a click on the screen hits. The matrix brings the mesh into the space of a
// rectangle around the click, and only triangles that may reach into that are tried. Hits behind
// the line's origin do not count; of equally near ones the first triangle wins. The triangle is -1
// when nothing is hit. Large meshes use the installed thread pool.
namespace krGeom {

// The rectangle reaches by r around (x, y).
MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, const int* triangles,
                                 int numTriangles, const krLinear::ProjMatrixFlt& matrix, int x,
                                 int y, int r, const krLinear::ParamLine& line);
MeshCoord meshRayIntersectScreen(const CompactMesh& mesh, const krLinear::ProjMatrixFlt& matrix,
                                 int x, int y, int r, const krLinear::ParamLine& line);
MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, const int* triangles,
                                 int numTriangles, const krLinear::ProjMatrixFlt& matrix, int x,
                                 int y, int r, const krLinear::Line& line);
MeshCoord meshRayIntersectScreen(const CompactMesh& mesh, const krLinear::ProjMatrixFlt& matrix,
                                 int x, int y, int r, const krLinear::Line& line);

// From -1 to 1 both ways, the whole view.
MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, const int* triangles,
                                 int numTriangles, const krLinear::ProjMatrixFlt& matrix,
                                 const krLinear::Line& line);
MeshCoord meshRayIntersectScreen(const CompactMesh& mesh, const krLinear::ProjMatrixFlt& matrix,
                                 const krLinear::Line& line);

// Triangle strips, over vertices that lie `stride` floats apart. The weights follow the triangle as
// ShortTriStripIterator gives it. The distance is the largest double when nothing is hit.
MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, int stride,
                                 const MeshSequenceShort& strips,
                                 const krLinear::ProjMatrixFlt& matrix, int x, int y, int r,
                                 const krLinear::ParamLine& line, double& distance);
// The same for many lines at once, with a result for each. A line without direction hits nothing.
void meshRayIntersectScreen(const float* xyz, int numVertices, int stride,
                            const MeshSequenceShort& strips, const krLinear::ProjMatrix& matrix,
                            float x0, float x1, float y0, float y1,
                            const kr::vector<krLinear::ParamLine>& lines,
                            kr::vector<double>& distances, kr::vector<MeshCoord>& coords);

}  // namespace krGeom
