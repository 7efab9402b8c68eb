#include "scene/lod/CollapseDataManager.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/LodCollapse.h"

namespace krScene {
namespace {

// Spreads the merged levels over those of a group, from its coarsest to its finest.
int childForLevel(int childCount, int level, int levelCount) {
  if (levelCount == 1) return childCount - 1;
  if (childCount == levelCount) return level;
  return std::min(childCount - 1, childCount * level / (levelCount - 1));
}

krLinear::AffineMatrix matrixOf(const Node& node) {
  krLinear::AffineMatrix matrix;
  node.getMatrix(matrix);
  return matrix;
}

void detachBridge(Node& node) {
  if (node.getBridge()) node.setBridge(nullptr);
}

}  // namespace

// Patch bits need the number of meshes; occlusion needs the meshes or the surfaces' domains.
template <class Visit>
void CollapseDataManager::forEachNeeded(Visit visit) const {
  for (int level = 0; level < getLevelCount(); ++level) {
    const bool needed =
        (level == 0 && m_anyPatchBits) || (m_collectOcclusion && m_allOcclusionPerVertexData);
    if (!needed || !m_levels[level]) continue;
    for (const auto& original : m_levels[level]->originals) visit(original.geometryData);
  }
  if (m_collectOcclusion && m_allSurfaces && m_allOcclusionTextures)
    for (const auto& surfaces : m_surfaceDatas) visit(surfaces);
}

bool CollapseDataManager::collect() {
  if (!m_root) return false;
  std::exchange(m_root, nullptr)->traverse(*this);
  forEachNeeded([&](const auto& data) { requestLoad(data, nullptr, true); });
  return std::ranges::any_of(m_levels, [](const auto& level) { return level != nullptr; });
}

bool CollapseDataManager::isReady() const {
  bool ready = !m_lodGroups.isEmpty();
  forEachNeeded([&]<class Data>(const kr::Reference<Data>& data) {
    ready = ready && data->getLoadState() != Data::kLoadRequested;
  });
  return ready;
}

void CollapseDataManager::apply(Group& group) {
  const krLinear::AffineMatrix outer = std::exchange(m_matrix, matrixOf(group) * m_matrix);
  const bool wasHidden = std::exchange(m_hidden, m_hidden || hidesSubgraph(group));
  group.traverse(*this);
  m_hidden = wasHidden;
  m_matrix = outer;
}

void CollapseDataManager::apply(LodCollapse& node) {
  if (node.isCollapsed())
    apply(static_cast<LodGroup&>(node));
  else
    apply(static_cast<Group&>(node));
}

void CollapseDataManager::apply(LodGroup& group) {
  detachBridge(group);
  if (m_hidden || (m_skip && m_skip(group)) || group.nonDeletedChildCount() == 0) return;
  if (m_currentLevel >= 0) return visitLevel(group);  // it is part of a level of another
  // Further parents don't show it a second time.
  if (!m_merged.insert(&group).second) return;
  record(group);
  for (m_currentLevel = 0; m_currentLevel < getLevelCount(); ++m_currentLevel) visitLevel(group);
  m_currentLevel = -1;
}

void CollapseDataManager::visitLevel(LodGroup& group) {
  const int index = childForLevel(group.childCount(), m_currentLevel, getLevelCount());
  if (const kr::Reference<Node> child = group.getChild(index)) child->accept(*this);
}

void CollapseDataManager::record(LodGroup& group) {
  const auto properties = group.getAppearance()->getObjectProperties();
  const krLinear::AffineMatrix world = matrixOf(group) * m_matrix;
  m_lodGroups.append(&group);
  m_worldMatrices.append(world);
  m_flipFlags.append((properties && properties->areNormalsFlipped()) != (world.det3x3() < 0));
  m_surfaceDatas.append(group.getSurfaceData());

  m_anyPatchBits |= group.getPatchesDeleted().anySet() || group.getPatchesReversed().anySet();
  m_allSurfaces &= group.getSurfaceData()->getLoadState() != krSupport::SurfaceData::kNotPaged;
  m_allOcclusionTextures &= properties && properties->hasOcclusionTexture();
  m_allOcclusionPerVertexData &= properties && properties->hasOcclusionPerVertexData();
}

void CollapseDataManager::apply(MeshGeometry& mesh) {
  detachBridge(mesh);
  if (m_hidden || m_currentLevel < 0 || !mesh.getGeometryData()) return;
  kr::Reference<LevelData>& level = m_levels[m_currentLevel];
  if (!level) level = new LevelData;
  level->originals.push_back(
      {mesh.getGeometryData(), mesh.getUniqueId().asUTF8(), m_lodGroups.size() - 1});
}

krUtil::BitFieldAuto CollapseDataManager::join(const krUtil::BitFieldAuto& (LodGroup::*bitsOf)()
                                                   const) const {
  krUtil::BitFieldAuto joined;
  if (!m_anyPatchBits || !m_levels[0]) return joined;
  int next = 0;
  for (const auto& original : m_levels[0]->originals) {
    const krUtil::BitFieldAuto& bits = (*m_lodGroups[original.group].*bitsOf)();
    const int count = original.geometryData->compactMeshes().size();
    for (int patch = 0; patch < count; ++patch) joined.setBit(next++, bits.testBit(patch));
  }
  return joined;
}

const krString::IString& CollapseDataManager::getGuardType() const {
  static const krString::IString kType = u"CollapseDataManager";
  return kType;
}

}  // namespace krScene
