#include "platform/graphics/scene/Merged.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <span>
#include <unordered_map>
#include <utility>

#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/objects/Widen.h"
#include "platform/graphics/scene/Fetch.h"

namespace QVR::Graphics {
namespace {

const mat4<float>& placeOf(const SharedMatrix* matrix) {
  static const mat4<float> identity;
  return matrix ? matrix->mMatrix.mMatrix : identity;
}

const CacheContainer* itemsOf(ARenderNode& node) {
  return node.Attributes()
             ? node.Attributes()->GetCacheContainer(AttributeLODList::BaseDataID(),
                                                    AttributeLODList::UnstylizedID(), 15)
             : nullptr;
}

// Makes sure that nodes have their items, and these the node's effect.
class Realizer {
 public:
  void operator()(ARenderNode& node) {
    IWorldIterator* children = nullptr;
    if (!node.IsOriginal()) node.RealizeNode(*mContext, *mState, &children);
    if (children) children->Delete();
  }
  const ADrawContext& Context() const { return *mContext; }

 private:
  const AutoPtr<ADrawContext> mContext{new ADrawContext(Sys::mDrawManager->VirtualDevice())};
  const AutoPtr<TraversalState> mState{TraversalState::NewTraversalState()};
};

// One of a node's items. The node may have made them anew since they were merged.
struct Part {
  ARenderNode* node;
  int index;

  IRenderItem* Item() const {
    const CacheContainer* items = itemsOf(*node);
    return items && index < items->Count() ? items->At(index) : nullptr;
  }
  SimpleMesh& Mesh() const { return static_cast<SimpleMesh&>(*Item()->RenderGeometry()); }
};

struct KeyDeleter {
  void operator()(BaseBucketKey* key) const { key->Delete(); }
};
using Key = std::unique_ptr<BaseBucketKey, KeyDeleter>;

struct Bucket {
  Key key;
  std::vector<Part> parts;
};

bool canMerge(const IRenderItem& item, const ADrawContext& context) {
  auto* mesh = dynamic_cast<SimpleMesh*>(item.RenderGeometry());
  const EffectInstance* effect = item.EffectInst();
  return mesh && mesh->VertexBuffer() && effect && mesh->PrimitiveType() != kTriangleStrip &&
         mesh->PrimitiveCount() <= LODConsolidationOption::Instance()->mPrimitiveLimit &&
         !effect->IsTransparent(context, nullptr);
}

bool isMergeable(ARenderNode& node) {
  return !(node.Flags() & (kNodeHidden | kNodeHasBillboard)) && !node.HasChildren() &&
         !isFlat(placeOf(node));
}

// Moves vectors that lie so many bytes apart: points with w = 1, directions with w = 0.
void move(unsigned char* at, int count, int stride, const mat4<double>& matrix, double w) {
  const auto row = [&](int i) {
    return vec3<double>{matrix[4 * i], matrix[4 * i + 1], matrix[4 * i + 2]};
  };
  const vec3<double> x = row(0), y = row(1), z = row(2), shift = row(3) * w;
  for (int i = 0; i < count; ++i, at += stride) {
    vec3<float> v;
    std::memcpy(&v, at, sizeof v);
    const vec3<double> moved = x * double(v.x) + y * double(v.y) + z * double(v.z) + shift;
    v = {float(moved.x), float(moved.y), float(moved.z)};
    std::memcpy(at, &v, sizeof v);
  }
}

// Points and normals, the latter as long as the shaders make them.
void moveVertices(unsigned char* out, const AVertexBuffer& vertices, const mat4<double>& matrix) {
  const int count = vertices.VertexCount(), stride = vertices.Stride();
  move(out, count, stride, matrix, 1);
  const int normal = vertices.Format()->Find(AVertexFormat::Key(kUsageNormal));
  if (normal < 0) return;
  out += 4 * vertices.Format()->At(normal).offset;
  move(out, count, stride, transpose(inverse(matrix)), 0);
}

// Geometries that agree in format, one behind the other in the first one's space.
class Sources {
 public:
  explicit Sources(std::span<const Part> parts) {
    mAll.reserve(parts.size());
    for (const Part& part : parts) {
      const SimpleMesh& mesh = part.Mesh();
      mAll.push_back({mesh.VertexBuffer(), mesh.IndexBuffer(), part.node->WorldMatrix()});
    }
  }

  std::vector<unsigned char> Vertices() const {
    std::size_t size = 0;
    for (const Source& source : mAll) size += source.vertices->Size();
    std::vector<unsigned char> bytes;
    bytes.reserve(size);
    const mat4<double> toFirst = inverse(widen(placeOf(mAll[0].matrix)));
    for (const auto& [vertices, indices, matrix] : mAll) {
      const std::size_t begin = bytes.size();
      bytes.insert(bytes.end(), vertices->Data(), vertices->Data() + vertices->Size());
      moveVertices(bytes.data() + begin, *vertices, widen(placeOf(matrix)) * toFirst);
    }
    return bytes;
  }

