#pragma once

#include <map>
#include <utility>

#include "modelbase/scene/scene_node.h"

namespace krModelDefn {

// One run of scene_node::initialize. A node's box depends on the node and on the unit of the part
// around it, so each group is worked out once for each such unit, however many paths lead to it.
class scene_node_initializer {
 public:
  // Brings a child up to date, and answers its box.
  const bounding_box& update(scene_node& node) {
    node.update(*this);
    return node.getBoundingBox();
  }

  // The same for the item of a part with that unit; the box is in the unit around the part.
  bounding_box updateWithin(double unitMagnitude, scene_node& node);
  bounding_box toEnclosingUnit(const bounding_box& box, double unitMagnitude) const;

  // The box of a group that was met before, or null.
  const bounding_box* recall(const scene_node& group) const;
  void remember(const scene_node& group);

 private:
  double m_unitMagnitude = 0;  // of the nearest enclosing part that has one
  std::map<std::pair<const scene_node*, double>, bounding_box> m_boxes;
};

}  // namespace krModelDefn
