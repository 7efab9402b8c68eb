// The registered agents of QVR/Scene.h. A traversal shows each node to a list of them, and any may
// end its way.
#include "QVR/Text.h"
#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/objects/Widen.h"
#include "platform/graphics/scene/DrawQueue.h"
#include "platform/graphics/scene/Markers.h"
#include "platform/graphics/scene/Pick.h"

namespace QVR::Graphics {
namespace {

// An agent without inputs of its own is cloned as a new one.
template <class Agent>
class Simple : public AAgent {
 public:
  IClone* Clone() override { return new Agent; }
};

unsigned flags(const TraversalState& state) {
  return state.RenderNode() ? state.RenderNode()->Flags() : 0;
}

class DrawFilterAgent : public Simple<DrawFilterAgent> {
 public:
  // Most nodes of a large scene are merged, and already a look at each would take half the frame.
  EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator** children) override {
    if (state->Spatial()->IsCell()) *children = state->Spatial()->GetIterator(kDrawnOnly);
    if (flags(*state) & kNodeHidden) return kSkipSubtree;
    return flags(*state) & kNodeMerged ? kSkipNode : kNextAgent;
  }
};

class ConsolidationFilterAgent : public Simple<ConsolidationFilterAgent> {
 public:
  EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator**) override {
    if (flags(*state) & kNodeHidden) return kSkipSubtree;
    return flags(*state) & kNodeConsolidated ? kSkipNode : kNextAgent;
  }
};

class ShadowCastingFilterAgent : public Simple<ShadowCastingFilterAgent> {
 public:
  EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator**) override {
    return flags(*state) & kNodeHidden ? kSkipSubtree : kNextAgent;
  }
};

class RealizeBoxAgent : public Simple<RealizeBoxAgent> {
 public:
  EAgentControl Visit(ADrawContext& context, TraversalState* state, IWorldIterator**) override {
    if (state->RenderNode() && !(flags(*state) & kNodeBoxValid))
      state->RenderNode()->RealizeWorldBox(context, *state);
    return kNextAgent;
  }
};

class PassAgent : public Simple<PassAgent> {
 public:
  EAgentControl Visit(ADrawContext&, TraversalState*, IWorldIterator**) override {
    return kNextAgent;
  }
};

class FrustumAgent : public Simple<FrustumAgent> {
 public:
  bool BeginPass(ADrawContext& context, IWorld*, bool) override {
    mActive = context.ViewMatrix() && context.ProjMatrix();
    if (mActive)
      mPlanes = ViewPlanes::of(widen(context.ViewMatrix()->mMatrix.mMatrix) *
                               widen(context.ProjMatrix()->mMatrix.mMatrix));
    return true;
  }
  // What a billboard shows may be larger than its box.
  EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator**) override {
    if (!mActive || (flags(*state) & kNodeHasBillboard)) return kNextAgent;
    const SBox3 box = state->WorldBox();
    return box.IsEmpty() || mPlanes.Meets(box) ? kNextAgent : kSkipSubtree;
  }

 private:
  ViewPlanes mPlanes;
  bool mActive = false;
};

// Measures how large a node is on the screen and lets the strategy choose its level.
class LODAgent : public AAgent {
 public:
  LODAgent() {
    Inputs().Add(new AParameter(Intern(u"LOD Strategy"), nullptr, AParameter::kPointer, false, 0));
  }
  IClone* Clone() override { return new LODAgent; }
  void* GetInterface(UString* id) override {
    return id == ClassName() ? this : AAgent::GetInterface(id);
  }
  UString* ClassName() override {
    static UString* const name = Intern(u"LODAgent");
    return name;
  }

