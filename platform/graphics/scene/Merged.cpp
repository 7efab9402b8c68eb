#include "platform/graphics/scene/Merged.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/graphics/objects/Widen.h"

namespace QVR::Graphics {
namespace {

class MergedNode : public GeometryNode {
 public:
  UString* ClassName() override {
    static UString* const name = Intern(u"ConsolidatedNode");
    return name;
  }
  MergedNode(BaseBucketKey* key, ARenderNode& first) : mKey(key), mFirst(first) {
    AddVoidAttachment(BaseBucketKey::InterfaceID(), key);
    SetFlag(kNodeConsolidated | kNodeNeverConsolidate | kNodeNeverPicked);
    Follow();
  }
  ~MergedNode() override { mKey->Delete(); }
  void Follow() { WorldMatrix(mFirst.WorldMatrix(), true); }

 private:
  BaseBucketKey* mKey;
  ARenderNode& mFirst;
};

struct Part {
  IRenderItem* item;
  ARenderNode* node;
};

struct Bucket {
  BaseBucketKey* key;
  std::vector<Part> parts;
};

const CacheContainer* itemsOf(ARenderNode& node) {
  return node.Attributes()
             ? node.Attributes()->GetCacheContainer(AttributeLODList::BaseDataID(),
                                                    AttributeLODList::UnstylizedID(), 15)
             : nullptr;
}

bool canMerge(const IRenderItem& item, const ADrawContext& context) {
  auto* mesh = dynamic_cast<SimpleMesh*>(item.RenderGeometry());
  const EffectInstance* effect = item.EffectInst();
  return mesh && mesh->VertexBuffer() && effect && mesh->PrimitiveType() != kTriangleStrip &&
         mesh->PrimitiveCount() <= LODConsolidationOption::Instance()->mPrimitiveLimit &&
         !effect->IsTransparent(context, nullptr);
}

// What is pressed flat has no space in which others could lie. The limit leaves them five digits.
bool isFlat(const mat4<float>& place) {
  const auto row = [&](int i) {
    return vec3<double>{place[4 * i], place[4 * i + 1], place[4 * i + 2]};
  };
  const double volume = std::abs(dot(cross(row(0), row(1)), row(2)));
  return !(volume > 0.01 * length(row(0)) * length(row(1)) * length(row(2)));
}

// Geometries of one format, one behind the other, each moved by a matrix.
class Merger {
 public:
  explicit Merger(const SimpleMesh& first)
      : mFormat(first.VertexFormat()), mType(first.PrimitiveType()) {}

  bool HasRoomFor(const SimpleMesh& mesh) const {
    return mCount + mesh.VertexBuffer()->VertexCount() <= 65535;
  }

  void Add(const SimpleMesh& mesh, const mat4<double>& matrix) {
    const AVertexBuffer& vertices = *mesh.VertexBuffer();
    const std::size_t begin = mBytes.size();
    mBytes.insert(mBytes.end(), vertices.Data(), vertices.Data() + vertices.Size());
    Move(mBytes.data() + begin, vertices, matrix);
    const AIndexBuffer* indices = mesh.IndexBuffer();
    for (int i = 0; i < mesh.ElementCount(); ++i)
      mIndices.Add(unsigned(mCount) + (indices ? indices->Index(i) : unsigned(i)));
    mCount += vertices.VertexCount();
  }

  SimpleMesh* Mesh() {
    mBytes.shrink_to_fit();
    return new SimpleMesh(mType, new AVertexBuffer(mFormat, std::move(mBytes)),
                          mIndices.ToIndexBuffer(true, 0, 0, 0), nullptr);
  }

 private:
  void Move(unsigned char* out, const AVertexBuffer& vertices, const mat4<double>& matrix) const {
    const int normal = mFormat->Find(AVertexFormat::Key(kUsageNormal));
    const mat4<double> normals = normal >= 0 ? transpose(inverse(matrix)) : matrix;
    const auto move = [](unsigned char* at, const auto& transform) {
      vec3<float> v;
      std::memcpy(&v, at, sizeof v);
      const vec3<double> moved = transform(vec3<double>{v.x, v.y, v.z});
      v = {float(moved.x), float(moved.y), float(moved.z)};
      std::memcpy(at, &v, sizeof v);
    };
    for (int i = 0; i < vertices.VertexCount(); ++i, out += vertices.Stride()) {
      move(out, [&](const vec3<double>& v) { return transformPoint(v, matrix); });
      if (normal >= 0)  // as long as the shaders make it
        move(out + 4 * mFormat->At(normal).offset,
             [&](const vec3<double>& v) { return transformVector(v, normals); });
    }
  }

