/*
 * Replaces the levels of all detail groups below a node by one set of merged meshes, and puts the
 * originals back on request. A collapse first gathers the groups and may have to be called again
 * until their data is ready; then the children are set aside and meshes filled by a shared loader
 * take their place. When an original that was missing from the merge arrives later, the node
 * becomes dirty and the next collapse starts over from the originals. The node can also stand in
 * for a plain group, taking over its place, children and identity, and later give them back.
 */
#include "scene/lod/LodCollapse.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/lod/CollapseDataManager.h"
#include "scene/lod/CollapseOcclusion.h"
#include "scene/node/keepAlive.h"
#include "scene/visitors/LeafNodeCollector.h"
#include "support/paging/GeometryDataManager.h"

namespace krScene {

using krSupport::GeometryData;
using krSupport::GeometryDataManager;
using krSupport::SurfaceData;

namespace {

// One flag for each thread, so a traversal of the originals in one doesn't change what another
// visits.
thread_local bool ourTraverseOriginalMode = false;

// Goes through collapses that are not collapsed, as through plain groups, but not into hidden ones.
class MergedLeafCollector : public LeafNodeCollector {
 public:
  using LeafNodeCollector::apply;
  void apply(Group& group) override {
    if (group.isLeafNode() || !CollapseDataManager::hidesSubgraph(group))
      LeafNodeCollector::apply(group);
  }
  void apply(LodCollapse& node) override {
    // A nested node that is collapsed counts as a single leaf with its merged levels; its
    // originals aren't gathered.
    if (node.isCollapsed())
      leafNodes().append(&node);
    else if (!CollapseDataManager::hidesSubgraph(node))
      node.traverse(*this);
  }
};

void replaceChild(Group& parent, Node& child, Node& successor) {
  // removeChild() returns the index at which the successor goes in, so the order among siblings is
  // kept. The caller must hold the child, as the parent may have had the last reference.
  parent.insertChildAtIndex(&successor, parent.removeChild(&child));
}

void copyPlaceAndOrigin(const Node& from, Node& to) {
  krLinear::AffineMatrix matrix;
  from.getMatrix(matrix);
  to.setMatrix(matrix);
  to.setLabel(from.getLabel());
  to.setIsVisible(from.getIsVisible());
  to.setIsAlternateVisible(from.getIsAlternateVisible());
  to.setIsDeleted(from.getIsDeleted());
  // Has to precede the branches below, the last of which sets the property regardless of the
  // source.
  to.setProperty(Node::kOriginal, from.hasProperty(Node::kOriginal));
  if (from.getOriginalMatrix(matrix)) {
    to.setOriginalMatrix(matrix);
    if (from.getOriginalWorldMatrix(matrix)) to.setOriginalWorldMatrix(matrix);
  } else if (from.getOriginalNode()) {
    to.setOriginalNode(from.getOriginalNode());
  } else {
    // The source has no origin on record, so the target counts as an original itself and gets no
    // model id.
    to.setProperty(Node::kOriginal, true);
    return;
  }
  to.setModelId(from.getModelId());
}

void handOver(Appearance& from, Appearance& to) {
  // Layers first: one that is also the base material would be refused as the second.
  for (int i = 0; i < from.getLayerMaterialCount(); ++i) {
    to.insertLayerMaterial(from.getLayerMaterial(i), i);
    to.setLayerAssociations(from.getLayerAssociations(i), i);
  }
  if (from.isValid()) to.setMaterial(from.getMaterial());
  // Walks a copy of the map, as removeLight() changes the one in the appearance.
  for (const auto& [id, light] : Appearance::LightMap(from.getLightMap())) {
    to.addLight(id, light);
    from.removeLight(id);
  }
  for (const auto& [id, light] : Appearance::LightMap(from.getClipLightMap())) {
    to.addClipLight(id, light);
    from.removeClipLight(id);
  }
  to.setStyleType(from.getStyleType(), true);
  to.setStyleProperties(from.getStyleProperties());
}

}  // namespace

// The manager knows the loader as long as a collapse, or a copy of it, holds this.
struct LodCollapse::RegisteredLoader {
  explicit RegisteredLoader(kr::Reference<MergedSubgraphLoader> filled) : loader(filled) {
    GeometryDataManager::instance().addGeometryDataLoader(loader);
  }
  ~RegisteredLoader() {
    // The manager may be gone already when the last holder ends.
    if (GeometryDataManager::exists())
      GeometryDataManager::instance().removeGeometryDataLoader(loader);
  }

