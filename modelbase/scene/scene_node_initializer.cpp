#include "modelbase/scene/scene_node_initializer.h"

#include "modelbase/scene/scene_branches.h"

namespace krModelDefn {

bounding_box scene_node_initializer::updateWithin(double unitMagnitude, scene_node& node) {
  const double enclosing = m_unitMagnitude;
  if (unitMagnitude > 0) m_unitMagnitude = unitMagnitude;
  const bounding_box& box = update(node);
  m_unitMagnitude = enclosing;
  return toEnclosingUnit(box, unitMagnitude);
}

bounding_box scene_node_initializer::toEnclosingUnit(const bounding_box& box,
                                                     double unitMagnitude) const {
  const double scale = scene_node_part::unitScale(unitMagnitude, m_unitMagnitude);
  return scale == 1 ? box : bounding_box(box * krLinear::AffineMatrix(scale));
}

const bounding_box* scene_node_initializer::recall(const scene_node& group) const {
  const auto found = m_boxes.find({&group, m_unitMagnitude});
  return found == m_boxes.end() ? nullptr : &found->second;
}

void scene_node_initializer::remember(const scene_node& group) {
  m_boxes.emplace(std::pair(&group, m_unitMagnitude), group.getBoundingBox());
}

}  // namespace krModelDefn
