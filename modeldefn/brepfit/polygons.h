#pragma once

#include <array>
#include <map>

#include "modeldefn/topology/face.h"

namespace krModelDefn::impl {

// Gives faces that are described by their corners alone what others have: loops of edges, which
// neighbours share if their corners are equal, and a surface. One object serves a whole shell.
class polygon_faces {
 public:
  // The face itself, if it lacks nothing.
  kr::Reference<const face> completed(const kr::Reference<const face>& input);

 private:
  kr::Reference<loop> edgesOf(const poly_loop& polygon);
  kr::Reference<vertex> vertexAt(const krLinear::Point& corner);

  std::map<std::array<double, 3>, kr::Reference<vertex>> m_vertices;
  std::map<std::pair<vertex*, vertex*>, kr::Reference<edge>> m_edges;
};

}  // namespace krModelDefn::impl
