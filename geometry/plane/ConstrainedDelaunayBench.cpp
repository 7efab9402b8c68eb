/*
 * Builds a repeatable set of points in the unit square and triangulates it twice, with krGeom and
 * with CGAL's constrained Delaunay triangulation. Both callbacks read the same points and
 * constraints, but the second first turns the runs into pairs of indices, the form CGAL takes.
 */
#include <CGAL/Constrained_Delaunay_triangulation_2.h>
#include <CGAL/Exact_predicates_inexact_constructions_kernel.h>

#include <random>
#include <vector>

#include "geometry/plane/ConstrainedDelaunay.h"
#include "tools/Compare.h"

namespace {

using krLinear::Point2;
using Kernel = CGAL::Exact_predicates_inexact_constructions_kernel;
using Peer =
    CGAL::Constrained_Delaunay_triangulation_2<Kernel, CGAL::Default, CGAL::Exact_predicates_tag>;

// A square with n points in it, joined in groups of `length` to short lines.
void compareOn(const char* name, int n, int length, double aim) {
  std::mt19937 random(1);
  // Steps shrink with the spacing of the points, about 1 / sqrt(n), so lines stay short for large
  // n: at n = 1,000,000 a step is at most 0.0003 each way.
  std::uniform_real_distribution<double> number(0, 1),
      step(-0.3 / std::sqrt(n), 0.3 / std::sqrt(n));
  kr::vector<Point2> points{{0, 0}, {1, 0}, {1, 1}, {0, 1}};
  kr::vector<int> constraints{0, 1, 2, 3}, neutral;
  // Groups are added whole, so the count may pass n: with n = 300,000 and threes it ends at
  // 300,001.
  while (points.size() < n) {
    Point2 p(number(random), number(random));
    for (int i = 0; i < length; ++i) {
      if (length > 1) constraints.append(points.size());
      points.append(p);
      p.x = std::clamp(p.x + step(random), 0., 1.), p.y = std::clamp(p.y + step(random), 0., 1.);
    }
    if (length > 1) neutral.append(length);
  }
  bench::compare(
      name, aim,
      [&] {
        krGeom::CDTReport report;
        if (!krGeom::triangulateConstrainedDelaunay(points, constraints, {4}, {}, neutral, report))
          std::abort();
        bench::keep(*report.getMesh());
      },
      [&] {
        std::vector<Peer::Point> peerPoints;
        std::vector<std::pair<std::size_t, std::size_t>> edges;
        for (const Point2& p : points) peerPoints.emplace_back(p.x, p.y);
        int first = 0;
        const auto addRun = [&](int count, bool closed) {
          // An open run of 3 gives 2 edges, a closed one of 4 gives 4, the last from index 3 back
          // to 0.
          for (int i = 0; i < count - !closed; ++i) {
            edges.emplace_back(constraints[first + i], constraints[first + (i + 1) % count]);
          }
          first += count;
        };
        addRun(4, true);
        for (const int count : neutral) addRun(count, false);
        Peer peer;
        peer.insert_constraints(peerPoints.begin(), peerPoints.end(), edges.begin(), edges.end());
        bench::keep(peer);
      },
      3);
}

}  // namespace

int main() {
  compareOn("1,000,000 points", 1000000, 1, 1.0);
  compareOn("300,000 points, joined in threes", 300000, 3, 1.0);
}