  bool BeginPass(ADrawContext& context, IWorld*, bool) override {
    static UString* const global = Intern(u"::gLODStrategy");
    void* strategy = Inputs().At(0)->AsPointer();
    if (!strategy) strategy = context.GetAttachmentVoidData(global);
    mStrategy = static_cast<ALODStrategy*>(strategy);
    return true;
  }
  EAgentControl Visit(ADrawContext& context, TraversalState* state, IWorldIterator**) override {
    if (!mStrategy || !state->RenderNode()) return kNextAgent;
    SBox3 box = state->WorldBox();
    box.ValidateSphere();
    const vec3<double> center = box.IsEmpty() ? vec3<double>() : box.Center();
    const vec3<float> place{float(center.x), float(center.y), float(center.z)};
    const float radius = float(std::max(box.mRadius, 0.0)) / pixelSize(context, place);
    state->Measure(0, std::max(3.1415927f * radius * radius, 1.0f));
    state->Measure(1, context.ViewMatrix()
                          ? length(transformPoint(place, context.ViewMatrix()->mMatrix.mMatrix))
                          : 0);
    mStrategy->ComputeLOD(state, 0);
    return kNextAgent;
  }

 private:
  ALODStrategy* mStrategy = nullptr;
};

// The lines as triangles for effects that draw strokes. Lines that follow on each other share a
// bend, and so do the last and the first of a closed run; lines without length are left out. On
// thin ones nobody would see the bends, which take time.
SimpleMesh* bendsOf(const SimpleMesh& lines, bool areThin) {
  const AIndexBuffer* const indices = lines.IndexBuffer();
  const unsigned count = lines.VertexBuffer()->VertexCount();
  const auto same = [&](unsigned a, unsigned b) {
    return a == b || std::equal(lines.Position(a), lines.Position(a) + 3, lines.Position(b));
  };
  std::vector<std::array<unsigned, 3>> bends;
  std::size_t run = 0;  // where the last one begins
  const auto endRun = [&] {
    if (run < bends.size() && same(bends.back()[2], bends[run][1])) bends[run][0] = bends.back()[1];
    run = bends.size();
  };
  for (int i = 0; i < lines.PrimitiveCount(); ++i) {
    const unsigned from = indices ? indices->Index(2 * i) : 2 * i;
    const unsigned to = indices ? indices->Index(2 * i + 1) : 2 * i + 1;
    if (std::max(from, to) >= count || same(from, to)) continue;
    if (run < bends.size() && (areThin || !same(bends.back()[2], from))) endRun();
    bends.push_back({run < bends.size() ? bends.back()[1] : from, from, to});
  }
  endRun();
  IndexBufferBuilder builder(int(3 * bends.size()));
  for (const auto& bend : bends)
    for (const unsigned vertex : bend) builder.Add(vertex);
  return new SimpleMesh(kTriangleList, lines.VertexBuffer(), builder.ToIndexBuffer(true, 0, 0, 0),
                        nullptr);
}

// A line as wide as its stroke. Only its own effect rounds the bends.
class StrokeItem : public RenderItem {
 public:
  // Thin lines are triangles, too, where pixels have several samples: there, Mesa's software driver
  // leaves gaps in lines of its own, between pieces shorter than a pixel and beside each 64th one.
  // With a single sample its lines are the even ones.
  void Draw(ADrawContext& context, bool flag) override {
    const float width = std::clamp(mWidth, 1.0f, 255.0f);
    const bool isOwn = mBends && context.ActiveEffectInstance() == EffectInst();
    DeviceData& data = context.VirtualDevice()->Data();
    if (isOwn && (width > 1 || data.mTargets.HasSamples())) {
      data.mStrokeWidth = width;
      context.ActiveGeometry(mBends);
      context.DrawActive();
      return;
    }
    if (isOwn) context.ActiveEffectInstance(mPlain);
    glLineWidth(width);
    RenderItem::Draw(context, flag);
    glLineWidth(1);
  }
  float mWidth = 1;
  AutoPtr<SimpleMesh> mBends;      // of lines
  AutoPtr<EffectInstance> mPlain;  // the same look without bends
};

