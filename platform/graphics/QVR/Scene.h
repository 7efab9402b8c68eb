#pragma once

#include <algorithm>
#include <forward_list>

#include "QVR/Devices.h"

namespace QVR {

namespace Devices {

// Draws a world with the agents of its kind.
class ARenderer : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(ARenderer, IBaseInterface, u"QVR.Devices.ARenderer")
  AParameterSet& Parameters() { return mParameters; }
  virtual void Render(ADrawContext& context, IWorld* world) = 0;

 protected:
  AParameterSet mParameters;
};

// What is picked: a place in the window, in pixels from the top left.
class ISelectionRegion2D {
 public:
  virtual ~ISelectionRegion2D() = default;
  vec2<float> WindowSize() const { return mWindowSize; }
  void WindowSize(const vec2<float>& size) { mWindowSize = size; }

 private:
  vec2<float> mWindowSize{1, 1};
};

class PointRegion : public ISelectionRegion2D {
 public:
  vec2<float> Point() const { return mPoint; }
  void Point(const vec2<float>& point) { mPoint = point; }
  float Tolerance() const { return mTolerance; }  // for lines
  void Tolerance(float pixels) { mTolerance = pixels; }

 private:
  vec2<float> mPoint;
  float mTolerance = 0;
};

class RectangleRegion : public ISelectionRegion2D {
 public:
  vec2<float> Minimum() const { return mMinimum; }
  void Minimum(const vec2<float>& corner) { mMinimum = corner; }
  vec2<float> Maximum() const { return mMaximum; }
  void Maximum(const vec2<float>& corner) { mMaximum = corner; }

 private:
  vec2<float> mMinimum, mMaximum;
};

class SelectionContext {
 public:
  int Kind() const { return mKind; }
  void Kind(int kind) { mKind = kind; }
  int Level() const { return mLevel; }  // 1: one hit for each node, 2: for each render item
  void Level(int level) { mLevel = level; }
  int Hint() const { return mHint; }
  void Hint(int hint) { mHint = hint; }
  int OutputType() const { return mOutputType; }
  void OutputType(int type) { mOutputType = type; }
  bool Perspective() const { return mPerspective; }
  void Perspective(bool on) { mPerspective = on; }
  void Flags(bool first, bool second) { mFlags[0] = first, mFlags[1] = second; }
  void NearFarClips(float near, float far) { mNear = near, mFar = far; }  // depths, 0 to 1
  float NearClip() const { return mNear; }
  float FarClip() const { return mFar; }

 private:
  int mKind = 3, mLevel = 1, mHint = 0, mOutputType = 0;
  bool mPerspective = true, mFlags[2] = {};
  float mNear = 0, mFar = 1;
};

}  // namespace Devices

namespace Graphics {

using namespace Devices;

class APipeline;
class ARenderNode;
class AttributeCache;
class BSPCell;
class Billboard;
class LODConsolidatedWorld;
class RenderNodeList;
class StandardObjectManager;
class TraversalState;

// Bits of a render node's flags.
enum ENodeFlags : unsigned {
  kNodeHidden = 0x1,
  kNodeNeverConsolidate = 0x8,
  kNodeConsolidated = 0x20,  // stands for merged nodes
  kNodeBoxValid = 0x100,
  kNodeChanged = 0x200,  // since it was merged
  kNodeConsolidationOff = 0x400,
  kNodeMerged = 0x800,  // drawn as part of a consolidated node
  kNodeItemsBuilt = 0x1000,
  kNodeItemsReady = 0x2000,  // they have their effect
  kNodeNeverPicked = 0x4000,
  kNodeHasBillboard = 0x10000,
};

// Bits of a change word.
enum EChanges : unsigned {
  kChangeGeometry = 0x1,
  kChangeMatrix = 0x2,
  kChangeEffects = 0x4,
  kChangeHide = 0x10,
  kChangeShow = 0x20,
  kChangeSelect = 0x100,
  kChangeDeselect = 0x200,
  kChangeOther = 0x2000,
  kChangeChildAdded = 0x4000,
  kChangeChildRemoved = 0x8000,
  kChangeLevel = 0x10000,
  kChangeScheme = 0x40000,
  kChangeConsolidation = 0x800000,
};

enum EWorldBoxStatus : int { kBoxUnknown = 0, kBoxKnown = 1 };
enum EAgentControl : int {
  kNextAgent = 1,
  kSkipSubtree = 2,
  kSkipNode = 4,  // its children are still visited
};

// How a line is drawn: its width in pixels and its colour, alpha on top, then red, green, blue.
class LineStroke : public ARefCounted {
 public:
  LineStroke(float weight, unsigned color) : mWeight(weight), mColor(color) {}
  float LineWeight() const { return mWeight; }
  void LineWeight(float weight) { mWeight = weight; }
  unsigned LineColor() const { return mColor; }
  void LineColor(unsigned color) { mColor = color; }