  IndexBufferBuilder Indices() const {
    int count = 0;
    for (const Source& source : mAll)
      count += source.indices ? source.indices->IndexCount() : source.vertices->VertexCount();
    IndexBufferBuilder merged(count);
    unsigned first = 0;
    for (const auto& [vertices, indices, matrix] : mAll) {
      const unsigned end = first + vertices->VertexCount();
      if (indices)
        merged.Add(*indices, first);
      else
        for (unsigned i = first; i < end; ++i) merged.Add(i);
      first = end;
    }
    return merged;
  }

 private:
  struct Source {
    AutoPtr<AVertexBuffer> vertices;
    AutoPtr<AIndexBuffer> indices;
    AutoPtr<SharedMatrix> matrix;  // nodes get another one when they move
  };
  std::vector<Source> mAll;
};

// Hardly anybody but the device ever needs the bytes of what was merged.
SimpleMesh* mergeMeshes(std::span<const Part> parts) {
  const auto sources = std::make_shared<const Sources>(parts);
  const SimpleMesh& first = parts[0].Mesh();
  auto* const vertices = new AVertexBuffer(first.VertexFormat(), sources->Vertices());
  vertices->MakeAgainWith([sources] { return sources->Vertices(); });
  IndexBufferBuilder merged = sources->Indices();
  auto* const indices = new AIndexBuffer(merged.IndexSize(), merged.TakeBytes());
  indices->MakeAgainWith([sources] { return sources->Indices().TakeBytes(); });
  auto* const result = new SimpleMesh(first.PrimitiveType(), vertices, indices, nullptr);
  result->ModelBox();  // is asked for soon, and the points are still in the processor's cache
  // Who still shows a part by itself uploads it anew, for less than this took.
  for (const Part& part : parts) part.Mesh().LeaveDevice();
  return result;
}

class MergedNode : public GeometryNode {
 public:
  UString* ClassName() override {
    static UString* const name = Intern(u"ConsolidatedNode");
    return name;
  }
  MergedNode(SimpleMesh* mesh, std::vector<Part> parts, BaseBucketKey& prototype)
      : mParts(std::move(parts)), mPrototype(prototype) {
    SetFlag(kNodeConsolidated | kNodeNeverConsolidate | kNodeNeverPicked);
    RenderGeometry(mesh);
    RenderItem()->ObjectID(First().Item()->ObjectID());
    FollowMatrix();
    FollowLook(First().Item()->EffectInst());
  }

  // The parts have the geometries that they were merged with, so only their nodes are asked: the
  // items lie elsewhere in memory, and take their node's effect when they are drawn.
  bool AreAlike(const ADrawContext& context) const {
    EffectInstance* const effect = First().node->CommonEffect();
    if (!effect || effect->IsTransparent(context, nullptr)) return false;
    const Key key(mPrototype.GenerateKey(First().node, nullptr));
    for (std::size_t i = 0; i < mParts.size(); ++i) {
      kr::fetch(i + kNodesAhead < mParts.size() ? mParts[i + kNodesAhead].node : nullptr);
      ARenderNode* const node = mParts[i].node;
      if (node->CommonEffect() != effect || !key->Fits(node, nullptr)) return false;
    }
    return true;
  }

  const Part& First() const { return mParts[0]; }
  const BaseBucketKey& LookKey() const { return *mKey; }

  void FollowMatrix() { WorldMatrix(First().node->WorldMatrix(), true); }

  void FollowLook(EffectInstance* effect) {
    ARenderNode* const first = First().node;
    RenderItem()->EffectInst(effect);
    mKey.reset(mPrototype.GenerateKey(first, RenderItem()));
    AddVoidAttachment(BaseBucketKey::InterfaceID(), mKey.get());
    LocalGraphicScheme(first->LocalGraphicScheme());
    Style(first->Style());
  }

