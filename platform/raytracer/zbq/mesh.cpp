#include "zbq/mesh.h"

#include <cstring>

namespace zbq {

RTCDevice embree() {
  static const RTCDevice device = rtcNewDevice(nullptr);  // never freed: meshes may outlive main
  return device;
}

std::shared_ptr<const Mesh> Mesh::create(MeshSource source) {
  if (source.vertexCount == 0 || source.indexCount < 3 || !source.positions.first ||
      !source.indices || source.vertexCount > UINT32_MAX || source.indexCount / 3 > UINT32_MAX)
    return nullptr;
  return std::shared_ptr<const Mesh>(new Mesh(std::move(source)));
}

Mesh::Mesh(MeshSource source) : m_source(std::move(source)) {
  const std::size_t triangleCount = m_source.indexCount / 3;
  const RTCGeometry geometry = rtcNewGeometry(embree(), RTC_GEOMETRY_TYPE_TRIANGLE);
  auto* positions = static_cast<Vec3f*>(rtcSetNewGeometryBuffer(
      geometry, RTC_BUFFER_TYPE_VERTEX, 0, RTC_FORMAT_FLOAT3, sizeof(Vec3f), m_source.vertexCount));
  const auto* from = static_cast<const std::byte*>(m_source.positions.first);
  for (std::size_t i = 0; i < m_source.vertexCount; ++i)
    std::memcpy(&positions[i], from + i * m_source.positions.stride, sizeof(Vec3f));

  auto* triangles = static_cast<std::uint32_t*>(
      rtcSetNewGeometryBuffer(geometry, RTC_BUFFER_TYPE_INDEX, 0, RTC_FORMAT_UINT3,
                              3 * sizeof(std::uint32_t), triangleCount));
  for (std::size_t i = 0; i < 3 * triangleCount; ++i)
    triangles[i] = m_source.indexSize == 2 ? static_cast<const std::uint16_t*>(m_source.indices)[i]
                                           : static_cast<const std::uint32_t*>(m_source.indices)[i];
  for (std::size_t i = 0; i < 3 * triangleCount; i += 3)
    if (triangles[i] >= m_source.vertexCount || triangles[i + 1] >= m_source.vertexCount ||
        triangles[i + 2] >= m_source.vertexCount)
      triangles[i] = triangles[i + 1] = triangles[i + 2] = 0;  // a point, which no ray hits
  m_positions = positions;
  m_triangles = triangles;

  rtcSetGeometryMask(geometry, ~0u);
  rtcCommitGeometry(geometry);
  m_scene = rtcNewScene(embree());
  rtcSetSceneFlags(m_scene, RTC_SCENE_FLAG_ROBUST | kFilteredScene);
  rtcAttachGeometry(m_scene, geometry);
  rtcReleaseGeometry(geometry);
  rtcCommitScene(m_scene);
}

Mesh::~Mesh() { rtcReleaseScene(m_scene); }

}  // namespace zbq