 private:
  float mWeight;
  unsigned mColor;
};

// Changes how the items of a node look. The factory makes one by the name StyleGraphs::Symbolize().
class StyleGraph : public AFragment {
 public:
  QVR_INTERFACE(StyleGraph, AFragment, u"QVR.Graphics.StyleGraph")
  StyleGraph();  // with the inputs of StyleParameters
  IClone* Clone() override { return new StyleGraph(*this); }
  Graphics::LineStroke* Stroke();  // null: none
  // Makes further data of the items of the node that a traversal visits.
  virtual void Derive(ADrawContext&, TraversalState&) {}
};
struct StyleGraphs {
  static UString* Symbolize() { return Intern(u"Symbolize"); }
  static UString* SuperClassID() { return Intern(u"QVR.Graphics.StyleGraphs"); }
};
struct StyleParameters {
  static UString* LineStroke() { return Intern(u"LineStroke"); }  // an object: the stroke
  static UString* GetEffectInstFromStroke() { return Intern(u"GetEffectInstFromStroke"); }
};

using ListOfNodes = _ArrayList<AutoPtr<ARenderNode>>;

// Changes of one node, applied together when the world is brought up to date.
class IChangePacket : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(IChangePacket, IBaseInterface, u"QVR.Graphics.IChangePacket")
  virtual ARenderNode* Node() const = 0;
  unsigned Changes() const { return mChanges; }
  void Changes(unsigned changes) { mChanges = changes; }
  virtual bool UpdateNode() = 0;  // whether the node changed
  // Takes the later packet's changes over.
  virtual IChangePacket& MergeChanges(IChangePacket& later) = 0;
  // Not 0 when such changes may alter the node's box.
  static unsigned AffectsWorldBox(unsigned changes) {
    return changes & (kChangeGeometry | kChangeMatrix | kChangeChildAdded | kChangeChildRemoved);
  }

 protected:
  unsigned mChanges = 0;
};

class ChangePacket : public IChangePacket {
 public:
  QVR_INTERFACE(ChangePacket, IChangePacket, u"QVR.Graphics.ChangePacket")
  explicit ChangePacket(ARenderNode* node, unsigned changes = 0);
  ~ChangePacket() override;

  ARenderNode* Node() const override { return mNode; }
  void NewMatrix(SharedMatrix* matrix) { mMatrix = matrix; }
  SharedMatrix* NewMatrix() const { return mMatrix; }
  void NewLocalGraphicScheme(GraphicScheme* scheme) { mScheme = scheme; }
  GraphicScheme* NewLocalGraphicScheme() const { return mScheme; }
  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  AutoPtr<ARenderNode> mNode;
  AutoPtr<SharedMatrix> mMatrix;
  AutoPtr<GraphicScheme> mScheme;
};

// Where a node is in one of its homes, which alone knows it.
template <class Home>
class PlaceIn {
  friend Home;
  const Home* mHome = nullptr;
  int mPlace = 0;
};

// Something in a world that can be drawn.
class ARenderNode : public ARefCounted, public ISpatialNode, public AAttachable {
 public:
  QVR_INTERFACE(ARenderNode, ISpatialNode, u"QVR.Graphics.ARenderNode")
  ARenderNode();
  ARenderNode(const ARenderNode& other);  // shares matrix, scheme and style; no attributes
  ~ARenderNode() override;

  // Makes sure that the node's items are there: in its attributes, or added to the state. A group
  // hands out the iterator over its children.
  virtual void RealizeNode(ADrawContext& context, TraversalState& state,
                           IWorldIterator** children) = 0;
  virtual IChangePacket* NewChangePacket() { return new ChangePacket(this); }
  virtual void WorldMatrix(SharedMatrix* matrix, bool);
  virtual SharedMatrix* WorldMatrix() { return mWorldMatrix; }  // null: identity
  SBox3 WorldBox() override { return mWorldBox; }
  virtual void WorldBox(const SBox3& box);
  virtual EWorldBoxStatus RealizeWorldBox(ADrawContext& context, TraversalState& state);
  virtual bool HasLODs() { return false; }
  virtual int VertexCountOfLOD(int) { return 0; }

