/*
 * Gives a triangle list texture coordinates by projecting it with one of the graphics layer's
 * texturers. The type's word picks the texturer, which gets the buffers and the matrix first, then
 * does its work, and then hands out new buffers. For the two round shapes a second step mends the
 * triangles that lie across the end of u.
 */
#include "drawbridge/geometry/ProjectionMapping.h"

#include <algorithm>
#include <memory>
#include <unordered_map>
#include <vector>

#include "qvr/Convert.h"
#include "support/parameters/ParameterConstants.h"

namespace krDrawBridge {

namespace {

std::unique_ptr<AMeshTexturer> makeTexturer(const IString& type) {
  using krSupport::ParameterConstants;
  const ParameterConstants& words = ParameterConstants::instance();
  if (type == words[ParameterConstants::kPlanar]) return std::make_unique<MeshTexturePlane>();
  if (type == words[ParameterConstants::kBox]) return std::make_unique<MeshTextureBox>();
  if (type == words[ParameterConstants::kSphere]) return std::make_unique<MeshTextureSphere>();
  if (type != words[ParameterConstants::kCylinder]) return nullptr;
  auto cylinder = std::make_unique<MeshTextureCylinder>();
  cylinder->Wrap(true);
  return cylinder;
}

// The format must have texture coordinates. Their offset counts floats, not bytes.
float& uOf(unsigned char* vertex, const AVertexFormat& format) {
  const int field = format.Find(AVertexFormat::Key(kUsageCoordinates));
  return reinterpret_cast<float*>(vertex)[format.At(field).offset];
}

// Once round, u gains 1. A triangle that spans more than half of that lies across the end: its
// first corners are replaced by copies that come after the last.
void closeSeam(AutoPtr<AVertexBuffer>& vertices, AutoPtr<AIndexBuffer>& indices) {
  const SimpleMesh mesh(kTriangleList, vertices, indices, nullptr);
  AVertexFormat& format = *vertices->Format();
  const std::size_t stride = vertices->Stride();
  std::vector<unsigned char> bytes(vertices->Data(), vertices->Data() + vertices->Size());
  std::unordered_map<unsigned, unsigned> copies;
  const auto copyOf = [&](unsigned vertex) {
    // A copy goes to the end, so its number is the count of vertices so far. Triangles that share
    // a corner share its copy.
    const auto [copy, isNew] = copies.emplace(vertex, unsigned(bytes.size() / stride));
    if (isNew) {
      // Read from the old buffer, because `bytes` may move while it grows.
      const unsigned char* const original = vertices->Data() + vertex * stride;
      bytes.insert(bytes.end(), original, original + stride);
      uOf(&bytes[copy->second * stride], format) += 1;
    }
    return copy->second;
  };
  IndexBufferBuilder triangles(mesh.ElementCount());
  for (int i = 0; i < mesh.PrimitiveCount(); ++i) {
    unsigned corners[3];
    float u[3];
    if (!mesh.Triangle(i, corners)) continue;
    for (int k = 0; k < 3; ++k) u[k] = uOf(&bytes[corners[k] * stride], format);
    const float last = std::max({u[0], u[1], u[2]});
    // With u at 0.95, 0.95 and 0.08, the third corner gets a copy at 1.08, and the triangle spans
    // 0.13 instead of 0.87.
    for (int k = 0; k < 3; ++k) triangles.Add(last - u[k] > 0.5f ? copyOf(corners[k]) : corners[k]);
  }
  // Without copies the buffers stay as they came.
  if (copies.empty()) return;
  vertices = new AVertexBuffer(&format, std::move(bytes));
  indices = triangles.ToIndexBuffer(true, 0, 0, 0);
}

}  // namespace

void ProjectionMapping::mapTextureCoords(AutoPtr<AVertexBuffer>& vertices,
                                         AutoPtr<AIndexBuffer>& indices) const {
  const std::unique_ptr<AMeshTexturer> texturer = makeTexturer(m_type);
  if (!texturer) return;
  mat4<float> matrix;
  krQVR::Assign(m_matrix, matrix);
  texturer->Initialize(vertices, indices, kTriangleList);
  texturer->MappingTransform(matrix);
  texturer->ApplyTexture();
  // Both outputs are taken together, since the indices refer to the new vertices.
  vertices = texturer->VertexOutput();
  indices = texturer->IndexOutput();
  const bool isRound = dynamic_cast<MeshTextureSphere*>(texturer.get()) ||
                       dynamic_cast<MeshTextureCylinder*>(texturer.get());
  if (isRound && vertices) closeSeam(vertices, indices);
}

}  // namespace krDrawBridge
