/*
 * Times convexHull2d against CGAL's convex_hull_2 on the same points, first spread through a
 * square and then along a circle. The seed is fixed, so repeated runs work on equal input. Both
 * sides build a new hull in each run and hand it to bench::keep.
 */
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>
#include <CGAL/convex_hull_2.h>

#include <cmath>
#include <random>
#include <vector>

#include "geometry/plane/ConvexHull.h"
#include "tools/Compare.h"

namespace {

using krLinear::Point2;
using PeerPoint = CGAL::Exact_predicates_inexact_constructions_kernel::Point_2;

void compareOn(const char* name, const kr::vector<Point2>& points) {
  // Converted ahead of the comparison, so that neither side's work includes the copying.
  std::vector<PeerPoint> peerPoints;
  for (const Point2& p : points) peerPoints.emplace_back(p.x, p.y);
  bench::compare(
      name, 1,
      [&] {
        kr::vector<Point2> hull;
        krGeom::convexHull2d(points, hull);
        bench::keep(hull);
      },
      [&] {
        std::vector<PeerPoint> hull;
        CGAL::convex_hull_2(peerPoints.begin(), peerPoints.end(), std::back_inserter(hull));
        bench::keep(hull);
      });
}

}  // namespace

int main() {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(0, 1);
  kr::vector<Point2> square(1000000), circle(1000000);
  for (Point2& p : square) p = {number(random), number(random)};
  for (Point2& p : circle) {
    // 7 exceeds a full turn of about 6.28, so the circle closes.
    const double angle = 7 * number(random);
    p = {std::cos(angle), std::sin(angle)};
  }
  compareOn("1,000,000 points in a square", square);
  compareOn("1,000,000 points on a circle", circle);
}
