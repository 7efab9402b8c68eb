// The order of a frame:
//   1. shadow maps, and the choice of levels of detail
//   2. the scene, in one of four ways; as light values if bloom or tone mapping follow
//   3. bloom, then tone mapping, into the frame's target; a cut-out loses its page
//   4. over that, in display values: widgets, highlights, locators, cross-sections, manipulators
//   5. the fade, and last the overlay.
// Anti-aliasing repeats 2 to 4 with a camera that is moved by a part of a pixel.
#include <algorithm>

#include "platform/graphics/scripts/Surroundings.h"
#include "qvr/Constants.h"
#include "qvr/Globals.h"
#include "qvr/WorldWalk.h"
#include "viewing/agents/LodAgent.h"
#include "viewing/render/AgentLists.h"
#include "viewing/render/Names.h"
#include "viewing/render/NativeRenderer.h"
#include "viewing/render/TempTarget.h"

namespace krViewing {

using namespace krDrawBridge;
using krQVR::setInput;

namespace {

// What is drawn also over a traced scene. That has shadows of its own, but these read the maps.
constexpr WorldType kLateWorlds[] = {kSceneWidgetWorld, kLocatorWorld, kOffscreenWorld,
                                     kManipulatorWorld, kOverlayWorld};

constexpr WorldType kWorldsBesideTheScene[] = {
    kEnvironmentWorld, kCrossSectionWorld, kSceneWidgetWorld, kLocatorWorld,
    kOffscreenWorld,   kManipulatorWorld,  kOverlayWorld};

bool readsShadowMap(const ARenderNode& node) {
  const GraphicScheme* const scheme = node.LocalGraphicScheme();
  for (int i = 0; scheme && i < scheme->InstanceCount(); ++i)
    if (const auto* light = queryAs<LightInstance>(scheme->Instance(i)); light && light->Shadower())
      return true;
  return false;
}

bool showsShadows(IWorld* world) {
  bool shows = false;
  krQVR::forEachNode(world, [&](ARenderNode& node) { shows = shows || readsShadowMap(node); });
  return shows;
}

}  // namespace

void NativeRenderer::renderScene() {
  preRender();
  mainRender();
  postRender();
}

void NativeRenderer::preRender() {
  if (!m_interpreter) return;
  LodAgent::RTMode(isRayTraced());  // also for the passes of the shadow maps
  if (m_lodStrategy) {
    m_lodStrategy->PreFrame();
    m_lodStrategy->setTraced(isRayTraced());
    m_interpreter->SetArgument(kGLodStrategy, static_cast<ALODStrategy*>(m_lodStrategy));
  }
  if (isRayTraced()) krQVR::Globals::instance().setUseBackplate(hasBackplate());
  if (m_rayTracer) m_rayTracer->update();
  if (m_style) m_style->update();
  if (m_occlusion) m_occlusion->update();
  const auto readsMaps = [&](WorldType type) { return showsShadows(world(type)); };
  if (m_shadows && (!isRayTraced() || std::ranges::any_of(kLateWorlds, readsMaps))) {
    m_shadows->setSceneCamera(m_sceneOverride ? m_sceneOverride.Get() : getNativeCamera());
    m_shadows->prepareShadows();
  }
  if (const auto camera = getCamera()) m_context->Perspective(!camera->isOrthographic());
}

void NativeRenderer::mainRender() {
  if (!m_interpreter || !m_colorBuffer) return;
  TempTarget unfaded;
  if (m_useFade) m_frameTarget = unfaded.acquire(*m_colorBuffer, m_colorBuffer->Format());
  if (isMultiPass())
    drawPasses(m_frameTarget ? m_frameTarget : m_colorBuffer.Get());
  else
    RenderFrame();
  m_frameTarget = nullptr;
  if (unfaded) applyFade(unfaded);

  if (draws(kDrawOverlay))
    renderWorld(world(kOverlayWorld), m_colorBuffer, overlayCamera(), m_fragments.overlay);
}

void NativeRenderer::postRender() {
  if (!m_interpreter) return;
  if (m_lodStrategy) m_lodStrategy->PostFrame();
  m_interpreter->releaseTarget();
  if (mainProxy()) ScriptsInterpreter::releaseTarget(getMainFragment());
  const Fragments& all = m_fragments;
  for (const AutoPtr<AFragment>* fragment :
       {&all.clear, &all.scene, &all.effect, &all.overlay, &all.selection, &all.fade, &all.bloom,
        &all.toneMap, &all.cutOut})
    ScriptsInterpreter::releaseTarget(*fragment);
  m_passIterator->releaseTarget();
  m_accumulator->releaseTarget();
}

void NativeRenderer::saveViewport() {
  if (m_saveViewport) std::exchange(m_saveViewport, nullptr)(getDevice(), m_colorBuffer);
}

bool NativeRenderer::RenderFrame() {
  AFragment* const main = getMainFragment();
  if (!m_interpreter || !main || !m_fragments.effect || !getDevice()->IsOpen()) return false;

  ATarget* target = m_frameTarget ? m_frameTarget : m_colorBuffer.Get();
  if (isMultiPass()) target = GetParameter(kFinal)->AsTarget();
  IRenderCamera* const camera =
      isMultiPass() ? GetParameter(kCamera)->AsCamera() : getSceneCamera();
  if (!target || !camera) return false;
  drawFrame(target, camera, main);
  return true;
}

void NativeRenderer::drawFrame(ATarget* target, IRenderCamera* camera, AFragment* main) {
  const bool hasScene = draws(kDrawScene | kDrawBackplate | kDrawEnvironment);
  const bool wantsBloom = m_useBloom && hasScene;
  const bool wantsToneMap =
      isToneMapperActive() && !isStyled() && (hasScene || draws(kDrawOffscreen));
  // Without memory for the light values the frame does without both.
  TempTarget unfinished;
  if (wantsBloom || wantsToneMap)
    unfinished.acquire(*target, kFormatRGBA32F);
  else if (m_isCutOut)
    unfinished.acquire(*target, target->Format());
  const bool toneMap = wantsToneMap && unfinished;
  ATarget* const scene = unfinished ? unfinished : target;

  beginFrame(main);
  clearTargets(EClearFlags::kClearColor | kClearDepth, scene);
  if (hasScene) drawScene(scene, camera, main);
  if (unfinished) finishScene(scene, camera, wantsBloom, toneMap, target);

  if (hasScene) renderWorld(world(kSceneWidgetWorld), target, camera, m_fragments.scene);
  drawOverScene(target, camera);
  if (draws(kDrawOffscreen) && !toneMap) drawInFront(kOffscreenWorld, target, camera);
  if (draws(kDrawLocators)) drawInFront(kManipulatorWorld, target, camera);
}

void NativeRenderer::beginFrame(AFragment* main) {
  m_context->GlobalGraphicScheme(nullptr);
  m_context->ActiveEffectInstance(nullptr);
  m_context->Invalidate(2);

  setInput(m_fragments.clear, kClearColor, m_clearColor);
  for (AFragment* fragment : {m_fragments.toneMap.Get(), m_fragments.cutOut.Get()}) {
    setInput(fragment, kIsCutOut, m_isCutOut);
    setInput(fragment, kPage, vec3<float>{m_clearColor.x, m_clearColor.y, m_clearColor.z});
  }
  for (AFragment* fragment :
       {m_fragments.clear.Get(), m_fragments.scene.Get(), m_fragments.selection.Get(), main}) {
    setInput(fragment, kViewport, viewport());
    setInput(fragment, kDepthStencil, m_depthStencil.Get());
  }
  setInput(main, kMultiThreaded, true);
  setInput(m_fragments.selection, kIsWireframe, m_selectionWireframe);
}

void NativeRenderer::chooseLevelsOfDetail(ATarget* target) {
  if (!m_interpreter || !m_lodStrategy) return;
  LodAgent::RTMode(isRayTraced());
  for (int round = 0; round < 2; ++round) {  // the second goes by what the first has measured
    m_lodStrategy->PreFrame();
    chooseLevelsOfDetail(target, getNativeCamera());
    m_lodStrategy->PostFrame();
  }
}

// Sizes on the screen are measured in the viewport of the target, so both have to be the device's.
void NativeRenderer::chooseLevelsOfDetail(ATarget* target, IRenderCamera* camera) {
  APipeline& pass = isRayTraced() ? m_tracedLevelPass : m_levelPass;
  const ListOfAgents& agents = pass.Agents();
  LodAgent::Reset();
  if (!LodAgent::IsEnabled() || agents.Count() == 0) return;
  static UString* const strategy = Intern(u"LOD Strategy");
  krQVR::setIfChanged(agents.At(agents.Count() - 1)->Inputs().Get(strategy),
                      static_cast<void*>(static_cast<ALODStrategy*>(m_lodStrategy)));
  const Surroundings surroundings(*m_context);
  getDevice()->SetTargets(1, &target, nullptr);
  getDevice()->Viewport(viewport());
  camera->Activate(*m_context);
  pass.Run(*m_context, m_levelPassState, world(kDefaultWorld));
  // Each world is ranked for itself, or a sky would make the scene coarser.
  for (const WorldType type : kWorldsBesideTheScene) {
    IWorld* const nodes = world(type);
    if (!m_lodStrategy || !nodes || nodes->Count() <= 0) continue;
    m_lodStrategy->PostFrame();
    m_lodStrategy->PreFrame();
    LodAgent::Reset();
    (type == kOverlayWorld ? overlayCamera() : camera)->Activate(*m_context);
    pass.Run(*m_context, m_levelPassState, nodes);
  }
}

void NativeRenderer::drawScene(ATarget* target, IRenderCamera* camera, AFragment* main) {
  if (!isMultiPass() || m_passIterator->IsFirstPass()) chooseLevelsOfDetail(target, camera);
  setInput(main, kDrawAgents, kLodSceneAgentList);
  if (isRayTraced())
    RenderBrixtelFrame(target, main, camera);
  else if (isStyled())
    RenderGpuNPRFrame(target, main, camera);
  else if (isOccluded())
    RenderGpuSSAOFrame(target, main, camera);
  else
    RenderGpuNormalFrame(target, camera);
}

// Draws what the scene's depths may hide.
void NativeRenderer::drawOverScene(ATarget* target, IRenderCamera* camera) {
  if (draws(kDrawScene)) drawSelection(kDefaultWorld, target, camera);
  if (draws(kDrawLocators)) {
    renderWorld(world(kLocatorWorld), target, camera, m_fragments.scene);
    drawSelection(kLocatorWorld, target, camera);
  }
  if (!draws(kDrawScene) || isRayTraced()) return;
  if (!isStyled())  // a style has drawn them with the scene
    for (const WorldType type : {kCrossSectionOutlineWorld, kCrossSectionWorld})
      renderWorld(world(type), target, camera, m_fragments.scene);
  drawSelection(kCrossSectionWorld, target, camera);
}

// The highlight is a grid, clear between its lines. So edges get one that is all line.
void NativeRenderer::drawSelection(WorldType type, ATarget* target, IRenderCamera* camera) {
  if (!m_drawsSelection) return;
  const auto scale = krQVR::Globals::instance().getGlobalParameters()->getNativeParameterByName(
      krQVR::kSelectionGridScale->String());
  const double usual = scale->getValueAsDoubleWithDefault(0, 1);
  if (m_selectionWireframe) scale->setValueAsDouble(0, 0);
  renderWorld(world(type), target, camera, m_fragments.selection);
  if (m_selectionWireframe) scale->setValueAsDouble(0, usual);
}

// Draws a world with depths of its own. Those of the scene are still needed, also where the owner
// gave only one depth target.
void NativeRenderer::drawInFront(WorldType type, ATarget* target, IRenderCamera* camera) {
  IWorld* const nodes = world(type);
  if (!nodes || nodes->Count() <= 0) return;
  TempTarget spare;
  const bool isShared = m_depthStencil && m_lateDepthStencil == m_depthStencil;
  setDepthTarget(isShared ? spare.acquire(*m_depthStencil, m_depthStencil->Format())
                          : m_lateDepthStencil.Get());
  clearTargets(kClearDepth, target);
  renderWorld(nodes, target, camera, m_fragments.scene);
  setDepthTarget(m_depthStencil);
}

void NativeRenderer::renderWorld(IWorld* world, ATarget* target, IRenderCamera* camera,
                                 AFragment* fragment) {
  if (world && world->Count() > 0) m_interpreter->RenderFragment(fragment, camera, world, target);
}

void NativeRenderer::clearTargets(int flags, ATarget* target) {
  setInput(m_fragments.clear, kClearFlag, flags);
  m_interpreter->RenderFragment(m_fragments.clear, nullptr, nullptr, target);
}

void NativeRenderer::setDepthTarget(ATarget* depth) {
  setInput(m_fragments.clear, kDepthStencil, depth);
  setInput(m_fragments.scene, kDepthStencil, depth);
}

IWorld* NativeRenderer::world(WorldType type) const {
  const bool isOfView = type == kDefaultWorld || type == kEnvironmentWorld ||
                        type == kLocatorWorld || type == kCrossSectionWorld ||
                        type == kCrossSectionOutlineWorld;
  return m_worlds ? m_worlds->getWorld(type, isOfView ? m_worldIndex : 0) : nullptr;
}

vec4<float> NativeRenderer::viewport() const {
  return {float(m_region[0]), float(m_region[1]), float(m_region[2]), float(m_region[3])};
}

}  // namespace krViewing
