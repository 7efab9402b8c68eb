/*
 * Prepares pen strokes: finds the lines of the model, stores them with its nodes and sorts out the
 * visible ones for the style graph to draw. loadSausageStyleGraph() comes first and sets up the
 * stroke graph, the interpreter, the pipeline and the item buffer stage, which are then kept.
 * initFragmentParameters() ties the stroke graph to a new fragment. Each call of
 * prepareScannedStrokeStyle() runs the pipeline, which leaves its lines under kExtractedLines, and
 * then the stage, which reads them from there; the strokes are drawn from kItemBuffer. The names
 * of these data are what connects the steps.
 */
#include "qvr/styles/StyleProxyHelper.h"

#include "qvr/Constants.h"
#include "qvr/Fragments.h"
#include "qvr/WorldWalk.h"

namespace krQVR {
namespace {

constexpr char16_t kStrokeAgents[] =
    u"ConsolidationFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,TextureAgent,DrawAgent";
constexpr char16_t kSurfaceAgents[] =
    u"ConsolidationFilterAgent,RealizeBoxAgent,FrustumAgent,ClipNormalDepthObjectIDAgent,"
    u"FacesOnlyAgent,TextureAgent,DrawAgent";

// The data of a node: all its lines, and those of them that can be seen.
constexpr char16_t kExtractedLines[] = u"ExtractedLines";
constexpr char16_t kItemBuffer[] = u"ItemBuffer";

template <class T>
void setNamed(AParameterSet& parameters, const char16_t* name, const T& value) {
  setIfChanged(parameters.Get(Intern(name)), value);
}

// Lines are joined, lengthened at their ends, and widened to ribbons.
void registerStrokeGraph(UString* name) {
  const AutoPtr<AFragment> join(CreateFragment(Intern(u"ToStylizationDataTypeFragment")));
  const AutoPtr<AFragment> overshoot(CreateFragment(Intern(u"OvershootFragment")));
  const AutoPtr<AFragment> ribbon(CreateFragment(Intern(u"SausageFragment")));
  // The name then stays unregistered, so a later load tries again.
  if (!join || !overshoot || !ribbon) return;
  UString *const in = StyleFragment::InputCacheID(), *const out = StyleFragment::OutputCacheID();
  AttachParameter(join, out, overshoot, in);
  AttachParameter(overshoot, out, ribbon, in);
  auto* const graph = new FragmentGraph;
  // The last output is enough, since the other two fragments hang on it by their links.
  graph->AddGraph(ribbon->Output(out), false);
  graph->AddKeyword(StyleGraphs::SuperClassID());
  graph->Name(name);
  StyleFragment::BuildCacheDependency(graph);
  ObjModel::Factory().AddObject(graph);
}

AutoPtr<TextureInstance> loadStrokeTexture(AVirtualDevice& device) {
  IFileHandler& files = *ObjModel::FileHandler();
  KString path = files.BaseFolder() + u"Textures/Scan03-512x256.tif";
  ASimpleTexture* texture = nullptr;
  if (files.FindFile(path, 3))
    device.Caches()->Textures()->Acquire(texture, Intern(path.String()), 1, -1, 0, 1);
  return texture ? new TextureInstance(texture) : nullptr;
}

// Lengths are in pixels.
AutoPtr<FragmentGraph> createStrokeGraph(AVirtualDevice& device) {
  UString* const name = Intern(u"OvershootStrokeGraph");
  if (!ObjModel::Factory().Contains(name)) registerStrokeGraph(name);
  // The registered graph is shared, but the inputs below are set on an instance of the helper's
  // own.
  const AutoPtr<FragmentGraph> graph(ObjModel::Factory().CreateAs<FragmentGraph>(name));
  const AutoPtr<TextureInstance> texture = loadStrokeTexture(device);
  setInput(graph, u"SausageFragment_isNDCPoint", false);
  setInput(graph, u"SausageFragment_lineWeight", texture ? 25.0f : 2.5f);  // a scan is mostly paper
  setInput(graph, u"SausageFragment_texture", texture);
  setInput(graph, u"SausageFragment_strokeColor", vec3<float>{0, 0, 0});
  setInput(graph, u"OvershootFragment_isScreenPoint", false);
  setInput(graph, u"minVisibleLength", 5.0f);
  setInput(graph, u"fullVisibleLength", 15.0f);
  setInput(graph, u"extLength", 2.0f);
  return graph;
}

// Every stage draws the surfaces that hide lines with the fragment that the factory holds.
void chooseItemBufferAgents() {
  UString* const name = Intern(u"VE_ItemBufferRender");
  const AutoPtr<AFragment> surfaces(CreateFragment(name));
  const ListOfRawFragments passes = fragmentsNamed(surfaces, Intern(u"VE_ItemBufferRender_Imp"));
  // Without such a pass the factory keeps the fragment it has.
  if (passes.Count() == 0) return;
  setInput(passes[0], kDrawAgents, kSurfaceAgents);
  // This holds for the whole process: whoever creates the fragment by this name afterwards gets
  // these agents.
  ObjModel::Factory().ReplaceObject(name, surfaces.Get());
}

AutoPtr<AFragment> createEdgeGraph() {
  constexpr float kCreaseDegrees = 44;  // just below the angle of a chamfer
  const AutoPtr<AFragment> graph(CreateFragment(Intern(u"GetEdgeGraph")));
  setInput(graph, u"GetEdgeFragment_getContours", true);
  setInput(graph, u"GetEdgeFragment_getFeatureEdges", true);
  setInput(graph, u"GetEdgeFragment_includeHangingEdges", true);
  setInput(graph, u"GetEdgeFragment_onlyCareOpaque", false);
  // An edge counts as a crease from this angle on, so the 45 degrees of a common chamfer are
  // drawn, while a bend of 30 is not.
  setInput(graph, u"GetEdgeFragment_creaseAngle", kCreaseDegrees);
  setInput(graph, u"GetEdgeFragment_shadingNormalAngle", kCreaseDegrees);
  setInput(graph, u"GetEdgeFragment_contourDepthBias", 0.01f);
  // Must be the name that prepareScannedStrokeStyle() passes to the stage as "lineInputType", or
  // the stage would look for lines where none are.
  setInput(graph, u"outputDataType", kExtractedLines);
  return graph;
}

// Agents work in the order in which they are added. Filtering and culling come before the
// SwapAgent, so that lines are sought only in what remains.
ListOfAgents lineFindingAgents() {
  constexpr int kNoObjectID = -1;
  ListOfAgents agents;
  agents.AddAgent(Intern(u"ConsolidationFilterAgent"));
  if (AAgent* const filter = agents.AddAgent(Intern(u"ObjectIDFilterAgent"))) {
    // Lets a part pass if its object ID differs from -1: 5 passes, -1 does not and gets no lines.
    setNamed(filter->Inputs(), u"ObjectID_Condition", int(kNotEqual));
    setNamed(filter->Inputs(), u"ObjectID_Reference", kNoObjectID);
  }
  agents.AddAgent(Intern(u"RealizeBoxAgent"));
  agents.AddAgent(Intern(u"FrustumAgent"));
  if (AAgent* const swap = agents.AddAgent(Intern(u"SwapAgent")))
    setNamed(swap->Inputs(), u"StyleGraph", createEdgeGraph());
  return agents;
}

}  // namespace

AutoPtr<FragmentGraph> StyleProxyHelper::loadSausageStyleGraph(ADrawContext* context) {
  // What has been loaded is kept, with the context of that first load; a context passed later is
  // not looked at. Null without a context or device, and the next call tries again.
  if (myStrokeGraph || !context || !context->VirtualDevice()) return myStrokeGraph;
  myDrawContext = context;
  myStrokeGraph = createStrokeGraph(*context->VirtualDevice());
  myInterpreter = std::make_shared<ScriptInterpreter>(context);
  myInterpreter->SetArgument(Intern(u"::StdDrawAgents"), kStrokeAgents);
  // Done before the stage is made, because the stage takes its surface fragment from the factory.
  chooseItemBufferAgents();
  // The stage gets a bare pointer, so the helper has to hold the interpreter along with the stage.
  myItemBufferStage = new ItemBufferStage(context->VirtualDevice(), myInterpreter.get());
  myItemBufferStage->Initialize(true);
  myPipeline.Agents(lineFindingAgents());
  return myStrokeGraph;
}

void StyleProxyHelper::initFragmentParameters(krScene::Appearance::StyleType style,
                                              AFragment* fragment) {
  if (!isStrokeStyle(style) || !myStrokeGraph) return;
  for (AFragment* pass : fragmentsNamed(fragment, Intern(u"NPR_StrokePass_Imp")))
    if (auto* const script = dynamic_cast<ScriptFragment*>(pass)) {
      // The old command goes first, or the pass would have two. At index 0 the new one precedes
      // whatever the script does with its renderer.
      script->RemoveCommand(u"SetRenderer");
      script->InsertCommand(0, u"SetRenderer", u"ScriptPipeRenderer", kStrokeAgents);
    }
  // The strokes are drawn from the visible lines, not from all that were extracted.
  setInput(fragment, u"lineInputType", kItemBuffer);
  setInput(fragment, u"overrideStyleGraph", myStrokeGraph);
}

void StyleProxyHelper::prepareScannedStrokeStyle(IWorld* world, ATarget* target,
                                                 ATarget* depthStencil, IRenderCamera* camera) {
  if (!myStrokeGraph || !world || !camera) return;
  // The order is fixed: the camera is prepared before the pipeline culls by its frustum, and the
  // pipeline must have stored the lines before the stage reads them.
  camera->Prepare(*myDrawContext, target, depthStencil);
  myPipeline.Run(*myDrawContext, TraversalState::NewTraversalState(), world);

  AParameterSet& arguments = myItemBufferStage->Arguments();
  setNamed(arguments, u"World", world);
  setNamed(arguments, u"Target", target);
  setNamed(arguments, u"DepthStencil", depthStencil);
  setNamed(arguments, u"Camera", camera);
  setNamed(arguments, u"lineInputType", kExtractedLines);
  myItemBufferStage->Run(0, nullptr);
  arguments.Reset();  // or they would keep the world and the targets
  setInput(myStrokeGraph, u"SausageFragment_accIndex", 0);
}

// Both kinds of data go together, since the visible lines are derived from the extracted ones and
// would be stale without them. Nodes that have no attributes are passed over.
void StyleProxyHelper::clearScannedStrokeStyleData(IWorld* world) {
  constexpr int kAllLevels = 15;
  UString* const data[] = {Intern(kExtractedLines), Intern(kItemBuffer)};
  const auto clear = [&](ARenderNode& node) {
    for (UString* id : data)
      if (node.Attributes()) node.Attributes()->InvalidateInputData(id, nullptr, kAllLevels);
  };
  forEachNode(world, clear, {.leavesOnly = true});
}

}  // namespace krQVR
