#include "geometry/space/SceneBoundingBox.h"

#include <algorithm>
#include <cfloat>

namespace krGeom {

// Each axis for itself, as the check box may have lost some.
void SceneBoundingBox::addItemBox(const BoundingBox& box) {
  for (BoundingBox* sum : {&m_check, &m_scene}) {
    for (int i = 0; i < 3; ++i) {
      sum->min[i] = std::min(sum->min[i], box.min[i]);
      sum->max[i] = std::max(sum->max[i], box.max[i]);
    }
  }
}

void SceneBoundingBox::removeItemBox(const BoundingBox& box) {
  for (int i = 0; i < 3; ++i) {
    float &min = m_check.min[i], &max = m_check.max[i];
    if (!(min <= max && min <= box.max[i] && box.min[i] <= max)) continue;
    const bool low = box.min[i] == min, high = box.max[i] == max;
    if (low && high) {
      min = FLT_MAX;
      max = -FLT_MAX;
    } else if (low) {
      min = max;
    } else if (high) {
      max = min;
    }
  }
}

}  // namespace krGeom
