/*
 * Turns faces and point lists into line strips, and faces with three or four sides of some length
 * into a compact mesh. The line functions add to what the data already holds, while the mesh
 * function takes a TessToCompactConverter from init through one call per face to generate.
 */
#include "tessellation/mesh/RegionExport.h"

#include "tessellation/mesh/TessToCompactConverter.h"
#include "tessellation/mesh/tessMeshRegion.h"

namespace krTess {
namespace {

krLinear::PointFlt inSpace(const krLinear::Point2& p) { return {float(p.x), float(p.y), 0}; }
krLinear::PointFlt inSpace(const krLinear::Point& p) { return krLinear::PointFlt(p); }

CurveLineStrip& appendLine(CurveData& data) {
  data.append(new CurveLineStrip);
  return *data.back();
}

template <class Point>
void appendPoints(const kr::vector<Point>& points, CurveData& data) {
  CurveLineStrip& line = appendLine(data);
  for (int i = 0; i < points.size(); ++i) line.append({inSpace(points[i]), double(i)});
}

void appendOutline(const tessMeshFace& face, CurveData& data, bool uv) {
  CurveLineStrip& line = appendLine(data);
  const auto append = [&](const tessMeshCorner& corner, double parameter) {
    line.append({uv ? inSpace(corner.uv->point()) : inSpace(corner.vertex->point()), parameter});
  };
  // The start of the first edge closes the line, as the other points are ends of edges; a
  // triangle's four points get the parameters 3, 0, 1, 2.
  if (face.firstEdge()) append(face.firstEdge()->start(), face.getNumEdges());
  for (int i = 0; const tessMeshEdge* edge : face.edges()) append(edge->end(), i++);
}

}  // namespace

void tessFacesToData(const kr::Reference<tessMeshRegion>& region, const kr::vector<int>& faceIds,
                     CurveData& data, bool uv) {
  // The ids pick faces as they are: invalid and outside ones are drawn too.
  for (const int id : faceIds) appendOutline(*region->face(id), data, uv);
}

void tessRegionToData(const kr::Reference<tessMeshRegion>& region, CurveData& data, bool uv) {
  for (const FaceRef& face : region->getFaces())
    if (face->isIn() && face->isValid()) appendOutline(*face, data, uv);
}

void tessRegionUVRectanglesToData(const tessMeshRegion* region, krGeom::CompactMesh* mesh,
                                  bool uv) {
  TessToCompactConverter converter;
  converter.useUV(uv);
  converter.init(region, mesh);
  for (const FaceRef& face : region->getFaces()) {
    if (!face->isIn() || !face->isValid()) continue;
    kr::vector<const tessMeshEdge*> sides;
    for (const tessMeshEdge* edge : face->edges())
      if (!edge->isEdgeDegenerate()) sides.append(edge);
    // A side stands for its end corner. For the loop P0-P1-P2-P3 the strip is P1, P0, P2, P3,
    // whose two triangles share the diagonal P0-P2; taken in loop order, the two would overlap.
    if (sides.size() == 4) converter.newTriStrip({sides[0], sides[3], sides[1], sides[2]});
    if (sides.size() == 3) converter.newTriangle(sides[0], sides[1], sides[2]);
  }
  converter.generate();
}

void pointsToData(const kr::vector<krLinear::Point2>& points, CurveData& data) {
  appendPoints(points, data);
}

void pointsToData(const kr::vector<krLinear::Point>& points, CurveData& data) {
  appendPoints(points, data);
}

}  // namespace krTess
