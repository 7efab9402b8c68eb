#include "drawbridge/geometry/ProjectionMapping.h"

#include <memory>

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
  vertices = texturer->VertexOutput();
  indices = texturer->IndexOutput();
}

}  // namespace krDrawBridge