  unsigned Flags() const { return mFlags; }
  void Flags(unsigned flags) { mFlags = flags; }
  void SetFlag(unsigned bits) { mFlags |= bits; }
  void ClearFlag(unsigned bits) { mFlags &= ~bits; }
  // What all its items are drawn with; null if only they know.
  virtual EffectInstance* CommonEffect() const { return nullptr; }
  AttributeCache* Attributes() const { return mAttributes; }
  void Attributes(AttributeCache* attributes);
  StyleGraph* Style() const { return mStyle; }
  void Style(StyleGraph* style);
  GraphicScheme* LocalGraphicScheme() const { return mScheme; }  // null: the context's
  void LocalGraphicScheme(GraphicScheme* scheme) { mScheme = scheme; }
  IBaseInterface* Owner() const { return mOwner; }  // not counted
  void Owner(IBaseInterface* owner) { mOwner = owner; }
  BSPCell* Cell() const { return mCell; }  // that holds it; null: none

  PlaceIn<RenderNodeList> mInLists[2];  // such as its world's, and one of those that cast shadows
  PlaceIn<StandardObjectManager> mLastPacket;  // of its changes, until it is applied

 private:
  friend class BSPCell;

  unsigned mFlags = 0;
  BSPCell* mCell = nullptr;
  SBox3 mWorldBox;
  AutoPtr<SharedMatrix> mWorldMatrix;
  AutoPtr<AttributeCache> mAttributes;
  AutoPtr<StyleGraph> mStyle;
  AutoPtr<GraphicScheme> mScheme;
  IBaseInterface* mOwner = nullptr;
};

// Render items that were cached for a node, borrowed.
class CacheContainer {
 public:
  int Count() const { return int(mItems.size()); }
  IRenderItem* At(int i) const { return mItems[i]; }

 private:
  friend class AttributeLODList;
  std::vector<AutoPtr<IRenderItem>> mItems;
};

// A node's render items, by the data that they show and the style in which they show it. The level
// arguments select nothing.
class AttributeLODList : public ARefCounted {
 public:
  static UString* BaseDataID();
  static UString* UnstylizedID();

  void AddCache(UString* data, UString* style, IRenderItem* item, int, int);
  CacheContainer* GetCacheContainer(UString* data, UString* style, int);  // null: none
  static bool GetClosestCacheContainer(AttributeCache* cache, CacheContainer& container,
                                       UString* data, UString* style, int);
  // Drops what is there for the data, or only what that fragment made of it.
  void InvalidateInputData(UString* data, UString* fragment, int);
  void ClearAll() { mEntries.clear(); }

 private:
  struct Entry {
    UString *data, *style;
    CacheContainer items;
  };
  std::forward_list<Entry> mEntries;  // stay in place; a deque takes half a kilobyte for each node
};
class AttributeCache : public AttributeLODList {};

class GeometryNode : public ARenderNode {
 public:
  QVR_INTERFACE(GeometryNode, ARenderNode, u"QVR.Graphics.GeometryNode")
  GeometryNode();
  IRenderGeom* RenderGeometry() const { return mItem->RenderGeometry(); }
  void RenderGeometry(IRenderGeom* geometry);
  IRenderItem* RenderItem() const { return mItem; }
  void RealizeNode(ADrawContext& context, TraversalState& state, IWorldIterator**) override;
  using ARenderNode::WorldBox;
  SBox3 WorldBox() override;

 private:
  AutoPtr<IRenderItem> mItem;
};

// A node whose children lie in a world of their own. Their matrices and boxes are in its space.
class BaseGroupNode : public ARenderNode {
 public:
  QVR_INTERFACE(BaseGroupNode, ARenderNode, u"QVR.Graphics.BaseGroupNode")
  IWorld* World() const { return mWorld; }
  void World(IWorld* world) { mWorld = world; }
  IWorldIterator* GetIterator(ESceneFilter filter) override;
  using ARenderNode::GetIterator;
  bool HasChildren() override { return mWorld && mWorld->Count() > 0; }
  void RealizeNode(ADrawContext& context, TraversalState& state,
                   IWorldIterator** children) override;

 private:
  AutoPtr<IWorld> mWorld;
};

class GroupNode : public BaseGroupNode {
 public:
  QVR_INTERFACE(GroupNode, BaseGroupNode, u"QVR.Graphics.GroupNode")
  IChangePacket* NewChangePacket() override;
};

class GroupChangePacket : public ChangePacket {
 public:
  QVR_INTERFACE(GroupChangePacket, ChangePacket, u"QVR.Graphics.GroupChangePacket")
  using ChangePacket::ChangePacket;
  void ChildToAdd(ARenderNode* node);
  void ChildToRemove(ARenderNode* node);
  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  struct Child {
    AutoPtr<ARenderNode> node;
    bool add;
  };
  std::vector<Child> mChildren;  // in the order in which they come and go
};

