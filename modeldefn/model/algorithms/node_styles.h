#pragma once

#include "modelbase/model/model_style.h"
#include "modelbase/style/own_side_styles.h"
#include "modeldefn/model/algorithms/node_looks.h"
#include "modeldefn/presentation/presentation_assignment.h"

namespace krModelDefn {

class hierarchical_shell;
class scene_node;

// Turns the looks of scene nodes into style assignments for another model, which has imported the
// materials. They share the nodes' styles but for those whose materials were copied.
class node_styles {
 public:
  explicit node_styles(model_style& target) : m_target(target), m_own(target) {}

  static unsigned kindsOf(const scene_node& node);  // that it has
  // Null for none.
  kr::Reference<presentation_style_assignment> createAssignment(const node_looks& looks);
  void adoptFaceStyles(hierarchical_shell& shell);  // which were a node's

 private:
  kr::Reference<surface_side_style> sideStyle(const scene_node& node, bool front);
  kr::Reference<texture_mapping> getNewSharedMapping(const texture_mapping& original);

  model_style& m_target;
  own_side_styles m_own;
  kr::vector<kr::Reference<texture_mapping>> m_sharedMappings;
};

}  // namespace krModelDefn
