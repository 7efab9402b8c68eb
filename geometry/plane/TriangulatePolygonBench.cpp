/*
 * Times triangulatePolygon against CGAL's triangulate_hole_polyline on the same wavy ring of 500
 * points. The ring is built once, before the measuring, in the point types of both libraries. Then
 * two lambdas fill a fresh vector of triangles and hand it to bench::keep.
 */
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>
#include <CGAL/Polygon_mesh_processing/triangulate_hole.h>

#include <cmath>
#include <vector>

#include "geometry/plane/TriangulatePolygon.h"
#include "tools/Compare.h"

namespace {

using krLinear::Point;
using PeerPoint = CGAL::Exact_predicates_inexact_constructions_kernel::Point_3;

}  // namespace

int main() {
  kr::vector<Point> ring;
  std::vector<PeerPoint> peerRing;
  for (int i = 0; i < 500; ++i) {
    const double angle = 2 * M_PI * i / 500, r = 1 + 0.3 * std::sin(7 * angle);
    ring.append({r * std::cos(angle), r * std::sin(angle), 0.2 * std::cos(11 * angle)});
    peerRing.emplace_back(ring[i].x, ring[i].y, ring[i].z);
  }
  bench::compare(
      "a ring of 500 points", 1,
      [&] {
        kr::vector<int> triangles;
        krGeom::triangulatePolygon(ring, triangles);
        bench::keep(triangles);
      },
      [&] {
        std::vector<CGAL::Triple<int, int, int>> triangles;
        namespace params = CGAL::parameters;
        // Both shortcuts of CGAL are off, so that it searches among all triangles of the ring, not
        // just those of a Delaunay triangulation.
        CGAL::Polygon_mesh_processing::triangulate_hole_polyline(
            peerRing, std::back_inserter(triangles),
            params::use_delaunay_triangulation(false).use_2d_constrained_delaunay_triangulation(
                false));
        bench::keep(triangles);
      },
      3);
}
