#pragma once

#include "scene/geometry/Locator.h"

namespace krScene {

// The place of a decal on a model's node. It is displayed only while that node is visible in the
// world. With a base material it has that material's label.
class DecalLocator : public Locator {
 public:
  const krString::IString& getModelNodeId() const override { return m_modelNodeId; }
  void setModelNodeId(const krString::IString& id) { m_modelNodeId = id; }
  // For the host, when the model's node was shown or hidden: the decal doesn't notice.
  void setVisibilityDirty() { setDirty(kDirtyIsVisible); }

  Appearance::Material getBaseMaterial() const override { return m_baseMaterial; }
  void setBaseMaterial(const Appearance::Material& material) { m_baseMaterial = material; }

  static const krString::IString& getGeometryId() { return theGeometryId; }
  krString::IString getTemplateGeomId() const override { return theGeometryId; }

  void setLabel(const krString::IString& label) override;
  krString::IString getLabel() const override;
  bool hasDefaultLabel() const override { return !m_baseMaterial && Node::hasDefaultLabel(); }
  bool isDisplayed() const override;
  void accept(NodeVisitor& visitor) override;

 private:
  static const krString::IString& theGeometryId;

  Appearance::Material m_baseMaterial;
  krString::IString m_modelNodeId;
};

}  // namespace krScene
