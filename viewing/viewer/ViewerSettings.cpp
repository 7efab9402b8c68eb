// How the viewer spreads the host's settings over its renderers and proxies.
#include <algorithm>
#include <cstdio>

#include "drawbridge/mirror/Refresh.h"
#include "support/parameters/ParameterConstants.h"
#include "viewing/snapshot/QVRSnapper.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {

using krDrawBridge::Refresh;
using krQVR::BrixtelProxy;

// Tone mapping and bloom

bool Viewer::SetTonemapParameters(const PhotographicTonemapData& data) {
  if (!Display::SetTonemapParameters(data)) return false;
  applyToneMapping();
  return true;
}

void Viewer::SetGlobalPhysicalScale(float scale) {
  if (!(scale > 0)) return;
  m_physicalScale = scale;
  applyToneMapping();
}

void Viewer::applyToneMapping() {
  if (!m_styleProxy) return;
  const PhotographicTonemapData data = GetTonemapParameters();
  m_styleProxy->setPhotographicToneMappingParams(
      data.active, data.shutterSpeed, data.fNumber, data.filmIso, data.burnHighlights,
      data.gammaScale, data.crushBlacks, data.saturation, data.useWhitePointColor,
      data.whitePointTemperature, data.whitePointColor, data.vignetting, data.gamma);
  m_styleProxy->setPhysicalScale(m_physicalScale);
  for (NativeRenderer* renderer : m_renderers) renderer->updateToneMappingParams();
}

void Viewer::ApplyBloomParameters(NativeRenderer* renderer) {
  using Names = krSupport::ParameterConstants;
  const Parameters options = getDisplayOptions();
  const auto option = [&](int name) {
    const auto parameter = options ? options->getParameterByConstant(name) : nullptr;
    return parameter ? parameter->getValueAsDoubleWithDefault(0, 0) : 0;
  };
  const bool useBloom = option(Names::kBloomEnable) > 0;
  renderer->setUseBloom(useBloom);
  if (!useBloom) return;
  constexpr double kLargestRadius = 16384;  // pixels; no target is wider
  const double radius = option(Names::kBloomSize);
  renderer->setBloomParameters(float(option(Names::kBloomThreshold)),
                               float(option(Names::kBloomIntensity)),
                               radius > 0 ? int(std::min(radius, kLargestRadius)) : 0);
}

// What is drawn

// The overlay spans the window, so it is drawn once, after all viewports.
void Viewer::onDrawElementsChanged(int elements) {
  for (NativeRenderer* renderer : m_renderers)
    renderer->setDrawElements(elements & ~NativeRenderer::kDrawOverlay);
  if (!m_renderers.empty()) m_renderers.back()->setDrawElements(elements);
}

void Viewer::setDrawMode(DrawMode mode) {
  for (NativeRenderer* renderer : m_renderers) renderer->enableWireframeMode(mode == kWireframe);
  if (m_snapper) m_snapper->getRenderer()->enableWireframeMode(mode == kWireframe);
}

void Viewer::setSelectionDrawMode(DrawMode mode) {
  const bool wireframe = mode == kWireframe;
  for (NativeRenderer* renderer : m_renderers) renderer->enableSelectionWireframeMode(wireframe);
  if (m_snapper) m_snapper->getRenderer()->enableSelectionWireframeMode(wireframe);
}

Display::DrawMode Viewer::getSelectionDrawMode() const {
  const NativeRenderer* renderer = findRenderer(0);
  return renderer && renderer->isSelectionWireframe() ? kWireframe : kSolid;
}

template <class Call>
void Viewer::forEachTracer(Call call) {
  if (!m_snapshotTracer) return;
  for (NativeRenderer* renderer : m_renderers) call(*renderer->getBrixtelProxy());
  call(*m_snapshotTracer);
}

void Viewer::setGroundDrawMode(bool ground, bool shadow) {
  if (getEnableRT()) {
    forEachTracer([&](BrixtelProxy& tracer) { tracer.drawMereShadow(shadow && !ground); });
  } else if (m_shadows) {
    using enum ShaderGlobals::GroundMode;
    m_globals->setGroundMode(ground == shadow ? kGroundAndShadow
                             : shadow         ? kShadowOnly
                                              : kGroundOnly);
    m_shadows->toggleNotShadowableEnvironNodes(!ground);
  }
}

void Viewer::setUseConsolidation(bool on) { Refresh::instance().setUseConsolidation(on); }
bool Viewer::getUseConsolidation() const { return Refresh::instance().getUseConsolidation(); }
void Viewer::setDebugConsolidation(bool on) { Refresh::instance().setDebugConsolidation(on); }
bool Viewer::getDebugConsolidation() const { return Refresh::instance().getDebugConsolidation(); }

