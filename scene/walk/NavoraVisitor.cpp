#include "scene/walk/NavoraVisitor.h"

#include <algorithm>
#include <span>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/LodCollapse.h"

namespace krScene {
namespace {

bool isInTheWay(const Node& node) { return node.isDisplayed() && !node.getIsDeleted(); }

}  // namespace

void NavoraVisitor::apply(Node& node) {
  if (isInTheWay(node)) processChildren(node, node.childCount());
}

void NavoraVisitor::apply(LodGroup& group) {
  if (isInTheWay(group)) processChildren(group, 1);
}

void NavoraVisitor::apply(LodCollapse& node) {
  if (isInTheWay(node)) processChildren(node, node.isCollapsed() ? 1 : node.childCount());
}

void NavoraVisitor::apply(MeshGeometry& mesh) {
  const kr::Reference<krSupport::GeometryData> data =
      isInTheWay(mesh) ? mesh.getGeometryData() : nullptr;
  if (!data) return;
  requestLoad(data, nullptr, true);
  krLinear::AffineMatrix world;
  mesh.getWorldTransform(world, true);
  for (const auto& compactMesh : data->compactMeshes())
    if (compactMesh) feed(*compactMesh, world);
  if (data->getOwnerCount() == 1) requestUnload(data, nullptr, true);
  mesh.traverse(*this);
}

void NavoraVisitor::processChildren(Node& node, int count) {
  const kr::vector<kr::Reference<Node>> children = node.getChildren();
  for (int i = 0; i < std::min(count, children.size()); ++i) children[i]->accept(*this);
}

void NavoraVisitor::feed(const krGeom::CompactMesh& mesh, const krLinear::AffineMatrix& world) {
  if (mesh.getNumTriangles() == 0 && mesh.hasSurfaceData()) {  // strips, fans or polygons only
    krGeom::CompactMesh triangles = mesh;
    triangles.fullyPopulateTriangleArray();
    if (triangles.getNumTriangles() > 0) feed(triangles, world);
    return;
  }
  const auto placed = [&](int vertex) {
    const krLinear::Point point = krLinear::PointFlt(mesh.getVerticesRaw() + 3 * vertex);
    return krLinear::PointFlt(point * world);
  };
  for (const krGeom::MeshTriangle& triangle :
       std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    if (!hasCorners(mesh, triangle)) continue;
    const krLinear::PointFlt a = placed(triangle[0]), b = placed(triangle[1]),
                             c = placed(triangle[2]);
    const krLinear::VectorFlt normal = cross(b - a, c - b);
    const float length = normal.length();
    m_consumer.pushTriangle(a, b, c, length == 0 ? normal : normal / length);
    ++m_counter;
  }
}

}  // namespace krScene
