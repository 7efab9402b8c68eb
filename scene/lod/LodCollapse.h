#pragma once

#include <memory>

#include "scene/lod/LodGroup.h"
#include "support/paging/GeometryData.h"

namespace krScene {

class CollapseDataManager;
class MergedSubgraphLoader;

// Stands for a subgraph of many LodGroups and, once collapsed, draws it as one mesh for each level.
// Its children are then those meshes, which are paged in from the originals, and the subgraph is
// held aside. Baked occlusion is carried over. Only LodGroups are merged; other leaves vanish. All
// is drawn with the node's own material, not with those of the parts.
// What couldn't be loaded for that is merged as soon as somebody has loaded it.
// It has as many levels as the group with the fewest, from each group's coarsest to its finest; a
// single one shows the finest. One that is filled by hand is drawn only with the property
// kCollapseGroup, which setCollapseGroup sets.
class LodCollapse : public LodGroup {
 public:
  using Nodes = kr::vector<kr::Reference<Node>>;

  enum { kDirtyLodCollapse = 15 };  // it waits for `collapse`

  LodCollapse();
  LodCollapse(const LodCollapse& other);  // shares the original children and their loader
  ~LodCollapse() override;

  // False, and no change, if a group below has no original or its data is still being loaded.
  // With nothing to merge the node gets the property kCollapsed and has no children.
  bool collapse();
  bool isCollapsed() const { return !m_originalChildren.isEmpty(); }
  bool resetCollapseState();  // brings the subgraph back; false if it wasn't collapsed

  // First, if it has a parent, leaves its place, children and id to a new plain group. Then, unless
  // `group` is null, takes over those of that and collapses. Returns the last of the two, or null.
  kr::Reference<Group> setCollapseGroup(kr::Reference<Group> group);

  // The children of the subgraph, whether it is collapsed or not.
  kr::Reference<Group> getCollapseGroup();  // a new further parent of them
  void getCollapseChildren(Nodes& children) const { children = collapseChildren(); }
  int getCollapseChildCount() const { return collapseChildren().size(); }
  kr::Reference<Node> getCollapseChild(int index) const;  // null outside the list

  // For a duplicate with the same object properties: whether their occlusion was only carried over.
  void copyRetainedOcclusion(const LodCollapse& from) {
    m_retainedOcclusionFile = from.m_retainedOcclusionFile;
  }

  void setCollapseGroupMaintainSceneHierarchy(bool on) { m_groupMaintainsHierarchy = on; }
  bool getCollapseGroupMaintainSceneHierarchy() const { return m_groupMaintainsHierarchy; }

  // Lets the visitors of the calling thread see subgraphs instead of merged meshes. Returns how it
  // was.
  static bool setTraverseOriginalMode(bool on);
  static bool isTraverseOriginalMode();

  int insertChildAtIndex(kr::Reference<Node> child, int index) override;
  int removeChild(kr::Reference<Node> child) override;
  int removeAllChildren() override;
  void accept(NodeVisitor& visitor) override;
  void traverse(NodeVisitor& visitor) override;
  void setCollapseRoot(Group* root) override { Node::setCollapseRoot(root); }
  void setAllDirty(bool on) override;
  bool needToMaintainSceneHierarchy() const override { return true; }

 protected:
  using LodGroup::operator=;
  LodCollapse& operator=(const LodCollapse& other);  // only what a LodGroup has
  void onOwnedObjectDirty(krSupport::OwnedObject* object) override;
  void parentVisibilityChanged(bool areShown) override;  // the lamps set aside shine on

  static bool skipLodGroup(const LodGroup& group);
  // The fewest levels among the groups that have any; 0 without such, -1 if one has no original.
  static int getMinimumLODCount(Nodes& leaves);

 private:
  struct RegisteredLoader;

  const Nodes& collapseChildren() const {
    return isCollapsed() ? m_originalChildren : getChildren();
  }
  bool hasOwnOcclusion() const;
  bool hasRetainedOcclusion() const;
  void retainOcclusion(const CollapseDataManager& data, const MergedSubgraphLoader& loader);
  bool beginCollapse();
  void setChildrenAside();
  void merge(const CollapseDataManager& data);
  void watch(const kr::Reference<krSupport::GeometryData>& data);
  void unwatchAll();
  kr::Reference<Group> unwrap(Group& parent);
  void wrap(Group& group);

  Nodes m_originalChildren;
  bool m_showsOriginals = true;  // as their lamps were told
  bool m_groupMaintainsHierarchy = false;
  std::shared_ptr<RegisteredLoader> m_loader;
  kr::Reference<CollapseDataManager> m_collapseData;  // while a collapse waits for its data
  // The merged levels, and the originals that these lack.
  kr::vector<kr::Reference<krSupport::GeometryData>> m_watched;
  bool m_isIncomplete = false;                // and needn't be any more
  krString::IString m_retainedOcclusionFile;  // tells what was carried over from a later bake
};

}  // namespace krScene
