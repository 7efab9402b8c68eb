#include "viewing/render/NativeRenderer.h"

#include <cmath>
#include <cstdio>

#include "drawbridge/nodes/LeafNodes.h"
#include "krWindow/Window.h"
#include "qvr/Textures.h"
#include "qvr/WorldWalk.h"
#include "viewing/camera/QVRCamera.h"
#include "viewing/camera/QVRViewState.h"
#include "viewing/render/AgentLists.h"
#include "viewing/render/Names.h"

namespace krViewing {
namespace {

using krQVR::CreateFragment;
using krQVR::setInput;

kr::Reference<ViewState> viewOf(kr::Reference<Camera> camera) {
  const kr::Reference<ViewState> view = new QVRViewState;
  view->setCamera(std::move(camera));
  return view;
}

// It will stand at z = 1; what lies in that plane, or just in front, is to be seen too.
kr::Reference<Camera> flatCamera() {
  const kr::Reference<Camera> camera = new QVRCamera;
  camera->setOrthographic(true);
  camera->setNearFarClip(-1, 10000);
  return camera;
}

// Wide lines and points reach into tiles that their middles miss. Anti-aliasing moves them by half
// a pixel.
int marginForMarks(IWorld* world) {
  float widest = 1;
  krQVR::forEachNode(world, [&](ARenderNode& node) {
    const LineStroke* const stroke = node.Style() ? node.Style()->Stroke() : nullptr;
    if (stroke) widest = std::max(widest, std::min(stroke->LineWeight(), 255.0f));
    if (const auto* const point = queryAs<krDrawBridge::PointNode>(&node))
      widest = std::max(widest, std::min(2 * float(point->Model().mRadius), 255.0f));
  });
  return widest > 1 ? int(std::ceil((widest + 1) / 2)) : 0;
}

}  // namespace

NativeRenderer::NativeRenderer(kr::Reference<Camera> camera)
    : m_combinedWorlds(new krQVR::MultiWorld),
      m_viewState(viewOf(camera ? camera : kr::Reference<Camera>(new QVRCamera))),
      m_uiViewState(viewOf(flatCamera())),
      m_backplateViewState(viewOf(flatCamera())) {}

NativeRenderer::~NativeRenderer() { NativeRenderer::cleanup(); }

bool NativeRenderer::initialize(ADrawContext* context) {
  if (m_initialized) return true;
  if (!context || !context->VirtualDevice() || !m_viewState) return false;
  m_context = context;
  mDevice = context->VirtualDevice();

  const int width = mDevice->Parameters().mWidth, height = mDevice->Parameters().mHeight;
  setUiWindow(0, 0, width, height);
  setBackplateWindow(0, 0, width, height);
  for (const auto& view : {m_viewState, m_uiViewState, m_backplateViewState})
    view->setViewport(0, 0, width, height);

  initializeScripts();
  initializeAntiAliasing();
  initializeLevelPass();
  return m_initialized = true;
}

void NativeRenderer::initializeScripts() {
  m_interpreter = std::make_unique<krDrawBridge::ScriptsInterpreter>(m_context);
  m_fragments = {.clear = CreateFragment(kClearScript),
                 .scene = CreateFragment(kSceneScript),
                 .overlay = CreateFragment(kOverlayScript),
                 .selection = CreateFragment(kSelectionScript),
                 .fade = CreateFragment(kFadeScript),
                 .bloom = CreateFragment(kBloomScript),
                 .toneMap = CreateFragment(kPhotoToneOpScript),
                 .cutOut = CreateFragment(kPhotoToneOpScript),
                 .effect = CreateFragment(kSceneScript)};
  mInterpreter = m_interpreter.get();
  Effect(m_fragments.effect);

  const AutoPtr<InParameter> computeMissing(
      new InParameter(nullptr, kComputeMissingChannel, AParameter::kBool, 0));
  computeMissing->AsBool(false);
  const auto drawsWorlds = [&](AFragment* fragment, const KString& agents) {
    krQVR::AddRenderParameter(fragment, computeMissing);
    setInput(fragment, kDrawAgents, agents);
    setInput(fragment, kMultiThreaded, true);
  };
  drawsWorlds(m_fragments.scene, kSceneAgentList);
  drawsWorlds(m_fragments.overlay, kOverlayAgentList);
  drawsWorlds(m_fragments.selection, kSelectionAgentList);
  setInput(m_fragments.overlay, kViewport, vec4<float>{0, 0, 1, 1});  // over all viewports
  setInput(m_fragments.cutOut, kActive, false);
  updateToneMappingParams();
}

void NativeRenderer::initializeLevelPass() {
  m_levelPass.Agents(ListOfAgents(kLevelAgentList));
  m_levelPass.MultiThreaded(true);
  m_tracedLevelPass.Agents(ListOfAgents(kTracedLevelAgentList));
  m_levelPassState = TraversalState::NewTraversalState();
}

void NativeRenderer::cleanup() {
  m_lodStrategy = nullptr;
  mInterpreter = nullptr;
  m_interpreter.reset();
  m_fragments = {};
  Effect(nullptr);
  m_levelPass = m_tracedLevelPass = {};
  m_passRenderer = nullptr;
  m_passIterator = nullptr;
  m_accumulator = nullptr;
  m_sceneOverride = m_uiOverride = m_backplateOverride = nullptr;
  m_adjustCamera = nullptr;
  m_style = nullptr;
  m_occlusion = nullptr;
  m_rayTracer = nullptr;
  m_shadows = nullptr;
  m_viewState = m_uiViewState = m_backplateViewState = nullptr;
  m_worlds = nullptr;
  m_saveViewport = nullptr;
  setTargets(nullptr, nullptr, nullptr);
  m_context = nullptr;
  mDevice = nullptr;
}

void NativeRenderer::triggerRedraw() {
  if (void* const window = getDevice() ? getDevice()->WindowHandle() : nullptr)
    static_cast<krWindow::Window*>(window)->redraw();
}

void NativeRenderer::setWorldIndex(int index) {
  if (m_worlds) m_worlds->createWorlds(index);
  m_worldIndex = index;
}

bool NativeRenderer::setDrawElements(int elements) {
  return std::exchange(m_drawElements, elements) != elements;
}

void NativeRenderer::copyViewSettings(const NativeRenderer& other) {
  m_wireframe = other.m_wireframe;
  m_selectionWireframe = other.m_selectionWireframe;
  m_drawsSelection = other.m_drawsSelection;
  m_cameraAdjusted = other.m_cameraAdjusted;
  m_manualStereo = other.m_manualStereo;
  *m_viewState = *other.m_viewState;
}

kr::Reference<Camera> NativeRenderer::getCamera() const {
  return m_viewState ? m_viewState->getCamera() : nullptr;
}

ARenderCamera* NativeRenderer::getNativeCamera() const {
  return m_viewState ? m_viewState->getNativeCamera() : nullptr;
}

ARenderCamera* NativeRenderer::getUiCamera() const {
  return m_uiViewState ? m_uiViewState->getNativeCamera() : nullptr;
}

ARenderCamera* NativeRenderer::getBackplateCamera() const {
  return m_backplateViewState ? m_backplateViewState->getNativeCamera() : nullptr;
}

void NativeRenderer::setViewport(int x, int y, int width, int height) {
  if (m_viewState) m_viewState->setViewport(x, y, width, height);
}

void NativeRenderer::getViewport(int& x, int& y, int& width, int& height) const {
  if (m_viewState) m_viewState->getViewport(x, y, width, height);
}

void NativeRenderer::setUiWindow(double x, double y, double width, double height) {
  if (m_uiViewState) m_uiViewState->getCamera()->setOrthoWindow(x, y, width, height);
}

void NativeRenderer::setBackplateWindow(double x, double y, double width, double height) {
  if (m_backplateViewState) m_backplateViewState->getCamera()->setOrthoWindow(x, y, width, height);
}

void NativeRenderer::setOverriddenUiCamera(ARenderCamera* camera, const vec4<float>& region) {
  m_uiOverride = camera;
  setInput(m_fragments.overlay, kViewport, region);
}

void NativeRenderer::setTargets(ATarget* color, ATarget* depthStencil, ATarget* lateDepthStencil) {
  m_colorBuffer = color;
  m_depthStencil = depthStencil;
  m_lateDepthStencil = lateDepthStencil;
}

void NativeRenderer::setViewportRegion(double x, double y, double width, double height) {
  m_region = {x, y, width, height};
}

void NativeRenderer::getViewportRegion(double& x, double& y, double& width, double& height) const {
  std::tie(x, y, width, height) = std::tuple_cat(m_region);
}

// Drawing styles change the colour of a page, all but white.
void NativeRenderer::setClearColor(const double rgba[4], bool isCutOut) {
  for (int i = 0; i < 4; ++i) m_clearColor[i] = float(rgba[i]);
  m_isCutOut = isCutOut;
  if (isCutOut && (isStyled() || m_clearColor == vec4<float>{})) m_clearColor = {1, 1, 1, 0};
  if (krQVR::isLinearizingInput()) m_clearColor = SRGBToLinear(m_clearColor);
  if (m_rayTracer) m_rayTracer->setClearColor(m_clearColor);
}

void NativeRenderer::getClearColor(double rgba[4]) const {
  for (int i = 0; i < 4; ++i) rgba[i] = m_clearColor[i];
}

krQVR::ParameterProxy* NativeRenderer::mainProxy() const {
  if (isRayTraced()) return m_rayTracer.get();
  if (isStyled()) return m_style.get();
  return isOccluded() ? m_occlusion.get() : nullptr;
}

AFragment* NativeRenderer::getMainFragment() const {
  const krQVR::ParameterProxy* const proxy = mainProxy();
  return proxy ? proxy->getFragment() : m_fragments.scene.Get();
}

// The proxy is brought up to date first: a snapshot may ask before a frame has built its graph.
int NativeRenderer::getTileMargin() const {
  krQVR::ParameterProxy* const proxy = mainProxy();
  const bool canAnswer = proxy && (isRayTraced() || proxy->update());
  int margin = canAnswer ? proxy->getTileMargin(m_interpreter.get()) : 0;
  for (int type = 0; type < krDrawBridge::kUnplacedRayTracedWorld; ++type)
    margin = std::max(margin, marginForMarks(world(WorldType(type))));
  return m_useBloom ? std::max(margin, m_bloomMargin) : margin;
}

bool NativeRenderer::copyRenderedBuffer(unsigned char* destination, HdrFormat format,
                                        const vec2<int>& origin, const vec2<int>& size,
                                        EColorWriteEnable channels) const {
  if (!m_colorBuffer) return false;
  if (format == kSharedExponent)
    return krQVR::CopyRasterHDR(m_colorBuffer, destination, origin, origin + size);
  return krQVR::CopyRaster(m_colorBuffer, destination, origin, origin + size, channels,
                           format == kFloatChannels);
}

bool NativeRenderer::enableSynchronizedSwap(bool on) {
  if (on == m_synchronizedSwap) return true;
  if (!getDevice()) return false;
  if (!getDevice()->SynchronizedSwap(on)) {
    std::fprintf(stderr, "enableSynchronizedSwap(%s) failed\n", on ? "on" : "off");
    std::fflush(stderr);
    return false;
  }
  m_synchronizedSwap = on;
  return true;
}

}  // namespace krViewing
