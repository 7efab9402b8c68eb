#pragma once

#include "kr/vector.h"
#include "krGeom/BoundingBox.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Polyline.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/Line.h"

// Simple shapes. What fills a mesh is meant for an empty one: it leaves the arrays alone that the
// shape does not need. Half-edge meshes are added to, and their new edges have no twins.
//
// An axis, 0 to 2, names the coordinate that does not change; the other two follow it in turn: x
// and y for axis 2. Ranges are two numbers. Normals point along the axis.
namespace krGeom {

void constructRectangle(const float uRange[2], const float vRange[2], float w, int axis,
                        CompactMesh& mesh, bool withUVs, const float uvU[2], const float uvV[2]);
void constructRectangle(const float uRange[2], const float vRange[2], float w, int axis,
                        CompactMesh& mesh, bool withUVs);  // UVs from 0 to 1
void constructRectangle(const float uRange[2], const float vRange[2], float w, int axis,
                        TopoMesh& mesh);
void constructRectangle(const krLinear::ParamPlane& plane, CompactMesh& mesh);  // with UVs
void constructSquare(const float range[2], float w, int axis, CompactMesh& mesh, bool withUVs);
void constructSquare(const float range[2], float w, int axis, TopoMesh& mesh);

// The rectangle in the plane z = 0 without the one from its lower left to `corner`.
void constructRectangularCorner(const float xRange[2], const float yRange[2], const float corner[2],
                                CompactMesh& mesh, bool withUVs, const float uvU[2],
                                const float uvV[2]);
void constructRectangularCorner(const float xRange[2], const float yRange[2], const float corner[2],
                                CompactMesh& mesh, bool withUVs);

void constructCuboid(const float box[3][2], CompactMesh& mesh);  // with sharp edges
void constructCube(const float range[2], CompactMesh& mesh);
void constructQuadCube(const float range[2], TopoMesh& mesh);
void constructBoxEdgeLineStrips(const BoundingBox& box, CompactMesh& mesh);

void constructLineSegment(const krLinear::Point& a, const krLinear::Point& b, CompactMesh& mesh);
// From parameter 0 to 1 of the line, with t0 and t1 in the channel "T".
void constructLineSegment(const krLinear::ParamLine& line, CompactMesh& mesh, float t0, float t1);

// Angles are radians. An arc shorter than a segment is a single vertex.
void constructArc(const krLinear::Point& centre, float radius, float startAngle, float endAngle,
                  int axis, int segmentsPerHalfTurn, CompactMesh& mesh);
// n segments, at least 1, as one strip that ends on a copy of its first vertex.
void constructCircle(const krLinear::Point& centre, float radius, int axis, int n,
                     CompactMesh& mesh);
void constructDisk(const krLinear::Point& centre, float radius, int axis, int n, CompactMesh& mesh);

// A band between two radii in the plane z = 0, from angle 0 on, with n vertices on each side.
void constructAnnularArc(float innerRadius, float outerRadius, double sweep, int n,
                         CompactMesh& mesh);
// Gives such a band another shape. Does nothing with other meshes.
void updateAnnularArc(float innerRadius, float outerRadius, double sweep, CompactMesh& mesh);

// Null for fewer than two points. A closed strip ends on its first vertex.
kr::Reference<CompactMesh> constructLineStrip(const kr::vector<krLinear::Point2>& points,
                                              bool closed);
kr::Reference<CompactMesh> constructLineStrip(const kr::vector<krLinear::Point2Flt>& points,
                                              bool closed);
kr::Reference<CompactMesh> constructLineStrip(const kr::vector<krLinear::Point>& points,
                                              bool closed);

kr::Reference<CompactMesh> constructPolygonFromConvexBoundary(const Polyline2d& boundary);
// Three vertices with the channel "W": the line's origin, where it is 1, between its directions.
kr::Reference<CompactMesh> constructInfiniteLine(const krLinear::Line& line);

void addUniformNormals(CompactMesh& mesh, const krLinear::Vector& direction);

}  // namespace krGeom
