#include "modelbase/stitch/box_clusters.h"

#include <algorithm>
#include <numeric>

#include "geometry/space/TouchingBoxes.h"
#include "modelbase/stitch/joined_sets.h"

// Each pass joins all near boxes at once, in O(n log n); the larger boxes may then reach others.
// Boxes and tolerances only grow, so the groups do not depend on the order of the joins.

namespace krModelDefn {

namespace {

using krLinear::Range3d;

constexpr double kReachShare = 0.1;

// For each box the number of its group; groups count in the order of their first boxes.
kr::vector<int> joinNearBoxes(const std::vector<Range3d>& boxes, double tolerance) {
  std::vector<double> reach;
  std::vector<Range3d> reached;
  for (const Range3d& box : boxes) {
    const krLinear::Point size = box.size();
    reach.push_back(tolerance >= 0 ? tolerance : kReachShare * std::max({size.x, size.y, size.z}));
    reached.push_back(krGeom::grown(box, reach.back()));
  }
  joined_sets sets(static_cast<int>(boxes.size()));
  krGeom::forEachTouchingPair(reached, [&](int i, int j) {
    const int a = sets.find(i), b = sets.find(j);
    if (a != b && boxes[i].intersects(boxes[j], std::max(reach[i], reach[j])))
      sets.join(std::min(a, b), std::max(a, b));
  });
  return sets.renumber();
}

}  // namespace

std::vector<std::vector<int>> clusterBoxes(std::vector<Range3d> boxes, double tolerance) {
  std::vector<int> clusterOf(boxes.size());
  std::iota(clusterOf.begin(), clusterOf.end(), 0);
  if (std::ranges::any_of(boxes, &Range3d::isUnbounded)) return {clusterOf};

  for (size_t before = 0; before != boxes.size();) {
    before = boxes.size();
    const kr::vector<int> groups = joinNearBoxes(boxes, tolerance);
    std::vector<Range3d> joined(std::ranges::max(groups) + 1);
    for (int i = 0; i < groups.size(); ++i) joined[groups[i]].unite(boxes[i]);
    for (int& cluster : clusterOf) cluster = groups[cluster];
    boxes = std::move(joined);
  }
  std::vector<std::vector<int>> clusters(boxes.size());
  for (int i = 0; const int cluster : clusterOf) clusters[cluster].push_back(i++);
  return clusters;
}

}  // namespace krModelDefn