// Shapes of their own, built when they are first drawn.
class APrimitiveNode : public ARenderNode {
 public:
  QVR_INTERFACE(APrimitiveNode, ARenderNode, u"QVR.Graphics.APrimitiveNode")
  void RealizeNode(ADrawContext& context, TraversalState& state, IWorldIterator**) override;
  using ARenderNode::WorldBox;
  SBox3 WorldBox() override;

 protected:
  virtual IRenderGeom* MakeGeometry(AVirtualDevice* device) = 0;
  void ModelChanged();
  SBox3 mModelBox;
  AutoPtr<EffectInstance> mEffectInst;

 private:
  AutoPtr<IRenderGeom> mGeometry;
  AutoPtr<IRenderItem> mItem;
};
class ASurfaceNode : public APrimitiveNode {};
class ALineNode : public APrimitiveNode {};

template <class T>
class DiskNode : public ASurfaceNode {
 public:
  const Disk<T>& Model() const { return mDisk; }
  void Model(const Disk<T>& disk);

 protected:
  IRenderGeom* MakeGeometry(AVirtualDevice* device) override;
  Disk<T> mDisk;
};

template <class T>
class CircleNode : public ALineNode {
 public:
  CircleNode() = default;
  explicit CircleNode(const Circle<T>& circle) { Model(circle); }
  const Circle<T>& Model() const { return mCircle; }
  void Model(const Circle<T>& circle);

 protected:
  IRenderGeom* MakeGeometry(AVirtualDevice* device) override;
  Circle<T> mCircle;
};

// Turns and scales a node for each view. Attach it to the node under InterfaceID and set the
// node's kNodeHasBillboard.
class Billboard : public ARefCounted {
 public:
  static UString* InterfaceID();
  int Mode() const { return mMode; }  // 2 faces the camera, 3 turns about its axis
  void Mode(int mode) { mMode = mode; }
  vec3<float> RotationAxis() const { return mAxis; }
  void RotationAxis(const vec3<float>& axis) { mAxis = axis; }
  vec3<float> AnchorPosition() const { return mAnchor; }  // in the model; stays where it is
  void AnchorPosition(const vec3<float>& anchor) { mAnchor = anchor; }
  float FixedScaleFactor() const { return mScale; }  // pixels for one unit; 0: not fixed
  void FixedScaleFactor(float pixels) { mScale = pixels; }
  float Lift() const { return mLift; }  // towards the eye, for which it stays where it is
  void Lift(float pixels) { mLift = pixels; }

  // The node's matrix, turned and scaled for the context's view.
  mat4<float> Apply(const mat4<float>& world, const ADrawContext& context) const;

 private:
  int mMode = 0;
  vec3<float> mAxis{0, 0, 1}, mAnchor;
  float mScale = 0, mLift = 0;
};

// How large a pixel is at a point of the world.
float pixelSize(const ADrawContext& context, const vec3<float>& point);

class AWorld : public IWorld, public AAttachable {
 public:
  QVR_INTERFACE(AWorld, IWorld, u"QVR.Graphics.AWorld")
  bool Add(ISpatialNode* node) override;
  bool Remove(ISpatialNode* node) override;
  virtual bool AddNode(ARenderNode* node) = 0;
  virtual bool RemoveNode(ARenderNode* node) = 0;
};

// Nodes in the order in which they came. Removal leaves a hole, which Compress closes. A node keeps
// its places in two lists, so that hardly any list needs a table.
class RenderNodeList {
 public:
  RenderNodeList() = default;
  RenderNodeList(const RenderNodeList& other);
  RenderNodeList& operator=(const RenderNodeList&) = delete;
  ~RenderNodeList() { Clear(); }

  bool Add(ARenderNode* node);  // false when it is here already
  bool SoftRemove(ARenderNode* node);
  void Compress();
  bool Contains(const ARenderNode* node) const { return PlaceOf(node) >= 0; }
  int Count() const { return mCount; }
  int Size() const { return int(mNodes.size()); }     // with holes
  ARenderNode* At(int i) const { return mNodes[i]; }  // null for a hole
  ARenderNode* Meet(int i) const;                     // the same, quicker for all in turn
  int PlaceOf(const ARenderNode* node) const;         // -1: not here
  const std::vector<AutoPtr<ARenderNode>>& All() const { return mNodes; }  // with holes
  std::vector<AutoPtr<ARenderNode>> TakeAll();                             // with holes
  void Clear() { TakeAll(); }

