// QVR/States.h: render states as OpenGL takes them, each set only when it changes.
#include "QVR/States.h"

#include <span>

#include "QVR/Devices.h"

namespace QVR::Devices {
namespace {

template <class State, class Values>
State* shared(std::vector<AutoPtr<State>>& states, const Values& values) {
  for (const auto& state : states)
    if (state->Values() == values) return state;
  return states.emplace_back(new State(values));
}

BlendValues blending(EBlend source, EBlend destination, EBlend alphaSource,
                     EBlend alphaDestination) {
  BlendValues values;
  for (auto& target : values.targets)
    target = {true, kBlendAdd, source, destination, alphaSource, alphaDestination, kWriteAll};
  return values;
}

}  // namespace

RenderStateCache::RenderStateCache() {
  const struct {
    const char16_t* name;
    RasterizerValues values;
  } rasterizers[] = {
      {u"FillNoCull", {kCullNone, kFillSolid, false, false}},
      {u"MSAAFillNoCull", {kCullNone, kFillSolid, false, true}},
      {u"MSAAFillCullCCW", {kCullFront, kFillSolid, false, true}},
      {u"MSAAWireCullCCW", {kCullFront, kFillWireFrame, false, true}},
  };
  for (const auto& entry : rasterizers) mNames[Intern(entry.name)] = Acquire(entry.values);
  const struct {
    const char16_t* name;
    DepthStencilValues values;
  } depths[] = {
      {u"ZOff", {false, false, kAlways}},
      {u"ZLessEqual", {true, true, kLessEqual}},
      {u"ZLessEqualNoW", {true, false, kLessEqual}},
      {u"ZLessNoW", {true, false, kLess}},
      {u"ZAlways", {true, true, kAlways}},
  };
  for (const auto& entry : depths) mNames[Intern(entry.name)] = Acquire(entry.values);
  BlendValues noColor;
  for (auto& target : noColor.targets) target.colorWrite = kWriteNone;
  // Alpha adds up as cover, or pictures that keep their alpha would lose it.
  const struct {
    const char16_t* name;
    BlendValues values;
  } blends[] = {
      {u"BlendOff", {}},
      {u"BlendOver", blending(kBlendOne, kBlendInvSourceAlpha, kBlendOne, kBlendInvSourceAlpha)},
      {u"BlendMultOver",
       blending(kBlendSourceAlpha, kBlendInvSourceAlpha, kBlendOne, kBlendInvSourceAlpha)},
      {u"ColorOff", noColor},
  };
  for (const auto& entry : blends) mNames[Intern(entry.name)] = Acquire(entry.values);
}

IBaseInterface* RenderStateCache::Acquire(UString* name) const {
  const auto found = mNames.find(name);
  return found == mNames.end() ? nullptr : found->second;
}
ARasterizerState* RenderStateCache::Acquire(const RasterizerValues& values) {
  return shared(mRasterizerStates, values);
}
ADepthStencilState* RenderStateCache::Acquire(const DepthStencilValues& values) {
  return shared(mDepthStencilStates, values);
}
ABlendState* RenderStateCache::Acquire(const BlendValues& values) {
  return shared(mBlendStates, values);
}

StateSetter::StateSetter(AVirtualDevice* device) : mDevice(device) {}
StateSetter::~StateSetter() = default;

// The setters: each keeps what it changes as a function and a value, so that a commit can change
// the states that are current then.
#define QVR_STATE_SETTER(Name, Type, assignment)                                                 \
  void StateSetter::Name(Type value) {                                                           \
    Set({[](RasterizerValues& rasterizer, DepthStencilValues& depth, BlendValues&, int v, int) { \
           (void)rasterizer, (void)depth;                                                        \
           assignment = Type(v);                                                                 \
         },                                                                                      \
         int(value), 0});                                                                        \
  }
QVR_STATE_SETTER(CullMode, ECullMode, rasterizer.cullMode)
QVR_STATE_SETTER(FillMode, EFillMode, rasterizer.fillMode)
QVR_STATE_SETTER(ScissorEnable, bool, rasterizer.scissorEnable)
QVR_STATE_SETTER(MultiSampleEnable, bool, rasterizer.multiSampleEnable)
QVR_STATE_SETTER(DepthEnable, bool, depth.depthEnable)
QVR_STATE_SETTER(DepthWriteEnable, bool, depth.depthWriteEnable)
QVR_STATE_SETTER(DepthFunction, ECompare, depth.depthFunction)
#undef QVR_STATE_SETTER

#define QVR_BLEND_SETTER(Name, Type, member)                                            \
  void StateSetter::Name(Type value, int i) {                                           \
    if (i < 0 || i >= BlendValues::kTargets) return;                                    \
    Set({[](RasterizerValues&, DepthStencilValues&, BlendValues& blend, int v, int t) { \
           blend.targets[t].member = Type(v);                                           \
         },                                                                             \
         int(value), i});                                                               \
  }
QVR_BLEND_SETTER(BlendEnable, bool, enable)
QVR_BLEND_SETTER(Operation, EBlendOperation, operation)
QVR_BLEND_SETTER(SourceBlend, EBlend, source)
QVR_BLEND_SETTER(DestinationBlend, EBlend, destination)
QVR_BLEND_SETTER(AlphaSourceBlend, EBlend, alphaSource)
QVR_BLEND_SETTER(AlphaDestinationBlend, EBlend, alphaDestination)
QVR_BLEND_SETTER(ColorWrite, EColorWriteEnable, colorWrite)
#undef QVR_BLEND_SETTER

void StateSetter::Set(Change change) {
  int i = 0;
  while (i < mChangeCount &&
         (mChanges[i].apply != change.apply || mChanges[i].target != change.target))
    ++i;
  mChanges[i] = change;
  mChangeCount = std::max(mChangeCount, i + 1);
}

bool StateSetter::RenderState(UString* name) {
  IBaseInterface* state = mDevice ? mDevice->Caches()->RenderStates()->Acquire(name) : nullptr;
  if (auto* rasterizer = dynamic_cast<ARasterizerState*>(state)) {
    CullMode(rasterizer->CullMode());
    FillMode(rasterizer->FillMode());
    ScissorEnable(rasterizer->ScissorEnable());
    MultiSampleEnable(rasterizer->MultiSampleEnable());
  } else if (auto* depth = dynamic_cast<ADepthStencilState*>(state)) {
    DepthEnable(depth->DepthEnable());
    DepthWriteEnable(depth->DepthWriteEnable());
    DepthFunction(depth->DepthFunction());
  } else if (auto* blend = dynamic_cast<ABlendState*>(state)) {
    for (int i = 0; i < BlendValues::kTargets; ++i) {
      BlendEnable(blend->BlendEnable(i), i);
      SourceBlend(blend->SourceBlend(i), i);
      DestinationBlend(blend->DestinationBlend(i), i);
      AlphaSourceBlend(blend->AlphaSourceBlend(i), i);
      AlphaDestinationBlend(blend->AlphaDestinationBlend(i), i);
      ColorWrite(blend->ColorWrite(i), i);
    }
  }
  return state;
}

void StateSetter::Commit() {
  if (!mDevice || !mDevice->IsOpen()) return;
  mRasterizerBefore = mDevice->RasterizerState();
  mDepthStencilBefore = mDevice->DepthStencilState();
  mBlendBefore = mDevice->BlendState();
  mCommitted = true;
  RasterizerValues rasterizer = mRasterizerBefore->Values();
  DepthStencilValues depth = mDepthStencilBefore->Values();
  BlendValues blend = mBlendBefore->Values();
  for (const Change& change : std::span(mChanges).first(mChangeCount))
    change.apply(rasterizer, depth, blend, change.value, change.target);
  RenderStateCache& states = *mDevice->Caches()->RenderStates();
  mDevice->RasterizerState(states.Acquire(rasterizer));
  mDevice->DepthStencilState(states.Acquire(depth));
  mDevice->BlendState(states.Acquire(blend));
}

bool StateSetter::Reapply(bool) {
  if (!mCommitted) return false;
  Commit();
  return true;
}

void StateSetter::Restore() {
  if (!mDevice || !mRasterizerBefore) return;
  mDevice->RasterizerState(mRasterizerBefore);
  mDevice->DepthStencilState(mDepthStencilBefore);
  mDevice->BlendState(mBlendBefore);
}

void StateSetter::Clear() {
  mChangeCount = 0;
  mCommitted = false;
  mRasterizerBefore = nullptr;
  mDepthStencilBefore = nullptr;
  mBlendBefore = nullptr;
}

}  // namespace QVR::Devices
