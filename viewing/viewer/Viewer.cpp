// How a viewer comes into being and ends.
#include "viewing/viewer/Viewer.h"

#include <cstdio>

#include "drawbridge/mirror/Refresh.h"
#include "krOS/Environment.h"
#include "qvr/Globals.h"
#include "support/application/PerformanceMonitor.h"
#include "support/application/TimeManager.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/OrbitorOperations.h"
#include "viewing/camera/QVRCamera.h"
#include "viewing/display/GraphicsLock.h"
#include "viewing/link/OneClickHandler.h"
#include "viewing/snapshot/QVRSnapper.h"
#include "viewing/viewer/GraphicsSystem.h"
#include "viewing/viewer/VFxOverlay.h"
#include "viewing/viewer/ViewerThread.h"
#include "viewing/window/KREventTranslator.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing {

using krDrawBridge::Refresh;
using krQVR::BrixtelProxy;
using namespace QVR::Brixtel;

namespace {

bool isSwitchedOn(const char16_t* variable) {
  bool on;
  krOS::GetEnv(variable, on, false);
  return on;
}

// The contexts of the viewports and of the snapshots are both made here, so shaders on either get
// the same global parameters.
ADrawContext* newDrawContext(AVirtualDevice* device) {
  auto* context = new ADrawContext(device);
  krQVR::AttachSystemShaderParameters(context, krQVR::Globals::instance().getGlobalParameters());
  return context;
}

// What the host still holds, such as a shadow, may keep the context for longer.
void releaseDrawContext(AutoPtr<ADrawContext>& context) {
  // Empty for a viewer that never got its device. Otherwise the context is stripped of its device
  // and attachments first, as dropping our reference alone may not destroy it.
  if (!context) return;
  context->ActiveItem(nullptr);
  context->ActiveGeometry(nullptr);
  context->VirtualDevice(nullptr);
  context->ClearAttachments();
  context = nullptr;
}

// The fragment type decides how the tracer works: progressive for viewports, single shot for
// snapshots.
template <class Fragment>
kr::Reference<BrixtelProxy> newTracer(ADrawContext* context) {
  RenderDevice* device = BrixtelToolkit::Device();
  return new BrixtelProxy(device, new Fragment(device), context);
}

}  // namespace

// The camera, the first renderer and the snapper exist before any window or device, so there is
// one active viewport from the start. What needs a device waits for buildOnDevice.
Viewer::Viewer() : Display(true), m_camera(new QVRCamera) {
  const GraphicsLock lock;
  m_camera->setOrthographic(false);
  m_renderers.emplace_back(new NativeRenderer(m_camera));
  m_snapper = new QVRSnapper(this);
  if (isSwitchedOn(u"LUMIVIST_VECTRIX_DISABLE"))
    std::fputs("Warning: Vectrix UI disabled\n", stderr);
  else
    m_overlay = std::make_unique<VFxOverlay>();
  setDrawElements(kAllElements);
  std::printf("QVR %s\n", Toolkit::GetVersion());
  ObjModel::ErrorLogEnabled(false);
  ObjModel::ErrorDialogEnabled(false);
}

Viewer::~Viewer() {
  OneClickHandler::forgetViewer(this);
  // Comes before the wait, because it tells the loop to stop; waiting first could last forever.
  Viewer::cleanup();
  Viewer::waitAsynchronous();
}

bool Viewer::initialize(krInput::EventDispatcher* dispatcher) {
  const GraphicsLock lock;
  if (m_cleanedUp || !Display::initialize(dispatcher)) return false;
  // A repeated call gets no further than Display; the translator marks the rest as done.
  if (m_translator) return true;

  GraphicsSystem::addViewer(*this);
  m_globals.emplace();
  m_lodStrategy = new krDrawBridge::GlobalLODStrategy;
  m_messages = std::make_unique<krInput::MessageEvent>(getEventQueue());
  m_translator = std::make_unique<KREventTranslator>(getEventQueue());
  m_translator->setParentWindow(m_parentWindow);
  m_translator->setStealFocus(true);
  m_window = m_translator->getWindow();
  // A window inside a parent is laid out as it is; one of our own starts at 800 by 600.
  if (hasParentWindow())
    layOutViewports();
  else
    setPositionAndSize(240, 220, 800, 600);
  return true;
}

// Navigation

