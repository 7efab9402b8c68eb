#pragma once

#include <map>
#include <utility>

#include "kr/vector.h"
#include "modelbase/scene/scene_node.h"

namespace krModelDefn {

class external_shape;

// One run of scene_node::initialize. A node's box depends on the node and on the unit of the part
// around it, so each is worked out once for each such unit, however many paths lead to it.
class scene_node_initializer {
 public:
  // Brings a child up to date, and answers its box.
  const bounding_box& update(scene_node& node);

  // The same for the item of a part with that unit; the box is in the unit around the part.
  bounding_box updateWithin(double unitMagnitude, scene_node& node);
  bounding_box toEnclosingUnit(const bounding_box& box, double unitMagnitude) const;

  // Those that have been met, also behind disabled choices; one may come again.
  const kr::vector<external_shape*>& getExternalShapes() const { return m_externalShapes; }
  void noteExternalShape(external_shape& shape) { m_externalShapes.append(&shape); }

 private:
  kr::vector<external_shape*> m_externalShapes;
  double m_unitMagnitude = 0;  // of the nearest enclosing part that has one
  std::map<std::pair<const scene_node*, double>, bounding_box> m_boxes;  // that may be asked again
};

}  // namespace krModelDefn
