#include "geometry/mesh/repair/FloatLengths.h"

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/space/TouchingBoxes.h"

namespace krGeom {

using krLinear::Range3d;

std::vector<double> findTouchingReaches(std::span<const Range3d> boxes) {
  std::vector<Range3d> larger;
  for (const Range3d& box : boxes) larger.push_back(grown(box, lengths::kShort * reachOf(box)));
  JoinedSets groups;
  forEachTouchingPair(larger, [&](int i, int k) { groups.join(i, k); });
  std::vector<double> reaches(boxes.size());
  for (int i = 0; i < int(boxes.size()); ++i) {
    double& reach = reaches[groups.find(i)];
    reach = std::max(reach, reachOf(boxes[i]));
  }
  for (int i = 0; i < int(boxes.size()); ++i) reaches[i] = reaches[groups.find(i)];
  return reaches;
}

}  // namespace krGeom
