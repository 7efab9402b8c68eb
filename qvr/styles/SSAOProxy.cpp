/*
 * Builds the graph that darkens corners, registers it with the class factory under a fixed name
 * and gives the proxy an instance of it. The constructor sets the parameters first and then asks
 * for the graph. As long as the proxy has no fragment, updateFragment() asks again, so classes
 * that are registered later are still picked up. createSSAOGraph(), registerGraph() and
 * giveRenderer() also serve StyleProxy, which puts the occlusion into graphs of its own. The tile
 * margin is read back from the occlusion pass of whatever fragment is set.
 */
#include "qvr/styles/SSAOProxy.h"

#include "qvr/Fragments.h"

namespace krQVR {
namespace {

using Helper = QVR::Utilities::ScriptFragmentHelper;

constexpr char16_t kOcclusionPass[] = u"VE_ScreenSpaceAmbientOcclusion";
constexpr char16_t kNormalDepthAgents[] =
    u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,ClipNormalDepthAgent,DrawAgent";
constexpr char16_t kTransparentAgents[] =
    u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,SwapAgent,TextureAgent,"
    u"FilterOpacityAgent,TransparencyAgent,DrawAgent";

AutoPtr<AFragment> sceneScript(const char16_t* name) {
  const AutoPtr<AFragment> script(CreateFragment(kSceneScript));
  if (script) script->Name(Intern(name));
  return script;
}

}  // namespace

SSAOProxy::SSAOProxy(ADrawContext* context, bool enabled) : ParameterProxy(context) {
  const GroupRef group(new krSupport::ValueParameterGroup(u"SSAO Properties", u"SSAO", u""));
  addSSAOParameters(group);
  ParameterProxy::setParameters(group);
  instantiateGraph();
  ParameterProxy::enable(enabled);
}

// The answer is true even while there is no fragment; the next call then tries again.
bool SSAOProxy::updateFragment() {
  if (!getFragment()) instantiateGraph();
  return true;
}

void SSAOProxy::instantiateGraph() {
  // Without a draw context nothing is built, but a graph that another proxy has registered is
  // still instantiated below.
  if (getDrawContext() && !ObjModel::Factory().Contains(kSSAOSceneScript))
    if (const AutoPtr<FragmentGraph> graph = createSSAOGraph(false))
      registerGraph(*graph, kSSAOSceneScript);
  setFragment(CreateFragment(kSSAOSceneScript));
}

void SSAOProxy::addSSAOParameters(const GroupRef& group) {
  addSettings(group, {{kSampleCount, u"16"},
                      {kSampleRadius, u"0.1"},
                      {kBlurAmount, u"3"},
                      {kBlurDouble, u"0"},
                      {kCompositeFactor, u"2.0"},
                      {kCompositeColor, u"0 0 0", krSupport::Parameter::kDouble3}});
}

AutoPtr<FragmentGraph> SSAOProxy::createSSAOGraph(bool withClear) {
  AutoPtr<AFragment> opaque = sceneScript(u"OpaqueSceneScript");
  // Both classes must be there before anything is linked: further down, the first occlusion pass
  // is taken without counting the list.
  if (!opaque || !ObjModel::Factory().Contains(Intern(kOcclusionPass))) return nullptr;
  // What is transparent is left to the second script at the end. Drawn here, it would be darkened
  // too, and drawn twice.
  setInput(opaque, kDrawTransparency, false);
  if (withClear) {
    const AutoPtr<AFragment> clear(CreateFragment(Intern(u"VE_ClearFragment")));
    // Links run from front to back: the output of one stage becomes the kFinal of the next, which
    // thus draws on top of it.
    AttachParameter(clear, nullptr, opaque, kFinal);
    opaque = Helper::FragmentToFragmentGraph(opaque, nullptr);
  }
  const AutoPtr<FragmentGraph> occluded(
      Helper::AppendSSAOGraph({.mVisualEffects = {.mSSAO = true}}, opaque));
  if (!occluded) return nullptr;
  giveRenderer(*fragmentsNamed(occluded, Intern(kOcclusionPass))[0], u"NormalDepth32Renderer",
               kNormalDepthAgents);

  const AutoPtr<AFragment> transparent = sceneScript(u"TransparentSceneScript");
  // Renamed for the same reason as in giveRenderer(): the opaque script has an input kDrawAgents
  // as well and must not get this list.
  setIfChanged(RenameParameter(transparent, kDrawAgents, Intern(u"FilterOpacityDrawAgent"), false),
               kTransparentAgents);
  AttachParameter(occluded, nullptr, transparent, kFinal);
  return Helper::FragmentToFragmentGraph(transparent, kSSAOSceneScript);
}

void SSAOProxy::registerGraph(FragmentGraph& graph, UString* name) {
  const AutoPtr<InParameter> computeMissing(
      new InParameter(nullptr, kComputeMissingChannel, AParameter::kBool, 0));
  computeMissing->AsBool(false);
  AddRenderParameter(&graph, computeMissing);
  graph.Name(name);
  ObjModel::Factory().AddObject(&graph);
}

// The name comes first: under the old one the value would reach all passes of the graph.
void SSAOProxy::giveRenderer(AFragment& pass, const char16_t* inputName, const KString& agents) {
  if (InParameter* const input = RenameParameter(&pass, kRenderer, Intern(inputName), false))
    input->AsRenderer(new ScriptPipeRenderer(agents));
}

// The pass must belong to the proxy's fragment, because that graph evaluates the output. Only x
// counts, and its fraction is cut off: 7.9 gives 7.
int SSAOProxy::marginOf(AFragment* pass, ScriptInterpreter* interpreter) const {
  auto* const graph = dynamic_cast<FragmentGraph*>(getFragment());
  OutParameter* const margin = pass ? pass->Output(Intern(u"TileMargin")) : nullptr;
  const bool isKnown = graph && margin && interpreter && graph->Interpret(*interpreter, margin);
  return isKnown ? int(margin->AsFloat2().x) : 0;
}

int SSAOProxy::getTileMargin(ScriptInterpreter* interpreter) {
  // With no such pass, or with several, there is no single answer and the margin is 0.
  const ListOfRawFragments passes = fragmentsNamed(getFragment(), Intern(kOcclusionPass));
  return passes.Count() == 1 ? marginOf(passes[0], interpreter) : 0;
}

}  // namespace krQVR
