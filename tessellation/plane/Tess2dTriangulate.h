#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krTess {

// Triangulates small simple polygons by ear clipping, cubic at worst. An object serves one thread,
// call after call. For large polygons and holes there is Tess2dConstrainedTriangulate.
class Tess2dTriangulate {
 public:
  void useImproved(bool) {}  // there is one method

  // Three indices for each triangle; none for fewer than three points. Both flags are trusted: a
  // convex polygon becomes a fan, and so does what has no ears. Always true.
  bool triangulate(const kr::vector<krLinear::Point2>& points, bool counterClockwise, bool convex,
                   kr::vector<int>& triangles);

 private:
  int findEar(const kr::vector<krLinear::Point2>& points, bool counterClockwise) const;
  int at(int position) const { return m_rest[position % m_rest.size()]; }

  kr::vector<int> m_rest;  // the polygon that is left
};

}  // namespace krTess
