#pragma once

#include "kr/ReferenceCount.h"
#include "krGeom/CompactMesh.h"
#include "tessellation/ResultRecords.h"

// Regions and point lists in forms that can be looked at. With `uv`, points are (u, v, 0).
namespace krTess {

class tessMeshRegion;

// Both append a closed line for each face; of n edges it has the parameters n, 0, 1 ... n - 1. It
// is empty for a face without edges. The second takes the faces that are valid and inside.
void tessFacesToData(const kr::Reference<tessMeshRegion>& region, const kr::vector<int>& faceIds,
                     CurveData& data, bool uv);
void tessRegionToData(const kr::Reference<tessMeshRegion>& region, CurveData& data, bool uv);

// The valid faces inside that have three or four edges which are not degenerate. Those with four
// come out wound against their loops.
void tessRegionUVRectanglesToData(const tessMeshRegion* region, krGeom::CompactMesh* mesh, bool uv);

// Both append one open line, whose parameters count the points.
void pointsToData(const kr::vector<krLinear::Point2>& points, CurveData& data);
void pointsToData(const kr::vector<krLinear::Point>& points, CurveData& data);

}  // namespace krTess