bool Viewer::hasShadowCaster(kr::Reference<krScene::ShadowCaster> caster) const {
  return m_shadows && m_shadows->hasShadowCaster(caster);
}

kr::Reference<krScene::ShadowCaster> Viewer::addShadowCaster(
    kr::Reference<krScene::ShadowCaster> caster) {
  return m_shadows ? m_shadows->addShadowCaster(caster) : caster;
}

// Ray tracing

kr::Reference<BrixtelProxy> Viewer::getBrixtelProxy(int viewport) const {
  const NativeRenderer* renderer = findRenderer(viewport);
  return renderer ? renderer->getBrixtelProxy() : nullptr;
}

bool Viewer::getEnableRT() const {
  const kr::Reference<BrixtelProxy> tracer = getBrixtelProxy(0);
  return tracer && tracer->isEnabled();
}

bool Viewer::setEnableRT(bool on) {
  if (!getBrixtelProxy(0)) return false;
  const bool was = getEnableRT();
  for (NativeRenderer* renderer : m_renderers) renderer->getBrixtelProxy()->enable(on);
  if (drivesBridge()) {
    Refresh::instance().setRTEnabled(on);
    if (!m_rtSynchronous) Refresh::instance().setRTUpdateMode(on);
  }
  if (was && !on) m_clearRayTraceBuffers = true;
  return was;
}

void Viewer::setRTMaxAODistanceDefault(float distance) {
  forEachTracer([&](BrixtelProxy& tracer) { tracer.setRaytracedAODistance(distance); });
}

void Viewer::setEnvironmentLight(Parameters light) {
  forEachTracer([&](BrixtelProxy& tracer) { tracer.setEnvironmentLight(light); });
}

void Viewer::setUseBackgroundGeometry(bool on) {
  forEachTracer([&](BrixtelProxy& tracer) { tracer.setUseBackgroundGeometry(on); });
}

// The cluster

bool Viewer::getEnableRTCluster() const {
  const kr::Reference<BrixtelProxy> tracer = getBrixtelProxy(0);
  return tracer && tracer->getRTClusterEnable();
}

void Viewer::setRTCluster(const IString& host, int port, int cpus) {
  const kr::Reference<BrixtelProxy> tracer = getBrixtelProxy(0);
  if (!tracer) return;
  tracer->setRTClusterMasterHostname(host);
  tracer->setRTClusterMasterPort(port);
  tracer->setRTClusterMaxRenderCPUs(cpus);
}

bool Viewer::setEnableRTCluster(bool on) {
  const kr::Reference<BrixtelProxy> tracer = getBrixtelProxy(0);
  if (!tracer) return false;
  m_clusterWorking = false;
  if (tracer->getRTClusterEnable() == on) return on;

  std::fprintf(stderr, "RENDERER: %s cluster.\n", on ? "Enabling" : "Disabling");
  if (on) m_adaptiveSamplingWithoutCluster = tracer->getRTAdaptiveSampling();
  const bool enabled = on && announceCluster(*tracer);
  tracer->setRTClusterEnable(enabled);
  // The machines of a cluster cannot sample adaptively.
  tracer->setRTAdaptiveSampling(enabled ? 0.0f : m_adaptiveSamplingWithoutCluster);
  m_snapshotTracer->setRTAdaptiveSampling(enabled ? 0.0f : 1.0f);

  QVR::Brixtel::ClusterSettings& cluster = QVR::Brixtel::BrixtelToolkit::Device()->Cluster();
  cluster.Enabled(enabled);
  cluster.MasterHostname(tracer->getRTClusterMasterHostname().asWChar());
  cluster.MaxTotalRenderCPUs(tracer->getRTClusterMaxRenderCPUs());
  cluster.MasterPort(tracer->getRTClusterMasterPort());
  cluster.MaxTotalRenderThreads(-1);
  return !on;
}

// False, with a message to the host, for a cluster without processors.
bool Viewer::announceCluster(const BrixtelProxy& tracer) {
  const int cpus = tracer.getRTClusterMaxRenderCPUs();
  if (cpus < 1) {
    std::fputs("**** WARNING: Can't query cluster for CPU count.\n", stderr);
    krInput::MessageEvent::send("RT_CLUSTER_INIT_FAILED", true);
    return false;
  }
  std::fprintf(stderr, "RENDERER: IP: %s, Port: %d, CPUs: %d\n",
               tracer.getRTClusterMasterHostname().asUTF8(), tracer.getRTClusterMasterPort(), cpus);
  return true;
}

}  // namespace krViewing
