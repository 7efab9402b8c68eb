#pragma once

namespace krModelDefn {

class scene_node;

// Bits for the kinds of styles. A style of a whole covers each kind by itself.
constexpr unsigned kPointStyles = 1, kCurveStyles = 2, kSurfaceStyles = 4, kAllStyles = 7;

// Some of the styles and shaders of a node.
struct node_looks {
  const scene_node* node = nullptr;
  unsigned kinds = 0;  // those that it lacks may be among them
};

}  // namespace krModelDefn
