/*
 * Turns a style and some switches into a drawing graph and keeps that graph current. Changes only
 * set dirty flags; updateFragment() does the work. It derives a name from the settings and, if the
 * fragment has another name, instantiates the graph of that name, which is built and registered
 * first if the factory lacks it. Since all proxies share graphs by name, whatever alters the
 * structure must show in the name. Values of the tone curve have a flag of their own and go into
 * the tone mapping passes without a new graph. Styles of pen strokes need the helper's stroke
 * graph before theirs is built.
 */
#include "qvr/styles/StyleProxy.h"

#include <algorithm>

#include "qvr/Fragments.h"

namespace krQVR {
namespace {

using Helper = QVR::Utilities::ScriptFragmentHelper;
using Graph = AutoPtr<FragmentGraph>;

// The position of a name is its StyleType value, so the order must follow that enumeration: "TECH"
// stands at index 4 and becomes StyleType(4).
const IString kStyleNames[] = {u"OFF",  u"FLATCOLOR",      u"TOONCOLOR",     u"SHADEDTEXTURES",
                               u"TECH", u"REALISTICEDGES", u"SCANNEDSTROKE", u"STROKEANDPENCIL"};

constexpr char16_t kToneMapper[] = u"VE_PhotographicToneMapping";
constexpr char16_t kBeautyPass[] = u"QVR_SFH_Beauty";
constexpr char16_t kSurfaceAgents[] =
    u"ConsolidationFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,ClipNormalDepthObjectIDAgent,"
    u"FacesOnlyAgent,TextureAgent,DrawAgent";
constexpr char16_t kLabelAgents[] =
    u"DrawFilterAgent,FilterLabelsAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent";

// Both hues are stored because the second can't be computed from the first by one rule: 206 goes
// with 26, which is 180 degrees on, but 320 with 120, which is 160 degrees on.
struct Pencil {
  float hueDegrees, complementDegrees;
  vec3<float> color;  // of 256
};
constexpr Pencil kPencils[] = {
    {10, 190, {249, 80, 41}},   {27, 207, {250, 132, 40}}, {54, 234, {252, 230, 21}},
    {83, 263, {169, 231, 71}},  {103, 283, {63, 156, 32}}, {175, 355, {63, 166, 156}},
    {206, 26, {48, 138, 211}},  {245, 65, {49, 36, 185}},  {267, 87, {77, 32, 135}},
    {320, 120, {178, 31, 129}}, {354, 154, {183, 26, 41}}, {358, 158, {246, 40, 45}}};

void setPencilInputs(AFragment* graph, AVirtualDevice* device) {
  constexpr int kHatchings = 8;
  // Both sets of inputs are filled from the same Graphite pictures.
  for (const char16_t* inputs : {u"Graphite", u"Grayscale"})
    SetTextureParameterRange(graph, device, inputs, u"Graphite", u"png", 1, kHatchings,
                             kPointClamp);
  SetTextureParameter(graph, device, kColorPencilRaster, u"ColorPencil_01.png", kPointClamp);
  setInput(graph, kTextureScale, vec2<float>{2, 2});
  setInput(graph, kComplement, 0.2f);
  for (int i = 1; const Pencil& pencil : kPencils) {
    setInput(graph, numbered(u"primaryHue", i).String(), pencil.hueDegrees);
    setInput(graph, numbered(u"complementHue", i).String(), pencil.complementDegrees);
    // Colour inputs have two digits, hues don't: the ninth pencil sets primaryHue9 and
    // pencilColor_09, the tenth primaryHue10 and pencilColor_10. The factor brings the components
    // below 1, as 250 / 256 = 0.977.
    setInput(graph, numbered(i < 10 ? u"pencilColor_0" : u"pencilColor_", i).String(),
             pencil.color * (1 / 256.0f));
    ++i;
  }
}

// None of these inputs is among the settings that the constructors add, so they are written here
// for every new instance of a graph.
void setFillInputs(AFragment* graph) {
  setInput(graph, kNormalWhiteLevel, 1.0f);
  setInput(graph, kCelLightColor, vec3<float>{1, 1, 1});
  setInput(graph, kCelDarkColor, vec3<float>{0, 0, 0});
  setInput(graph, kSteps, 6.0f);
  setInput(graph, kPosterSteps, 6.0f);
  setInput(graph, kPosterOffset, 0.0f);
  setInput(graph, kGamma, 1.0f);
  setInput(graph, kNColors, 3.0f);
  setInput(graph, kMultiply, 2.0f);
  setInput(graph, kNoCullTransparency, true);
  setInput(graph, kUseAnalyticPosterization, false);
}

// Which pass draws the scene depends on how buildGraph() went. The names are tried in order, and
// the first pass that occurs exactly once and has an input called after it wins, for example
// "QVR_SFH_Beauty_final". Null if none fits.
InParameter* findBeautyPassTarget(AFragment* graph) {
  for (UString* name : {Intern(kBeautyPass), Intern(u"QVR_SFH_Stroke"), kSSAOSceneScript}) {
    const ListOfRawFragments passes = fragmentsNamed(graph, name);
    if (passes.Count() != 1) continue;
    if (InParameter* input = passes[0]->Input(Intern((KString(name) + u"_final").String())))
      return input;
  }
  return nullptr;
}

// The picture is drawn into a target of its own, from which the tone mapper reads it.
Graph appendToneMapper(const Graph& picture, const char16_t* name) {
  // A null picture is passed on as null, so callers need not test the result of the step before.
  const AutoPtr<AFragment> toneMapper(CreateFragment(Intern(kToneMapper)));
  if (!picture || !toneMapper) return nullptr;
  AttachParameter(picture, nullptr, toneMapper, Intern(u"input"));
  Helper::SetFinalToNULL(picture);
  return Helper::FragmentToFragmentGraph(toneMapper, Intern(name));
}

// Radii of one class share a graph: 0.5 and 1 fall into the second, 1.5 and 3 into the last. Only
// 0 and 2 have a class to themselves.
const char16_t* dilationClass(float radius) {
  if (radius == 0) return u"dilateRadius==0";
  if (radius <= 1) return u"0<dilateRadius<=1";
  return radius == 2 ? u"dilateRadius==2" : u"dilateRadius!=2";
}

}  // namespace

StyleProxy::StyleProxy(ADrawContext* context, bool enabled) : SSAOProxy(context, enabled) {
  using krSupport::Parameter;
  const GroupRef group(new krSupport::ValueParameterGroup(u"NPR Properties", u"NPR", u""));
  addSettings(group, {{kUseMLAA, u"1.0"},
                      {kEdgeWidth, u"2.0"},
                      {kSilhouetteWidth, u"2.0"},
                      {kEdgeDilateRadius, u"1.0"},
                      {kSilhouetteDilateRadius, u"1.0"},
                      {kHaloWidth, u"5.0"},
                      {kBlurWidth, u"0.0"},
                      {kImageBlurWidth, u"0.0"},
                      {kInvScreen, u"0.001 0.001", Parameter::kDouble2},
                      {kEdgeCompMapColor, u"0 0 0 1", Parameter::kDouble4},
                      {kNormalEdgeMultiplier, u"4.0"},
                      {kNormalEdgeOffset, u"0.65"},
                      {kDepthEdgeMultiplier, u"3.0"},
                      {kDepthEdgeOffset, u"0.9"},
                      {kPostContrast, u"0.2"},
                      {kPostBrightness, u"0.0"},
                      {kPostPower, u"1.0"},
                      {kPosterizeTexture, u"Textures\\posterize.png", Parameter::kString}});
  // This group replaces the one that the base constructor has set, so the occlusion settings are
  // added once more; the inherited setters and getters look for them here.
  addSSAOParameters(group);
  ParameterProxy::setParameters(group);
}

int StyleProxy::getTileMargin(ScriptInterpreter* interpreter) {
  // The graph as a whole may tell a margin besides that of its occlusion pass. The larger one
  // covers both: 8 and 5 give 8.
  return std::max(SSAOProxy::getTileMargin(interpreter), marginOf(getFragment(), interpreter));
}

// The proxy is switched on or off at once, but the graph changes only with the next
// updateFragment().
void StyleProxy::setStyleType(StyleType style) {
  if (style == myStyleType) return;
  myStyleType = style;
  enable(style != kStyleOff);
  dirtyStyle();
}

StyleProxy::StyleType StyleProxy::setStyleName(const IString& name) {
  setStyleType(getStyleType(name));
  return myStyleType;
}

StyleProxy::StyleType StyleProxy::getStyleType(const IString& name) {
  const IString* const found = std::ranges::find(kStyleNames, name);
  return found == std::end(kStyleNames) ? kStyleOff : StyleType(found - kStyleNames);
}

const IString& StyleProxy::getStyleString(StyleType style) {
  return kStyleNames[style >= 0 && style < std::ssize(kStyleNames) ? style : kStyleOff];
}

void StyleProxy::setSwitch(bool& member, bool on) {
  if (on != member) dirtyStyle();
  member = on;
}

// The second flag is needed as well: updateFragment() uses up the first one even if the graph
// can't be made, and it is the second that leads to another try.
void StyleProxy::dirtyStyle() {
  setDirty(kDirtyStyle, true);
  setDirty(kDirtyParameters, true);
}

bool StyleProxy::updateFragment() {
  // Parameters count too, because the blur widths and the dilate radius are part of the graph's
  // name. Their flag is only read here, not cleared, as the values themselves have still to reach
  // the fragment.
  const bool mayDiffer = takeDirty(kDirtyStyle) || isDirty(kDirtyParameters);
  const bool isReady = !mayDiffer || updateStyleFragment();
  // Comes after the graph, so that a new instance gets its tone values in the same call.
  updateToneMapperIfNecessary();
  return isReady;
}

bool StyleProxy::updateStyleFragment() {
  UString* const name = graphName();
  // Comparing pointers relies on AssignUString() returning the same one for equal text. Most
  // changes of a value end here: an edge width of 3 instead of 2 leaves the name as it is.
  if (getFragment() && getFragment()->Name() == name) return true;
  // The strokes are loaded also for a graph that another proxy has built.
  if (hasScannedStroke() && !myHelper.loadSausageStyleGraph(getDrawContext())) return false;
  if (!ObjModel::Factory().Contains(name)) {
    const Graph graph = buildGraph();
    if (!graph) return false;
    registerGraph(*graph, name);
  }
  // The fragment must be set first, since initFragmentParameters() works on getFragment(). The new
  // instance knows none of this proxy's values, so both flags are raised to have them written
  // again.
  setFragment(CreateFragment(name));
  initFragmentParameters();
  setDirty(kDirtyParameters, true);
  setDirty(kDirtyToneMapping, true);
  return true;
}

float StyleProxy::dilateRadius() const {
  return myStyleType == kStyleOff ? 0 : getValue<float>(kEdgeDilateRadius);
}

// The name tells all that the structure of the graph depends on.
UString* StyleProxy::graphName() const {
  // For example, TECH with a dilate radius of 1, no blur, no MLAA and tone mapping gives
  // "NPR_TECH_nonMlaa_nonSsao_noPencilBlur_noPastelBlur_0<dilateRadius<=1_withTonemapping". A new
  // setting that changes what buildGraph() does must be added here, or a proxy would be handed a
  // graph that was built for other settings.
  IString name = IString(u"NPR_") + getStyleString(myStyleType) + u"_";
  name += myMLAAEnabled ? u"mlaa_" : u"nonMlaa_";
  name += hasOcclusion() ? u"ssao_" : u"nonSsao_";
  name += getImageBlurWidth() != 0 ? u"pencilBlur_" : u"noPencilBlur_";
  name += getBlurWidth() != 0 ? u"pastelBlur_" : u"noPastelBlur_";
  name += dilationClass(dilateRadius());
  if (myToneEnabled) name += u"_withTonemapping";
  return AssignUString(name);
}

// Describes the wanted graph to the library's helper. Toon and tech get the same fill here; it is
// the name that keeps their graphs apart.
QVR::Utilities::GraphBuildState StyleProxy::buildState() {
  QVR::Utilities::GraphBuildState state;
  state.mVisualEffects.mSSAO = hasOcclusion();
  state.mImage.mPencilBlur = getImageBlurWidth();
  state.mImage.mPencil = myStyleType == kStyleStrokeAndPencil;
  state.mFill.mPastelBlur = getBlurWidth();
  if (hasScannedStroke()) {
    state.mVisualEffects.mMode = 0;
    // updateStyleFragment() has loaded the strokes before, so this only returns the graph that the
    // helper holds.
    state.mEdges.mStrokeGraph = myHelper.loadSausageStyleGraph(getDrawContext());
  } else {
    state.mEdges.mDilate = state.mEdges.mSilhouetteDilate = dilateRadius();
    state.mEdges.mMLAA = myMLAAEnabled;
  }
  if (myStyleType == kStyleToonColor || myStyleType == kStyleTech) {
    state.mFill.mToon = true;
    state.mImage.mMode = 1;
  }
  return state;
}

// There are two ways to the picture: with occlusion it comes from createSSAOGraph(), else from
// background and beauty passes. In both the tone mapper is appended before the lines, so the tone
// curve acts on the picture and not on the lines.
Graph StyleProxy::buildGraph() {
  const QVR::Utilities::GraphBuildState state = buildState();
  if (hasOcclusion()) {
    Graph picture = createSSAOGraph(true);
    if (myToneEnabled) picture = appendToneMapper(picture, u"LumivistSSAO_Tonemapping");
    return Helper::MakeImageLineAndMergeGraph(state, picture);
  }
  Graph picture = Helper::CreateBackgroundGraph(state);
  if (state.mFill.mBeauty) picture = Helper::AppendBeautyGraph(state, picture);
  // Wrapped under this name so that findBeautyPassTarget() can find the pass later.
  picture = Helper::FragmentToFragmentGraph(picture, Intern(kBeautyPass));
  // On this path the state has mSSAO off, because hasOcclusion() was false.
  picture = Helper::AppendSSAOGraph(state, picture);
  if (myToneEnabled) picture = appendToneMapper(picture, u"BeautySSAO_Tonemapping");
  return Helper::AppendNPRGraph(state, picture);
}

void StyleProxy::initFragmentParameters() {
  AFragment* const graph = getFragment();
  setFillInputs(graph);
  setPencilInputs(graph, getDevice());
  const auto surfaces = fragmentsNamed(graph, Intern(u"NPR_NormalDepthIDPassFragment_Imp"));
  // Surfaces and labels get agent lists of their own. Graphs that don't have exactly one such pass
  // are left as they are.
  if (surfaces.Count() == 1) {
    setInput(surfaces[0], kEnableTextNPR, false);
    setInput(surfaces[0], u"labelAgents", kLabelAgents);
    giveRenderer(*surfaces[0], u"NormalDepthIDRenderer", kSurfaceAgents);
  }
  myHelper.initFragmentParameters(myStyleType, graph);
  // Looked up anew for each instance, because the input found before belongs to the previous
  // fragment.
  myBeautyPassTarget = findBeautyPassTarget(graph);
}

void StyleProxy::prepareScannedStrokeStyle(IWorld* world, ATarget* target, ATarget* depthStencil,
                                           IRenderCamera* camera) {
  if (hasScannedStroke()) myHelper.prepareScannedStrokeStyle(world, target, depthStencil, camera);
}

void StyleProxy::clearScannedStrokeStyleData(IWorld* world) {
  if (hasScannedStroke()) myHelper.clearScannedStrokeStyleData(world);
}

void StyleProxy::setPhotographicToneMappingParams(
    bool active, float shutter, float fNumber, float filmIso, float burnHighlights,
    float gammaFactor, float crushBlacks, float saturation, bool useWhitePointColor,
    float whitePointKelvin, const float* whitePointColor, float vignetting, float gamma) {
  // This may change the name of the graph and thereby its structure; the values below only need
  // the flag for tone mapping.
  setIsToneEnabled(active);
  const vec3<double> glow = LightUtil::ConvertKelvinToRGB(whitePointKelvin, 1);
  // Starts from the old value because the loop replaces three of the four components. The pointer
  // whitePointColor is read only if useWhitePointColor is set, so it may be null otherwise.
  vec4<float> white = myToneMappingParams.whitePoint;
  for (int i = 0; i < 3; ++i) white[i] = useWhitePointColor ? whitePointColor[i] : float(glow[i]);
  // The whole set is replaced, hence physicalScale is carried over: it comes by setPhysicalScale()
  // and not with these arguments.
  myToneMappingParams = {.active = active,
                         .shutter = shutter,
                         .fNumber = fNumber,
                         .filmIso = filmIso,
                         .burnHighlights = burnHighlights,
                         .gammaFactor = gammaFactor,
                         .crushBlacks = crushBlacks,
                         .saturation = saturation,
                         .whitePoint = white,
                         .vignetting = vignetting,
                         .gamma = gamma,
                         .physicalScale = myToneMappingParams.physicalScale};
  setDirty(kDirtyToneMapping, true);
}

void StyleProxy::setPhysicalScale(float scale) {
  myToneMappingParams.physicalScale = scale;
  setDirty(kDirtyToneMapping, true);
}

void StyleProxy::updateToneMapperIfNecessary() {
  // The order of the tests matters: while tone mapping is off the flag isn't taken, so values set
  // meanwhile are applied once it is on.
  if (!myToneEnabled || !takeDirty(kDirtyToneMapping)) return;
  for (AFragment* toneMapper : fragmentsNamed(getFragment(), Intern(kToneMapper)))
    applyToneMappingParams(toneMapper);
}

}  // namespace krQVR
