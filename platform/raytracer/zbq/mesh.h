#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "zbq/embree.h"
#include "zbq/math.h"

namespace zbq {

// Floats of each vertex in somebody else's buffer.
struct VertexData {
  const void* first = nullptr;  // null: the vertices have none
  std::size_t stride = 0;       // in bytes
};

struct MeshSource {
  std::size_t vertexCount = 0, indexCount = 0;
  VertexData positions, normals, uv, uv1, colors;  // 3, 3, 2, 2 and 4 floats
  const void* indices = nullptr;                   // three for each triangle
  int indexSize = 4;                               // in bytes: 2 or 4
  std::shared_ptr<const void> owner;               // keeps the buffers, which must not change
};

// Triangles ready for tracing. Positions and indices are copied, the rest is read from the source.
class Mesh {
 public:
  // Null without a triangle. Triangles with a bad index or a position that isn't finite are
  // never hit.
  static std::shared_ptr<const Mesh> create(MeshSource source);
  ~Mesh();
  Mesh(const Mesh&) = delete;
  Mesh& operator=(const Mesh&) = delete;

  RTCScene scene() const { return m_scene; }
  const std::uint32_t* triangle(unsigned i) const { return m_triangles + 3 * i; }
  const Vec3f& position(std::uint32_t vertex) const { return m_positions[vertex]; }
  const MeshSource& source() const { return m_source; }

 private:
  explicit Mesh(MeshSource source);

  MeshSource m_source;
  RTCScene m_scene;
  const Vec3f* m_positions;  // these two lie in the scene's own buffers
  const std::uint32_t* m_triangles;
};

RTCDevice embree();  // one for the process

}  // namespace zbq
