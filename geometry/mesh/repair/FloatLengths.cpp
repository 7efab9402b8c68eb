#include "geometry/mesh/repair/FloatLengths.h"

#include <unordered_map>

#include "geometry/mesh/elements/JoinedSets.h"
#include "geometry/space/TouchingBoxes.h"
#include "krLinear/operations.h"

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

std::vector<StretchLoop> joinStretches(std::span<const Stretch> stretches) {
  JoinedSets joined;  // points
  for (const Stretch& stretch : stretches) joined.join(stretch.points[0], stretch.points[1]);
  std::vector<StretchLoop> loops;
  std::unordered_map<int, int> numbers;
  for (int i = 0; i < int(stretches.size()); ++i) {
    const int set = joined.find(stretches[i].points[0]);
    const auto [number, isNew] = numbers.emplace(set, int(loops.size()));
    if (isNew) loops.emplace_back();
    loops[number->second].stretches.push_back(i);
  }
  for (StretchLoop& loop : loops) {
    const krLinear::Point first = stretches[loop.stretches[0]].places[0];
    double area = 0, narrow = 0;  // doubled, and that of a narrow one as long
    for (const int i : loop.stretches) {
      const auto& [points, places, reach] = stretches[i];
      area += cross(places[0] - first, places[1] - first).length();
      narrow += lengths::kNarrow * reach * distance(places[0], places[1]);
    }
    loop.isNarrow = area <= narrow;
  }
  return loops;
}

}  // namespace krGeom
