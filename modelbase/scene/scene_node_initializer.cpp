/*
 * Works out boxes from the leaves up: a node's own update gets this initializer and can call back
 * for its children, with the unit of the nearest enclosing part held in m_unitMagnitude.
 */
#include "modelbase/scene/scene_node_initializer.h"

#include "modelbase/scene/scene_branches.h"

namespace krModelDefn {

const bounding_box& scene_node_initializer::update(scene_node& node) {
  bounding_box& box = node.getBoundingBox();
  if (!node.mayRecur()) return node.update(*this), box;
  // node.update may add entries of its own meanwhile; std::map leaves `known` valid through that.
  const auto [known, isNew] = m_boxes.try_emplace({&node, m_unitMagnitude});
  if (isNew) {
    node.update(*this);
    known->second = box;
  }
  return box = known->second;
}

bounding_box scene_node_initializer::updateWithin(double unitMagnitude, scene_node& node) {
  const double enclosing = m_unitMagnitude;
  if (unitMagnitude > 0) m_unitMagnitude = unitMagnitude;
  const bounding_box& box = update(node);
  // Has to be put back before toEnclosingUnit, which scales to the unit in m_unitMagnitude.
  m_unitMagnitude = enclosing;
  return toEnclosingUnit(box, unitMagnitude);
}

bounding_box scene_node_initializer::toEnclosingUnit(const bounding_box& box,
                                                     double unitMagnitude) const {
  const double scale = scene_node_part::unitScale(unitMagnitude, m_unitMagnitude);
  return scale == 1 ? box : bounding_box(box * krLinear::AffineMatrix(scale));
}

}  // namespace krModelDefn