 private:
  const std::vector<Part> mParts;
  BaseBucketKey& mPrototype;
  Key mKey;
};

// How many of the parts fit one buffer with small indices, but at least one.
std::size_t countFitting(std::span<const Part> parts) {
  int vertices = 0;
  const auto end = std::ranges::find_if(parts, [&](const Part& part) {
    vertices += part.Mesh().VertexBuffer()->VertexCount();
    return vertices > 65535;
  });
  return std::max<std::size_t>(end - parts.begin(), 1);
}

void mergeBucket(const Bucket& bucket, BaseBucketKey& prototype,
                 std::vector<AutoPtr<ARenderNode>>& merged) {
  for (std::span<const Part> left = bucket.parts; !left.empty();) {
    const std::span<const Part> parts = left.first(countFitting(left));
    merged.emplace_back(
        new MergedNode(mergeMeshes(parts), {parts.begin(), parts.end()}, prototype));
    left = left.subspan(parts.size());
  }
}

}  // namespace

// The limit leaves five digits to what lies in its space.
bool isFlat(const mat4<float>& place) {
  const auto row = [&](int i) {
    return vec3<double>{place[4 * i], place[4 * i + 1], place[4 * i + 2]};
  };
  const double volume = std::abs(dot(cross(row(0), row(1)), row(2)));
  return !(volume > 0.01 * length(row(0)) * length(row(1)) * length(row(2)));
}

const mat4<float>& placeOf(ARenderNode& node) { return placeOf(node.WorldMatrix()); }

bool arePartsAlike(const std::vector<AutoPtr<ARenderNode>>& merged) {
  const ADrawContext context(Sys::mDrawManager->VirtualDevice());
  return std::ranges::all_of(merged, [&](const AutoPtr<ARenderNode>& node) {
    return static_cast<const MergedNode*>(node.Get())->AreAlike(context);
  });
}

bool couldMergeMore(const std::vector<AutoPtr<ARenderNode>>& merged,
                    const std::vector<ARenderNode*>& apart, BaseBucketKey& prototype) {
  std::vector<const BaseBucketKey*> keys;
  const auto isKnown = [&](const BaseBucketKey& key) {
    const auto matches = [&](const BaseBucketKey* other) { return key.MatchKey(other); };
    const bool found = std::ranges::any_of(keys, matches);
    keys.push_back(&key);
    return found;
  };
  for (ARenderNode* node : merged)
    if (isKnown(static_cast<MergedNode*>(node)->LookKey())) return true;
  Realizer realize;
  std::vector<Key> made;
  for (ARenderNode* node : apart) {
    if (!isMergeable(*node)) continue;
    realize(*node);
    const CacheContainer* items = itemsOf(*node);
    for (int i = 0; items && i < items->Count(); ++i) {
      if (!canMerge(*items->At(i), realize.Context())) continue;
      made.emplace_back(prototype.GenerateKey(node, items->At(i)));
      if (isKnown(*made.back())) return true;
    }
  }
  return false;
}

void followParts(ARenderNode& merged, bool looksNew) {
  auto& node = static_cast<MergedNode&>(merged);
  node.FollowMatrix();
  if (looksNew) node.FollowLook(node.First().node->CommonEffect());
}

namespace {
// While the bytes are still in the processor's cache. On another thread it waits until the nodes
// are drawn.
void upload(const std::vector<AutoPtr<ARenderNode>>& merged) {
  AVirtualDevice* const device = Sys::mDrawManager->VirtualDevice();
  if (merged.empty() || !device || !device->IsOpen() || !device->Data().IsInUse()) return;
  std::vector<ABuffer*> buffers;
  for (ARenderNode* node : merged) {
    const auto& mesh = static_cast<SimpleMesh&>(*static_cast<MergedNode*>(node)->RenderGeometry());
    buffers.insert(buffers.end(), {mesh.VertexBuffer(), mesh.IndexBuffer()});
  }
  ABuffer::UploadTogether(*device, buffers);
}
}  // namespace

std::vector<AutoPtr<ARenderNode>> mergeNodes(const std::vector<AutoPtr<ARenderNode>>& nodes,
                                             BaseBucketKey* prototype) {
  std::vector<AutoPtr<ARenderNode>> merged;
  if (!prototype) return merged;
  Realizer realize;
  std::unordered_multimap<std::uint64_t, Bucket> buckets;
  std::vector<Bucket*> order;  // as they were met, so that equal scenes give equal pictures
  for (ARenderNode* node : nodes) {
    if (!node) continue;
    node->ClearFlag(kNodeMerged);
    if (!isMergeable(*node)) continue;
    realize(*node);
    const CacheContainer* items = itemsOf(*node);
    bool isWhole = items && items->Count() > 0;
    for (int k = 0; isWhole && k < items->Count(); ++k)
      isWhole = canMerge(*items->At(k), realize.Context());
    for (int k = 0; isWhole && k < items->Count(); ++k) {
      Key key(prototype->GenerateKey(node, items->At(k)));
      const std::uint64_t hash = key->HashCode();
      const auto [begin, end] = buckets.equal_range(hash);
      auto same = std::find_if(begin, end,
                               [&](const auto& b) { return b.second.key->MatchKey(key.get()); });
      if (same == end) {
        same = buckets.emplace(hash, Bucket{std::move(key), {}});
        order.push_back(&same->second);
      }
      same->second.parts.push_back({node, k});
    }
  }
  // A node is drawn as a whole, here or there: one that has a geometry of its own kind stays.
  for (bool isChanging = true; isChanging;) {
    isChanging = false;
    for (Bucket* bucket : order) {
      if (bucket->parts.size() != 1) continue;
      ARenderNode* const lonely = bucket->parts[0].node;
      for (Bucket* other : order)
        std::erase_if(other->parts, [&](const Part& part) { return part.node == lonely; });
      isChanging = true;
    }
  }
  for (Bucket* bucket : order) {
    for (const Part& part : bucket->parts) part.node->SetFlag(kNodeMerged);
    mergeBucket(*bucket, *prototype, merged);
  }
  upload(merged);
  return merged;
}

}  // namespace QVR::Graphics