 private:
  // What the node keeps of that list, or for null what is free for one; null if there is none.
  static auto* Find(auto& node, const RenderNodeList* home) {
    const auto in = std::ranges::find(node.mInLists, home, &PlaceIn<RenderNodeList>::mHome);
    return in == std::end(node.mInLists) ? nullptr : in;
  }
  void KeepPlace(ARenderNode& node, int place);
  void Forget(ARenderNode& node);

  std::vector<AutoPtr<ARenderNode>> mNodes;
  int mCount = 0;
  std::unordered_map<const ARenderNode*, int> mPlaces;  // of nodes that keep those in others
};

// Walks a list; nodes that are added meanwhile are met, removed ones are not.
IWorldIterator* newIterator(const RenderNodeList& list);

class ARenderList : public AWorld, public IClone {
 public:
  QVR_INTERFACE(ARenderList, AWorld, u"QVR.Graphics.ARenderList")
  explicit ARenderList(int = 0, int = 0) {}
  IClone* Clone() override { return new ARenderList(*this); }

  int Count() override { return mNodes.Count(); }
  IWorldIterator* GetIterator(ESceneFilter = kStoredOrder) override;
  SBox3 WorldBox(double time) override;
  void Clear() override;
  bool AddNode(ARenderNode* node) override;
  bool RemoveNode(ARenderNode* node) override;
  void NodeChanged(ISpatialNode* node, unsigned changes) override;

  RenderNodeList& Nodes() { return mNodes; }

 protected:
  RenderNodeList mNodes;
  bool mWorldBoxValid = false;

 private:
  SBox3 mWorldBox;
};

// Brings nodes into a world and passes their changes on.
class IObjectManager {
 public:
  virtual ~IObjectManager() = default;
  virtual void World(IWorld* world) = 0;
  virtual IWorld* World() = 0;
  virtual int ChangePacketCount() = 0;
  virtual void SyncChanges() = 0;
  virtual bool AddNode(ARenderNode* node) = 0;
  virtual bool RemoveNode(ARenderNode* node) = 0;
  virtual void ChangeNode(IChangePacket* packet) = 0;  // takes the packet over
  virtual void VirtualDevice(AVirtualDevice*) {}
};

// Nodes come and go at once; changes wait for SyncChanges, one packet for each node.
class StandardObjectManager : public IObjectManager {
 public:
  explicit StandardObjectManager(IWorld* world) : mWorld(world) {}
  void World(IWorld* world) override { mWorld = world; }
  IWorld* World() override { return mWorld; }
  int ChangePacketCount() override { return int(mPackets.size()); }
  void SyncChanges() override;
  bool AddNode(ARenderNode* node) override;
  bool RemoveNode(ARenderNode* node) override;
  void ChangeNode(IChangePacket* packet) override { AddChangePacket(packet); }
  void AddChangePacket(IChangePacket* packet);

  template <class F>
  void ForEachPacket(F function) {
    for (const auto& packet : mPackets) function(*packet);
  }

 private:
  AutoPtr<IWorld> mWorld;
  std::vector<AutoPtr<IChangePacket>> mPackets, mApplying;
};

// What is known of the node that a traversal visits.
class TraversalState : public ARefCounted {
 public:
  static TraversalState* NewTraversalState() { return new TraversalState; }

  ISpatialNode* Spatial() const { return mSpatial; }  // the node, or a cell of nodes
  ARenderNode* RenderNode() const { return mNode; }   // null for a cell
  // The node's matrix by those of the groups above it, turned by its billboard: what it is drawn,
  // culled and picked with.
  SharedMatrix* WorldMatrix() const {
    return mOwnMatrix || !mNode ? mOwnMatrix.Get() : mNode->WorldMatrix();
  }
  int ItemCount() const { return int(mItems.size()); }
  IRenderItem* Item(int i) const { return mItems[i]; }
  void AddItem(IRenderItem* item) { mItems.emplace_back(item); }
  IRenderItem* ExtractItem(int i);  // borrowed; stays until the next node
  int Level(int i) const { return mLevels[i]; }
  void Level(int i, int level) { mLevels[i] = level; }
  float Measure(int i) const { return mMeasures[i]; }  // 0 covered pixels, 1 distance to the eye
  void Measure(int i, float measure) { mMeasures[i] = measure; }
  SBox3 WorldBox() const;  // of the node, moved by the groups above it

 private:
  friend class APipeline;
  void Enter(ISpatialNode* node, ADrawContext& context);
  void EnterGroup();  // the children of the node come next
  SharedMatrix* FreshMatrix();

