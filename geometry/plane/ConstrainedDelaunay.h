#pragma once

#include "geometry/plane/CDTReport.h"

namespace krGeom {

// Triangulates the region inside the outer loops and outside the holes, through all points in it.
//
// `constraints` names points: one run after the other, as long as the counts say, outer loops
// first, then holes, then neutral lines, which only become edges. Loops close by themselves and may
// run either way. Lines may cross; they get a vertex there. Where they come within the report's
// tolerance of a vertex, they bend through it. Islands in holes are left out: triangulate them by
// themselves.
//
// False, with a diagnostic and no mesh, for wrong indices or counts, for coordinates that are not
// finite, and when the tolerance is so large that the triangulation would fold.
bool triangulateConstrainedDelaunay(const kr::vector<krLinear::Point2>& points,
                                    const kr::vector<int>& constraints,
                                    const kr::vector<int>& outerCounts,
                                    const kr::vector<int>& holeCounts,
                                    const kr::vector<int>& neutralCounts, CDTReport& report);

}  // namespace krGeom
