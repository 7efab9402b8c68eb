#pragma once

#include <optional>

#include "drawbridge/Types.h"
#include "scene/lod/LodGroup.h"
#include "support/paging/ConversionData.h"

namespace krDrawBridge {

// All that decides what the converter makes of one GeometryData.
class DrawGeometryConversionData : public krSupport::GeometryConversionData {
 public:
  using TextureTransforms = krScene::LodGroup::TextureTransforms;

  // Baked occlusion is a texture, into which each mesh has its transform, or a file of values for
  // the vertices; with an empty path there is none. The transforms are borrowed. `group` is their
  // owner while they have yet to be normalized, else null.
  DrawGeometryConversionData(krSupport::GeometryData& data, bool merge,
                             const krUtil::BitFieldAuto& deleted,
                             const krUtil::BitFieldAuto& reversed,
                             const krLinear::AffineMatrix& transform, const IString& occlusionPath,
                             bool occlusionIsTexture, const TextureTransforms& textureTransforms,
                             kr::Reference<krScene::LodGroup> group);
  ~DrawGeometryConversionData() override = default;

  kr::Reference<krSupport::GeometryData> getGeometryData() const { return *begin(); }
  const krLinear::AffineMatrix& getTransform() const { return m_transform; }
  const IString& getOcclusionPath() const { return m_occlusionPath; }
  bool isOcclusionTexture() const { return m_occlusionIsTexture; }
  const TextureTransforms& getOcclusionTextureTransforms() const { return m_textureTransforms; }
  kr::Reference<krScene::LodGroup> getLodGroup() const { return m_group; }

  bool hasProjectionMapping() const { return m_projectionType.has_value(); }
  IString getProjectionType() const { return m_projectionType.value_or(IString()); }
  void setProjectionType(const IString& type) { m_projectionType = type; }
  const krLinear::ProjMatrix& getProjectionMatrix() const { return m_projectionMatrix; }
  void setProjectionMatrix(const krLinear::ProjMatrix& matrix) { m_projectionMatrix = matrix; }

  bool getCacheKey(IString& key) const override;

 private:
  krLinear::AffineMatrix m_transform;
  bool m_occlusionIsTexture;
  IString m_occlusionPath;
  const TextureTransforms& m_textureTransforms;
  kr::Reference<krScene::LodGroup> m_group;
  std::optional<IString> m_projectionType;
  krLinear::ProjMatrix m_projectionMatrix;
};

}  // namespace krDrawBridge
