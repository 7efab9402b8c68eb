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
    if (box.min[i] == m_check.min[i]) m_check.min[i] = FLT_MAX;
    if (box.max[i] == m_check.max[i]) m_check.max[i] = -FLT_MAX;
  }
}

}  // namespace krGeom
