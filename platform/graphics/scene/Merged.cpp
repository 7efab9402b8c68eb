#include "platform/graphics/scene/Merged.h"

#include <algorithm>
#include <cstring>

namespace QVR::Graphics {
namespace {

class MergedNode : public GeometryNode {
 public:
  UString* ClassName() override {
    static UString* const name = Intern(u"ConsolidatedNode");
    return name;
  }
  explicit MergedNode(BaseBucketKey* key) : mKey(key) {
    AddVoidAttachment(BaseBucketKey::InterfaceID(), key);
    SetFlag(kNodeConsolidated | kNodeNeverConsolidate | kNodeNeverPicked);
  }
  ~MergedNode() override { mKey->Delete(); }

 private:
  BaseBucketKey* mKey;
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

// Geometries of one format, one behind the other, moved to where their nodes show them.
class Merger {
 public:
  explicit Merger(const SimpleMesh& first)
      : mFormat(first.VertexFormat()), mType(first.PrimitiveType()) {}

  bool HasRoomFor(const SimpleMesh& mesh) const {
    return mCount + mesh.VertexBuffer()->VertexCount() <= 65535;
  }

  void Add(const SimpleMesh& mesh, const SharedMatrix* matrix) {
    const AVertexBuffer& vertices = *mesh.VertexBuffer();
    const std::size_t begin = mBytes.size();
    mBytes.insert(mBytes.end(), vertices.Data(), vertices.Data() + vertices.Size());
    if (matrix) Move(mBytes.data() + begin, vertices, matrix->mMatrix.mMatrix);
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
  void Move(unsigned char* out, const AVertexBuffer& vertices, const mat4<float>& matrix) const {
    const int normal = mFormat->Find(AVertexFormat::Key(kUsageNormal));
    const mat4<float> back = normal >= 0 ? inverse(matrix) : matrix;
    for (int i = 0; i < vertices.VertexCount(); ++i, out += vertices.Stride()) {
      vec3<float> v;
      std::memcpy(&v, out, sizeof v);
      v = transformPoint(v, matrix);
      std::memcpy(out, &v, sizeof v);
      if (normal < 0) continue;
      unsigned char* const at = out + 4 * mFormat->At(normal).offset;
      std::memcpy(&v, at, sizeof v);
      const auto along = [&](int k) {
        return v.x * back.m[4 * k] + v.y * back.m[4 * k + 1] + v.z * back.m[4 * k + 2];
      };
      v = {along(0), along(1), along(2)};  // as long as the shaders make it
      std::memcpy(at, &v, sizeof v);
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
    Merger merger(static_cast<const SimpleMesh&>(*first.item->RenderGeometry()));
    do {
      const Part& part = bucket.parts[i++];
      auto& mesh = static_cast<SimpleMesh&>(*part.item->RenderGeometry());
      merger.Add(mesh, part.node->WorldMatrix());
      mesh.LeaveDevice();  // who still shows it by itself uploads it anew, for less than this took
    } while (i < bucket.parts.size() && merger.HasRoomFor(static_cast<const SimpleMesh&>(
                                            *bucket.parts[i].item->RenderGeometry())));
    auto* node = new MergedNode(prototype.GenerateKey(first.node, first.item));
    node->RenderGeometry(merger.Mesh());
    node->RenderItem()->EffectInst(first.item->EffectInst());
    node->RenderItem()->ObjectID(first.item->ObjectID());
    node->LocalGraphicScheme(first.node->LocalGraphicScheme());
    node->Style(first.node->Style());
    merged.emplace_back(node);
  }
}

}  // namespace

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