  ISpatialNode* mSpatial = nullptr;
  ARenderNode* mNode = nullptr;
  AutoPtr<SharedMatrix> mOwnMatrix;  // where the node is drawn with another one than its own
  std::vector<AutoPtr<IRenderItem>> mItems, mExtracted;
  int mLevels[2] = {};
  float mMeasures[2] = {1, 0};
  struct Group {
    mat4<float> matrix;
    bool isIdentity;
  };
  std::vector<Group> mGroups;
  std::vector<AutoPtr<SharedMatrix>> mMatrices;  // for nodes whose matrix is a product
  std::size_t mNextMatrix = 0;
};

// Takes part in a traversal: sees every node that the agents before it let through.
class AAgent : public IBaseInterface, public IClone, public IDelete {
 public:
  QVR_INTERFACE(AAgent, IBaseInterface, u"QVR.Graphics.AAgent")
  AParameterSet& Inputs() { return mInputs; }
  virtual bool BeginPass(ADrawContext&, IWorld*, bool) { return true; }  // the answer has no effect
  virtual EAgentControl Visit(ADrawContext& context, TraversalState* state,
                              IWorldIterator** children) = 0;
  virtual void EndPass(ADrawContext&, IWorld*) {}
  virtual bool GetDeferred(ADrawContext&) { return false; }

 private:
  AParameterSet mInputs;
};

// Copies share the agents.
class ListOfAgents {
 public:
  ListOfAgents() = default;
  explicit ListOfAgents(const KString& commaSeparated);
  explicit ListOfAgents(const StringList& names);
  AAgent* AddAgent(UString* name);     // null, and none added, for an unknown name
  void Replace(int i, AAgent* agent);  // takes the agent over; null leaves an empty place
  int Count() const { return int(mAgents.size()); }
  AAgent* At(int i) const { return mAgents[i].get(); }

 private:
  std::vector<std::shared_ptr<AAgent>> mAgents;
};

class APipeline {
 public:
  void Agents(const ListOfAgents& agents) { mAgents = agents; }
  const ListOfAgents& Agents() const { return mAgents; }
  bool MultiThreaded() const { return mMultiThreaded; }  // only stored
  void MultiThreaded(bool on) { mMultiThreaded = on; }
  // Shows every node of the world to the agents, in their order. A new state is deleted after it.
  void Run(ADrawContext& context, TraversalState* state, IWorld* world);

 private:
  void VisitAll(ADrawContext& context, TraversalState& state, IWorldIterator* nodes);

  ListOfAgents mAgents;
  bool mMultiThreaded = false;
};

// Decides on levels of detail.
class ALODStrategy : public ARefCounted, public IBaseInterface {
 public:
  virtual void ComputeLOD(TraversalState* state, int) = 0;
};

// Items that wait to be drawn, with what the context needs for each.
class TraversalStateList {
 public:
  struct Entry {
    AutoPtr<IRenderItem> item;
    AutoPtr<SharedMatrix> matrix;
    AutoPtr<GraphicScheme> scheme;
    SBox3 box;  // in the world
    // SortByDepth gives these, for ClearSurfaces::Next.
    int rank = 0;
    float sag = 0;
  };
  void Clear() { mEntries.clear(), mFirst = mLast = 0; }
  void Add(Entry entry) { mEntries.push_back(std::move(entry)), mFirst = mLast = 0; }
  int Count() const { return int(mEntries.size()); }
  // The farthest first, equal ones as they came. They are then drawn in the order that is right at
  // each pixel, also where they lie in each other or cross.
  void SortByDepth(const IRenderCamera& camera);
  void Draw(ADrawContext& context);

 private:
  void SetApart(const IRenderCamera& camera);
  void SetApart(const IRenderCamera& camera, int axis, int side, double rounding);

  std::vector<Entry> mEntries, mSorted;
  std::vector<std::pair<float, int>> mOrder;
  int mFirst = 0, mLast = 0;  // those in between are sorted at each pixel
};

class ScriptPipeRenderer : public ARenderer {
 public:
  QVR_INTERFACE(ScriptPipeRenderer, ARenderer, u"QVR.Graphics.ScriptPipeRenderer")
  explicit ScriptPipeRenderer(const KString& agents);
  void Render(ADrawContext& context, IWorld* world) override;
  APipeline& Pipeline() { return mPipeline; }

 private:
  APipeline mPipeline;
  AutoPtr<TraversalState> mState;
};

// Merging of small geometries. The first number is the largest primitive count that takes part.
struct LODConsolidationOption {
  int mPrimitiveLimit = 20000;
  static LODConsolidationOption* Instance() {
    return Singleton<LODConsolidationOption>::Instance();
  }
};

