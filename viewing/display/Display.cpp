#include "viewing/display/Display.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <mutex>

#include "drawbridge/mirror/Refresh.h"
#include "krOS/Environment.h"
#include "support/application/ApplicationSettings.h"
#include "support/application/PerformanceMonitor.h"
#include "support/application/TimeDriven.h"
#include "support/application/TimeManager.h"
#include "support/parameters/ParameterConstants.h"
#include "viewing/display/GraphicsLock.h"
#include "viewing/orbitor/tools/Tool.h"

namespace krViewing {

using krDrawBridge::Refresh;
using krSupport::ParameterConstants;

namespace {

constexpr double kSecondsUntilIdle = 1;
constexpr std::array<double, 4> kLightGrey{191 / 255.0, 191 / 255.0, 191 / 255.0, 0};

std::mutex sBackgroundMutex;  // one viewer may be set up while another draws
std::array<double, 4> sBackgroundColor = kLightGrey;
bool sStereoFormat = krOS::GetEnvExists(u"LUMIVIST_STEREO");
std::atomic<int> sDisplayCount = 0;

double now() { return krSupport::TimeManager::instance().getCurrentTime(); }

std::array<double, 4> backgroundColor() {
  const std::lock_guard lock(sBackgroundMutex);
  return sBackgroundColor;
}

void storeBackgroundColor(const std::array<double, 4>& color) {
  const std::lock_guard lock(sBackgroundMutex);
  sBackgroundColor = color;
}

void raiseWidgets(double pixels) { Orbitor::Tool::SetViewHUDOffsetAll({0, pixels}); }

Display::Parameters defaultOptions() {
  const Display::Parameters options = new krSupport::ValueParameterGroup(u"", u"", u"");
  const ParameterConstants& names = ParameterConstants::instance();
  options->forceParameterDouble(names[ParameterConstants::kBloomEnable], 0);
  options->forceParameterDouble(names[ParameterConstants::kBloomIntensity], 0.5);
  options->forceParameterDouble(names[ParameterConstants::kBloomSize], 3);
  options->forceParameterDouble(names[ParameterConstants::kBloomThreshold], 1);
  return options;
}

}  // namespace

Display::Display(bool interactive) : m_interactive(interactive), m_options(defaultOptions()) {
  ++sDisplayCount;
}

Display::~Display() {
  const GraphicsLock lock;
  clearMonitoredDirty();
  if (--sDisplayCount == 0 && krSupport::ApplicationSettings::instance().getReleaseAllMemory())
    Refresh::destruct();
}

bool Display::initialize(krInput::EventDispatcher* dispatcher) {
  if (dispatcher) m_dispatcher = dispatcher;
  return true;
}

void Display::cleanup() {
  if (drivesBridge()) setScene(nullptr);
  clearMonitoredDirty();
  m_scene = m_modelRoot = m_overlayRoot = m_backplateRoot = nullptr;
  m_options.reset();
}

void Display::setExitRequest(bool on) {
  m_exitRequest = on;
  if (on) m_queue.wake();
}

// The scene

void Display::setScene(krScene::Node* root) {
  const GraphicsLock lock;
  clearMonitoredDirty();
  reset();
  m_scene = root;
  Refresh::instance().setScene(root);
  if (root) monitorDirty(*root);
}

void Display::setModelRoot(krScene::Node* root) {
  const GraphicsLock lock;
  m_modelRoot = root;
  Refresh::instance().setModelRoot(root);
}

void Display::setOverlayRoot(krScene::Node* root) {
  const GraphicsLock lock;
  m_overlayRoot = root;
  Refresh::instance().setOverlayRoot(root);
}

void Display::setBackplateRoot(krScene::Node* root) {
  const GraphicsLock lock;
  m_backplateRoot = root;
  Refresh::instance().setBackplateRoot(root);
}

// What it was never given stays as another display has set it.
void Display::showRoots() {
  Refresh& bridge = Refresh::instance();
  if (m_scene) bridge.setScene(m_scene);
  if (m_modelRoot) bridge.setModelRoot(m_modelRoot);
  if (m_overlayRoot) bridge.setOverlayRoot(m_overlayRoot);
  if (m_backplateRoot) bridge.setBackplateRoot(m_backplateRoot);
}

void Display::reset() { Refresh::instance().reset(); }
bool Display::isResetted() { return Refresh::instance().isResetted(); }

void Display::reloadBackplateImage() {
  const auto image = Refresh::instance().getBackplateImageNode();
  if (!image) return;
  image->setDirty(krScene::Node::kDirtyAppearance);  // which looks at the file's time
  image->setDirty(krScene::Node::kDirtyImage);
  Refresh::instance().imageCacheRemove(image->getImagePath());
}

// The first half of a frame

bool Display::update() {
  setActivityStatus(false);
  if (!stopRequested()) dispatchEvents();
  if (!stopRequested()) {
    postDispatchChecks();
    makeCurrent();
    if (drivesBridge()) Refresh::instance().update();
    setDirtyCamera(false);
  }
  return !stopRequested();
}

void Display::dispatchEvents() {
  if (!m_dispatcher) return;
  krInput::EventList events;  // not the member itself: a handler may step again
  events.swap(m_spareList);
  m_lastDispatchTime = m_queue.swap(events);
  const bool hostSetsTime = m_frameTimeValue > 0;
  const double time = hostSetsTime ? countFrameTime() : m_lastDispatchTime;
  events.append(timeEvent(time));
  if (m_advancePerFrame) krSupport::TimeDriven::advanceAllToTime(time, hostSetsTime);
  processEvents(events);
  m_dispatcher->dispatchAll(events, !m_advancePerFrame);
  events.clear();
  events.swap(m_spareList);
}

void Display::setFrameTimeValue(double seconds) {
  m_frameTimeValue = seconds;
  m_frameTimeCount = 0;
}

double Display::countFrameTime() {
  const double current = now();
  if (m_frameTimeCount == 0) m_frameTimeStart = current;
  const double time = m_frameTimeValue + (current - m_frameTimeStart);
  std::printf("dispatchEvents: Time %g => %g => %g [+%d]\n", m_lastDispatchTime, m_frameTimeValue,
              time, m_frameTimeCount++);
  std::fflush(stdout);
  return time;
}

// The event of the frame before serves again, unless the host has kept it.
kr::Reference<krInput::Event> Display::timeEvent(double time) {
  if (!m_timeEvent || m_timeEvent->refs() > 1) m_timeEvent = new krInput::Event(krInput::kTime, 0);
  m_timeEvent->time = time;
  return m_timeEvent;
}

// Activity and idleness

void Display::post(krInput::EventType type) {
  const kr::Reference<krInput::Event> event = new krInput::Event(type, 0);
  m_queue.queueEvent(event.get());
}

void Display::setActivityStatus(bool active) {
  m_activity = active;
  if (active) m_queue.queueEvent(m_activityEvent.get());
}

void Display::setDirtyCamera(bool dirty) {
  m_dirtyCamera = dirty;
  if (dirty) setActivityStatus(true);
}

void Display::checkIdleStatus(bool busy) {
  if (busy || krSupport::PerformanceMonitor::instance().getIgnoreIdleMode()) {
    setIdleState(false);
    m_quietSince = -1;
  } else if (m_quietSince < 0) {
    m_quietSince = now();
  } else if (now() - m_quietSince > kSecondsUntilIdle) {
    setIdleState(true);
  }
}

void Display::setIdleState(bool idle) {
  if (m_idle.exchange(idle) != idle) post(idle ? krInput::kIdle : krInput::kNotIdle);
}

// Settings

void Display::resetBackgroundColor() { storeBackgroundColor(kLightGrey); }

void Display::setBackgroundColor(double r, double g, double b, double a) {
  storeBackgroundColor({r, g, b, a});
}

void Display::getBackgroundColorAsDouble(double rgba[4]) {
  std::ranges::copy(backgroundColor(), rgba);
}

void Display::getBackgroundColorAsFloat(float rgba[4]) {
  std::ranges::copy(backgroundColor(), rgba);
}

void Display::getBackgroundColorAsRGB(float& r, float& g, float& b) {
  const std::array<double, 4> color = backgroundColor();
  r = float(color[0]);
  g = float(color[1]);
  b = float(color[2]);
}

void Display::setEnableStereoFormat() { sStereoFormat = true; }
bool Display::getEnableStereoFormat() { return sStereoFormat; }

bool Display::setDrawElements(int elements) {
  if (std::exchange(m_drawElements, elements) == elements) return false;
  onDrawElementsChanged(elements);
  return true;
}

bool Display::setShadingMode(ShadingMode mode) {
  return std::exchange(m_shadingMode, mode) != mode;
}

bool Display::setTransparencyTechnique(TransparencyTechnique technique) {
  return std::exchange(m_transparency, technique) != technique;
}

bool Display::SetTonemapParameters(const PhotographicTonemapData& data) {
  if (!data.IsValid()) return false;
  m_tonemap = data;
  return true;
}

void Display::setVectrixUIShow(bool show) {
  if (std::exchange(m_uiShown, show) != show) raiseWidgets(show ? m_uiHeight : 0);
}

void Display::setVectrixUISize(int width, int height) {
  m_uiWidth = width;
  if (std::exchange(m_uiHeight, height) != height && m_uiShown) raiseWidgets(height);
}

void Display::getViewportRegion(double& x, double& y, double& width, double& height, int) const {
  x = y = 0;
  width = height = 1;
}

void Display::getViewportRegion(double& x, double& y, double& width, double& height, double,
                                double) const {
  Display::getViewportRegion(x, y, width, height, 0);
}

krLinear::Point Display::pointInPixelSpace(const krLinear::Point& point, int viewport) const {
  const kr::Reference<Camera> camera = getCamera(viewport);
  if (!camera) return {0, 0, 0};
  int width = 0, height = 0;
  getWindowSize(width, height);
  double left = 0, bottom = 0, across = 1, up = 1;
  getViewportRegion(left, bottom, across, up, viewport);
  const krLinear::Point onDevice = camera->pointInNDSpace(point);
  return {(left + (onDevice.x + 1) * 0.5 * across) * width,
          (bottom + (onDevice.y + 1) * 0.5 * up) * height, onDevice.z};
}

}  // namespace krViewing
