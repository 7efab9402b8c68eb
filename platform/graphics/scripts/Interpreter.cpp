// ScriptFragment and ScriptInterpreter of QVR/Scripts.h.
#include <algorithm>

#include "QVR/Scripts.h"
#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/scripts/Script.h"
#include "platform/graphics/scripts/Surroundings.h"

namespace QVR {
namespace Graphics {

ScriptFragment::ScriptFragment(int) : mScript(std::make_unique<Script>()) {
  FragmentType(kScriptFragmentType);
  AddStandard(u"camera", AParameter::kCamera);
  AddStandard(u"world", AParameter::kWorld);
  AddStandard(u"drawAgents", AParameter::kString);
  AddStandard(u"multiThreaded", AParameter::kBool);
}

// The render parameters are looked up again by name, so that the copy's list points to its own
// inputs and not to those of the other fragment.
ScriptFragment::ScriptFragment(const ScriptFragment& other)
    : AFragment(other), mScript(std::make_unique<Script>(*other.mScript)) {
  for (int i = 0; i < other.mRenderParameters.Count(); ++i)
    if (InParameter* input = Input(other.mRenderParameters.At(i)->Name()))
      mRenderParameters.Add(input);
}

// Defined here, where Script is a complete type, as the unique_ptr to it requires.
ScriptFragment::~ScriptFragment() = default;

// An input that already has this name is left as it is, so adding the standard ones repeatedly
// does no harm.
void ScriptFragment::AddStandard(const char16_t* name, AParameter::EType type) {
  if (!Input(Intern(name))) AddInput(new InParameter(this, Intern(name), type, 0));
}

void ScriptFragment::AddStdPipelineParameters() {
  AddStandard(u"renderer", AParameter::kRenderer);
  AddStandard(u"final", AParameter::kTarget);
  AddStandard(u"finalDesc", AParameter::kTarget);
  AddStandard(u"depthstencil", AParameter::kTarget);
  AddStandard(u"viewport", AParameter::kFloat4);
}

namespace {
// The first null ends the command, even if words follow it: {"Clear", "1", null, "x"} gives two
// words.
std::vector<std::u16string> upToNull(std::initializer_list<const char16_t*> given) {
  std::vector<std::u16string> words;
  for (const char16_t* word : given) {
    if (!word) break;
    words.emplace_back(word);
  }
  return words;
}
}  // namespace

void ScriptFragment::AddCommand(const char16_t* w1, const char16_t* w2, const char16_t* w3,
                                const char16_t* w4, const char16_t* w5, const char16_t* w6,
                                const char16_t* w7) {
  mScript->Add(upToNull({w1, w2, w3, w4, w5, w6, w7}));
}

void ScriptFragment::InsertCommand(int place, const char16_t* w1, const char16_t* w2,
                                   const char16_t* w3, const char16_t* w4, const char16_t* w5,
                                   const char16_t* w6, const char16_t* w7) {
  // The script clamps the place: a negative one inserts at the front, one past the end appends.
  mScript->Insert(place, upToNull({w1, w2, w3, w4, w5, w6, w7}));
}

void ScriptFragment::RemoveCommand(const char16_t* word) { mScript->Remove(word); }

// The parameter is listed twice, as an ordinary input and as a render parameter; the copy
// constructor relies on finding it among the inputs.
void ScriptFragment::AddRenderParameter(InParameter* parameter) {
  if (!parameter) return;
  AddInput(parameter);
  mRenderParameters.Add(parameter);
}

// True even if single commands were unknown or had no effect, so the interpreter counts the script
// as run.
bool ScriptFragment::Run(ScriptInterpreter& interpreter) {
  mScript->Run(*this, interpreter);
  return true;
}

ScriptInterpreter::ScriptInterpreter(ADrawContext* context)
    : mTargetParameter(new AParameter(Intern(u"final"), nullptr, AParameter::kTarget, false, 0)),
      mContext(context) {}
// A copy shares the context alone. Arguments, renderers and the kept result start empty.
ScriptInterpreter::ScriptInterpreter(const ScriptInterpreter& other)
    : ScriptInterpreter(other.mContext) {}
// The last result stays in use until another replaces it or the interpreter goes.
ScriptInterpreter::~ScriptInterpreter() {
  if (mTarget) mTarget->EndUse();
}

namespace {
// An argument is reused if its type matches too; otherwise a new one is appended and read back
// from the end of the set.
AParameter& argument(AParameterSet& arguments, UString* name, AParameter::EType type) {
  if (AParameter* known = arguments.Get(name); known && known->Type() == type) return *known;
  arguments.Add(new AParameter(name, nullptr, type, false, 0));
  return *arguments.At(arguments.Count() - 1);
}
}  // namespace

void ScriptInterpreter::SetArgument(UString* name, void* pointer) {
  argument(mArguments, name, AParameter::kPointer).AsPointer(pointer);
  // Pointers are also attached to the context, unlike texts, which stay among the arguments.
  if (mContext) mContext->AddVoidAttachment(name, pointer);
}

void ScriptInterpreter::SetArgument(UString* name, const KString& text) {
  argument(mArguments, name, AParameter::kString).AsString(text);
}

namespace {

// Whether the call's value may stand in for an input: nothing feeds it, and no graph around it
// keeps it for itself.
bool takesCallValue(InParameter* input, UString* name) {
  // The walk goes from the input to the graph input that exposes it, and on outwards. A connection
  // or a not sharable mark at any level ends it with false; reaching an input that no graph
  // exposes gives true.
  if (input->FirstName() != name) return false;
  while (!input->Connection() && !input->IsNotSharableParam()) {
    FragmentGraph* graph = input->ParentFragment() ? input->ParentFragment()->Graph() : nullptr;
    InParameter* exposed = graph ? graph->ExposedInput(input) : nullptr;
    if (!exposed) return true;
    input = exposed;
  }
  return false;
}

}  // namespace

// The input's own value wins. The target of the current call steps in when that is null and
// takesCallValue allows it. CameraOf and WorldOf follow the same rule.
ATarget* ScriptInterpreter::TargetOf(InParameter* input) const {
  static UString* const name = Intern(u"final");
  if (!input) return nullptr;
  ATarget* own = valueOf(*input).AsTarget();
  return own || !takesCallValue(input, name) ? own : mCall.target;
}

IRenderCamera* ScriptInterpreter::CameraOf(InParameter* input) const {
  static UString* const name = Intern(u"camera");
  if (!input) return nullptr;
  IRenderCamera* own = valueOf(*input).AsCamera();
  return own || !takesCallValue(input, name) ? own : mCall.camera;
}

IWorld* ScriptInterpreter::WorldOf(InParameter* input) const {
  static UString* const name = Intern(u"world");
  if (!input) return nullptr;
  IWorld* own = valueOf(*input).AsWorld();
  return own || !takesCallValue(input, name) ? own : mCall.world;
}

ATarget* ScriptInterpreter::AcquireTarget(int width, int height, EFormat format, int samples) {
  ATarget* target = mContext->VirtualDevice()->Caches()->Targets()->AcquireTarget(
      width, height, format, EMultiSampleType(samples), 0, 1, false, 0, false, false, false);
  // Remembered so that GiveBackTargets can end its use after the call. Scripts need not release
  // what they acquire.
  if (target) mTargets.emplace_back(target);
  return target;
}

// Without a description the target of the call serves as the model; without either the result is
// null.
ATarget* ScriptInterpreter::AcquireLike(const ATarget* description) {
  const ATarget* like = description ? description : mCall.target;
  return like
             ? AcquireTarget(like->Width(), like->Height(), like->Format(), like->MultiSampleType())
             : nullptr;
}

// Agents are made once for each list of them. Nothing of the last use is left in the parameters.
ScriptPipeRenderer* ScriptInterpreter::Renderer(const KString& agents) {
  static UString* const drawAgents = Intern(u"::StdDrawAgents");
  static UString* const shadowMapAgents = Intern(u"::StdShadowMapAgents");
  static const KString standard[] = {
      u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,TextureAgent,TransparencyAgent,"
      u"DrawAgent",
      u"DrawFilterAgent,ShadowCastingFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,"
      u"TextureAgent,DrawAgent"};
  // A standard name, or an empty text, stands for a list: the argument of that name if it has a
  // text, else the built-in one. The list is then looked up in a second call, so a standard list
  // and the same list spelled out share one renderer.
  const bool isShadowMap = agents == shadowMapAgents->String();
  if (isShadowMap || agents.IsEmpty() || agents == drawAgents->String()) {
    const AParameter* given = Argument(isShadowMap ? shadowMapAgents : drawAgents);
    const KString* text = given ? given->AsString() : nullptr;
    return Renderer(text && !text->IsEmpty() ? *text : standard[isShadowMap]);
  }
  auto known = std::find_if(mRenderers.begin(), mRenderers.end(),
                            [&](const auto& entry) { return entry.agents == agents; });
  if (known == mRenderers.end())
    known = mRenderers.insert(known, {agents, AutoPtr(new ScriptPipeRenderer(agents))});
  known->renderer->Parameters().Reset();
  return known->renderer;
}

// Draws two triangles over the viewport with the given effect; nothing without one. The context's
// three matrices are replaced for the draw and put back afterwards.
void ScriptInterpreter::DrawQuad(EffectInstance* effect) {
  static const SharedMatrix* const identity = [] {
    auto* matrix = new SharedMatrix;
    // This reference is not given up, so the shared matrix survives when the context lets go of
    // it.
    matrix->AddRef();
    return matrix;
  }();
  if (!effect) return;
  // Held by counted pointers, because the context may drop its own references when the identity
  // replaces them.
  const AutoPtr<SharedMatrix> view(mContext->ViewMatrix()), projection(mContext->ProjMatrix());
  const AutoPtr<SharedMatrix> world(mContext->WorldMatrix());
  auto* const none = const_cast<SharedMatrix*>(identity);
  mContext->ViewMatrix(none);
  mContext->ProjMatrix(none);
  mContext->WorldMatrix(none);
  // The quad reads the part of a texture that lies under the viewport. The viewport counts y from
  // below and the texture from above: {0, 0, 1, 0.25} gives top = 1 - 0 - 0.25 = 0.75 and bottom =
  // 1, the lowest quarter.
  const vec4<float> area = mContext->VirtualDevice()->Viewport();
  const float left = area.x, right = area.x + area.z, top = 1 - area.y - area.w,
              bottom = 1 - area.y;
  // With identity matrices these corners span the whole viewport, from -1 to 1 in both directions.
  const float corners[] = {-1, -1, 0, 1, -1, 0, -1, 1, 0, 1, 1, 0};
  const float coordinates[] = {left, bottom, right, bottom, left, top, right, top};
  const float* const sets[] = {coordinates};
  const int width = 2;
  DrawManager().DrawIndexedPrimitive(*mContext, kTriangleStrip, 4, corners, effect, true, nullptr,
                                     0, nullptr, nullptr, 1, sets, &width);
  mContext->TerminateEffect();
  mContext->ViewMatrix(view);
  mContext->ProjMatrix(projection);
  mContext->WorldMatrix(world);
}

// Runs a fragment after the fragments that feed its inputs, depth first, so that a script finds
// the outputs it reads already filled. A graph has no script of its own here; its fragments are
// run instead.
void ScriptInterpreter::RunAfterSources(AFragment& fragment) {
  if (std::find(mFinished.begin(), mFinished.end(), &fragment) != mFinished.end()) return;
  // Noted before the sources are visited. A fragment that feeds several others thus runs once, and
  // a loop of connections comes to an end.
  mFinished.push_back(&fragment);
  if (auto* graph = dynamic_cast<FragmentGraph*>(&fragment)) {
    for (int i = 0; i < graph->FragmentCount(); ++i) RunAfterSources(*graph->Fragment(i));
    return;
  }
  for (int i = 0; i < fragment.InputCount(); ++i) {
    InParameter* top;
    OutParameter* source = sourceOf(fragment.Input(i), top);
    if (source && source->ParentFragment()) RunAfterSources(*source->ParentFragment());
  }
  auto* script = dynamic_cast<ScriptFragment*>(&fragment);
  if (script && script->Run(*this)) ++mScriptCount;
}

// Ends the use of the targets acquired during the call, except those found in the fragment's
// outputs. Such a result is kept in mTarget, for the caller still wants to read it.
void ScriptInterpreter::GiveBackTargets(AFragment& fragment) {
  for (const auto& target : mTargets) {
    bool isResult = false;
    for (int i = 0; i < fragment.OutputCount(); ++i)
      isResult |= fragment.Output(i)->AsTarget() == target;
    if (!isResult) {
      target->EndUse();
      continue;
    }
    // One result is held at a time, so the previous one is given back when another takes its
    // place.
    if (mTarget) mTarget->EndUse();
    mTarget = target;
    mTargetParameter->AsTarget(target);
  }
  mTargets.clear();
}

bool ScriptInterpreter::RenderFragment(AFragment* fragment, IRenderCamera* camera, IWorld* world,
                                       IBaseRaster* target) {
  if (!fragment || !mContext || !mContext->VirtualDevice() || !mContext->VirtualDevice()->IsOpen())
    return false;
  // Keeps the fragment alive during the call, even if the caller holds no reference.
  const AutoPtr<AFragment> hold(fragment);
  const Surroundings surroundings(*mContext);
  mCall = {camera, world, dynamic_cast<ATarget*>(target)};
  mFinished.clear();
  mScriptCount = 0;
  RunAfterSources(*fragment);
  // Must wait until all scripts have run, since later ones may read the targets of earlier ones.
  GiveBackTargets(*fragment);
  // The call's values are plain borrowed pointers, so they are forgotten before returning.
  mCall = {};
  return mScriptCount > 0;
}

}  // namespace Graphics

namespace Devices {

// Passes the request to the script fragment inside the graph that produces this output. False for
// no output, or for one that is not made by a script fragment.
bool FragmentGraph::Interpret(Graphics::ScriptInterpreter&, OutParameter* output) {
  OutParameter* const inner = output ? innerOutput(output) : nullptr;
  auto* script = inner ? dynamic_cast<Graphics::ScriptFragment*>(inner->ParentFragment()) : nullptr;
  return script && script->Evaluate(*inner);
}

}  // namespace Devices

namespace Utilities {

using namespace Devices;

AFragment* ScriptFragmentHelper::AcquireFragment(UString* name) {
  return ObjModel::Factory().CreateAs<AFragment>(name);
}

FragmentGraph* ScriptFragmentHelper::FragmentToFragmentGraph(AFragment* fragment, UString* name) {
  if (!fragment || !fragment->OutputCount()) return nullptr;
  auto* graph = new FragmentGraph;
  graph->AddGraph(fragment->Output(0), false);
  graph->Name(name);
  return graph;
}

FragmentGraph* ScriptFragmentHelper::AppendSSAOGraph(const GraphBuildState& state,
                                                     AFragment* scene) {
  if (!scene || !scene->OutputCount()) return nullptr;
  AutoPtr<AFragment> last(scene);
  // With the effect off, last is still the scene, and the graph holds the scene alone.
  if (state.mVisualEffects.mSSAO) {
    last = AcquireFragment(Intern(u"VE_ScreenSpaceAmbientOcclusion"));
    FragmentGraph::Connect(scene->Output(0), last->Input(Intern(u"input")));
  }
  auto* graph = new FragmentGraph;
  graph->AddGraph(last->Output(0), false);
  graph->Name(Intern(u"QVR_SFH_SSAO"));
  return graph;
}

void ScriptFragmentHelper::SetFinalToNULL(FragmentGraph* graph) {
  static UString* const final = Intern(u"final");
  InParameter* input = graph ? graph->Input(final) : nullptr;
  if (!input) return;
  // Clearing the value would not be enough: TargetOf would fall back to the target of the call.
  // The mark makes takesCallValue refuse that, so the input stays null.
  input->IsNotSharableParam(true);
  input->AsTarget(nullptr);
}

}  // namespace Utilities
}  // namespace QVR
