/*
 * Builds small test regions from plain coordinates: a corner is made when its position is first
 * asked for and reused afterwards, so polygons that touch share vertices and (u, v) records.
 */
#pragma once

#include <map>

#include "tessellation/mesh/tessMeshRegion.h"

namespace krTess::test {

// For tests: a region in the plane z = 0 whose corners are known by their position.
class FlatRegion {
 public:
  tessMeshRegion* operator->() const { return region.get(); }

  // Positions match only if they are equal as doubles. The reference stays usable as more corners
  // come, because a map does not move its entries.
  const tessMeshCorner& at(double u, double v) {
    tessMeshCorner& corner = m_corners[{u, v}];
    if (!corner.vertex) {
      corner = {region->createVertex({u, v, 0}, kEdgeVertex), region->createUVVertex({u, v}),
                region->createVertexNormal({0, 0, 1})};
    }
    return corner;
  }
  FaceRef polygon(std::initializer_list<krLinear::Point2> points) {
    kr::vector<tessMeshCorner> corners;
    for (const krLinear::Point2& p : points) corners.append(at(p.x, p.y));
    return region->createFace(corners);
  }
  FaceRef square(double u, double v) {
    return polygon({{u, v}, {u + 1, v}, {u + 1, v + 1}, {u, v + 1}});
  }
  // Counterclockwise, with the reflex corner (1,1) at the end of its first edge.
  FaceRef ell() { return polygon({{2, 1}, {1, 1}, {1, 2}, {0, 2}, {0, 0}, {2, 0}}); }

  const kr::Reference<tessMeshRegion> region = new tessMeshRegion;

 private:
  std::map<std::pair<double, double>, tessMeshCorner> m_corners;
};

}  // namespace krTess::test
