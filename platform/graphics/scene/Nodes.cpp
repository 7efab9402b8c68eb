// The render nodes of QVR/Scene.h.
#include <numbers>

#include "QVR/Scene.h"
#include "platform/graphics/scene/Pool.h"

namespace QVR::Graphics {

ARenderNode::ARenderNode() = default;

ARenderNode::ARenderNode(const ARenderNode& other)
    : ARefCounted(),
      ISpatialNode(),
      AAttachable(other),
      mFlags(other.mFlags & ~(kNodeBoxValid | kNodeItemsBuilt | kNodeItemsReady | kNodeMerged)),
      mWorldMatrix(other.mWorldMatrix),
      mStyle(other.mStyle),
      mScheme(other.mScheme) {}

ARenderNode::~ARenderNode() = default;

void ARenderNode::WorldMatrix(SharedMatrix* matrix, bool) {
  mWorldMatrix = matrix;
  ClearFlag(kNodeBoxValid);
}

void ARenderNode::WorldBox(const SBox3& box) {
  mWorldBox = box;
  SetFlag(kNodeBoxValid);
}

EWorldBoxStatus ARenderNode::RealizeWorldBox(ADrawContext&, TraversalState&) {
  return WorldBox().IsEmpty() ? kBoxUnknown : kBoxKnown;
}

void ARenderNode::Attributes(AttributeCache* attributes) { mAttributes = attributes; }
void ARenderNode::Style(StyleGraph* style) { mStyle = style; }

UString* AttributeLODList::BaseDataID() {
  static UString* const id = Intern(u"BaseData");
  return id;
}
UString* AttributeLODList::UnstylizedID() {
  static UString* const id = Intern(u"Unstylized");
  return id;
}

void AttributeLODList::AddCache(UString* data, UString* style, IRenderItem* item, int, int) {
  CacheContainer* container = GetCacheContainer(data, style, 0);
  if (!container) container = &mEntries.emplace_front(Entry{data, style, {}}).items;
  if (item) container->mItems.emplace_back(item);
}

CacheContainer* AttributeLODList::GetCacheContainer(UString* data, UString* style, int) {
  for (Entry& entry : mEntries)
    if (entry.data == data && entry.style == style) return &entry.items;
  return nullptr;
}

bool AttributeLODList::GetClosestCacheContainer(AttributeCache* cache, CacheContainer& container,
                                                UString* data, UString* style, int) {
  const CacheContainer* found = cache ? cache->GetCacheContainer(data, style, 0) : nullptr;
  container.mItems.clear();
  if (found)
    container.mItems.insert(container.mItems.end(), found->mItems.begin(), found->mItems.end());
  return found;
}

void AttributeLODList::InvalidateInputData(UString* data, UString* fragment, int) {
  for (Entry& entry : mEntries)
    if (entry.data == data && (!fragment || entry.style == fragment)) entry.items.mItems.clear();
}

StyleGraph::StyleGraph() {
  Name(StyleGraphs::Symbolize());
  AddInput(new InParameter(this, StyleParameters::LineStroke(), AParameter::kPointer, 0));
  AddInput(new InParameter(this, StyleParameters::GetEffectInstFromStroke(), AParameter::kBool, 0));
}

LineStroke* StyleGraph::Stroke() {
  const InParameter* input = Input(StyleParameters::LineStroke());
  return input ? dynamic_cast<LineStroke*>(input->AsObject()) : nullptr;
}

GeometryNode::GeometryNode() : mItem(new Devices::RenderItem) { Attributes(new AttributeCache); }

void GeometryNode::RenderGeometry(IRenderGeom* geometry) {
  mItem->RenderGeometry(geometry);
  ClearFlag(kNodeBoxValid | kNodeItemsBuilt);
}

void GeometryNode::RealizeNode(ADrawContext&, TraversalState&, IWorldIterator**) {
  if (Flags() & kNodeItemsBuilt) return;
  Attributes()->InvalidateInputData(AttributeLODList::BaseDataID(), nullptr, 15);
  if (mItem->RenderGeometry())
    Attributes()->AddCache(AttributeLODList::BaseDataID(), AttributeLODList::UnstylizedID(), mItem,
                           15, 0);
  SetFlag(kNodeItemsBuilt | kNodeItemsReady);
}

SBox3 GeometryNode::WorldBox() {
  if (Flags() & kNodeBoxValid) return ARenderNode::WorldBox();
  SBox3 box = mItem->RenderGeometry() ? mItem->RenderGeometry()->ModelBox() : SBox3();
  if (WorldMatrix()) box.TransformAndRebox(*WorldMatrix());
  if (!box.IsEmpty()) WorldBox(box);
  return box;
}

IWorldIterator* BaseGroupNode::GetIterator(ESceneFilter filter) {
  return HasChildren() ? mWorld->GetIterator(filter) : nullptr;
}

void BaseGroupNode::RealizeNode(ADrawContext&, TraversalState&, IWorldIterator** children) {
  if (children && !*children) *children = GetIterator(kDrawingOrder);
}

IChangePacket* GroupNode::NewChangePacket() { return new GroupChangePacket(this); }

void APrimitiveNode::ModelChanged() {
  mGeometry = nullptr;
  ClearFlag(kNodeBoxValid);
}

void APrimitiveNode::RealizeNode(ADrawContext& context, TraversalState& state, IWorldIterator**) {
  if (!mGeometry) mGeometry = MakeGeometry(context.VirtualDevice());
  if (!mItem) mItem = new RenderItem;
  mItem->RenderGeometry(mGeometry);
  mItem->EffectInst(mEffectInst);
  state.AddItem(mItem);
}

SBox3 APrimitiveNode::WorldBox() {
  if (Flags() & kNodeBoxValid) return ARenderNode::WorldBox();
  SBox3 box = mModelBox;
  if (WorldMatrix()) box.TransformAndRebox(*WorldMatrix());
  if (!box.IsEmpty()) WorldBox(box);
  return box;
}

namespace {

constexpr int kSegments = 64;

// The points of a circle, counter-clockwise about its normal.
template <class T>
std::vector<vec3<float>> outline(const Disk<T>& disk) {
  const vec3<T> n = normalize(disk.mNormal);
  const vec3<T> x = normalize(cross(std::abs(n.x) < 0.9 ? vec3<T>{1, 0, 0} : vec3<T>{0, 1, 0}, n));
  const vec3<T> y = cross(n, x);
  std::vector<vec3<float>> points;
  for (int i = 0; i < kSegments; ++i) {
    const T angle = T(2 * std::numbers::pi * i / kSegments);
    const vec3<T> p = disk.mCenter + (x * std::cos(angle) + y * std::sin(angle)) * disk.mRadius;
    points.push_back({float(p.x), float(p.y), float(p.z)});
  }
  return points;
}

template <class T>
SBox3 boxOf(const Disk<T>& disk) {
  SBox3 box;
  for (const vec3<float>& point : outline(disk)) box.IncludePoint(point.x, point.y, point.z);
  return box;
}

IRenderGeom* mesh(EPrimitiveType type, const std::vector<vec3<float>>& points,
                  const std::vector<unsigned>& indices) {
  VertexBufferBuilder vertices(nullptr);
  AutoPtr<AVertexFormat> format(new AVertexFormat);
  format->Add({AVertexFormat::Key(kUsagePosition), 2, 0});
  vertices.VertexFormat(format);
  vertices.SetVertices(int(points.size()), &points[0].x);
  IndexBufferBuilder builder(int(indices.size()));
  for (const unsigned index : indices) builder.Add(index);
  return new SimpleMesh(type, vertices.ToVertexBuffer(0, 0, 0),
                        builder.ToIndexBuffer(true, 0, 0, 0), nullptr);
}

}  // namespace

template <class T>
void DiskNode<T>::Model(const Disk<T>& disk) {
  mDisk = disk;
  mModelBox = boxOf(disk);
  ModelChanged();
}

template <class T>
IRenderGeom* DiskNode<T>::MakeGeometry(AVirtualDevice*) {
  std::vector<unsigned> indices;
  for (unsigned i = 1; i + 1 < kSegments; ++i) indices.insert(indices.end(), {0, i, i + 1});
  return mesh(kTriangleList, outline(mDisk), indices);
}

template <class T>
void CircleNode<T>::Model(const Circle<T>& circle) {
  mCircle = circle;
  mModelBox = boxOf(circle);
  ModelChanged();
}

template <class T>
IRenderGeom* CircleNode<T>::MakeGeometry(AVirtualDevice*) {
  std::vector<unsigned> indices;
  for (unsigned i = 0; i < kSegments; ++i) indices.insert(indices.end(), {i, (i + 1) % kSegments});
  return mesh(kLineList, outline(mCircle), indices);
}

template class DiskNode<float>;
template class DiskNode<double>;
template class CircleNode<float>;
template class CircleNode<double>;

}  // namespace QVR::Graphics
