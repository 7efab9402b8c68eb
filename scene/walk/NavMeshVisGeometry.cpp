/*
 * Turns a stream of triangles into a mesh node that can be drawn. The constructor ties an empty
 * mesh to the node, pushTriangle gathers loose coordinates, and end() copies them into that mesh,
 * marks the data as loaded and sets the material. Until end() the node has no triangles, though it
 * can be fetched already.
 */
#include "scene/walk/NavMeshVisGeometry.h"

#include <algorithm>
#include <numeric>

#include "support/parameters/ValueParameterGroup.h"

namespace krScene {
namespace {

using krSupport::Parameter;

// The one colour string serves for both the specular and the transparency colour, so it must be
// readable as four numbers.
kr::Reference<krSupport::ParameterGroup> makeTintedGlass(const krString::IString& color) {
  const kr::Reference<krSupport::ParameterGroup> material =
      new krSupport::ValueParameterGroup(u"NavMeshMaterial", u"Q7T::Glass", u"material");
  material->createParameter(u"diffuseLight", Parameter::kString, u"light");
  material->createParameter(u"diffuseIBL", Parameter::kString, u"ibl");
  material->createParameter(u"specularLight", Parameter::kString, u"light");
  material->createParameter(u"specularSource", Parameter::kString, u"color");
  material->createParameter(u"specularColor", Parameter::kDouble4, color);
  material->createParameter(u"reflectSource", Parameter::kString, u"fresnel");
  material->createParameter(u"reflectValue", Parameter::kDouble, u"0.075");
  material->createParameter(u"fresnel", Parameter::kDouble4, u"0.125 1.0 8.0 0.75");
  material->createParameter(u"transparencySource", Parameter::kString, u"color");
  material->createParameter(u"transparencyColor", Parameter::kDouble4, color);
  return material;
}

}  // namespace

NavMeshVisGeometry::NavMeshVisGeometry()
    : m_node(new MeshGeometry), m_mesh(new krGeom::CompactMesh) {
  m_node->setId(Node::generateUniqueId(u"navMeshGeometry"));
  // Node and builder share this mesh, which is why end() can fill it without going through the
  // node.
  m_node->getGeometryData()->addCompactMesh(m_mesh);
}

void NavMeshVisGeometry::pushTriangle(const krLinear::PointFlt& a, const krLinear::PointFlt& b,
                                      const krLinear::PointFlt& c) {
  m_coordinates.insert(m_coordinates.end(), {a.x, a.y, a.z, b.x, b.y, b.z, c.x, c.y, c.z});
}

void NavMeshVisGeometry::end() {
  // Three floats make a vertex and three vertices a triangle: 18 floats give 6 vertices and 2
  // triangles.
  const int vertexCount = static_cast<int>(m_coordinates.size() / 3);
  m_mesh->resizeVertexArray(vertexCount);
  m_mesh->resizeTriangleArray(vertexCount / 3);
  std::ranges::copy(m_coordinates, m_mesh->getVerticesRaw());
  // Corners are not shared, so the indices simply count up: triangle 0 has 0, 1, 2 and triangle 1
  // has 3, 4, 5.
  std::iota(m_mesh->getTrianglesRaw(), m_mesh->getTrianglesRaw() + vertexCount, 0);
  m_node->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);

  // Made once and then kept, so a colour that is set later has no effect.
  if (!m_material) m_material = makeTintedGlass(m_color);
  m_node->setMaterial(m_material);
  m_node->setProperty(Node::kSelectable, false);
}

}  // namespace krScene
