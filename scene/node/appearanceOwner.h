#pragma once

#include "scene/node/Group.h"

namespace krScene {

// The node whose whole appearance this one is drawn with: the nearest with a material, from the
// node itself upwards. Null if there is none.
inline const Node* appearanceOwner(const Node& node) {
  const Node* owner = &node;
  while (owner && !owner->hasMaterial()) owner = owner->getParent(0).get();
  return owner;
}

}  // namespace krScene
