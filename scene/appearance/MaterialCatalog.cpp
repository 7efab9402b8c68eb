/*
 * Builds the system's own materials on demand and keeps the host's tables of materials. The
 * getters here share one pattern: if the member is null, a group is made, stored in that member
 * and returned, so later calls give the same object until a setter replaces it. Setting null
 * therefore brings back the built-in material at the next request.
 */
#include "scene/appearance/MaterialCatalog.h"

#include "support/parameters/ValueParameterGroup.h"

namespace krScene {

using krString::IString;
using krSupport::Parameter;
using Material = MaterialCatalog::Material;

namespace {

constexpr const char16_t* kGrid = u"SelectionStyle_Grid";
constexpr const char16_t* kDecalGrid = u"SelectionStyle_Grid_for_Decal";

// Four numbers each, as the kDouble4 parameter that receives them needs.
constexpr const char16_t* kCyan = u"0 1 1 1";
constexpr const char16_t* kAzure = u"0 0.5 1 1";
constexpr const char16_t* kMagenta = u"1 0 1 1";
constexpr const char16_t* kGreen = u"0 0.9 0.4 1";

Material makeMaterial(const char16_t* name, const char16_t* type) {
  return new krSupport::ValueParameterGroup(name, type, u"material");
}

// held is the catalog's own member, passed by reference so that the new group stays there. A
// material that the host has set is returned untouched: name, type and colour matter only when one
// is built.
Material gridUnlessSet(Material& held, const char16_t* name, const char16_t* type,
                       const char16_t* colour) {
  if (!held) {
    held = makeMaterial(name, type);
    held->createParameter(u"brightColor", Parameter::kDouble4, colour);
  }
  return held;
}

}  // namespace

Material MaterialCatalog::getSelectedMaterial() {
  return gridUnlessSet(m_selected, u"Selection", kGrid, kCyan);
}

Material MaterialCatalog::getSelectedParentMaterial() {
  return gridUnlessSet(m_selectedParent, u"SelectionParent", kGrid, kAzure);
}

Material MaterialCatalog::getHighlightMaterial() {
  return gridUnlessSet(m_highlight, u"Highlight", kGrid, kMagenta);
}

Material MaterialCatalog::getAffectedMaterial() {
  return gridUnlessSet(m_affected, u"Affected", kGrid, kGreen);
}

// Decals use the colours of the matching object grids and differ in name and type.
Material MaterialCatalog::getSelectedDecalMaterial() {
  return gridUnlessSet(m_selectedDecal, u"DecalSelection", kDecalGrid, kCyan);
}

Material MaterialCatalog::getSelectedParentDecalMaterial() {
  return gridUnlessSet(m_selectedParentDecal, u"DecalSelectionParent", kDecalGrid, kAzure);
}

Material MaterialCatalog::getHighlightDecalMaterial() {
  return gridUnlessSet(m_highlightDecal, u"DecalHighlight", kDecalGrid, kMagenta);
}

// The two parameters are added only to the group built here; a host's replacement has to bring its
// own.
Material MaterialCatalog::getNormalAndDepthMaterial() {
  if (!m_normalAndDepth) {
    m_normalAndDepth = makeMaterial(u"SSAO_NormalAndDepth", u"NormalAndDepth");
    m_normalAndDepth->createParameter(u"occlusionEnable", Parameter::kDouble, u"1");
    m_normalAndDepth->createParameter(u"sided", Parameter::kString, u"double");
  }
  return m_normalAndDepth;
}

Material MaterialCatalog::getNormalDepthIDMaterial() {
  if (!m_normalDepthID)
    m_normalDepthID = makeMaterial(u"NormalDepthObjectID", u"krComputeNormalDepthID");
  return m_normalDepthID;
}

// An empty name or a null table is ignored, so passing null leaves an existing table in place;
// removeMaterialTable takes it out.
void MaterialCatalog::setMaterialTable(const IString& name, const Table& table) {
  if (!name.isEmpty() && table) m_tables[name] = table;
}

// Looks up with find, as operator[] would add an empty entry for an unknown name; such a name
// gives null.
MaterialCatalog::Table MaterialCatalog::getMaterialTable(const IString& name) const {
  const auto entry = m_tables.find(name);
  return entry == m_tables.end() ? nullptr : entry->second;
}

}  // namespace krScene
