#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krLinear/Matrix.h"
#include "scene/appearance/Appearance.h"
#include "scene/node/Bridge.h"
#include "scene/node/MetaData.h"
#include "support/objects/BoundingBox.h"
#include "support/objects/Id.h"
#include "support/objects/ModelObject.h"
#include "support/objects/OptionalText.h"
#include "support/objects/OwnedObject.h"
#include "support/objects/PropertyHolder.h"
#include "support/objects/Synchronizable.h"
#include "support/objects/Thing.h"
#include "support/paging/Signal.h"

namespace krScene {

class Group;
class Node;
class NodeVisitor;

using NodeSignal = krSupport::Signal<Node>;

// Base of everything in the scene graph, a directed graph without cycles. Groups hold their
// children by counted references and children point back; make nodes with `new` and keep them in a
// kr::Reference. A node with several parents has its place in the world through the first.
//
// A change sets a dirty flag, sends the dirty signal and marks all ancestors; the renderer clears
// the flags when it has caught up. Signal handlers and visitors may edit the graph and let go of
// nodes: a walk goes on over the children as they were when it began.
//
// A graph belongs to one thread at a time, even for reading, as much is made on first use. Only
// the registry of ids is shared by all threads. See announcePagedData for the paging thread.
class Node : public krSupport::Owner,
             public kr::Thing,
             public krSupport::ModelObject,
             public krThread::Synchronizable,
             public krSupport::PropertyHolder {
 public:
  // Bits of the dirty mask. From 10 on each class of nodes numbers its own.
  enum DirtyFlag {
    kDirtyChildren,
    kDirtyMatrix,
    kDirtyAppearance,
    kDirtyIsVisible,
    kDirtyIsSelected,
    kDirtyNodeFlag2,
    kDirtyNodeFlag3,
    kDirtyStructure,       // children changed somewhere below
    kDirtySomething,       // anything else changed below
    kDirtyQuietSomething,  // the same, and no dirty signal is sent while it is set
    kDirtyImage,
  };

  enum NodeProperty {
    kSelectable,
    kSelected,
    kNodeFlag2,  // the renderer shows it as highlighted
    kNodeFlag3,  // and this as affected
    kViewUnselectable,
    kVisible,
    kAlternateVisible,
    kDeleted,
    kRemoved,
    kNodeFlag9,
    kOriginal,
    kNodeFlag11,
    kCollapsed,
    kNodeFlag13,
    kOriginalLabel = 15,
    kNodeFlag16,
    kDemo,
    kCollapseGroup,
    kImport,
  };

  // Properties too: which of the renderer's worlds shows the node. In kEnvironment pictures and
  // clear parts are missing where a part of the product is behind them. So a tree or a shop window
  // before the product belongs into the scene itself.
  enum WorldType {
    kOverlay = 14,
    kUnderlay = 20,
    kOffscreen,
    kCrossSection,
    kCrossSectionOutline,
    kManipulator,
    kEnvironment,
    kLocator,
    kSceneWidget,
    kDefault,
    kWorldType29,
    kWorldTypeNotSet,
  };

  // New nodes are all dirty. Copies take properties, local matrix, pivot, label and visibility
  // mask and share the appearance; they get no id, relatives, original, metadata or bridge.
  Node();
  Node(const Node& other);
  virtual Node& operator=(const Node& other);
  ~Node() override;

  const krString::IString& getOwnerType() const override;
  const char* getNodeType() const;  // the class without its namespace: "MeshGeometry"

  // Ids. A node that takes the id of another leaves that one without.
  void setUniqueId(const krString::IString& id) { setId(id); }
  void setId(const krSupport::Id& id);
  void clearUniqueId();
  bool hasUniqueId() const { return !m_id.isEmpty(); }
  const krString::IString& getUniqueId() const { return m_id.getFullId(); }
  const krSupport::Id& getId() const { return m_id; }
  virtual const krString::IString& getModelNodeId() const { return getUniqueId(); }

  // Null also for a node that no reference holds, such as one that is being destroyed.
  static kr::Reference<Node> getNodeById(const krString::IString& id);
  // Only those that are found; returns their number.
  static int getNodesById(const kr::vector<krString::IString>& ids,
                          kr::vector<kr::Reference<Node>>& nodes);
  // The base if it is free, else with the next free copy number. Reserves nothing.
  static krSupport::Id generateUniqueId(const krString::IString& base);
  static void copyOurRefsByIds(kr::unordered_map<krString::IString, Node*>& nodes);

  // Names for the host to give its roots.
  static const krSupport::Id& theSceneGraphRootId;
  static const krSupport::Id& theOrthoGraphRootId;
  static const krSupport::Id& theBackplateGraphRootId;
  static const krString::IString& theOriginalCopyId;
  static const krSupport::Id& getSceneGraphRootId() { return theSceneGraphRootId; }
  static const krSupport::Id& getOrthoGraphRootId() { return theOrthoGraphRootId; }
  static const krSupport::Id& getBackplateGraphRootId() { return theBackplateGraphRootId; }
  static const krString::IString& getOriginalCopyId() { return theOriginalCopyId; }

  // Without a label of its own a node shows that of its original, else a part of its id.
  virtual void setLabel(const krString::IString& label);
  virtual krString::IString getLabel() const;
  virtual bool hasDefaultLabel() const { return m_label.isEmpty(); }
  static krString::IString getShortBaseId(const krSupport::Id& id);
  static krString::IString getLabelFromId(const krSupport::Id& id) { return getShortBaseId(id); }

  // Relatives; Group edits them. Indices outside the lists give null.
  const kr::vector<kr::Reference<Node>>& getChildren() const;  // good until the next edit
  int childCount() const { return m_children ? m_children->nodes.size() : 0; }
  bool hasChildren() const { return childCount() > 0; }
  kr::Reference<Node> getChild(int index) const;
  bool hasChild(const kr::Reference<Node>& node) const { return getChildIndex(node) >= 0; }
  int getChildIndex(const kr::Reference<Node>& node) const;
  int nonDeletedChildCount() const;
  bool hasForeignChildren() const;  // of another model

  kr::vector<Group*> getParents() const;
  int parentCount() const { return m_firstParent ? 1 + m_otherParents.size() : 0; }
  bool hasParents() const { return m_firstParent; }
  kr::Reference<Group> getParent(int index) const;
  bool hasParent(const kr::Reference<Group>& group) const;
  kr::Reference<Group> getSingleParent() const;  // the first; prints a warning if there are more

  // The group that merges the subgraph this node is in; not held, and null once it is gone.
  virtual void setCollapseRoot(Group* root);
  Group* getCollapseRoot() const;  // the outermost

  virtual void accept(NodeVisitor& visitor);
  virtual void traverse(NodeVisitor& visitor);  // lets each child accept it
  virtual bool isLeafNode() const { return true; }

  // Of NodeProperty or WorldType. Setting tells whether anything changed; asking recursively,
  // whether the whole subgraph has it.
  bool setProperty(int property, bool value, bool recursive = false);
  bool hasProperty(int property, bool recursive = false) const {
    return PropertyHolder::hasProperty(property) && (!recursive || childrenHaveProperty(property));
  }
  virtual void setIsVisible(bool on) { setProperty(kVisible, on); }
  bool getIsVisible() const { return hasProperty(kVisible); }
  virtual void setIsAlternateVisible(bool on) { setProperty(kAlternateVisible, on); }
  bool getIsAlternateVisible() const { return hasProperty(kAlternateVisible); }
  void setIsDeleted(bool on) { setProperty(kDeleted, on); }
  bool getIsDeleted() const { return hasProperty(kDeleted) || hasProperty(kRemoved); }
  void setIsRemoved(bool on) { setProperty(kRemoved, on); }
  bool getIsRemoved() const { return hasProperty(kRemoved); }
  void setIsDemo(bool on) { setProperty(kDemo, on); }
  bool getIsDemo() const { return hasProperty(kDemo); }
  virtual bool isDisplayed() const { return getIsVisible() && getIsAlternateVisible(); }
  virtual bool isWorldVisible() const;  // displayed and not deleted, up to the root
  int getWorldInfo() const;             // a WorldType

  void setVisibilityMask(unsigned mask);  // only the viewport of its lowest bit shows the node
  unsigned getVisibilityMask() const { return m_visibilityMask; }

  // The local matrix takes the node's space to its parent's.
  virtual void setMatrix(const krLinear::AffineMatrix& matrix);
  void getMatrix(krLinear::AffineMatrix& matrix) const { matrix = localMatrix(); }
  void preMultMatrixBy(const krLinear::AffineMatrix& first) { setMatrix(first * localMatrix()); }

  // The local matrices from the parent (inclusive: the node) to the root, then the named ones from
  // the root to the node.
  void getWorldTransform(krLinear::AffineMatrix& matrix, bool inclusive) const;
  void getWorldTransformNoNamed(krLinear::AffineMatrix& matrix, bool inclusive) const;
  bool setWorldTransformInclusive(const krLinear::AffineMatrix& world);  // false if none can do

  // Named matrices adjust the subgraph in world space. Of several, the last name acts first.
  void setNamedMatrix(const krString::IString& name, const krLinear::AffineMatrix& matrix);
  void applyNamedWorldTransform(const krString::IString& name, const krLinear::AffineMatrix& then);
  bool removeNamedMatrix(const krString::IString& name);
  bool getNamedMatrix(const krString::IString& name, krLinear::AffineMatrix& matrix) const;
  bool hasNamedMatrix(const krString::IString& name) const;
  bool hasNamedMatrices() const;
  void copyNamedMatrices(const Node& other);
  void adjustMatrixByNamed(krLinear::AffineMatrix& matrix) const;

  // What the node was copied from. It is held; one that leads back to this node is refused.
  void setOriginalNode(kr::Reference<Node> original);
  kr::Reference<Node> getOriginalNode() const { return m_original; }
  virtual bool getIsRelativeToOriginal() const { return false; }
  void setMatrixRelativeToOriginal(const krLinear::AffineMatrix& relative);
  void getMatrixRelativeToOriginal(krLinear::AffineMatrix& relative) const;
  bool getIsMirroredRelativeToOriginal(const krLinear::AffineMatrix& world, bool useGiven) const;

  // Optional data that marks nothing. RTO is "relative to the original". A getter leaves the
  // matrix alone and answers false when there is none.
  void setRTOMatrix(const krLinear::AffineMatrix& matrix);
  bool getRTOMatrix(krLinear::AffineMatrix& matrix) const;
  bool hasRTOMatrix() const;
  bool removeRTOMatrix();
  void setOriginalMatrix(const krLinear::AffineMatrix& matrix);
  bool getOriginalMatrix(krLinear::AffineMatrix& matrix) const;
  void setOriginalWorldMatrix(const krLinear::AffineMatrix& matrix);
  bool getOriginalWorldMatrix(krLinear::AffineMatrix& matrix) const;

  // The pivot for manipulators: a point in the node's space and axes in its parent's.
  void setUseNodePivot(bool on) { m_useNodePivot = on; }
  bool useNodePivot() const { return m_useNodePivot; }
  void setObjectPivot(const krLinear::Point& pivot);
  void getObjectPivot(krLinear::Point& pivot) const;
  void setWorldPivot(const krLinear::Point& pivot);
  void getWorldPivot(krLinear::Point& pivot) const;
  void setPivotAxis(const krLinear::Normal& x, const krLinear::Normal& y,
                    const krLinear::Normal& z);
  void getPivotAxis(krLinear::Normal& x, krLinear::Normal& y, krLinear::Normal& z) const;
  void setWorldPivotAxis(const krLinear::Normal& x, const krLinear::Normal& y,
                         const krLinear::Normal& z);
  void getWorldPivotAxis(krLinear::Normal& x, krLinear::Normal& y, krLinear::Normal& z) const;

  // Whether a copy must keep children of its own instead of following its original's. Propagating
  // passes true upwards and false downwards.
  void setMaintainSceneHierarchy(bool on, bool propagate);
  bool getMaintainSceneHierarchy() const { return m_maintainSceneHierarchy; }
  void fixMaintainSceneHierarchy() { setMaintainSceneHierarchy(m_maintainSceneHierarchy, true); }
  bool isMaintainSceneHierarchyFlagConsistent() const;
  virtual bool needToMaintainSceneHierarchy() const;
  void setMaintainSceneHierarchyIfNeeded();

  kr::Reference<Appearance> getAppearance() const;  // never null: it is made on first use
  bool hasAppearance() const { return m_appearance != nullptr; }
  bool hasMaterial() const { return m_appearance && m_appearance->isValid(); }
  virtual kr::Reference<krSupport::ParameterGroup> getBaseMaterial() const;
  void setMaterial(const kr::Reference<krSupport::ParameterGroup>& material);

  void setMetaData(const kr::Reference<MetaData>& metaData);
  kr::Reference<MetaData> getMetaData() const;  // without its own, that of the original

  void setBridge(const kr::Reference<Bridge>& bridge);
  const kr::Reference<Bridge>& getBridge() const { return m_bridge; }
  // From a patch and an element of the renderer's merged meshes to the patch of the node's data.
  virtual int convertOptimizedPatchIndex(int patch, int /*element*/) const { return patch; }

  // Clearing a flag tells nobody. The source is null or a child, and is not held.
  virtual void setDirty(int flag, bool on = true, bool propagate = true, Node* source = nullptr);
  virtual void setAllDirty(bool on);
  bool isDirty() const { return m_dirtyMask; }
  bool isDirty(int flag) const { return m_dirtyMask >> flag & 1; }
  std::uint64_t getDirtyMask() const { return m_dirtyMask; }
  int getLastDirtyFlag() const { return m_lastDirtyFlag; }
  // The child that the last change came through, or (deep) where it began; else the node itself.
  Node* getLastDirtySource(bool deep) const;
  // Passes kDirtySomething on as kDirtyQuietSomething.
  void setQuietDirtyPropagation(bool on) { m_quietDirtyPropagation = on; }
  bool getQuietDirtyPropagation() const { return m_quietDirtyPropagation; }

  // The cached box in world space; unbounded when it has to be computed or there is none. A
  // LodGroup has that of its finest level among those that the renderer has built.
  const krSupport::BoundingBox& updateBoundingBox(bool useBridge);
  void getBoundingBox(krSupport::BoundingBox& box) const;  // the origin for a collapsed node
  void getBoundingBoxCenter(krLinear::Point& center) const;
  void setBoundingBox(const krSupport::BoundingBox& box);
  void dirtyBoundingBox(bool up, bool down);

  // For the listeners of NodeSignals.h. Each is made when it is first asked for.
  kr::Reference<NodeSignal> getDirtySignal() const;
  kr::Reference<NodeSignal> getBoundingBoxSignal() const;
  kr::Reference<NodeSignal> getDeletionSignal() const;
  kr::Reference<NodeSignal> getBridgeChangedSignal() const;
  kr::Reference<NodeSignal> get3DTriggerSignal() const;
  void releaseBridgeChangedSignal();  // if no listener holds it
  bool has3DTriggerSignal();          // whether anybody else holds it
  bool send3DTriggerSignal();         // likewise

  // The paging thread never touches a node. What it loads or unloads waits in a list, and the
  // nodes that own it are marked by this call, on the graph's thread. The viewer makes it every
  // frame; a host without a viewer does it itself.
  static void announcePagedData();
  // Called on the paging thread when the first data begins to wait. It may only wake another
  // thread. Once this returns, the callback before is no longer running.
  static void setPagedDataCallback(std::function<void()> callback);

 protected:
  void onOwnedObjectDirty(krSupport::OwnedObject* object) override;
  virtual void onPropertyChange(int property, bool value);
  virtual krSupport::BoundingBox calculateBoundingBox(bool useBridge) const;

  // Tell the subgraph that an ancestor has moved, or whether all of them are shown. To spare the
  // walk they only go where a node has asked for it, by calling followParents in its constructors,
  // or has several parents.
  virtual void parentTransformDirty();
  virtual void parentVisibilityChanged(bool /*areShown*/) {}
  void followParents();

  // For onOwnedObjectDirty with pageable data. True on the paging thread: then the call is
  // repeated by announcePagedData, and the node must not be touched now.
  template <class Data>
  static bool deferPagedData(Data& data) {
    return deferPagedData(data, data);
  }

  // Sets or clears the flags from 0 to `last`, for classes that have flags of their own.
  void setFlagsUpTo(int last, bool on);

  // For copies that must not share theirs.
  void copyAppearance();

  // For destructors whose listeners need the whole object. It is sent only once.
  void sendDeletionSignal();

  // Calls visit(Node&) for the children as they are now, whatever it does to the graph.
  template <class Visit>
  void forEachChild(Visit visit) const {
    if (!m_children) return;
    const kr::Reference<const ChildList> held = shareChildren();
    const kr::vector<kr::Reference<Node>>& children = held->nodes;
    for (const kr::Reference<Node>& child : children) visit(*child);
  }

 private:
  friend Group;

  // Shared with the walks that are under way, and copied before an edit if there are any.
  struct ChildList : kr::ReferenceCount {
    kr::vector<kr::Reference<Node>> nodes;
  };
  struct CollapseRoot;
  struct Extras;
  struct Placement : kr::SmallObject {
    krLinear::AffineMatrix matrix;
  };

  static bool deferPagedData(kr::Thing& data, krSupport::OwnedObject& asOwned);

  Extras& extras() const;
  const Extras& readExtras() const;
  void copySettings(const Node& other);

  kr::Reference<const ChildList> shareChildren() const;
  kr::vector<kr::Reference<Node>>& editChildren();  // under the mutex
  void insertParent(Group* group);                  // that is none yet
  bool removeParent(Group* group);
  Group* parentAt(int index) const;
  bool isChildOf(const Group* group) const;
  bool isAtOrBelow(const Node* ancestor) const;
  Group* nearestCollapseRoot() const;
  bool childrenHaveProperty(int property) const;

  void setLastDirtySource(Node* source) { m_lastDirtySource = source; }
  void setLastDirtyFlag(int flag) { m_lastDirtyFlag = static_cast<std::int8_t>(flag); }
  void setDirtyParents(int flag);
  void markVisibilityChanged();
  void markMoved();
  void markPlaced();
  bool areParentsShown() const;
  const krLinear::AffineMatrix& localMatrix() const {
    return m_placement ? m_placement->matrix : krLinear::AffineMatrix::Identity;
  }
  void storeMatrix(const krLinear::AffineMatrix& matrix);
  void preMultByNamed(krLinear::AffineMatrix& matrix) const;
  krLinear::AffineMatrix originalLocalMatrix() const;
  krLinear::AffineMatrix pivotFrame() const;

  void forgetBoundingBox();
  void dirtyBoxesAfterMove();
  void dirtyBoxesBelow();
  bool hasBoundingBox() const;
  void hearOfMoves();
  krSupport::BoundingBox findBoundingBox(bool useBridge) const;

  void send(const kr::Reference<NodeSignal>& signal);
  void sendBoundingBoxSignal();
  void sendBridgeChangedSignal();

  // There are very many nodes, and what they take is what a large scene costs. What walks and
  // changes touch comes first, so that it shares cache lines.
  unsigned m_visibilityMask = 1;
  kr::Reference<ChildList> m_children;  // null without any
  std::uint64_t m_dirtyMask = 0;
  Group* m_firstParent = nullptr;
  kr::vector<Group*> m_otherParents;
  mutable std::unique_ptr<Extras> m_extras;
  mutable kr::Reference<Appearance> m_appearance;  // made on first use
  kr::Reference<Bridge> m_bridge;
  kr::Reference<Node> m_original;

  Node* m_lastDirtySource = nullptr;
  std::int8_t m_lastDirtyFlag = -1;
  bool m_useNodePivot = false;
  bool m_quietDirtyPropagation = false;
  bool m_maintainSceneHierarchy = false;
  bool m_followsParents = false;      // or a node below does, or once did
  bool m_boxForgotten = false;        // since its computation began
  bool m_boxesBelowAreStale = false;  // of the nodes that are placed by this one

  krSupport::BoundingBox m_box;
  std::unique_ptr<Placement> m_placement;  // null for the identity, as most have it
  kr::Reference<CollapseRoot> m_collapseRoot;
  krSupport::Id m_id;
  krSupport::OptionalText m_label;
};

}  // namespace krScene
