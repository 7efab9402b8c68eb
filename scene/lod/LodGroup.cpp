/*
 * Manages the levels of one object, with its patch settings, surface data and statistics. A
 * request for a level shows it at once if it is compiled and otherwise leaves it pending, with
 * dirty flags to announce what has changed. Statistics and patches are allocated only when needed,
 * so code here reads them through statistics() and readPatches(), which cope with a null pointer.
 * Surface data can be shared, so a group registers as its owner and signs off before it dies.
 */
#include "scene/lod/LodGroup.h"

#include "scene/geometry/MeshGeometry.h"
#include "scene/node/keepAlive.h"

namespace krScene {

using krSupport::SurfaceData;

namespace {

// What is still a level of some group stays unselectable, with all below it.
void setSelectable(Node& node, bool selectable) {
  // A parent that is a LodGroup overrules the request, and the overruled value goes down to the
  // children. When a level is removed it must be unlinked first, or its former group would still
  // count as a parent.
  if (selectable)
    for (const Group* parent : node.getParents())
      if (dynamic_cast<const LodGroup*>(parent)) selectable = false;
  node.setProperty(Node::kSelectable, selectable);
  for (int i = 0; i < node.childCount(); ++i) setSelectable(*node.getChild(i), selectable);
}

}  // namespace

LodGroup::LodGroup() {
  setDirty(kDirtyLodPriority);
  setDirty(kDirtyLodCollapseGroup);
}

// The copy has no levels, so its current level stays -1. The pending level does come along with
// the settings, and the flags are set to match.
LodGroup::LodGroup(const LodGroup& other) : Group(other), Guard() {
  takeFields(other);
  setDirty(kDirtyLodPreload, isPreloadRequested());
  setDirty(kDirtyLodPendingLevel, getPendingLevel() >= 0);
  setDirty(kDirtyLodPriority);
  setDirty(kDirtyLodCollapseGroup);
}

LodGroup& LodGroup::operator=(const LodGroup& other) {
  if (this == &other) return *this;
  takeFields(other);
  // The index is taken only if this group has such a level: 3 becomes -1 in a group of two.
  m_currentLevel = other.m_currentLevel < childCount() ? other.m_currentLevel : -1;
  // Qualified, so it doesn't dispatch to the override below, which would take the patches a second
  // time.
  Node::operator=(other);
  return *this;
}

Node& LodGroup::operator=(const Node& other) {
  const auto* group = dynamic_cast<const LodGroup*>(&other);
  if (group && !group->getIsDeleted()) {
    takePatches(*group);
    m_settings.priority = group->getPriority();
  }
  return Node::operator=(other);
}

void LodGroup::takeFields(const LodGroup& other) {
  // Copies the numbers but not the detail infos, since those are keyed by the other group's own
  // levels.
  if (m_statistics || other.m_statistics) {
    statistics().viewValue = other.statistics().viewValue;
    statistics().screenOffset = other.statistics().screenOffset;
    statistics().screenArea = other.statistics().screenArea;
  }
  takePatches(other);
  m_settings = other.m_settings;
  setSurfaceData(other.getSurfaceData());
}

void LodGroup::takePatches(const LodGroup& other) {
  // Also runs when only this group has patches, which then go back to the defaults.
  if (m_patches || other.m_patches) patches() = other.readPatches();
}

LodGroup::~LodGroup() {
  // The signal goes out while the fields still exist. Leaving comes second, because a handler that
  // calls getSurfaceData() could make the group an owner again.
  sendDeletionSignal();
  leaveSurfaceData();
}

void LodGroup::accept(NodeVisitor& visitor) { visitor.apply(*this); }

const krString::IString& LodGroup::getGuardType() const {
  static const krString::IString kType = u"LodGroup";
  return kType;
}

// Levels

LodGroup::Statistics& LodGroup::statistics() const {
  if (!m_statistics) {
    m_statistics = std::make_unique<Statistics>();
    for (const kr::Reference<Node>& level : getChildren())
      m_statistics->detailInfos[level.get()] = makeDetailInfo(*level);
  }
  return *m_statistics;
}

// The detail info comes first and goes last, so that signal handlers find one for every level.
int LodGroup::insertChildAtIndex(kr::Reference<Node> child, int index) {
  if (!child) return -1;
  const auto self = keepAlive(this);
  if (m_statistics) m_statistics->detailInfos[child.get()] = makeDetailInfo(*child);
  index = Group::insertChildAtIndex(child, index);
  // Asks for the child and doesn't rely on the index, so that a child that isn't there afterwards
  // keeps no detail info.
  if (hasChild(child))
    setSelectable(*child, false);
  else if (m_statistics)
    m_statistics->detailInfos.eraseMatching(child.get());
  return index;
}

int LodGroup::removeChild(kr::Reference<Node> child) {
  if (!child) return -1;
  const auto self = keepAlive(this);
  const int index = Group::removeChild(child);
  if (index >= 0 && !hasChild(child)) {
    setSelectable(*child, true);
    if (m_statistics) m_statistics->detailInfos.eraseMatching(child.get());
  }
  // Clears the index first, because setCurrentLevel() leaves the old one standing if the new level
  // isn't compiled. With 2 current and two levels left, 1 is asked for; with none left it stays
  // -1.
  if (m_currentLevel >= childCount()) {
    m_currentLevel = -1;
    setCurrentLevel(childCount() - 1);
  }
  return index;
}

int LodGroup::removeAllChildren() {
  const auto self = keepAlive(this);
  // A copy, since the levels can be made selectable only after they have lost this parent, and by
  // then the list is empty.
  const kr::vector<kr::Reference<Node>> levels = getChildren();
  m_currentLevel = -1;
  if (m_statistics) m_statistics->detailInfos.clear();
  const int count = Group::removeAllChildren();
  for (const kr::Reference<Node>& level : levels) setSelectable(*level, true);
  return count;
}

kr::Reference<DetailInfo> LodGroup::getDetailInfo(int level) const {
  const auto& infos = statistics().detailInfos;
  const auto entry = infos.find(getChild(level).get());
  return entry == infos.end() ? nullptr : entry->second;
}

void LodGroup::setDetailInfo(int level, const kr::Reference<DetailInfo>& info) {
  const kr::Reference<Node> child = getChild(level);
  if (child && info) statistics().detailInfos[child.get()] = info;
}

bool LodGroup::isCompiled(int level) const {
  if (!m_statistics) {
    const auto* mesh = dynamic_cast<const MeshGeometry*>(getChild(level).get());
    return mesh && mesh->getState() == MeshGeometry::kCompiled;
  }
  const kr::Reference<DetailInfo> info = getDetailInfo(level);
  return info && info->isCompiled();
}

void LodGroup::setCurrentLevel(int level) {
  if (level == m_currentLevel || level < -1 || level >= childCount()) return;
  if (level == -1 || isCompiled(level)) {
    m_currentLevel = level;
    return;
  }
  // An earlier pending level wins: with 2 pending, a request for 1 only marks the bounding box.
  dirtyBoundingBox(true, true);
  if (getPendingLevel() == -1) setPendingLevel(level);
}

int LodGroup::getCurrentLevel() const {
  const auto* renderer = dynamic_cast<const LodBridgeMixin*>(getBridge().get());
  return renderer ? renderer->getCurrentLevel() : m_currentLevel;
}

void LodGroup::setPendingLevel(int level) {
  m_settings.pendingLevel = level;
  setDirty(kDirtyLodPendingLevel, level >= 0);
}

void LodGroup::makeCurrentLevelPending() {
  const auto self = keepAlive(this);
  setDirty(kDirtyLodPreload);
  // Reads the current level before the next line clears it, or -1 could become the pending one.
  setPendingLevel(getCurrentLevel());
  setCurrentLevel(-1);
}

void LodGroup::triggerRecompile() {
  if (getCurrentLevel() < 0) return;
  const auto self = keepAlive(this);
  makeCurrentLevelPending();
  forEachChild([](Node& level) {
    if (auto* mesh = dynamic_cast<MeshGeometry*>(&level)) mesh->requestRecompile();
  });
}

void LodGroup::requestPreload(bool on) {
  m_settings.preloadRequested = on;
  setDirty(kDirtyLodPreload);
}

void LodGroup::setPriority(Priority priority) {
  m_settings.priority = priority;
  setDirty(kDirtyLodPriority);
}

krSupport::BoundingBox LodGroup::calculateBoundingBox(bool useBridge) const {
  krSupport::BoundingBox box;
  // Goes from the finest level down to the first compiled one with a bounded box. If only 0 and 1
  // of three are compiled, level 1 is tried first.
  for (int level = childCount() - 1; level >= 0 && box.isUnbounded(); --level)
    if (isCompiled(level)) box = getChild(level)->updateBoundingBox(useBridge);
  return box;
}

// Patches

LodGroup::Patches& LodGroup::patches() {
  if (!m_patches) m_patches = std::make_unique<Patches>();
  return *m_patches;
}

const LodGroup::Patches& LodGroup::readPatches() const {
  static const Patches& kDefaults = *new Patches;  // nodes may outlive static objects
  return m_patches ? *m_patches : kDefaults;
}

void LodGroup::setPatchesDeleted(const krUtil::BitFieldAuto& patches) {
  set(&Patches::deleted, patches);
  setDirty(kDirtyLodPatches, true, false);
}

void LodGroup::setPatchesOneDeleted(int patch, bool on) {
  patches().deleted.setBit(patch, on);
  setDirty(kDirtyLodPatches, true, false);
}

int LodGroup::getPatchCountPerLevel() const {
  for (const kr::Reference<Node>& level : getChildren()) {
    const auto* mesh = dynamic_cast<const MeshGeometry*>(level.get());
    if (!mesh || !mesh->getGeometryData()) continue;
    if (const int count = mesh->getGeometryData()->getMeshCount()) return count;
    // Only the first level with geometry data is asked. If that has no meshes, the override
    // decides, and its default of -1 gives 0.
    break;
  }
  return std::max(readPatches().countOverride, 0);
}

int LodGroup::convertOptimizedPatchIndex(int patch, int element) const {
  const auto* mesh = dynamic_cast<const MeshGeometry*>(getChild(getCurrentLevel()).get());
  return mesh ? mesh->convertOptimizedPatchIndex(patch, element) : -1;
}

// Surfaces

kr::Reference<SurfaceData> LodGroup::getSurfaceData() const {
  if (!m_surfaceData) {
    m_surfaceData = new SurfaceData;
    m_surfaceData->addOwner(const_cast<LodGroup*>(this));
  }
  return m_surfaceData;
}

bool LodGroup::setSurfaceData(kr::Reference<SurfaceData> data) {
  if (!data) return false;
  // Setting the same data again works, as the parameter holds a reference while the group lets go.
  leaveSurfaceData();
  m_surfaceData = data;
  data->addOwner(this);
  return true;
}

void LodGroup::leaveSurfaceData() {
  // The pointer is empty afterwards, so the call from this class's destructor does nothing if a
  // derived one has already left.
  if (m_surfaceData) m_surfaceData->removeOwner(this);
  m_surfaceData.reset();
}

// Dirty flags

void LodGroup::onOwnedObjectDirty(krSupport::OwnedObject* object) {
  auto* data = dynamic_cast<SurfaceData*>(object);
  if (!data) return Group::onOwnedObjectDirty(object);
  if (!deferPagedData(*data)) setDirty(kDirtyStructure);
}

void LodGroup::onPropertyChange(int property, bool value) {
  Group::onPropertyChange(property, value);
  if (property == kCollapseGroup) setDirty(kDirtyLodCollapseGroup);
}

void LodGroup::setAllDirty(bool on) {
  const auto self = keepAlive(this);
  setFlagsUpTo(kDirtyLodPreload, on);
  setDirty(kDirtyLodPriority, on);
  setDirty(kDirtyLodCollapseGroup, on);
  // Can be cleared here but not raised, since it stands for a pending level that may not exist.
  // The flag for patches is not among those set one by one.
  if (!on) setDirty(kDirtyLodPendingLevel, false);
}

}  // namespace krScene