class SwapAgent : public AAgent {
 public:
  SwapAgent() {
    Inputs().Add(new AParameter(Intern(u"StyleGraph"), nullptr, AParameter::kFragment, false, 0));
  }
  IClone* Clone() override { return new SwapAgent; }

  EAgentControl Visit(ADrawContext& context, TraversalState* state,
                      IWorldIterator** children) override {
    ARenderNode* node = state->RenderNode();
    if (!node) return kNextAgent;
    if (!node->IsOriginal()) node->RealizeNode(context, *state, children);
    if (!node->Attributes()) return kNextAgent;
    LineStroke* stroke = node->Style() ? node->Style()->Stroke() : nullptr;
    const CacheContainer* items =
        stroke ? Stroked(context, *node, *stroke)
               : node->Attributes()->GetCacheContainer(AttributeLODList::BaseDataID(),
                                                       AttributeLODList::UnstylizedID(), 14);
    for (int i = 0; items && i < items->Count(); ++i) state->AddItem(items->At(i));
    if (auto* graph = dynamic_cast<StyleGraph*>(Inputs().At(0)->AsFragment()))
      graph->Derive(context, *state);
    return kNextAgent;
  }

 private:
  static bool AreLines(const CacheContainer* items) {
    for (int i = 0; items && i < items->Count(); ++i) {
      const auto* mesh = dynamic_cast<const SimpleMesh*>(items->At(i)->RenderGeometry());
      if (!mesh || mesh->PrimitiveType() != kLineList || !mesh->VertexBuffer()) return false;
    }
    return true;
  }

  static AutoPtr<EffectInstance> LookOf(ADrawContext& context, const LineStroke& stroke,
                                        UString* effectName) {
    ARenderEffect* const effect = AcquireEffect(context.VirtualDevice(), effectName);
    if (!effect) return nullptr;
    const AutoPtr<SolidEffectInstance> look(
        dynamic_cast<SolidEffectInstance*>(effect->NewInstance()));
    const unsigned color = stroke.LineColor();
    const auto channel = [&](int shift) { return float(color >> shift & 255) / 255; };
    look->Color(channel(16), channel(8), channel(0));
    look->Opacity(channel(24));
    return look.Get();
  }

  // The node's items in the stroke's colour and width, made again when the node drops them.
  static const CacheContainer* Stroked(ADrawContext& context, ARenderNode& node,
                                       const LineStroke& stroke) {
    static UString* const style = Intern(u"LineWeightFragment");
    static UString* const plain = Intern(u"Stock_Solid");
    static UString* const ribbon = Intern(u"Stock_Stroke");
    UString* const data = AttributeLODList::BaseDataID();
    AttributeCache& cache = *node.Attributes();
    const CacheContainer* made = cache.GetCacheContainer(data, style, 14);
    if (made && made->Count() > 0) return made;
    const CacheContainer* items =
        cache.GetCacheContainer(data, AttributeLODList::UnstylizedID(), 14);
    const AutoPtr<EffectInstance> look = LookOf(context, stroke, plain);
    if (!items || !look) return items;
    const AutoPtr<EffectInstance> bent =
        AreLines(items) ? LookOf(context, stroke, ribbon) : nullptr;
    for (int i = 0; i < items->Count(); ++i) {
      auto* item = new StrokeItem;
      item->mWidth = stroke.LineWeight();
      item->RenderGeometry(items->At(i)->RenderGeometry());
      item->mPlain = look;
      if (bent)
        item->mBends = bendsOf(static_cast<SimpleMesh&>(*item->RenderGeometry()), item->mWidth < 2);
      item->EffectInst(bent ? bent : look);
      item->ObjectID(items->At(i)->ObjectID());
      cache.AddCache(data, style, item, 14, 0);
    }
    return cache.GetCacheContainer(data, style, 14);
  }
};

class TransparencyAgent : public AAgent {
 public:
  TransparencyAgent() {
    Inputs().Add(
        new AParameter(Intern(u"TransparencyList"), nullptr, AParameter::kPointer, false, 0));
  }
  IClone* Clone() override { return new TransparencyAgent; }