  const kr::Reference<MergedSubgraphLoader> loader;
};

LodCollapse::LodCollapse() {
  setMaintainSceneHierarchy(true, false);
  setDirty(kDirtyLodCollapse);
}

// Originals, loader and gathered data are shared with the other node. Its watched data isn't taken
// over: each entry there stands for an ownership registered under the other node's address, which
// this one couldn't give back.
LodCollapse::LodCollapse(const LodCollapse& other)
    : LodGroup(other),
      m_originalChildren(other.m_originalChildren),
      m_groupMaintainsHierarchy(other.m_groupMaintainsHierarchy),
      m_loader(other.m_loader),
      m_collapseData(other.m_collapseData),
      m_retainedOcclusionFile(other.m_retainedOcclusionFile) {
  setDirty(kDirtyLodCollapse);
}

LodCollapse& LodCollapse::operator=(const LodCollapse& other) {
  LodGroup::operator=(other);
  return *this;
}

LodCollapse::~LodCollapse() {
  // The signal goes out while the members still exist. Giving up the ownerships afterwards keeps
  // the data from notifying a node that is gone.
  sendDeletionSignal();
  leaveSurfaceData();
  unwatchAll();
}

void LodCollapse::accept(NodeVisitor& visitor) { visitor.apply(*this); }

void LodCollapse::traverse(NodeVisitor& visitor) {
  if (!ourTraverseOriginalMode) return LodGroup::traverse(visitor);
  // Goes over a copy, so a visitor may change the children on the way.
  for (const auto& child : Nodes(collapseChildren())) child->accept(visitor);
}

bool LodCollapse::setTraverseOriginalMode(bool on) {
  // Returns the former mode, so that a caller can restore it and uses can be nested.
  return std::exchange(ourTraverseOriginalMode, on);
}

bool LodCollapse::isTraverseOriginalMode() { return ourTraverseOriginalMode; }

void LodCollapse::setAllDirty(bool on) {
  const auto self = keepAlive(this);
  LodGroup::setAllDirty(on);
  setDirty(kDirtyLodCollapse, on);
}

// ---- Children. What was collected for a collapse that still waits doesn't outlast an edit.

int LodCollapse::insertChildAtIndex(kr::Reference<Node> child, int index) {
  // Handlers called on the way may drop the last reference from outside, and members are still
  // used after them.
  const auto self = keepAlive(this);
  index = LodGroup::insertChildAtIndex(child, index);
  if (index < 0) return index;
  m_collapseData.reset();
  if (hasChild(child)) child->setCollapseRoot(this);  // unless a handler has taken it out
  // A node collapsed with nothing in it has the property, yet isCollapsed() is false. Its first
  // child ends that state and asks for a new collapse.
  const bool wasCollapsedEmpty = !isCollapsed() && setProperty(kCollapsed, false);
  if (wasCollapsedEmpty) setDirty(kDirtyLodCollapse);
  return index;
}

int LodCollapse::removeChild(kr::Reference<Node> child) {
  const auto self = keepAlive(this);
  const int index = LodGroup::removeChild(child);
  if (index < 0) return index;
  m_collapseData.reset();
  // A child that is still present, say because a handler put it back, keeps its root.
  if (!hasChild(child)) child->setCollapseRoot(nullptr);
  return index;
}

int LodCollapse::removeAllChildren() {
  const auto self = keepAlive(this);
  // Copied beforehand, since the list is empty by the time the roots are cleared.
  const Nodes children = getChildren();
  const int count = LodGroup::removeAllChildren();
  m_collapseData.reset();
  for (const auto& child : children) child->setCollapseRoot(nullptr);
  return count;
}

kr::Reference<Node> LodCollapse::getCollapseChild(int index) const {
  return index >= 0 && index < getCollapseChildCount() ? collapseChildren()[index] : nullptr;
}

kr::Reference<Group> LodCollapse::getCollapseGroup() {
  const kr::Reference group = new Group;
  group->setCollapseRoot(this);
  // The children are added to the new group without leaving this node; unwrap() takes them out
  // afterwards.
  for (const auto& child : Nodes(collapseChildren())) group->insertChild(child);
  return group;
}

// ---- Collapsing

bool LodCollapse::skipLodGroup(const LodGroup& group) {
  return group.hasProperty(kCollapsed) || CollapseDataManager::hidesSubgraph(group);
}

// The merged node can have only as many levels as its poorest group: counts of 4, 2 and 0 give 2,
// as groups without levels are passed over. 0 means there is nothing to merge, and -1 that some
// group may not be merged at present.
int LodCollapse::getMinimumLODCount(Nodes& leaves) {
  int fewest = 0;
  for (const auto& leaf : leaves) {
    const auto* group = dynamic_cast<const LodGroup*>(leaf.get());
    if (!group || skipLodGroup(*group)) continue;
    if (!group->hasProperty(kCollapseGroup) && !group->getOriginalNode() &&
        !group->hasProperty(kOriginal))
      return -1;
    const int count = group->nonDeletedChildCount();
    if (count > 0 && (fewest == 0 || count < fewest)) fewest = count;
  }
  return fewest;
}

// What an earlier collapse carried over doesn't count: it fits only the patches of that time.
bool LodCollapse::hasOwnOcclusion() const {
  const auto properties = getAppearance()->getObjectProperties();
  return properties && !hasRetainedOcclusion() &&
         (properties->hasOcclusionTexture() || properties->hasOcclusionPerVertexData());
}

bool LodCollapse::hasRetainedOcclusion() const {
  // Compares the names, so occlusion assigned after the collapse counts as the node's own and
  // isn't thrown away.
  return !m_retainedOcclusionFile.isEmpty() && m_retainedOcclusionFile == firstOcclusionFile(*this);
}

void LodCollapse::retainOcclusion(const CollapseDataManager& data,
                                  const MergedSubgraphLoader& loader) {
  // What was carried over before goes first, so that it doesn't remain if nothing can be retained
  // this time.
  if (hasRetainedOcclusion()) removeOcclusion(*this);
  // Each kind needs all groups to have it; with a mixture nothing is carried over.
  if (data.allHaveOcclusionTextures())
    retainAmbientOcclusionTextures(*this, data.getLodGroups(), data.allHaveSurfaces());
  else if (data.allHaveOcclusionPerVertexData())
    retainPolygonsAmbientOcclusionData(*this, loader);
  // Empty if nothing was retained, in which case hasRetainedOcclusion() is false.
  m_retainedOcclusionFile = firstOcclusionFile(*this);
}

// True once the node is collapsed, false if it can't be or has to wait. While waiting, the
// gathered data and the dirty flag stay, so a later call goes on from there.
bool LodCollapse::collapse() {
  const auto self = keepAlive(this);
  if (m_isIncomplete) resetCollapseState();
  if (isCollapsed()) return true;
  if (!m_collapseData && !beginCollapse()) return false;
  // Held locally because setChildrenAside() empties the member by way of removeAllChildren(). It
  // is null if there was nothing to merge.
  const kr::Reference<CollapseDataManager> data = m_collapseData;
  if (data && !data->isReady()) return false;
  setChildrenAside();
  if (data)
    merge(*data);
  else
    setProperty(kCollapsed, true);
  setDirty(kDirtyLodCollapse, false);
  return true;
}

bool LodCollapse::beginCollapse() {
  MergedLeafCollector collector;
  traverse(collector);
  const int levelCount = getMinimumLODCount(collector.leafNodes());
  // 0 succeeds without gathered data, and collapse() then only sets the property; -1 makes it
  // fail.
  if (levelCount <= 0) return levelCount == 0;
  const kr::Reference data = new CollapseDataManager(this, levelCount, !hasOwnOcclusion());
  data->setSkipFunction(skipLodGroup);
  data->collect();
  m_collapseData = data;
  return true;
}

void LodCollapse::setChildrenAside() {
  const Nodes children = getChildren();
  m_originalChildren = children;
  // Noted before the children leave, since from then on parentVisibilityChanged() has to pass
  // changes on to them.
  m_showsOriginals = isWorldVisible();
  removeAllChildren();
  // removeAllChildren() has just cleared the roots, but the originals still belong to this
  // collapse.
  for (const auto& child : children) child->setCollapseRoot(this);
}

void LodCollapse::merge(const CollapseDataManager& data) {
  const kr::Reference loader =
      new MergedSubgraphLoader(data.getWorldMatrices(), data.getFlipFlags());
  Nodes levels;
  for (int level = 0; level < data.getLevelCount(); ++level) {
    const kr::Reference mesh = new MeshGeometry;
    mesh->setState(MeshGeometry::kNeedsRecompile);
    krString::IString suffix;
    suffix.format(u"_Mesh_L%d", level);
    // A node with the id "A" gets meshes "A_Mesh_L0", "A_Mesh_L1" and so on, the same ones after
    // each new merge.
    mesh->setUniqueId(getUniqueId() + suffix);
    loader->addGeometryData(mesh->getGeometryData(), data.getLevelData(level));
    // As an owner the node is told when the merged level changes, which is how it learns of
    // missing originals.
    watch(mesh->getGeometryData());
    levels.append(mesh);
  }
  const kr::Reference<SurfaceData> surfaces = new SurfaceData;
  if (data.allHaveSurfaces()) {
    surfaces->setLoadState(SurfaceData::kUnloaded);
    loader->setSurfaceData(surfaces, data.getSurfaceDatas());
  }
  // Registered only when all levels and surfaces have been added, so the other thread doesn't meet
  // a half-filled loader.
  m_loader = std::make_shared<RegisteredLoader>(loader);  // from here on another thread reads it

  setSurfaceData(surfaces);
  setPatchesDeleted(data.getPatchesDeleted());
  setPatchesReversed(data.getPatchesReversed());
  for (const auto& level : levels) insertChild(level);

  if (!hasOwnOcclusion()) retainOcclusion(data, *loader);
}

void LodCollapse::watch(const kr::Reference<GeometryData>& data) {
  // Only a new ownership is listed, so repeated calls for the same data lead to a single
  // removeOwner().
  if (data->addOwner(this)) m_watched.append(data);
}

void LodCollapse::unwatchAll() {
  for (const auto& data : std::exchange(m_watched, {})) data->removeOwner(this);
}

// A merged level tells which originals it lacks when it is loaded; such an original, that it is
// there at last. All is merged anew then, as the patches of the others get other numbers.
void LodCollapse::onOwnedObjectDirty(krSupport::OwnedObject* object) {
  auto* data = dynamic_cast<GeometryData*>(object);
  if (!data) return LodGroup::onOwnedObjectDirty(object);
  if (deferPagedData(*data) || !m_loader) return;
  for (const auto& missing : m_loader->loader->getMissingOriginals()) {
    watch(missing);
    // The state is checked right after watching, so an original that arrived before the node
    // became its owner is noticed as well.
    m_isIncomplete |= missing->getLoadState() == GeometryData::kLoaded;
  }
  // Merging isn't done here; the next collapse() sees m_isIncomplete and starts again from the
  // originals.
  if (m_isIncomplete) setDirty(kDirtyLodCollapse);
}

void LodCollapse::parentVisibilityChanged(bool areShown) {
  LodGroup::parentVisibilityChanged(areShown);
  const bool isShown = areShown && isDisplayed() && !getIsDeleted();
  // The originals may hold this node.
  if (std::exchange(m_showsOriginals, isShown) == isShown) return;
  // While set aside the originals are no children, so the base class doesn't reach them.
  for (const auto& child : Nodes(m_originalChildren)) tellIfShown(*child, isShown);
}

bool LodCollapse::resetCollapseState() {
  // These three lines also serve a node that still waits; false then says only that there was
  // nothing to undo.
  m_collapseData.reset();
  m_isIncomplete = false;
  unwatchAll();
  if (!isCollapsed()) return false;
  const auto self = keepAlive(this);
  removeAllChildren();
  // The member is emptied before the first insert, so no node is an original set aside and a child
  // at once.
  for (const auto& child : std::exchange(m_originalChildren, {})) insertChild(child);
  setProperty(kCollapsed, false);
  // Unregisters the loader unless a copy of this node still shares it.
  m_loader.reset();
  setBridge(nullptr);
  setAllDirty(true);
  return true;
}

// ---- Taking the place of a group

kr::Reference<Group> LodCollapse::setCollapseGroup(kr::Reference<Group> group) {
  const auto self = keepAlive(this);
  kr::Reference<Group> result;
  // Without a single parent there is no place for the former group to return to, and the result
  // stays null.
  if (const kr::Reference<Group> parent = getSingleParent()) result = unwrap(*parent);
  if (!group || group == this) return result;
  wrap(*group);
  return this;
}

kr::Reference<Group> LodCollapse::unwrap(Group& parent) {
  // Brings the originals back first; otherwise the group would not be given them as this node's
  // children.
  resetCollapseState();
  const kr::Reference<Group> group = getCollapseGroup();
  // Must follow getCollapseGroup(), which reads the children, and clears their roots, as they no
  // longer belong to a collapse.
  removeAllChildren();
  group->setCollapseRoot(nullptr);
  replaceChild(parent, *this, *group);
  copyPlaceAndOrigin(*this, *group);
  handOver(*getAppearance(), *group->getAppearance());
  group->setId(krSupport::Id(getId()));
  return group;
}

void LodCollapse::wrap(Group& group) {
  resetCollapseState();  // else the new children would count as merged levels
  const kr::Reference<Group> parent = group.getSingleParent();
  if (parent) replaceChild(*parent, group, *this);
  copyPlaceAndOrigin(group, *this);
  // Lets an outer collapse accept this node in getMinimumLODCount() even if it has no original of
  // its own.
  setProperty(kCollapseGroup, true);
  const Nodes children = group.getChildren();
  group.removeAllChildren();
  for (const auto& child : children) insertChild(child);
  setId(krSupport::Id(group.getId()));
  setDirty(kDirtyLodCollapse);
  // May return false while data is pending; the dirty flag set before then stays for a later
  // attempt.
  collapse();
  if (parent && parent->hasProperty(kDefault)) setProperty(kDefault, true, true);
}

}  // namespace krScene
