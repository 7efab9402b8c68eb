/*
 * Keeps the native shadow casters of the lights and draws their shadow maps. addShadowCaster()
 * swaps a light's caster for a native one, synchronize() hands the casters the news from the
 * worlds and tells whether a map is due, and prepareShadows() then draws the maps through
 * drawMap(). The casters share the script fragments and the interpreter, so the inputs are set
 * anew before each map. The shadow ids that mark a render node as a caster also decide which nodes
 * cast in the ray tracer, so drawn and traced shadows agree.
 */
#include "drawbridge/shadows/ShadowManager.h"

#include <algorithm>
#include <ranges>
#include <string>

#include "drawbridge/fragments/Names.h"
#include "drawbridge/nodes/GlobalLODStrategy.h"
#include "drawbridge/shadows/CutAgent.h"
#include "drawbridge/shadows/NativeShadowCaster.h"
#include "qvr/Constants.h"
#include "qvr/WorldWalk.h"

namespace krDrawBridge {
namespace {

using krQVR::setInput;
using krScene::ShadowCaster;

// The pieces of such a literal join without a gap, so each piece but the last has to end with its
// comma.
constexpr char16_t kShadowCasterAgents[] =
    u"DrawFilterAgent,ShadowCastingFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,SwapAgent,"
    u"FilterShadowIdAgent,CutAgent,TextureAgent,DrawAgent";
// These agents draw a list of single nodes, also while their world shows those merged.
constexpr char16_t kShadowTextureMapAgents[] =
    u"ConsolidationFilterAgent,ShadowCastingFilterAgent,RealizeBoxAgent,FrustumAgent,LodAgent,"
    u"SwapAgent,CutAgent,TextureAgent,DrawAgent";

// Scattered places about a texel, for the blurs of the environment's shadow.
constexpr vec2<float> kKernel9[] = {{-0.9830, -0.8604}, {0.7011, 0.6547},  {-0.1544, -0.1842},
                                    {0.1523, 0.9535},   {-0.8472, 0.0683}, {0.6289, -0.1241},
                                    {-0.6236, 0.8356},  {0.7726, 0.9557},  {-0.5743, 0.4721}};
// The coordinates lie between -1 and 1. updateELGS_Parameters() passes this set twice, once as it
// stands and once scaled down to a fraction of the map.
constexpr vec2<float> kKernel25[] = {
    {-0.3701, -0.4905}, {0.2148, -0.0923},  {-0.0591, 0.7846}, {0.3922, 0.9386},
    {0.9266, 0.2963},   {0.7280, -0.3659},  {0.3594, 0.6035},  {-0.4054, -0.6120},
    {0.9786, 0.1153},   {-0.9910, -0.7483}, {0.7080, 0.6890},  {0.1177, 0.6223},
    {0.0049, 0.5652},   {-0.0885, -0.2689}, {-0.6188, 0.0492}, {-0.7565, 0.8891},
    {-0.3024, 0.6480},  {0.0104, -0.6793},  {0.1943, -0.6733}, {0.2912, -0.9993},
    {-0.2604, -0.7993}, {-0.1779, -0.1378}, {0.1539, 0.4042},  {-0.5046, -0.1727},
    {0.4817, -0.0826}};

AFragment* acquire(const char16_t* name) {
  return QVR::Utilities::ScriptFragmentHelper::AcquireFragment(Intern(name));
}

void setAgents(AFragment* script, const char16_t* agents) {
  setInput(script, krQVR::kDrawAgents, agents);
  setInput(script, krQVR::kMultiThreaded, true);
  if (InParameter* input = script ? script->Input(krQVR::kDrawAgents) : nullptr)
    input->IsNotSharableParam(true);
}

void setKernel(AFragment& fragment, UString* name, std::span<const vec2<float>> kernel,
               float scale = 1) {
  // A script without this input is left as it is, so a kernel that a script doesn't know does no
  // harm.
  InParameter* const input = fragment.Input(name);
  if (!input) return;
  std::vector<vec2<float>> places;
  for (const vec2<float>& place : kernel) places.push_back(place * scale);
  input->SetArray(places.data(), int(places.size()));
}

bool isShownInScene(const ARenderNode& renderNode) {
  // A render node without a bridge has no scene node that could be asked, and counts as shown.
  const QVRBridge* const bridge = QVRBridge::of(renderNode);
  return !bridge || bridge->getSceneNode()->isWorldVisible();
}

// The ray tracer's shadows come from the nodes that are visible to transmitted light. What doesn't
// even darken its surroundings is a grip, and stays out of sight.
void setCastsTracedShadow(ARenderNode& node, IObjectManager* manager, bool casts) {
  // The attributes are read, changed in one flag and written back as a whole, which keeps the
  // others. A node that has the wanted value already isn't written at all.
  QVR::Brixtel::NodeAttributes attributes;
  QVR::Brixtel::Attributes::GetNodeAttributes(&node, attributes);
  if (attributes.TransmissionVisibility() == casts || !attributes.OcclusionVisibility()) return;
  attributes.TransmissionVisibility(casts);
  QVR::Brixtel::Attributes::SetNodeAttributes(&node, manager, attributes);
}

bool castsDrawnShadow(ARenderNode& node) {
  // A node counts as a caster once it carries at least one shadow id. One that isn't a RenderNode
  // carries none, so it doesn't count.
  const RenderNode* const own = queryAs<RenderNode>(&node);
  return own && own->ShadowIds().size() > 0;
}

}  // namespace

ShadowManager::ShadowManager(ADrawContext* context) : m_context(context), m_interpreter(context) {
  createShadowFragment();
}

// Ends the monitoring that addShadowCaster() began, so that no deletion signal reaches a manager
// that is gone.
ShadowManager::~ShadowManager() { clearMonitoredDeletions(); }

void ShadowManager::createShadowFragment() {
  // Comes first, since both lists of agents name the CutAgent and it has to be known by that name
  // when they are used.
  ObjModel::Factory().AddObject(Intern(u"CutAgent"), new CutAgent);
  m_sharpMap = acquire(u"VE_SharpShadowMap");
  m_softMap = acquire(u"VE_SoftShadows_Map");
  m_environmentDepths = acquire(u"krELGS_CastersDepthMapScript");
  m_environmentShadow = acquire(u"krELGS_ComputeShadowTextureMapScript");

  // One renderer serves the sharp and the soft map. The two scripts of the environment get their
  // agents by name instead, because their lists differ.
  const AutoPtr<ARenderer> renderer(new ScriptPipeRenderer(kShadowCasterAgents));
  krQVR::setIfChanged(renderer->Parameters().Get(Intern(u"MultiThreaded")), true);
  setInput(m_sharpMap, krQVR::kRenderer, renderer.Get());
  setInput(m_softMap, krQVR::kRenderer, renderer.Get());
  setAgents(m_environmentDepths, kShadowCasterAgents);
  setAgents(m_environmentShadow, kShadowTextureMapAgents);

  // Depths need no normals or coordinates.
  const AutoPtr<InParameter> computeMissing(
      new InParameter(nullptr, krQVR::kComputeMissingChannel, AParameter::kBool, 0));
  // One parameter object with this value is added to each of the four fragments.
  computeMissing->AsBool(false);
  for (AFragment* fragment : {m_sharpMap, m_softMap, m_environmentDepths, m_environmentShadow}) {
    if (fragment && fragment->Output(0)) FragmentGraph::Disconnect(fragment->Output(0));
    krQVR::AddRenderParameter(fragment, computeMissing);
  }
}

// The nodes of other worlds may have traced shadow flags that don't fit these casters, so the next
// synchronize() walks through all nodes and not just the new ones.
void ShadowManager::setWorldManager(kr::Reference<WorldManager> worlds) {
  m_worlds = worlds;
  renewTracedCasters();
}

void ShadowManager::setLODStrategy(GlobalLODStrategy* strategy) { m_lodStrategy = strategy; }

bool ShadowManager::isLODRefining() { return m_lodStrategy && m_lodStrategy->lodChanged(false); }

// A null caster comes back as null. If the light id leads to no light, the native caster is
// managed all the same but put in no light. It gets its manager before the light and the
// appearances come to know it.
ShadowManager::CasterRef ShadowManager::addShadowCaster(CasterRef caster) {
  if (!caster || hasShadowCaster(caster)) return caster;
  const kr::Reference<NativeShadowCaster> native(new NativeShadowCaster(*caster));
  native->setShadowManager(this);
  const auto node = krScene::Node::getNodeById(caster->getLightId());
  if (auto* const light = dynamic_cast<krScene::Light*>(node.get())) {
    light->removeShadowCaster(caster);
    light->addShadowCaster(native);
  }
  native->rebind();  // links the receiving appearances
  // The list holds plain pointers and keeps no caster alive. What takes an entry out again is the
  // monitored deletion, which ends in onDeleted(), so these two lines belong together.
  m_casters.push_back(native.get());
  monitorDeletion(*native);
  return native;
}

bool ShadowManager::hasShadowCaster(const CasterRef& caster) const {
  return std::ranges::count(m_casters, caster.get()) > 0;
}

// Compares addresses and doesn't look into the caster, which is being deleted.
void ShadowManager::onDeleted(ShadowCaster* caster) { std::erase(m_casters, caster); }

// The cast is valid because addShadowCaster() puts nothing but native casters in the list. Callers
// loop over this copy, so it doesn't matter to them if onDeleted() shrinks m_casters meanwhile.
ShadowManager::Casters ShadowManager::casters() const {
  Casters all;
  for (ShadowCaster* caster : m_casters) all.emplace_back(static_cast<NativeShadowCaster*>(caster));
  return all;
}

// Numbers begin with 2 and are put to the original name each time, so they don't pile up. With
// "shadow" taken, it tries "shadow" with 2, then "shadow" with 3, until no caster has the result.
IString ShadowManager::unusedShadowId(const IString& name) const {
  const auto all = casters();
  const auto isUsed = [&](const IString& id) {
    return std::ranges::any_of(all, [&](const auto& other) { return other->getShadowId() == id; });
  };
  IString id = name;
  for (int number = 2; isUsed(id); ++number) id = krQVR::numbered(name.asWChar(), number).String();
  return id;
}

bool ShadowManager::synchronize() {
  bool mustDraw = false;
  const auto all = casters();
  // Both kinds of news are taken once, before the loop, so that each caster hears the same.
  const auto newNodes = m_worlds ? m_worlds->takeNewNodes() : WorldManager::RenderNodes();
  const bool haveChanged = m_worlds && m_worlds->takeShadowsChanged();
  // The last first: of a light's casters it has the parts that are below receivers of several.
  for (const auto& caster : std::views::reverse(all)) {
    // Stands before the test of the mask: a caster that is masked out now skips its update, but
    // must still hear of nodes that are reported just once.
    caster->markNewNodes(newNodes);
    if (haveChanged) caster->setDirty(ShadowCaster::kDirtyRefresh, true);
    if (caster->getVisibilityMask() == 0) continue;
    if (caster->getShadowType() == ShadowCaster::kShadowTypeCascaded)
      caster->setSceneCamera(m_sceneCamera);
    // The call is made for each caster that gets here, even when an earlier one has already asked
    // for a drawing.
    mustDraw |= caster->update();
  }
  // Reads the shadow ids of the nodes and the state of the casters, so it has to follow their
  // updates.
  updateTracedCasters(all, newNodes);
  return mustDraw;
}

// While there is any drawn shadow, the nodes that cast one also cast the traced ones; else all do.
// The cost is linear in the world when the casters have changed, and else in the new nodes.
void ShadowManager::updateTracedCasters(const Casters& all,
                                        const WorldManager::RenderNodes& newNodes) {
  if (!m_worlds || (newNodes.empty() && !m_tracedCastersOutdated)) return;
  // If there are casters but none wants the traced ones to follow, the work is put off: the flag
  // stays set, and a later call walks the whole worlds, including nodes that came in between.
  if (!all.empty() && std::ranges::none_of(all, &NativeShadowCaster::updatesRTCasters))
    return renewTracedCasters();  // once they follow again
  // Suppose the block carries a shadow id and the ground none. With named casters the block casts
  // traced shadows and the ground doesn't; without any, areNamed is false and both do.
  const bool areNamed = std::ranges::any_of(all, &NativeShadowCaster::hasCasterNodes);
  const auto update = [&](ARenderNode& node, UpdateObjectManager* manager) {
    if (!(node.Flags() & kNodeConsolidated))
      setCastsTracedShadow(node, manager, !areNamed || castsDrawnShadow(node));
  };
  // The flag is cleared before the walk, so a renewal that is asked for during it is kept for the
  // next call.
  const bool isOutdated = std::exchange(m_tracedCastersOutdated, false);
  for (const WorldType type : {kDefaultWorld, kUnplacedRayTracedWorld}) {
    // The new nodes come in one list for all worlds. Each is updated just where the object manager
    // is the one that its bridge names, and a node without a bridge is passed over.
    const kr::Reference<UpdateObjectManager> manager = m_worlds->getObjectManager({type, 0});
    if (isOutdated)
      krQVR::forEachNode(m_worlds->getWorld(type, 0),
                         [&](ARenderNode& node) { update(node, manager.get()); });
    else
      for (const AutoPtr<ARenderNode>& node : newNodes)
        if (const QVRBridge* bridge = QVRBridge::of(*node))
          if (bridge->getObjectManager() == manager) update(*node, manager.get());
  }
}

// Goes by the ids on the node itself, so only casters whose shadow the node was part of must draw
// again. Others keep their maps.
void ShadowManager::onNodeLeaves(ARenderNode& node) {
  const auto* own = queryAs<RenderNode>(&node);
  if (!own || own->ShadowIds().size() == 0) return;
  for (const auto& caster : casters())
    if (own->HasShadowId(caster->getShadowId()))
      caster->setDirty(ShadowCaster::kDirtyCasters, true);
}

// The ready state is recorded before the early return. For a device that is lost and comes back,
// ready goes false, true, true: the first call draws nothing, the second forces each map and the
// third draws just what has changed. The very first ready call forces them as well. A change of
// levels that is reported while the device isn't ready is thus not lost.
void ShadowManager::prepareShadows() {
  const bool isReady = getDevice() && getDevice()->IsReady();
  const bool levelsChanged = m_lodStrategy && m_lodStrategy->lodChanged(true);
  const bool wasReady = std::exchange(m_deviceWasReady, isReady);
  if (!isReady) return;

  for (const auto& caster : casters())
    if (caster->isEnabled() && caster->isValid() && caster->getVisibilityMask() != 0)
      drawMap(*caster, levelsChanged || !wasReady);
  // The casters share these targets, so they are let go after the last map and not after each.
  m_interpreter.releaseTarget();
  for (AFragment* fragment : {m_environmentDepths, m_environmentShadow, m_softMap, m_sharpMap})
    ScriptsInterpreter::releaseTarget(fragment);
}

void ShadowManager::drawMap(NativeShadowCaster& caster, bool force) {
  // The camera may have moved since synchronize(), and there may be no further frame.
  if (caster.getShadowType() == ShadowCaster::kShadowTypeCascaded) {
    caster.setSceneCamera(m_sceneCamera);
    // An update with nothing to draw ends it here and leaves the map as it is.
    if (caster.isDirty(ShadowCaster::kDirtyRefresh) && !caster.update()) return;
  }
  if (caster.isInELGS_Mode() && m_environmentDepths && m_environmentShadow) {
    updateELGS_Parameters(caster);
    caster.renderELGS_Texture(force, &m_interpreter, m_environmentDepths, m_environmentShadow);
  } else if (AFragment* const fragment = mapFragmentFor(caster)) {
    updateParameters(caster);
    caster.render(force, &m_interpreter, fragment);
  }
}

// PCF and cascaded shadows share the sharp script. The result may be null, which drawMap() tests
// before it sets parameters.
AFragment* ShadowManager::mapFragmentFor(const NativeShadowCaster& caster) const {
  return caster.getShadowType() == ShadowCaster::kShadowTypeExpVariance ? m_softMap : m_sharpMap;
}

void ShadowManager::updateParameters(NativeShadowCaster& caster) {
  AFragment* const fragment = mapFragmentFor(caster);
  const bool isCascaded = caster.getShadowType() == ShadowCaster::kShadowTypeCascaded;
  if (InParameter* const cameras = fragment->Input(kShadowMapLightCameras)) {
    // Cascades fill one slot each from 0 on. Any other type, or a missing list, puts the light's
    // own camera in slot 0.
    const CameraList* const cascades = isCascaded ? caster.getCascadedLightCameras() : nullptr;
    if (!cascades) cameras->SetAt(0, caster.getLightCamera());
    for (int i = 0; cascades && i < cascades->Count(); ++i) cameras->SetAt(i, (*cascades)[i]);
  }
  vec2<float> exponents;
  caster.getShadowExpFactor(exponents.x, exponents.y);
  setInput(fragment, kShadowMapTarget, caster.getShadowMapTarget());
  setInput(fragment, kShadowMapLightCamera, caster.getLightCamera());
  setInput(fragment, kShadowMapUseCascades, isCascaded);
  setInput(fragment, kShadowMapUseExponential, fragment == m_softMap);
  setInput(fragment, kShadowMapSoftBorder, caster.getShadowSoftBorder());
  setInput(fragment, kShadowMapUseExpFactor, exponents);
  setInput(fragment, kShadowMapSoftenFlag, caster.getIsSoftEdgesEnabled());
  setInput(fragment, kShadowMapSoftness, caster.getShadowSoftness());
  setInput(fragment, kShadowCSMConstBias, caster.getShadowMapConstBias());
  setInput(fragment, kShadowCSMUseSlopeBias, caster.getUseShadowMapSlopeBias());
}

void ShadowManager::updateELGS_Parameters(NativeShadowCaster& caster) {
  IRenderCamera* const camera = caster.getLightCamera();
  // With near at 100 and far at 600 the scripts get 500, 0.002 and 100, which spares them the
  // division. Near and far must differ, or the reciprocal is infinite.
  const float near = camera->NearClip(), range = camera->FarClip() - near;
  for (AFragment* fragment : {m_environmentDepths, m_environmentShadow}) {
    setInput(fragment, kShadowMapTarget, caster.getShadowMapTarget());
    setInput(fragment, kShadowMapLightCamera, camera);
    setInput(fragment, kShadowDepthRangeInfo,
             vec4<float>{range, 1 / range, near, caster.castersDistanceToLight()});
  }

  // drawMap() has made sure that both scripts exist.
  AFragment& shadow = *m_environmentShadow;
  setInput(&shadow, kShadowInputTexture, caster.getShadowMapTarget());
  setInput(&shadow, kShadowParameters,
           vec4<float>{caster.getShadowFalloffRange() * 0.2f, caster.getShadowFalloffPower(),
                       caster.getLightRadius(), caster.getShadowDensity()});
  setKernel(shadow, kShadowKernel9sArray, kKernel9);
  setKernel(shadow, kShadowKernel25sArray, kKernel25);
  // A wide blur of 25 samples is grainy; smoothing over two texels or less would not help that.
  const float smoothingTexels = caster.getLightRadius() * 10;
  // A light radius of 0.1 gives 1 texel and no smoothing; 0.3 gives 3 and turns it on. In a map of
  // 256 the kernel is then scaled by 3 / 256, about 0.012 of the map's width.
  setInput(&shadow, kShadowApplyExtraSmoothing, smoothingTexels > 2);
  if (smoothingTexels > 2)
    setKernel(shadow, kShadowScaledKernel25sArray, kKernel25,
              smoothingTexels / float(caster.getMapSize()));
}

void ShadowManager::toggleNotShadowableEnvironNodes(bool on) {
  RenderNodeList receivers;
  for (const auto& caster : casters())
    if (caster->isInELGS_Mode())
      krQVR::forEachNode(caster->getELGS_ReceiverWorld(),
                         [&](ARenderNode& node) { receivers.Add(&node); });

  IWorld* const environment = m_worlds ? m_worlds->getWorld(kEnvironmentWorld, 0) : nullptr;
  krQVR::forEachNode(environment, [&](ARenderNode& node) {
    // Receivers are left alone in both directions. Of the others, turning it on hides all, while
    // turning it off shows just those that are visible in the scene.
    if (receivers.Contains(&node)) return;
    if (on)
      node.SetFlag(kNodeHidden);
    else if (isShownInScene(node))
      node.ClearFlag(kNodeHidden);
  });
}

}  // namespace krDrawBridge
