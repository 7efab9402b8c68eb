#include "modelbase/stitch/box_clusters.h"

#include <algorithm>
#include <numeric>

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/space/TouchingBoxes.h"

// Each pass joins all near boxes at once, in O(n log n); the larger boxes may then reach others.
// Boxes and tolerances only grow, so the groups do not depend on the order of the joins.

namespace krModelDefn {

namespace {

using krLinear::Range3d;

constexpr double kReachShare = 0.1;

// For each box the number of its group; groups count in the order of their first boxes.
std::vector<int> joinNearBoxes(const std::vector<Range3d>& boxes, double tolerance) {
  std::vector<double> reach;
  std::vector<Range3d> reached;
  for (const Range3d& box : boxes) {
    const krLinear::Point size = box.size();
    reach.push_back(tolerance >= 0 ? tolerance : kReachShare * std::max({size.x, size.y, size.z}));
    reached.push_back(krGeom::grown(box, reach.back()));
  }
  krGeom::JoinedSets sets;
  krGeom::forEachTouchingPair(reached, [&](int i, int j) {
    if (sets.find(i) != sets.find(j) && boxes[i].intersects(boxes[j], std::max(reach[i], reach[j])))
      sets.join(i, j);
  });
  return sets.ranks(static_cast<int>(boxes.size()));
}

}  // namespace

std::vector<std::vector<int>> clusterBoxes(std::vector<Range3d> boxes, double tolerance) {
  std::vector<int> clusterOf(boxes.size());
  std::iota(clusterOf.begin(), clusterOf.end(), 0);
  if (std::ranges::any_of(boxes, &Range3d::isUnbounded)) return {clusterOf};

  for (size_t before = 0; before != boxes.size();) {
    before = boxes.size();
    const std::vector<int> groups = joinNearBoxes(boxes, tolerance);
    std::vector<Range3d> joined(std::ranges::max(groups) + 1);
    for (std::size_t i = 0; i < groups.size(); ++i) joined[groups[i]].unite(boxes[i]);
    for (int& cluster : clusterOf) cluster = groups[cluster];
    boxes = std::move(joined);
  }
  std::vector<std::vector<int>> clusters(boxes.size());
  for (int i = 0; const int cluster : clusterOf) clusters[cluster].push_back(i++);
  return clusters;
}

}  // namespace krModelDefn
