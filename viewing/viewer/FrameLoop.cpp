// How a viewer turns time into frames. A step sleeps first, if nothing can change the picture, and
// then always dispatches and draws: whatever wakes the loop gets a frame.
#include <algorithm>
#include <cstdio>

#include "drawbridge/mirror/Refresh.h"
#include "krWindow/Window.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/PerformanceMonitor.h"
#include "support/application/ScriptLock.h"
#include "support/application/TimeManager.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/agents/LodAgent.h"
#include "viewing/display/GraphicsLock.h"
#include "viewing/link/OneClickHandler.h"
#include "viewing/viewer/GraphicsSystem.h"
#include "viewing/viewer/VFxOverlay.h"
#include "viewing/viewer/Viewer.h"
#include "viewing/viewer/ViewerThread.h"
#include "viewing/window/KREventTranslator.h"

namespace krViewing {

using krSupport::PerformanceMonitor;
using QVR::Brixtel::BrixtelToolkit;

namespace {

constexpr double kWithoutLimit = 0;  // as the event queue takes it
constexpr double kSecondsToIdleCheck = 1;
constexpr int kNoClusterConnection = 4;  // a state of the ray tracer's device

double now() { return krSupport::TimeManager::instance().getCurrentTime(); }

bool isAutomatic(int qualityMode) {
  return qualityMode == PerformanceMonitor::kAutomaticQuality ||
         qualityMode == PerformanceMonitor::kFullQuality;
}

template <class Function>
struct OnLeaving {
  ~OnLeaving() { function(); }
  Function function;
};

}  // namespace

// Start and end

bool Viewer::run() {
  const std::unique_lock running(m_loopMutex, std::try_to_lock);
  if (!running) return false;
  m_loopThread = std::this_thread::get_id();
  const OnLeaving release{[&] {
    const GraphicsLock lock;
    if (m_device) m_device->ReleaseThread();  // no other thread could take it afterwards
    m_loopThread = std::thread::id();
  }};

  if (!start()) return false;
  while (!stopRequested()) {
    const GraphicsLock lock;
    step();
  }
  finish();
  return true;
}

bool Viewer::start() {
  realize();
  const bool realized = m_realized && !m_cleanedUp;
  if (m_hostAwaitsStart.exchange(false)) m_startBarrier.wait();
  return realized;
}

void Viewer::finish() {
  const GraphicsLock lock;
  if (krSupport::ApplicationSettings::instance().getReleaseAllMemory())
    cleanup();
  else if (drivesBridge())
    setScene(nullptr);
}

bool Viewer::runAsynchronous() {
  if (m_cleanedUp || m_loopThread != std::thread::id()) return false;
  waitAsynchronous();
  const GraphicsLock::Pause pause;
  m_drawThread = std::make_unique<ViewerThread>(*this);
  m_hostAwaitsStart = true;
  m_drawThread->start();
  m_startBarrier.wait();
  return m_realized;
}

bool Viewer::waitAsynchronous() {
  if (m_loopThread == std::this_thread::get_id() || !m_drawThread) return true;
  const GraphicsLock::Pause pause;
  m_drawThread->join();
  return m_drawThread->getResult();
}

// On its own thread the loop ends as soon as the caller returns to it.
void Viewer::stopLoop() {
  if (m_loopThread == std::this_thread::get_id()) return;
  setExitRequest(true);
  const GraphicsLock::Pause pause;
  const std::lock_guard ended(m_loopMutex);
}

// A step

bool Viewer::step() {
  OneClickHandler::dispatch();
  const GraphicsLock lock;
  if (!m_realized || stopRequested()) return false;
  if (Display::step()) {
    renderFrame(getLastDispatchTime());
    if (drivesBridge()) krDrawBridge::Refresh::instance().updateStatistics();
  }
  return !stopRequested();
}

bool Viewer::update() {
  PerformanceMonitor& monitor = PerformanceMonitor::instance();
  const double frameSeconds = now() - m_lastFrameTime;
  if (frameSeconds > 0 && (!getIdleState() || monitor.getForceAlwaysDraw()))
    monitor.addSample(frameSeconds);

  krWindow::runTimer();  // here for hosts that step by themselves, too; no part of a frame's time
  if (stopRequested()) return false;
  checkIdleStatus(ifReallyIdleThenSleep());
  if (stopRequested()) return false;
  m_lastFrameTime = now();

  if (!getEventDispatcher()) {  // events that nobody takes would keep the loop awake
    krInput::EventList unheard;
    getEventQueue().swap(unheard);
  }
  if (!Display::update()) return false;
  m_renderers[0]->getWorldManager()->mergeNewGeometry();
  return true;
}

void Viewer::processEvents(krInput::EventList& events) {
  if (m_overlay && getVectrixUIShow()) m_overlay->filterEvents(events);
}

// Another viewer may have drawn meanwhile, or have ended and left the bridge to this one. What came
// to rest is merged after the host's edits, as only then it is known what they change again.
void Viewer::makeCurrent() {
  Sys::mDrawManager->VirtualDevice(m_device);
  m_device->BeginDraw();
  m_device->EndDraw();
  claimBridge();
  const krInput::EventDispatcher* dispatcher = getEventDispatcher();
  if (!dispatcher || !dispatcher->isMessageDispatched())
    m_renderers[0]->getWorldManager()->updateConsolidation();
}

// Sleep

// What waits to be merged keeps the viewer busy, as idle frames would refine a slow picture.
bool Viewer::ifReallyIdleThenSleep() {
  const bool busy = checkBusy() || !m_renderers[0]->getWorldManager()->isConsolidationDone();
  const bool keepsPace = m_synchronizedSwap && !getIdleState();
  const bool canSleep = !busy && !keepsPace && !stopRequested() && !isRefining() &&
                        !PerformanceMonitor::instance().getForceAlwaysDraw();
  const bool overlayRests = !m_overlay || !getVectrixUIShow() ||
                            (m_overlay->getLookingForIdle() && m_overlay->getAreWeIdle());
  const bool sleeps = canSleep && overlayRests;
  if (sleeps) sleep();
  if (m_overlay) m_overlay->setLookingForIdle(canSleep && !sleeps);
  return sleeps ? getActivityStatus() : busy;
}

// Whether the next frame would be a better one.
bool Viewer::isRefining() const {
  if (!drawsFrames() || !m_swapChain) return false;
  if (getEnableRT())  // such frames may leave the shadow maps, and have no levels of anti-aliasing
    return std::ranges::any_of(m_renderers, [](const AutoPtr<NativeRenderer>& renderer) {
      return renderer->getBrixtelProxy()->isRefiningProgressive();
    });
  return m_shadows->isLODRefining() ||
         (getIdleState() && raisesSWAALevelOnIdle() && m_swaaLevel < kMaxSWAALevel);
}

void Viewer::sleep() {
  if (m_scriptRunning && getEventDispatcher()) {
    const auto tunnel = krSupport::makeScriptLock(true);
    const krPython::Tunnel::Lock lock(tunnel.get());
    getEventDispatcher()->aboutToSleep(false);
  }
  syncSwapBuffers();

  double seconds = getIdleState() ? kWithoutLimit : kSecondsToIdleCheck;
  const double untilTimer = krWindow::untilTimer();
  if (untilTimer == 0) return;
  if (untilTimer > 0 && (seconds == kWithoutLimit || untilTimer < seconds)) seconds = untilTimer;
  const GraphicsLock::Pause pause;
  getEventQueue().wait(seconds);
}

// Activity

void Viewer::requestRedraw() {
  if (NativeRenderer* renderer = findRenderer(0)) renderer->triggerRedraw();
}

// Called on the thread that queues an event during an idle frame.
void Viewer::userActivity(krInput::EventQueue&) {
  if (m_context) m_context->UserActivity(true);
}

bool Viewer::performOrbitorActiveOperations() {
  if (m_orbitor) m_orbitor->performOperations();
  return m_orbitorChangePending;
}

void Viewer::setOrbitorParameters(const Orbitor::CameraParameters& parameters) {
  m_orbitorCamera = parameters;
  m_orbitorChangePending = true;
  setActivityStatus(true);
}

// The level of anti-aliasing

void Viewer::setSWAALevel(int level) { m_swaaLevel = std::clamp(level, 0, kMaxSWAALevel); }

bool Viewer::raisesSWAALevelOnIdle() const {
  const PerformanceMonitor& monitor = PerformanceMonitor::instance();
  return !(m_synchronizedSwap && m_clientMode) && isAutomatic(monitor.getQualityMode()) &&
         monitor.getAutoMode_EnableAntiAliasOnIdle();
}

bool Viewer::computeCurrentSWAALevel() {
  if (m_synchronizedSwap && m_clientMode) return false;
  const PerformanceMonitor& monitor = PerformanceMonitor::instance();
  const bool idle = getIdleState();
  if (idle) {
    if (raisesSWAALevelOnIdle())
      setSWAALevel(monitor.getAutoMode_IncreaseAntiAliasOnIdle() ? m_swaaLevel + 1 : kMaxSWAALevel);
  } else if (monitor.getQualityMode() == PerformanceMonitor::kFixedQuality) {
    setSWAALevel(monitor.getLockMode_AntiAliasQualityLevel());
  } else {
    const bool automatic = isAutomatic(monitor.getQualityMode());
    setSWAALevel(automatic ? monitor.getAutoMode_AntiAliasQualityLevel() : 0);
  }
  return idle;
}

void Viewer::computeSWAALevelForThisFrame() { m_idleAtComputedLevel = computeCurrentSWAALevel(); }

// Returns whether this is an idle frame.
bool Viewer::setRenderQuality() {
  if (!m_idleAtComputedLevel) computeSWAALevelForThisFrame();
  for (NativeRenderer* renderer : m_renderers) renderer->setMPAALevel(m_swaaLevel);
  return *std::exchange(m_idleAtComputedLevel, std::nullopt);
}

// A frame

bool Viewer::drawsFrames() const {
  return m_device && m_translator->isRunning() && getEnableRender();
}

bool Viewer::renderFrame(double) {
  if (!drawsFrames()) return true;
  const bool isIdleFrame = setRenderQuality();
  int width = 0, height = 0;
  getWindowSize(width, height);
  if (!updateTargets(width, height)) return true;
  updatePerFrameGlobals();

  // An idle frame may be a costly one, and is given up as soon as anything happens.
  m_context->UserActivity(false);
  if (isIdleFrame && !m_synchronizedSwap && !getEnableRT()) getEventQueue().setClient(this);
  const OnLeaving stopListening{[&] { getEventQueue().setClient(nullptr); }};
  renderEyes();
  if (m_context->UserActivity()) return true;
  m_swapPending = true;
  if (!m_synchronizedSwap) syncSwapBuffers();
  return true;
}

void Viewer::updatePerFrameGlobals() {
  m_globals->setTime(now());
  int width = 1, height = 1;
  getWindowSize(width, height);
  m_globals->setCamera(*m_camera, double(width) / height);
}

void Viewer::renderEyes() {
  const auto render = [&](StereoActiveEye eye) {
    m_swapChain->StereoActiveBuffer(eye);
    m_camera->setActiveEye(eye);
    renderFrameMono();
  };
  constexpr int kFramesToKeepATarget = 4;  // after its last use; each eye counts as a frame
  const kr::Reference<ViewState> view = getViewState(0);
  const bool stereo = (view->isStereo() || view->isManualStereo()) && !getEnableRT();
  if (stereo) {
    LodAgent::Enable(false);  // levels are chosen once for both eyes
    render(kLeftEye);
    LodAgent::Enable(true);
  }
  render(stereo ? kRightEye : kMonoEye);
  getCaches()->Targets()->FrameUses(kFramesToKeepATarget * (stereo ? 2 : 1));
}

void Viewer::renderFrameMono() {
  m_device->BeginFrame();
  const OnLeaving endFrame{[&] { m_device->EndFrame(); }};
  const bool tracesOn = prepareRayTracing();
  double background[4];
  getBackgroundColorAsDouble(background);
  for (NativeRenderer* renderer : m_renderers) {
    if (m_context->UserActivity()) break;
    renderer->setClearColor(background);
    renderer->setTargets(m_swapChain, m_depth, m_lateDepth);
    ApplyBloomParameters(renderer);
    renderer->setUseFade(m_useFade);
    renderer->setFadeFactor(m_fadeFactor);
    renderer->setFadeColor(m_fadeColor[0], m_fadeColor[1], m_fadeColor[2]);
    renderer->renderScene();
  }
  if (!m_context->UserActivity()) m_renderers[0]->saveViewport();
  if (tracesOn) checkCluster();

  if (m_orbitor) {
    ATarget* const color = m_swapChain;
    m_device->SetTargets(1, &color, m_depth);  // the scene hides a part of the pivot ball
    m_orbitor->draw();
  }
  if (m_overlay && getVectrixUIShow()) {
    setTargetToDevice();
    m_overlay->render();
  }
}

// Returns whether the ray tracer has work in this frame.
bool Viewer::prepareRayTracing() {
  const bool restart = std::exchange(m_restartRayTracing, false);
  if (!getEnableRT()) return false;
  const bool clear = std::exchange(m_clearRayTraceBuffers, false);
  const bool refining = clear || getBrixtelProxy(0)->isRefining();
  if (clear) {
    BrixtelToolkit::Device()->Stop();
    for (NativeRenderer* renderer : m_renderers)
      if (auto* tracer = dynamic_cast<QVR::Brixtel::ABrixtelFragment*>(renderer->getMainFragment()))
        tracer->ClearColorBuffer();
  }
  if (restart || refining) BrixtelToolkit::Device()->Update();
  return refining;
}

void Viewer::checkCluster() {
  if (BrixtelToolkit::Device()->State() != kNoClusterConnection) {
    m_clusterWorking |= getEnableRTCluster();
    return;
  }
  std::puts("ERROR: Cluster connection error!");
  krInput::MessageEvent::send(m_clusterWorking ? "RT_CLUSTER_FAILED" : "RT_CLUSTER_INIT_FAILED",
                              true);
  setEnableRTCluster(false);
}

// Showing it

void Viewer::enableSynchronizedSwap(bool on) {
  NativeRenderer* renderer = findRenderer(0);
  if (renderer && renderer->enableSynchronizedSwap(on)) m_synchronizedSwap = on;
}

void Viewer::syncSwapBuffers() {
  if (std::exchange(m_swapPending, false)) m_swapChain->Present();
}

}  // namespace krViewing
