#pragma once

#include "modelbase/material/texture_mapping.h"
#include "modeldefn/presentation/presentation_assignment.h"

namespace krModelDefn {

class scene_node;

// Turns the looks of scene nodes into style assignments, which share the nodes' styles.
class node_styles {
 public:
  // Null for a node without styles and shaders. A node without shaders has one style for both
  // sides.
  kr::Reference<presentation_style_assignment> createAssignment(const scene_node& node);

 private:
  kr::Reference<surface_side_style> sideStyle(const scene_node& node, bool front);
  kr::Reference<texture_mapping> getNewSharedMapping(const texture_mapping& original);

  kr::vector<kr::Reference<texture_mapping>> m_sharedMappings;
};

}  // namespace krModelDefn
