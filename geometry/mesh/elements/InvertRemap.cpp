#include "geometry/mesh/elements/InvertRemap.h"

#include <algorithm>

namespace krGeom {

bool invertRemap(const Remap& remap, ArrayOfSets& inverse) {
  const int n = remap.getDomainSize();
  Array<int> pairs(2 * n);
  int numPairs = 0, last = -1;
  for (int i = 0; i < n; ++i) {
    if (remap(i) < 0) continue;
    pairs[2 * numPairs] = remap(i);
    pairs[2 * numPairs++ + 1] = i;
    last = std::max(last, remap(i));
  }
  if (n > 0 && numPairs == 0) return false;
  ArrayOfSets sets;
  if (n > 0) sets.assignFromPairs(last + 1, numPairs, pairs.data());
  inverse.swap(sets);
  return true;
}

}  // namespace krGeom
