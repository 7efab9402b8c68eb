#include "qvr/raytracing/BrixtelProxy.h"

#include "krOS/Environment.h"
#include "qvr/Fragments.h"
#include "qvr/raytracing/MultiWorld.h"
#include "qvr/raytracing/krEnvironment.h"

// Options, worlds, lights and refinement. Materials and background are in BrixtelProxyShading.cpp.
namespace krQVR {
namespace {

int knownLightMode(int mode) { return mode == 1 || mode == 2 ? mode : 0; }

}  // namespace

BrixtelProxy::BrixtelProxy(RenderDevice* device, ABrixtelFragment* fragment, ADrawContext* context)
    : ParameterProxy(context),
      m_device(device),
      m_environment(new QVR::Brixtel::ARefCountedEnvironment(new krEnvironment)),
      m_lights(device) {
  AShader::setLinearization(true);
  createOptions();
  if (!context || !fragment) return;
  fragment->DrawContext(context);
  setFragment(fragment);
  environment().update();
  if (m_device && getProgressiveFragment()) m_device->AttachView(getProgressiveFragment());
  fragment->GetRenderSettings().ApplySettings();
}

BrixtelProxy::~BrixtelProxy() {
  if (m_device && getProgressiveFragment()) m_device->DetachView(getProgressiveFragment());
  if (ABrixtelFragment* const fragment = getBXTFragment()) {  // which may live on
    fragment->WorldScheme(m_secondWorld, nullptr);
    setInput(fragment, kWorld, static_cast<IWorld*>(nullptr));
  }
}

void BrixtelProxy::createOptions() {
  const bool isAdaptive = !krOS::GetEnvExists(u"LUMIVIST_BXT_DISABLE_ADAPTIVE_SAMPLING");
  const GroupRef options(new krSupport::ValueParameterGroup(u"Brixtel Options", u"Brixtel", u""));
  addSettings(options, {{kRTSyncTimeout, u"16.0"},
                        {kRTUseDoubleBuffering, u"1"},
                        {kRTProgressive, u"1"},
                        {kRTAdaptiveSampling, isAdaptive ? u"0.5" : u"0.0"},
                        {kRTIBLMethod, u"0.0"},
                        {kRTClusterEnable, u"0"},
                        {kRTClusterMasterHostname, u"localhost", krSupport::Parameter::kString},
                        {kRTClusterMasterPort, u"50709"},
                        {kRTClusterMaxTotalRenderThreads, u"0"},
                        {kRTClusterMaxTotalRenderCPUs, u"0"}});
  ParameterProxy::setParameters(options);
}

QVR::Brixtel::BrixtelProgressiveFragment* BrixtelProxy::getProgressiveFragment() const {
  return dynamic_cast<QVR::Brixtel::BrixtelProgressiveFragment*>(getFragment());
}

void BrixtelProxy::enable(bool on) {
  if (on && !isEnabled()) {
    setInput(getProgressiveFragment(), kProgressiveRenderProgress, 0.0f);
    m_refinement.stopClock();
  }
  ParameterProxy::enable(on);
}

bool BrixtelProxy::update() {
  if (!isEnabled()) return true;
  updateParameters();

  Materials pending;
  if (realizeMICs(pending)) setDirty(kDirtyOcclusionSource, true);
  updateBackplateMICParameters(pending);
  if (takeDirty(kDirtyOcclusionSource)) updateMICSettings(pending);
  updateBackground(pending);
  if (takeDirty(kDirtySceneLight)) {
    if (m_sceneLight)
      m_lights.setSceneLight(*m_sceneLight, deviceStamp());
    else
      m_lights.resetSceneLight();
  }
  updateMICs(pending);

  if (ABrixtelFragment* const fragment = getBXTFragment()) {
    if (takeDirty(kDirtyOcclusionDistance))
      setInput(fragment, ABrixtelFragment::PARAM_BRIXTEL_AO_MAX_DISTANCE_DEFAULT(),
               m_occlusionDistance);
    if (takeDirty(kDirtyRenderSettings)) fragment->GetRenderSettings().ApplySettings();
  }
  updateRefinementTime();
  return true;
}

void BrixtelProxy::copyState(const kr::Reference<BrixtelProxy>& other) {
  if (!other || other.get() == this) return;
  setParameters(other->getParameters());
  setRaytracedAODistance(other->m_occlusionDistance);
  setRTUsePrecalculatedAO(other->m_usePrecalculatedOcclusion);
  setSceneLight(other->m_sceneLight);
  setRTRenderShadows(other->getRTRenderShadows());
  setRTDesiredTraceDepth(other->getRTDesiredTraceDepth());
  m_clearColor = other->m_clearColor;
  const krEnvironment& from = other->environment();
  krEnvironment& to = environment();
  to.set_background_color(from.get_background_color());
  to.set_reflectIBLContrast(from.get_reflectIBLContrast());
  to.set_reflectIBLGainMode(from.get_reflectIBLGainMode());
  to.set_reflectIBLGain(from.get_reflectIBLGain());
  to.set_reflectIBLSaturation(from.get_reflectIBLSaturation());
  to.set_linked_texture_reflectLatlong(from.get_linked_texture_reflectLatlong());
  to.set_global_ibl_matrix(from.get_global_ibl_matrix());
  setUseBackgroundGeometry(from.get_use_background_geometry());
  setDirty(kDirtyClearColor, true);
  setDirty(kDirtyEnvironment, true);
  enable(other->isEnabled());
}

void BrixtelProxy::updateWorld(IWorld* first, IWorld* second) {
  if (first == m_firstWorld && second == m_secondWorld) return;
  const AutoPtr<MultiWorld> both(new QVR::Brixtel::BrixtelWorldWrapper<MultiWorld>);
  if (first) both->Add(first);
  if (second) both->Add(second);
  setInput(getFragment(), kWorld, both);
  if (getBXTFragment() && second != m_secondWorld)
    getBXTFragment()->WorldScheme(m_secondWorld, nullptr);
  const AutoPtr<IWorld> firstBefore = m_firstWorld;  // it may become the second
  m_firstWorld = first;
  m_secondWorld = second;
}

void BrixtelProxy::overrideEnvironmentGraphicSchemes() {
  if (getBXTFragment()) getBXTFragment()->WorldScheme(m_secondWorld, m_lights.scheme());
}

const BrixtelProxy::RenderSettings& BrixtelProxy::settings() const {
  return getBXTFragment() ? getBXTFragment()->GetRenderSettings() : m_settingsWithoutFragment;
}

// Applying settings that are as before doesn't start the picture anew.
BrixtelProxy::RenderSettings& BrixtelProxy::changeSettings() {
  setDirty(kDirtyRenderSettings, true);
  return getBXTFragment() ? getBXTFragment()->GetRenderSettings() : m_settingsWithoutFragment;
}

void BrixtelProxy::setRTLightMode(int mode) { changeSettings().LightingMode(knownLightMode(mode)); }
int BrixtelProxy::getRTLightMode() const { return knownLightMode(settings().LightingMode()); }

void BrixtelProxy::setRTFilterType(int type) {
  changeSettings().Filter({type, getRTFilterWidth(), getRTFilterHeight()});
}

void BrixtelProxy::setRTFilterWidth(float pixels) {
  changeSettings().Filter({getRTFilterType(), pixels, getRTFilterHeight()});
}

void BrixtelProxy::setRTFilterHeight(float pixels) {
  changeSettings().Filter({getRTFilterType(), getRTFilterWidth(), pixels});
}

void BrixtelProxy::setRaytracedAODistance(float distance) {
  if (distance != m_occlusionDistance) setDirty(kDirtyOcclusionDistance, true);
  m_occlusionDistance = distance;
}

void BrixtelProxy::setSceneLight(const kr::Reference<krScene::Light>& light) {
  m_sceneLight = light ? new krScene::Light(*light) : nullptr;
  setDirty(kDirtySceneLight, true);
}

void BrixtelProxy::setExtraLight(const kr::Reference<krScene::Light>& light) {
  if (light) m_lights.setExtraLight(*light, deviceStamp());
}

void BrixtelProxy::setRTRefineImageMethod(int method) {
  m_refinement.method = method;
  updateRefineImageParameters();
}

void BrixtelProxy::setRTRefineImageLevels(int levels) {
  m_refinement.levels = levels;
  updateRefineImageParameters();
}

void BrixtelProxy::setRTRefineImageMinutes(int minutes) {
  m_refinement.minutes = minutes;
  updateRefineImageParameters();
}

void BrixtelProxy::updateRefineImageParameters() {
  if (const auto level = m_refinement.targetLevel()) changeSettings().TargetRenderLevel(*level);
}

bool BrixtelProxy::isRefining() const {
  return (m_hasFocus || !m_pauseWithoutFocus) && m_refinement.isBelowLimit(getCurrentRenderLevel());
}

bool BrixtelProxy::isRefiningProgressive() const {
  const OutParameter* const isStatic =
      getFragment() ? getFragment()->Output(kStaticFrame) : nullptr;
  const bool runsOn = !m_paused || isRefining();  // a new picture resumes with the next update
  return isEnabled() && runsOn && isStatic && !isStatic->AsBool();
}

bool BrixtelProxy::pauseBXT() {
  m_paused = true;
  m_refinement.stopClock();  // the viewer may sleep now, and not call again for a long time
  return m_device && getBXTFragment() && m_device->Pause(getBXTFragment());
}

bool BrixtelProxy::resumeBXT() {
  m_paused = false;
  return m_device && getBXTFragment() && m_device->Resume(getBXTFragment());
}

void BrixtelProxy::updateRefinementTime() {
  using namespace std::chrono;
  m_refinement.noteLevel(getCurrentRenderLevel());
  if (!isRefining()) {
    if (!m_paused) pauseBXT();
    return;
  }
  if (m_paused) resumeBXT();
  m_refinement.runClock(floor<seconds>(steady_clock::now().time_since_epoch()));
}

}  // namespace krQVR