// Tells which render items may be drawn together.
class BaseBucketKey : public IBaseInterface, public IDelete {
 public:
  QVR_INTERFACE(BaseBucketKey, IBaseInterface, u"QVR.Graphics.BaseBucketKey")
  BaseBucketKey() = default;
  BaseBucketKey(ARenderNode* node, IRenderItem* item);
  virtual BaseBucketKey* NewKey() { return new BaseBucketKey; }
  virtual BaseBucketKey* GenerateKey(ARenderNode* node, IRenderItem* item) {
    return new BaseBucketKey(node, item);
  }
  virtual bool MatchKey(const BaseBucketKey* other) const;
  // Whether the key that GenerateKey would make of them matches, without making it.
  virtual bool Fits(ARenderNode* node, IRenderItem* item) const;
  virtual std::uint64_t HashCode() const;
  static bool Compare(EffectInstance* a, EffectInstance* b) { return a == b; }

 private:
  bool Match(EffectInstance* effect, const GraphicScheme* scheme, const StyleGraph* style,
             const AVertexFormat* format, EPrimitiveType type) const;

  AutoPtr<EffectInstance> mEffect;
  AutoPtr<GraphicScheme> mScheme;
  AutoPtr<AVertexFormat> mFormat;
  AutoPtr<StyleGraph> mStyle;
  EPrimitiveType mType = kNoPrimitives;
};

// A part of the static scene: nodes, or two parts. What it shows is merged when it is first drawn:
// items of one key become one geometry. The merged nodes are met after the others, in drawing
// order only. Iterators keep their cell, which may leave the scene during a walk.
class BSPCell : public ARefCounted, public ISpatialNode {
 public:
  QVR_INTERFACE(BSPCell, ISpatialNode, u"QVR.Graphics.BSPCell")
  static float msMeanWidthMinCellCapacity;  // nodes in a cell before it is split
  ~BSPCell() override;

  SBox3 WorldBox() override;
  bool IsCell() override { return true; }
  bool IsOriginal() override { return true; }
  bool HasChildren() override { return true; }
  IWorldIterator* GetIterator(ESceneFilter filter) override;
  using ISpatialNode::GetIterator;

  const RenderNodeList& Items() const { return mItems; }
  const std::vector<AutoPtr<ARenderNode>>& MergedNodes() const { return mMerged; }
  const std::vector<int>& Apart() const { return mApart; }
  BSPCell* Child(int i) const { return mChildren[i]; }  // null: not split
  void Add(ARenderNode* node);
  void Remove(ARenderNode* node);  // which it holds itself
  void Changed();                  // something about its nodes
  // Only the place or the look of a node has changed. It stays until Settle; false if nothing is
  // merged.
  bool ChangedInPlace(ARenderNode& node, unsigned changes);
  // Where all nodes of a cell have moved as one, and those that were merged still look alike, what
  // they were merged to follows them. Else those that have changed are added to the list, and have
  // to leave.
  void Settle(std::vector<AutoPtr<ARenderNode>>& leaving);
  // Whether nodes that have followed could be merged with more than before. They are still marked
  // as changed, and merged when they are sent again.
  bool WaitsForMerging() const { return mWaitsForMerging; }
  void Clear();
  int Count() const;     // with the nodes of the parts
  void PrepareToDraw();  // merges its nodes, unless it has

  // For its iterators, which are in the cell or its parts.
  void BeginWalk() { ++mWalks; }
  void EndWalk() { --mWalks; }

 private:
  friend class LODConsolidatedWorld;
  struct Place {
    mat4<float> matrix;
    int motion = 0;  // the last that the node took part in
  };
  void Hold(ARenderNode* node);
  void Split();
  void FollowMotion(ARenderNode& node);
  bool CouldMergeMore() const;

  BSPCell* mParent = nullptr;
  const LODConsolidatedWorld* mWorld = nullptr;
  BaseBucketKey* mKey = nullptr;  // the world's prototype
  RenderNodeList mItems;
  std::vector<AutoPtr<ARenderNode>> mMerged;
  std::vector<Place> mMergedAt;  // where the items were then; none if nothing was merged
  std::vector<int> mApart;       // the items that weren't merged
  bool mMergedValid = false, mWaitsForMerging = false;
  bool mHasChanged = false, mLooksNew = false;  // since Settle
  // The motion that the nodes make, and how many have by now.
  mat4<double> mMotion;
  float mReach = 0;  // the farthest that its first node was from the origin
  int mMotionNumber = 0, mMovedCount = 0;
  bool mMovesAsOne = false;
  AutoPtr<BSPCell> mChildren[2];
  int mAxis = 0;
  double mPlane = 0;
  SBox3 mBox;
  bool mBoxValid = false;
  int mWalks = 0;
};

