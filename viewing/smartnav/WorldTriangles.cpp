#include "viewing/smartnav/WorldTriangles.h"

#include <new>

#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/LodNode.h"
#include "drawbridge/nodes/MeshNode.h"
#include "viewing/render/Types.h"

namespace krViewing {
namespace {

using MeshRef = kr::Reference<krGeom::CompactMesh>;

void append(const SimpleMesh& from, const mat4<float>& toWorld,
            std::vector<krGeom::MeshVertex>& vertices,
            std::vector<krGeom::MeshTriangle>& triangles) {
  const int first = int(vertices.size());
  for (int i = 0; i < from.VertexBuffer()->VertexCount(); ++i) {
    const float* const p = from.Position(i);
    const vec3<float> placed = transformPoint(vec3<float>{p[0], p[1], p[2]}, toWorld);
    vertices.push_back({placed.x, placed.y, placed.z});
  }
  for (int i = 0; i < from.PrimitiveCount(); ++i)
    if (unsigned corners[3]; from.Triangle(i, corners))
      triangles.push_back(
          {first + int(corners[0]), first + int(corners[1]), first + int(corners[2])});
}

MeshRef trianglesOf(const GeomList* list, ARenderNode& node) {
  const mat4<float> toWorld =
      node.WorldMatrix() ? node.WorldMatrix()->mMatrix.mMatrix : mat4<float>();
  std::vector<krGeom::MeshVertex> vertices;
  std::vector<krGeom::MeshTriangle> triangles;
  for (int i = 0; list && i < list->Count(); ++i) {
    const auto* const mesh = queryAs<SimpleMesh>(list->At(i));
    if (mesh && mesh->PrimitiveType() == kTriangleList && mesh->VertexBuffer() &&
        mesh->IndexBuffer())
      append(*mesh, toWorld, vertices, triangles);
  }
  if (triangles.empty()) return nullptr;
  const MeshRef mesh = new krGeom::CompactMesh;
  mesh->copyVertices(int(vertices.size()), vertices.data());
  mesh->copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// A group with only one level is drawn by a mesh node.
MeshRef finestTrianglesOf(ARenderNode& node) {
  if (const auto* only = queryAs<krDrawBridge::MeshNode>(&node))
    return trianglesOf(only->RenderGeoms().get(), node);
  const auto* const levels = queryAs<krDrawBridge::LodNode>(&node);
  for (int level = levels ? levels->DetailCount() : 0; level-- > 0;)
    if (const MeshRef mesh = trianglesOf(levels->GetDetail(level).get(), node)) return mesh;
  return nullptr;
}

}  // namespace

MeshRef getWorldTris(const krScene::Node& node) {
  const krDrawBridge::QVRBridge* const bridge = krDrawBridge::QVRBridge::of(node);
  if (!bridge || !dynamic_cast<const krScene::LodGroup*>(&node)) return nullptr;
  try {
    return finestTrianglesOf(*bridge->getRenderNode());
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

}  // namespace krViewing