void Viewer::setOrbitor(OrbitorInterface* adapter) {
  const GraphicsLock lock;
  // An adapter serves one viewer at a time, so its present one lets go first. That also holds when
  // it is this viewer: the adapter is detached and then attached afresh.
  if (adapter && adapter->getViewer()) adapter->getViewer()->setOrbitor(nullptr);
  if (m_translator) m_translator->setOrbitorInterface(nullptr);
  // The member is emptied before the setters run, so nothing they call back finds a half-detached
  // adapter here.
  if (OrbitorInterface* former = std::exchange(m_orbitor, nullptr)) {
    former->setDevice(nullptr);
    former->setCamera(nullptr);
    former->setSnapper(nullptr);
    former->setViewer(nullptr);
  }
  // With null, or after cleanup, the work ends with the detaching above.
  if (!adapter || m_cleanedUp) return;

  m_orbitor = adapter;
  int width = 0, height = 0;
  getWindowSize(width, height);
  adapter->setViewer(this);
  // Still null before the viewer is realized; buildOnDevice hands the device over later.
  adapter->setDevice(m_device);
  adapter->setCamera(m_camera.get());
  adapter->setSnapper(m_snapper.get());
  adapter->setViewportSize(width, height);
  adapter->initialize(this);
  if (m_translator && adapter->isSpaceMouseEnabled()) m_translator->setOrbitorInterface(adapter);
}

void Viewer::configureMultiDisplay(int columns, int rows, int column, int row) {
  if (!m_orbitor || std::min(columns, rows) < 1) return;
  m_orbitor->getCameraOperations()->GetApplicationParameters().DisplayWall = {columns, rows, column,
                                                                              row};
}

// Realizing

void Viewer::realize() {
  const GraphicsLock lock;
  // The flag is set only if there is a translator, so a call made before `initialize` doesn't use
  // up the one attempt. A failed attempt does, and isn't repeated.
  if (!m_translator || std::exchange(m_windowOpened, true)) return;
  m_translator->runMessageLoop(true);
  try {
    if (m_window->isRealized()) buildOnDevice();
  } catch (...) {
    m_translator->ready();  // or its thread would never end
    throw;
  }
  krSupport::PerformanceMonitor::instance().setRefreshRate(getRefreshRate());
  m_lastFrameTime = krSupport::TimeManager::instance().getCurrentTime();
  m_translator->ready();
}

// Builds from the device upward: contexts, proxies and shadows, then the renderers that use them,
// then the bridge. If there is no device it returns early and m_realized stays false.
void Viewer::buildOnDevice() {
  m_device = realizeDevice();
  if (!m_device) {
    std::fputs("ERROR: Unable to realize the device\n", stderr);
    return;
  }
  m_device->Restored().Add(deviceRestoredCallback, this);
  if (m_overlay) m_overlay->initializePlayer(m_device);
  m_context = newDrawContext(m_device);
  m_styleProxy = new krQVR::StyleProxy(m_context, false);
  m_ssaoProxy = new krQVR::SSAOProxy(m_context, false);
  m_shadows = new krDrawBridge::ShadowManager(m_context);
  m_shadows->setLODStrategy(m_lodStrategy);
  m_geometryCache = new krDrawBridge::GeometryCache(*m_device);
  // Read before takeBridge, which derives the bridge's update mode from it.
  m_rtSynchronous = isSwitchedOn(u"LUMIVIST_BXT_SYNCHRONOUS");

  // Upward from 0, as the later viewports copy the state of the first one's tracer.
  for (int i = 0; i < numActiveViewports(); ++i) setUpViewport(i);
  setUpSnapper();
  takeBridge();
  applyToneMapping();
  if (m_orbitor) m_orbitor->setDevice(m_device);
  layOutViewports();
  // Set last, so that other threads which see it true find everything above in place.
  m_realized = true;
}

// Viewports and snapper share the strategy and the style and ambient occlusion proxies, but each
// renderer has its own tracer.
void Viewer::setUpRenderer(NativeRenderer& renderer, ADrawContext* context,
                           kr::Reference<BrixtelProxy> tracer) {
  renderer.setLODStrategy(m_lodStrategy);
  renderer.setStyleProxy(m_styleProxy);
  renderer.setSSAOProxy(m_ssaoProxy);
  renderer.setBrixtelProxy(tracer);
  renderer.initialize(context);
}

// The first viewport draws the shadow maps for all.
void Viewer::setUpViewport(int viewport) {
  const auto tracer = newTracer<BrixtelProgressiveFragment>(m_context);
  if (viewport == 0)
    m_renderers[0]->setShadowManager(m_shadows);
  else
    tracer->copyState(getBrixtelProxy(0));
  setUpRenderer(*m_renderers[viewport], m_context, tracer);
}

// Snapshots have a context and a tracer of their own, while the shadow manager is that of the
// first viewport. The viewports must be set up before, since the snapper is given renderer 0.
void Viewer::setUpSnapper() {
  m_snapshotContext = newDrawContext(m_device);
  m_snapshotTracer = newTracer<BrixtelSingleShotFragment>(m_snapshotContext);
  m_snapshotTracer->setRTSyncTimeout(-1);  // a tile takes as long as it needs
  m_snapshotTracer->setRTUseDoubleBuffering(false);
  m_snapshotTracer->setRTProgressive(true);
  m_snapper->setViewportRenderer(m_renderers[0]);
  m_snapper->getRenderer()->setShadowManager(m_shadows);
  setUpRenderer(*m_snapper->getRenderer(), m_snapshotContext, m_snapshotTracer);
}

