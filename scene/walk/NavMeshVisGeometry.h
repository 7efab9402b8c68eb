#pragma once

#include <vector>

#include "Navo/NavMesh.h"
#include "scene/geometry/MeshGeometry.h"

namespace krScene {

// A picture of the navigation mesh as a mesh node, see-through and not selectable.
class NavMeshVisGeometry : public Navo::IVisualGeometry, public kr::Thing {
 public:
  NavMeshVisGeometry();

  void setColor(const krString::IString& color) { m_color = color; }  // four numbers; before end()
  void setVisible(bool visible) { m_node->setProperty(Node::kVisible, visible); }
  kr::Reference<MeshGeometry> getNode() const { return m_node; }

  void begin() override {}
  void pushTriangle(const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                    const krLinear::PointFlt& c) override;
  void end() override;  // only now the node has the triangles

 private:
  const kr::Reference<MeshGeometry> m_node;
  const kr::Reference<krGeom::CompactMesh> m_mesh;
  kr::Reference<krSupport::ParameterGroup> m_material;
  krString::IString m_color;
  std::vector<float> m_coordinates;  // nine for each triangle
};

}  // namespace krScene