  AutoPtr<AVertexFormat> mFormat;
  EPrimitiveType mType;
  std::vector<unsigned char> mBytes;
  IndexBufferBuilder mIndices{0};
  int mCount = 0;
};

void mergeBucket(const Bucket& bucket, BaseBucketKey& prototype,
                 std::vector<AutoPtr<ARenderNode>>& merged) {
  for (std::size_t i = 0; i < bucket.parts.size();) {
    const Part& first = bucket.parts[i];
    const mat4<double> toFirst = inverse(widen(placeOf(*first.node)));
    Merger merger(static_cast<const SimpleMesh&>(*first.item->RenderGeometry()));
    do {
      const Part& part = bucket.parts[i++];
      auto& mesh = static_cast<SimpleMesh&>(*part.item->RenderGeometry());
      merger.Add(mesh, widen(placeOf(*part.node)) * toFirst);
      mesh.LeaveDevice();  // who still shows it by itself uploads it anew, for less than this took
    } while (i < bucket.parts.size() && merger.HasRoomFor(static_cast<const SimpleMesh&>(
                                            *bucket.parts[i].item->RenderGeometry())));
    auto* node = new MergedNode(prototype.GenerateKey(first.node, first.item), *first.node);
    node->RenderGeometry(merger.Mesh());
    node->RenderItem()->EffectInst(first.item->EffectInst());
    node->RenderItem()->ObjectID(first.item->ObjectID());
    node->LocalGraphicScheme(first.node->LocalGraphicScheme());
    node->Style(first.node->Style());
    merged.emplace_back(node);
  }
}

}  // namespace

const mat4<float>& placeOf(ARenderNode& node) {
  static const mat4<float> identity;
  return node.WorldMatrix() ? node.WorldMatrix()->mMatrix.mMatrix : identity;
}

void followParts(ARenderNode& merged) { static_cast<MergedNode&>(merged).Follow(); }

std::vector<AutoPtr<ARenderNode>> mergeNodes(const RenderNodeList& nodes,
                                             BaseBucketKey* prototype) {
  std::vector<AutoPtr<ARenderNode>> merged;
  if (!prototype || nodes.Count() == 0) return merged;
  const AutoPtr<ADrawContext> context(new ADrawContext(Sys::mDrawManager->VirtualDevice()));
  const AutoPtr<TraversalState> state(TraversalState::NewTraversalState());
  std::unordered_multimap<std::uint64_t, Bucket> buckets;
  std::vector<Bucket*> order;  // as they were met, so that equal scenes give equal pictures
  for (int i = 0; i < nodes.Size(); ++i) {
    ARenderNode* node = nodes.At(i);
    if (!node) continue;
    node->ClearFlag(kNodeMerged);
    if ((node->Flags() & (kNodeHidden | kNodeHasBillboard)) || node->HasChildren()) continue;
    if (isFlat(placeOf(*node))) continue;
    IWorldIterator* children = nullptr;
    if (!node->IsOriginal()) node->RealizeNode(*context, *state, &children);
    if (children) children->Delete();
    const CacheContainer* items = itemsOf(*node);
    bool isWhole = items && items->Count() > 0;
    for (int k = 0; isWhole && k < items->Count(); ++k) isWhole = canMerge(*items->At(k), *context);
    for (int k = 0; isWhole && k < items->Count(); ++k) {
      BaseBucketKey* key = prototype->GenerateKey(node, items->At(k));
      const auto [begin, end] = buckets.equal_range(key->HashCode());
      auto same =
          std::find_if(begin, end, [&](const auto& b) { return b.second.key->MatchKey(key); });
      if (same == end) {
        same = buckets.insert({key->HashCode(), {key, {}}});
        order.push_back(&same->second);
      } else {
        key->Delete();
      }
      same->second.parts.push_back({items->At(k), node});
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
    bucket->key->Delete();
  }
  return merged;
}

}  // namespace QVR::Graphics
