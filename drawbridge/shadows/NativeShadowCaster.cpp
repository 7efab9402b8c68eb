/*
 * Keeps a light's shadow map and shadowers in step with the scene, and draws the map. An update
 * goes from the marked nodes over their boxes and the light camera to the target and the
 * shadowers, and leaves m_renderPending set; render then fills the map and clears that flag. What
 * lights and receivers have to be told is collected in m_lightsOutdated and m_receiversOutdated
 * until an update can pass it on. Light instances don't get m_shadower itself but clones of it,
 * which stay in m_shadowerClones to be refreshed or replaced later.
 */
#include "drawbridge/shadows/NativeShadowCaster.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "drawbridge/fragments/Names.h"
#include "drawbridge/nodes/RenderNode.h"
#include "drawbridge/shadows/FilterShadowIdAgent.h"
#include "drawbridge/shadows/ShadowManager.h"
#include "krLinear/solve.h"
#include "qvr/Fragments.h"
#include "qvr/Parameters.h"
#include "qvr/Textures.h"
#include "support/application/SystemInformation.h"

namespace krDrawBridge {
namespace {

using krQVR::setIfChanged;

constexpr int kSmallestMap = 16, kLargestMap = 8192;
constexpr int kDepthMapKind = 0, kMomentsMapKind = 2;

std::uint64_t nextSerialNumber() {
  static std::uint64_t sLast = 0;
  return ++sLast;
}

// Puts the fading of a spot light between the shadow term and its colouring, so that there is no
// shadow outside the cone.
void insertSpotAttenuation(FragmentGraph& shadower) {
  for (AFragment* coloring : krQVR::fragmentsNamed(&shadower, kShadowColorCombine)) {
    AFragment* const attenuation = krQVR::CreateFragment(kSpotShadowAtten);
    shadower.AddFragment(attenuation);
    krQVR::InterceptInput(coloring->Input(kShadowIn), attenuation->Input(kShadowAttenIn),
                          attenuation->Output(0));
  }
  shadower.RescanInputs();
}

// Whether the light gives light. Else it only carries a shadow, for surfaces that are shown without
// light.
bool shines(const LightInstance& light) {
  return !light.ShaderFragment() || light.ShaderFragment()->Name() != kNullLightPlaceHolder;
}

float cosineOfDegrees(float degrees) { return float(std::cos(krLinear::toRadians(degrees))); }

}  // namespace

NativeShadowCaster::NativeShadowCaster() : m_serialNumber(nextSerialNumber()) {}

// Copies the settings only. The new caster has a number of its own, no map, and no id until it
// gets a manager.
NativeShadowCaster::NativeShadowCaster(const krScene::ShadowCaster& settings)
    : ShadowCaster(settings), m_serialNumber(nextSerialNumber()) {}

NativeShadowCaster::~NativeShadowCaster() {
  releaseTarget();
  clearShadowId();
}

void NativeShadowCaster::setShadowManager(kr::Reference<ShadowManager> manager) {
  // The old marks must go before m_shadowId changes, as they were made with the old id.
  clearShadowId();
  m_manager = manager;
  if (manager) m_shadowId = manager->unusedShadowId(getName());
  setAllDirty(true);
}

int NativeShadowCaster::getMapSize() const {
  // A setting of 10 gives 16, one of 10000 gives 8192.
  return std::clamp(getShadowMapSize(), kSmallestMap, kLargestMap);
}

IWorld* NativeShadowCaster::getCasterWorld() {
  const kr::Reference<WorldManager> worlds = m_manager ? m_manager->getWorldManager() : nullptr;
  return worlds ? worlds->getWorld(kDefaultWorld, getViewportIndex()) : nullptr;
}

// Looked up by id at each call, since the light may have been removed or replaced; null also if
// the id belongs to a node of another kind.
kr::Reference<krScene::Light> NativeShadowCaster::findLight() const {
  return dynamic_cast<krScene::Light*>(krScene::Node::getNodeById(getLightId()).get());
}

bool NativeShadowCaster::isSpotLight() const {
  const kr::Reference<krScene::Light> light = findLight();
  return light && light->getLightType() == krScene::Light::kSpotLight;
}

bool NativeShadowCaster::isAnyDirty(std::initializer_list<DirtyFlag> flags) const {
  return std::ranges::any_of(flags, [&](DirtyFlag flag) { return isDirty(flag); });
}

// After a failure the flags stay, so that the next frame tries again.
bool NativeShadowCaster::update() {
  bool ok = m_manager && isEnabled() && !getLightId().isEmpty() && getNumCasterNodes() > 0 &&
            getNumReceiverNodes() > 0;
  if (ok) {
    lookForAwaitedNodes();
    if (isDirty(kDirtyReceivers)) updateReceivingLeaves();
  } else if (hasCasterNodes()) {
    // Without the flag, a caster that is enabled again could find nothing dirty, and would neither
    // mark its nodes nor draw its map.
    clearShadowId();
    setDirty(kDirtyCasters, true);
  }
  if (ok && isDirty()) {
    // Each step builds on the one before: the camera is fitted to the boxes of casters and
    // receivers, and the resources pass on the camera's matrix. The first failure ends the chain.
    ok = updateShadowMapWorld() && updateBoundingBoxes() && updateLightCamera() &&
         updateRenderingResources();
    m_renderPending = true;
    if (ok) setAllDirty(false);
  }
  // A wait left from an earlier frame ends, too, so that render, unless forced, draws nothing for
  // a caster that isn't valid.
  if (!ok) m_renderPending = false;

  const bool switched = ok != isValid();
  setValid(ok);
  if (switched) {
    const bool lightWasDirty = isDirty(kDirtyLight);
    notifyParentLight();
    setDirty(kDirtyLight, lightWasDirty);  // the light's echo is no change
  }
  if (switched || (ok && m_receiversOutdated)) {
    m_receiversOutdated = false;
    notifyReceivers();
  }
  return m_renderPending;
}

void NativeShadowCaster::onParameterChanged(const IString& name) {
  if (name == kShadowColour || name == kShadowDensity) m_receiversOutdated = true;
}

bool NativeShadowCaster::render(bool force, ScriptInterpreter* interpreter, AFragment* fragment) {
  if (!force && !m_renderPending) return false;
  // The id is shared by the whole process, so it is set right before the pass whose filter reads
  // it.
  FilterShadowIdAgent::setActiveShadowId(m_shadowId);
  m_renderPending =
      !interpreter->RenderFragment(fragment, m_lightCamera, getCasterWorld(), m_target);
  return !m_renderPending;
}

bool NativeShadowCaster::renderELGS_Texture(bool force, ScriptInterpreter* interpreter,
                                            AFragment* depthFragment, AFragment* textureFragment) {
  if (!render(force, interpreter, depthFragment)) return false;
  // The second pass starts only when the first has drawn. If it fails, the map waits again, and
  // the next call repeats both passes.
  m_renderPending = !interpreter->RenderFragment(textureFragment, m_lightCamera,
                                                 m_environmentReceivers, m_target);
  return !m_renderPending;
}

bool NativeShadowCaster::updateRenderingResources() {
  if (!shadowerName() || !updateTarget()) return false;
  // The graph has the attenuation fragment only for a spot light, so a light that becomes a spot,
  // or stops being one, needs another graph even with the same shadow type.
  const bool recreate =
      !m_shadower || isDirty(kDirtyShadowType) || m_shadowerIsForSpot != isSpotLight();
  if (recreate && !createShadower()) return false;
  updateShadowerParameters(*m_shadower);
  updateShadowers(recreate);
  // Comes last, so that the clones made by updateShadowers already hang on their lights. If an
  // earlier step fails, the flag survives for the next update.
  if (std::exchange(m_lightsOutdated, false)) notifyShadowerLights();
  return true;
}

bool NativeShadowCaster::updateTarget() {
  if (!m_shadowMap) m_shadowMap = new TextureInstance;
  // The type counts as well as the size: exponential variance needs a map of moments, the others
  // one of depths, so a target of the right width may still be of the wrong kind.
  if (m_target && m_target->Width() == getMapSize() && !isDirty(kDirtyShadowType)) return true;
  releaseTarget();
  const int kind = getShadowType() == kShadowTypeExpVariance ? kMomentsMapKind : kDepthMapKind;
  m_target = QVR::Utilities::ShadowHelper::CreateShadowMap(m_manager->getDevice(), kind,
                                                           kDirectionalLightKind, getMapSize());
  if (!m_target) {
    std::fputs("Could not create shadow map.\n", stdout);
    return false;
  }
  m_target->Name(UniqueStringTable::CreateUniqueName(u"ShadowMap"));
  m_shadowMap->TheTexture(m_target);
  m_lightsOutdated = true;
  return true;
}

void NativeShadowCaster::releaseTarget() {
  if (!m_target) return;
  m_shadowMap->TheTexture(nullptr);
  m_target->EndUse();
  m_target = nullptr;
}

UString* NativeShadowCaster::shadowerName() const {
  switch (getShadowType()) {
    case kShadowTypePCF:
      return kShadowerPCF;
    case kShadowTypeCascaded:
      return kShadowerCSM;
    case kShadowTypeExpVariance:
      return kShadowerExpVSM;
    // The remaining types have a shadower only in ELGS mode; null makes updateRenderingResources
    // fail, and update with it.
    default:
      return isInELGS_Mode() ? kShadowerELGS : nullptr;
  }
}

bool NativeShadowCaster::createShadower() {
  const AutoPtr<FragmentGraph> graph(ObjModel::Factory().CreateAs<FragmentGraph>(shadowerName()));
  if (!graph) return false;
  // Depths are compared texel by texel; only the environment's map holds a finished shadow.
  const bool linear = getShadowType() == kShadowTypeELGS ||
                      (getShadowType() == kShadowTypeExpVariance &&
                       krSupport::SystemInformation::instance().isDisplayDeviceDx1x(true));
  krQVR::setInput(
      graph, kShadowSampler,
      AcquireSamplerState(m_manager->getDevice(), linear ? kLinearBorderWhite : kPointBorderWhite));
  m_shadowerIsForSpot = isSpotLight();
  if (m_shadowerIsForSpot) insertSpotAttenuation(*graph);
  m_shadower = new ShadowMapShadower;
  m_shadower->ShaderFragment(graph);
  return true;
}

// Each type's shadower has only some of these parameters.
void NativeShadowCaster::updateShadowerParameters(AShadower& shadower) const {
  AParameterSet& values = shadower.Parameters(0);
  if (AParameter* const input = values.Get(kShadowLightViewProj); input && m_cascades) {
    mat4<float> matrices[kCascades];
    for (int i = 0; i < kCascades; ++i) {
      const ARenderCamera& camera = *(*m_cascades)[i];
      matrices[i] = camera.ViewMatrix()->mMatrix.mMatrix * camera.ProjMatrix()->mMatrix.mMatrix;
    }
    input->SetArray(matrices, kCascades);
  }
  setIfChanged(values.Get(kShadowCSMSplits),
               vec4<float>{m_splits[1], m_splits[2], m_splits[3], m_splits[4]});
  if (m_shadowerIsForSpot) setSpotParameters(shadower);

  vec3<float> color;
  getShadowColour(color.x, color.y, color.z);
  // The colour is set in sRGB, while a linearizing renderer works in linear light: a grey of 0.5
  // becomes about 0.21, before the exposure scale.
  if (!isInELGS_Mode() && krQVR::isLinearizingInput())
    color = SRGBToLinear(color) * getExposureScale();
  vec2<float> exponents;
  getShadowExpFactor(exponents.x, exponents.y);
  setIfChanged(values.Get(krDrawBridge::kShadowMapSize), getMapSize());
  setIfChanged(values.Get(kShadowIntensity), getShadowDensity());
  setIfChanged(values.Get(kShadowColor), color);
  setIfChanged(values.Get(kShadowVSMExpFactor), exponents);
  setIfChanged(values.Get(kShadowVSMThreshold), getShadowThreshold());
  setIfChanged(values.Get(krDrawBridge::kShadowSoftBorder), getShadowSoftBorder());
}

// Where a lamp's own light has faded to its cone, its shadow must not fade, too.
void NativeShadowCaster::setSpotParameters(AShadower& shadower) const {
  AParameterSet& values = shadower.Parameters(0);
  const krQVR::GroupRef attributes = findLight()->attributes();
  const float inner = krQVR::groupValueOr(attributes, u"penumbraAngle", 30.0f);
  const float outer = krQVR::groupValueOr(attributes, u"coneAngle", 60.0f);
  const bool isEverywhere = shadower.ParentLight() && shines(*shadower.ParentLight());
  // A cosine is never below -1, so -1 and -2 put all directions inside the inner cone. The default
  // angles of 30 and 60 degrees give about 0.87 and 0.5.
  setIfChanged(values.Get(kLightConeCosIO),
               isEverywhere ? vec2<float>{-1, -2}
                            : vec2<float>{cosineOfDegrees(inner), cosineOfDegrees(outer)});
  if (vec3<float> direction; krQVR::getGroupValue(attributes, u"lightDirection", direction))
    setIfChanged(values.Get(kLightDirection), normalize(direction));
  if (vec3<float> position; krQVR::getGroupValue(attributes, u"lightPosition", position))
    setIfChanged(values.Get(kLightPosition), position);
}

AShadower* NativeShadowCaster::cloneShadower() const {
  return static_cast<AShadower*>(m_shadower->Clone());
}

AShadower* NativeShadowCaster::createNewShadower() {
  // A clone that only this list refers to is free and is handed out again. Whoever asks twice
  // without attaching the first gets the same one twice.
  for (AShadower* clone : m_shadowerClones)
    if (clone->RefCount() == 1) return clone;  // no light holds it
  return m_shadower ? m_shadowerClones.emplace_back(cloneShadower()).Get() : nullptr;
}

void NativeShadowCaster::giveShadowerTo(LightInstance& light) {
  AShadower* const shadower = createNewShadower();
  // The light comes before the parameters, because setSpotParameters asks the shadower for its
  // parent light.
  light.Shadower(shadower);
  if (shadower) updateShadowerParameters(*shadower);
}

void NativeShadowCaster::updateShadowers(bool recreated) {
  const int stamp = m_manager->getDevice()->UpdateStamp();
  // Clones without a light are copies of the old shadower and could be handed out again, so they
  // go. Those that remain have a light, which the loop relies on.
  if (recreated) std::erase_if(m_shadowerClones, [](AShadower* c) { return !c->ParentLight(); });
  for (AutoPtr<AShadower>& clone : m_shadowerClones) {
    if (recreated) {
      LightInstance* const light = clone->ParentLight();
      clone = cloneShadower();
      light->Shadower(clone);
      light->Stamp(stamp);
    } else {
      clone->Stamp(stamp);
    }
    updateShadowerParameters(*clone);
  }
}

void NativeShadowCaster::notifyShadowerLights() {
  const int stamp = m_manager->getDevice()->UpdateStamp();
  for (AShadower* clone : m_shadowerClones) {
    clone->Stamp(stamp);
    LightInstance* const light = clone->ParentLight();
    // A clone that waits to be used again has no light to tell.
    if (!light) continue;
    light->LightProperties()->ShadowMapTransform(m_viewProjection);
    light->LightProperties()->ShadowMap(m_shadowMap);
    light->Stamp(stamp);
  }
}

}  // namespace krDrawBridge
