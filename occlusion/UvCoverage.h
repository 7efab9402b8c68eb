#pragma once

#include <vector>

#include "krGeom/CompactMesh.h"

namespace krOcclusion {

// Tells whether boxes of one size meet the triangles of a mesh in the plane of its uvs. The mesh is
// borrowed; one without uvs covers nothing.
class UvCoverage {
 public:
  UvCoverage(const krGeom::CompactMesh& mesh, const krLinear::Point2Flt& halfSize);

  bool overlaps(const krLinear::Point2Flt& centre) const;

 private:
  int cellOf(float value, int axis) const;
  krLinear::Point2Flt corner(int triangle, int k) const;

  const krGeom::CompactMesh& m_mesh;
  krLinear::Point2Flt m_halfSize;
  krLinear::Range2d m_range;
  int m_side;
  std::vector<std::vector<int>> m_cells;  // the triangles that a box around a point in it may meet
};

}  // namespace krOcclusion
