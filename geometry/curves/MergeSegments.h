#pragma once

#include <deque>

#include "geometry/space/Segment.h"
#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krGeom/Polyline.h"

namespace krGeom {

// Joins segments whose ends meet within a tolerance into polylines, which it puts in place of what
// `out` held. Each segment is used once; one that repeats the last segment of its polyline is
// dropped, and so is a polyline whose points all coincide. A polyline of more than three points
// whose ends meet is closed: it ends on its first point. Parameters are 0, 1, 2 ...
class MergeSegments {
 public:
  class VertexMergeVeTol {
   public:
    virtual ~VertexMergeVeTol() = default;
    // Whether the end of a polyline and that of a segment, given by their ids, may be joined.
    virtual bool allowMerge(int polylineEnd, int segmentEnd) const = 0;
  };

  void operator()(kr::vector<kr::Reference<Polyline>>& out, const std::deque<Segment>& segments,
                  float tol) const;
  // Also adds, for each polyline, the ids of its vertices to `runs`. The caller deletes them. The
  // veto may be null.
  void operator()(kr::vector<kr::Reference<Polyline>>& out, std::deque<std::deque<int>*>& runs,
                  const VertexMergeVeTol* veto, const std::deque<Segment>& segments,
                  float tol) const;
};

}  // namespace krGeom