  EAgentControl Visit(ADrawContext& context, TraversalState* state, IWorldIterator**) override {
    auto* list = static_cast<TraversalStateList*>(Inputs().At(0)->AsPointer());
    if (!list || !state->RenderNode() || state->ItemCount() == 0) return kNextAgent;
    for (int i = 0; i < state->ItemCount();) {
      EffectInstance* effect = state->Item(i)->EffectInst();
      if (!effect || !effect->IsTransparent(context, context.PassData())) {
        ++i;
        continue;
      }
      const SBox3 box = state->WorldBox();
      IRenderItem* item = state->ExtractItem(i);
      list->Add({item, state->WorldMatrix(), state->RenderNode()->LocalGraphicScheme(), box});
    }
    return state->ItemCount() > 0 ? kNextAgent : kSkipNode;
  }
};

class FacesOnlyAgent : public Simple<FacesOnlyAgent> {
 public:
  EAgentControl Visit(ADrawContext&, TraversalState* state, IWorldIterator**) override {
    for (int i = state->ItemCount(); i-- > 0;) {
      const IRenderGeom* geometry = state->Item(i)->RenderGeometry();
      if (geometry && geometry->PrimitiveType() == kLineList) state->ExtractItem(i);
    }
    return kNextAgent;
  }
};

class DrawAgent : public Simple<DrawAgent> {
 public:
  bool BeginPass(ADrawContext& context, IWorld*, bool) override {
    mQueue.Begin(context);
    mMarkers.Begin(context);
    return true;
  }
  EAgentControl Visit(ADrawContext& context, TraversalState* state, IWorldIterator**) override {
    if (!state->RenderNode() || state->ItemCount() == 0) return kNextAgent;
    const ADrawContext::Omissions omitted = context.Omitted();
    if (omitted.text && dynamic_cast<Text::ATextNode*>(state->RenderNode())) return kNextAgent;
    const SBox3 box = state->WorldBox();
    for (int i = 0; i < state->ItemCount(); ++i) {
      const EffectInstance* effect = omitted.transparent ? state->Item(i)->EffectInst() : nullptr;
      if (effect && effect->IsTransparent(context, nullptr)) continue;
      if (mMarkers.Add(state->Item(i), *state, box)) continue;
      mQueue.Add(state->Item(i), state->WorldMatrix(), state->RenderNode()->LocalGraphicScheme(),
                 box);
    }
    return kNextAgent;
  }
  void EndPass(ADrawContext&, IWorld*) override {
    mQueue.Draw();
    mMarkers.AddSeen(mQueue);
    mQueue.Draw();
  }

 private:
  DrawQueue mQueue;
  Markers mMarkers;
};

}  // namespace

void registerAgent(const char16_t* name, AAgent* agent) {
  ObjModel::Factory().AddObject(Intern(name), agent);
}

}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerAgents() {
  using namespace Graphics;
  registerAgent(u"DrawFilterAgent", new DrawFilterAgent);
  registerAgent(u"ConsolidationFilterAgent", new ConsolidationFilterAgent);
  registerAgent(u"ShadowCastingFilterAgent", new ShadowCastingFilterAgent);
  registerAgent(u"RealizeBoxAgent", new RealizeBoxAgent);
  registerAgent(u"FrustumAgent", new FrustumAgent);
  registerAgent(u"LODAgent", new LODAgent);
  registerAgent(u"SwapAgent", new SwapAgent);
  registerAgent(u"TextureAgent", new PassAgent);
  registerAgent(u"EntityAgent", new PassAgent);
  registerAgent(u"TransparencyAgent", new TransparencyAgent);
  registerAgent(u"FacesOnlyAgent", new FacesOnlyAgent);
  registerAgent(u"DrawAgent", new DrawAgent);
  registerPickAgents();
  ObjModel::Factory().AddObject(StyleGraphs::Symbolize(), new StyleGraph);
}

}  // namespace QVR::Devices