// The bridge

// The viewer that had it before is left with empty worlds.
void Viewer::takeBridge() {
  GraphicsSystem::setBridgeViewer(this);
  Refresh& bridge = Refresh::instance();
  bridge.setVirtualDevice(m_device, m_context);
  bridge.setRTEnabled(getEnableRT());
  // On if either holds: the environment switch forces it even while ray tracing is off.
  bridge.setRTUpdateMode(m_rtSynchronous || getEnableRT());
  bridge.setShadowManager(m_shadows);

  const kr::Reference<krDrawBridge::WorldManager> worlds = &bridge.getWorldManager();
  worlds->getGeometryConverter()->setGeometryCache(m_geometryCache);
  m_shadows->setWorldManager(worlds);
  m_snapper->getRenderer()->setWorldManager(worlds);
  for (int i = 0; i < numActiveViewports(); ++i) {
    m_renderers[i]->setWorldManager(worlds);
    // Viewport i shows world i, so the order of m_renderers decides which nodes appear where.
    m_renderers[i]->setWorldIndex(i);
  }
  // Comes after every renderer has its world, so that the roots have somewhere to go.
  showRoots();
}

// Never takes the bridge from another viewer, unlike buildOnDevice, which calls takeBridge
// regardless. takeBridge uses the shadows and the cache, so the viewer must be realized.
bool Viewer::claimBridge() {
  if (!GraphicsSystem::bridgeViewer()) takeBridge();
  return GraphicsSystem::bridgeViewer() == this;
}

bool Viewer::drivesBridge() const {
  const GraphicsLock lock;
  const Viewer* driver = GraphicsSystem::bridgeViewer();
  // While nobody holds the bridge, a viewer counts as its driver only if it is the sole one.
  return driver ? driver == this : !GraphicsSystem::hasOtherViewer(*this);
}

void Viewer::releaseBridge() {
  if (m_shadows) m_shadows->setWorldManager(nullptr);
  // The shadows let go in any case, but the bridge's device may by now be another viewer's and
  // must then stay.
  if (GraphicsSystem::bridgeViewer() != this) return;
  GraphicsSystem::setBridgeViewer(nullptr);
  Refresh::instance().releaseDevice();
}

// The end

void Viewer::cleanup() {
  // Before the lock is taken: a loop that needs the lock to finish its frame could never stop
  // while we held it.
  stopLoop();
  const GraphicsLock lock;
  // Lets one caller through. From here on `initialize` fails and setOrbitor only detaches.
  if (m_cleanedUp.exchange(true)) return;
  if (m_translator) m_translator->requestStop();
  // Opens the frame that releaseDevice ends, so the resources in between are let go within it.
  if (m_device) m_device->BeginFrame();  // this need not be the thread that drew
  m_overlay.reset();
  // While the camera, the snapper and the device still exist, as the adapter holds pointers to
  // them.
  Viewer::setOrbitor(nullptr);
  Display::cleanup();
  releaseBridge();
  releaseRenderers();
  releaseDevice();
  closeWindow();
  GraphicsSystem::removeViewer(*this);
}

void Viewer::mandatoryCleanup() {
  const GraphicsLock lock;
  GraphicsSystem::cleanUpAllViewers();
}

void Viewer::releaseRenderers() {
  // From the back, so the first viewport, which draws the shadow maps, goes last. Afterwards there
  // are no active viewports.
  for (; !m_renderers.empty(); m_renderers.pop_back()) m_renderers.back()->cleanup();
  // A host may still hold the snapper from getSnapper, so dropping our reference needn't end it.
  m_snapper->detach();
  m_snapper.reset();
  m_snapshotTracer.reset();
  m_styleProxy.reset();
  m_ssaoProxy.reset();
  m_shadows.reset();
  m_geometryCache.reset();
  m_lodStrategy = nullptr;
  m_globals.reset();
}

// Targets and contexts go first, as they belong to the device. A viewer that was never realized
// has nothing to do here.
void Viewer::releaseDevice() {
  if (!m_device) return;
  releaseTargets(false);
  releaseDrawContext(m_context);
  releaseDrawContext(m_snapshotContext);
  m_device->EndFrame();
  Sys::RemoveVirtualDevice(m_device);
  m_device = nullptr;
}

// Last, as the device draws into it.
void Viewer::closeWindow() {
  m_messages.reset();
  // Only borrowed from the translator, which is destroyed below.
  m_window = nullptr;
  if (!m_translator) return;
  // The translator's thread waits for this; without it the join would hang for a viewer that was
  // never realized.
  m_translator->ready();
  m_translator->join();
  m_translator.reset();
}

}  // namespace krViewing