// A world for large scenes: what doesn't change lies in cells, so that whole cells are culled.
// Changed nodes move to a list until they are sent again. What only moves stays if its whole cell
// does, as below a turntable, and what gets another look stays if all that it is merged with gets
// the same, as from a material or a clip plane.
class LODConsolidatedWorld : public AWorld {
 public:
  QVR_INTERFACE(LODConsolidatedWorld, AWorld, u"QVR.Graphics.LODConsolidatedWorld")
  explicit LODConsolidatedWorld(BaseBucketKey* prototype = nullptr);  // takes the prototype over
  ~LODConsolidatedWorld() override;

  int Count() override;
  IWorldIterator* GetIterator(ESceneFilter = kStoredOrder) override;
  SBox3 WorldBox(double time) override;
  void Clear() override;
  bool IsConsolidated() override { return true; }
  bool AddNode(ARenderNode* node) override;
  bool RemoveNode(ARenderNode* node) override;
  void NodeChanged(ISpatialNode* node, unsigned changes) override;
  ISpatialNode* StaticScene() { return mStatic; }

 protected:
  void Settle();                // before the lists are read
  RenderNodeList mNodes;        // never merged
  RenderNodeList mOccurrences;  // taken out of the static scene by a change
  ListOfAgents mAgents;         // the one that chooses levels

 private:
  RenderNodeList* ListFor(ARenderNode& node);  // null: in the cells
  void Place(ARenderNode* node);
  bool Take(ARenderNode* node);
  BSPCell* CellOf(const ARenderNode& node) const;  // null if it is in none of this world
  std::unique_ptr<BaseBucketKey> mKey;
  const AutoPtr<BSPCell> mStatic{new BSPCell};
  bool mIsSettled = true;
};

// A step that runs by itself, with named arguments.
class IStage : public ARefCounted {
 public:
  virtual void Initialize(bool) = 0;
  AParameterSet& Arguments() { return mArguments; }
  virtual bool Run(double time, void* data) = 0;

 protected:
  AParameterSet mArguments;
};

// Finds what lies in a region of the window. It needs no device.
class SelectionStage : public IStage {
 public:
  explicit SelectionStage(AVirtualDevice* device);
  void Initialize(bool) override;
  bool Run(double time, void* data) override;

 private:
  AutoPtr<AVirtualDevice> mDevice;
  APipeline mPipeline;
  StringList mAgentNames;  // of the pipeline
};

}  // namespace Graphics

namespace Devices {

struct Intersection {
  static constexpr int kTriangleHit = 16;
  int Flags = 0;
  AutoPtr<Graphics::ARenderNode> RenderNode;
  AutoPtr<IRenderItem> RenderItem;
  int Primitive = -1;
  float U = 0, V = 0;  // the corners' weights are 1 - U - V, U and V
  vec3<float> Point;   // in the world
};

class IIntersectionList {
 public:
  int Count() const { return int(mItems.size()); }
  void Clear() { mItems.clear(); }
  const Intersection& At(int i) const { return mItems[i]; }
  void Add(Intersection intersection) { mItems.push_back(std::move(intersection)); }

 private:
  std::vector<Intersection> mItems;
};

}  // namespace Devices

namespace Utilities {

// Both give the camera a projection that just holds a box of its view space. False for an empty
// box.
class ViewHelper {
 public:
  static bool FitToBox(Devices::ARenderCamera& camera, const Objects::SBox3& viewBox, bool,
                       bool perspective = false);
  static bool FitNearFarToBox(Devices::ARenderCamera& camera, const Objects::SBox3& viewBox, bool);
};

class ShadowHelper {
 public:
  // A square target, borrowed from the cache: one float for each texel, four for kind 2. Or null.
  static Devices::ATarget* CreateShadowMap(Devices::AVirtualDevice* device, int kind, int light,
                                           int size);
  // Gives the cameras parallel views along the light, each for a part of what the scene's camera
  // sees of the receivers, from near to far. `splits` gets the distances between them, one more
  // than there are cameras. False when nothing can be fitted.
  static bool FitLight(const Devices::IRenderCamera& lightView,
                       const Devices::IRenderCamera& sceneCamera, const Objects::SBox3& casters,
                       const Objects::SBox3& receivers, Devices::CameraList& cameras, float* splits,
                       const vec2<float>&);
};

}  // namespace Utilities
}  // namespace QVR
