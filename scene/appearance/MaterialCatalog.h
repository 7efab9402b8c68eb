#pragma once

#include "kr/unordered_map.h"
#include "support/objects/Singleton.h"
#include "support/parameters/ParameterGroup.h"
#include "support/parameters/ParameterGroupTable.h"

namespace krScene {

// The materials that the system itself draws with, and the host's named tables of materials. The
// host may replace each; but for the default material, one that is null is built in when it is
// asked for. Nobody is told of a change. One thread at a time.
class MaterialCatalog : public krSupport::Singleton<MaterialCatalog> {
 public:
  using Material = kr::Reference<krSupport::ParameterGroup>;
  using Table = kr::Reference<krSupport::ParameterGroupTable<krSupport::ParameterGroup>>;

  Material getDefaultMaterial() const { return m_default; }
  void setDefaultMaterial(const Material& material) { m_default = material; }

  // The grids that mark objects.
  Material getSelectedMaterial();
  Material getSelectedParentMaterial();
  Material getHighlightMaterial();
  Material getAffectedMaterial();
  Material getSelectedDecalMaterial();
  Material getSelectedParentDecalMaterial();
  Material getHighlightDecalMaterial();
  void setSelectedMaterial(const Material& material) { m_selected = material; }
  void setSelectedParentMaterial(const Material& material) { m_selectedParent = material; }
  void setHighlightMaterial(const Material& material) { m_highlight = material; }
  void setAffectedMaterial(const Material& material) { m_affected = material; }
  void setSelectedDecalMaterial(const Material& material) { m_selectedDecal = material; }
  void setSelectedParentDecalMaterial(const Material& material) {
    m_selectedParentDecal = material;
  }
  void setHighlightDecalMaterial(const Material& material) { m_highlightDecal = material; }
  double getSelectionGridVelocity() const { return m_selectionGridVelocity; }
  void setSelectionGridVelocity(double velocity) { m_selectionGridVelocity = velocity; }

  // For the passes in screen space.
  Material getNormalAndDepthMaterial();
  Material getNormalDepthIDMaterial();
  void setNormalAndDepthMaterial(const Material& material) { m_normalAndDepth = material; }
  void setNormalDepthIDMaterial(const Material& material) { m_normalDepthID = material; }

  void setMaterialTable(const krString::IString& name, const Table& table);  // needs both
  bool hasMaterialTable(const krString::IString& name) const { return m_tables.contains(name); }
  Table getMaterialTable(const krString::IString& name) const;
  void removeMaterialTable(const krString::IString& name) { m_tables.eraseMatching(name); }
  int getMaterialTableCount() const { return m_tables.size(); }

 private:
  friend Singleton;

  MaterialCatalog() = default;

  Material m_default;
  Material m_selected, m_selectedParent, m_highlight, m_affected;
  Material m_selectedDecal, m_selectedParentDecal, m_highlightDecal;
  Material m_normalAndDepth, m_normalDepthID;
  double m_selectionGridVelocity = 0.05;
  kr::unordered_map<krString::IString, Table> m_tables;
};

}  // namespace krScene
