#pragma once

#include <functional>

#include "scene/lod/LodGroup.h"
#include "scene/lod/MergedSubgraphLoader.h"
#include "scene/node/NodeVisitor.h"
#include "support/paging/GeometryDataRequester.h"

namespace krScene {

// Finds what a LodCollapse merges: the LodGroups below it and, for each merged level, their meshes.
// It takes the bridges from the nodes it meets, and keeps the data loaded that the collapse itself
// has to read.
class CollapseDataManager : public NodeVisitor, public krSupport::GeometryDataRequester {
 public:
  using LevelData = MergedSubgraphLoader::OriginalGeometryDataInfo;

  // The root is only used by `collect`. Matrices are relative to it.
  CollapseDataManager(Group* root, int levelCount, bool collectOcclusion)
      : m_root(root), m_collectOcclusion(collectOcclusion), m_levels(levelCount) {}

  // Nothing in or below such a group is merged.
  static bool hidesSubgraph(const Group& group) {
    return group.getIsDeleted() || !group.isDisplayed();
  }

  void setSkipFunction(std::function<bool(const LodGroup&)> skip) { m_skip = std::move(skip); }
  bool collect();        // false without meshes, and the second time
  bool isReady() const;  // no load is under way; one that has failed is over

  int getLevelCount() const { return m_levels.size(); }
  kr::Reference<LevelData> getLevelData(int level) const { return m_levels[level]; }  // or null

  // These four have an entry for each group.
  const kr::vector<kr::Reference<LodGroup>>& getLodGroups() const { return m_lodGroups; }
  const kr::vector<krLinear::AffineMatrix>& getWorldMatrices() const { return m_worldMatrices; }
  const kr::vector<bool>& getFlipFlags() const { return m_flipFlags; }
  const MergedSubgraphLoader::SurfaceDatas& getSurfaceDatas() const { return m_surfaceDatas; }

  bool allHaveSurfaces() const { return m_allSurfaces; }
  bool allHaveOcclusionTextures() const { return m_allOcclusionTextures; }
  bool allHaveOcclusionPerVertexData() const { return m_allOcclusionPerVertexData; }

  // Those of all groups, one after the other.
  krUtil::BitFieldAuto getPatchesDeleted() const { return join(&LodGroup::getPatchesDeleted); }
  krUtil::BitFieldAuto getPatchesReversed() const { return join(&LodGroup::getPatchesReversed); }

  using NodeVisitor::apply;
  void apply(MeshGeometry& mesh) override;
  void apply(LodCollapse& node) override;
  void apply(LodGroup& group) override;
  void apply(Group& group) override;
  const krString::IString& getGuardType() const override;

 private:
  void record(LodGroup& group);
  void visitLevel(LodGroup& group);
  krUtil::BitFieldAuto join(const krUtil::BitFieldAuto& (LodGroup::*bitsOf)() const) const;
  template <class Visit>
  void forEachNeeded(Visit visit) const;

  Group* m_root;
  bool m_collectOcclusion;
  std::function<bool(const LodGroup&)> m_skip;

  int m_currentLevel = -1;  // outside the levels of a group
  bool m_hidden = false;    // by a group above; the walk goes on, to detach the bridges
  krLinear::AffineMatrix m_matrix;
  kr::unordered_set<const LodGroup*> m_merged;

  kr::vector<kr::Reference<LevelData>> m_levels;
  kr::vector<kr::Reference<LodGroup>> m_lodGroups;
  kr::vector<krLinear::AffineMatrix> m_worldMatrices;
  kr::vector<bool> m_flipFlags;
  MergedSubgraphLoader::SurfaceDatas m_surfaceDatas;
  bool m_allSurfaces = true;
  bool m_allOcclusionTextures = true;
  bool m_allOcclusionPerVertexData = true;
  bool m_anyPatchBits = false;
};

}  // namespace krScene
