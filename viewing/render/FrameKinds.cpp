// The four ways to draw backplate, environment and scene into a cleared target.
#include "drawbridge/effects/Clips.h"
#include "platform/graphics/scripts/Surroundings.h"
#include "qvr/WorldWalk.h"
#include "viewing/render/AgentLists.h"
#include "viewing/render/Names.h"
#include "viewing/render/NativeRenderer.h"
#include "viewing/render/TempTarget.h"

namespace krViewing {

using namespace krDrawBridge;
using krQVR::setInput;

namespace {

// Fills the combined world for as long as it lives.
class Combination {
 public:
  explicit Combination(krQVR::MultiWorld& worlds) : m_worlds(worlds) {}
  Combination(const Combination&) = delete;
  ~Combination() { m_worlds.RemoveAll(); }

  void add(IWorld* world) {
    if (world) m_worlds.Add(world);
  }

 private:
  krQVR::MultiWorld& m_worlds;
};

}  // namespace

void NativeRenderer::RenderGpuNormalFrame(ATarget* target, IRenderCamera* camera) {
  drawBackplate(target);
  if (draws(kDrawEnvironment))
    renderWorld(world(kEnvironmentWorld), target, camera, m_fragments.scene);
  if (!draws(kDrawScene)) return;
  setInput(m_fragments.scene, kIsWireframe, m_wireframe);
  renderWorld(world(kDefaultWorld), target, camera, m_fragments.scene);
  setInput(m_fragments.scene, kIsWireframe, false);
}

// Before a backplate the environment only catches shadows, and gets no occlusion.
void NativeRenderer::RenderGpuSSAOFrame(ATarget* target, AFragment* fragment,
                                        IRenderCamera* camera) {
  drawBackplate(target);
  Combination occluded(*m_combinedWorlds);
  if (draws(kDrawEnvironment)) {
    if (hasBackplate())
      renderWorld(world(kEnvironmentWorld), target, camera, m_fragments.scene);
    else
      occluded.add(world(kEnvironmentWorld));
  }
  if (draws(kDrawScene)) occluded.add(world(kDefaultWorld));
  renderWorld(m_combinedWorlds, target, camera, fragment);
}

// The style's graph draws the worlds into a target that we have prepared, the beauty pass, and
// makes the picture from that.
void NativeRenderer::RenderGpuNPRFrame(ATarget* target, AFragment* fragment,
                                       IRenderCamera* camera) {
  InParameter* const beautyInput = m_style->getBeautyPassTarget();
  TempTarget beauty;
  if (beautyInput &&
      beauty.acquire(*target, isToneMapperActive() ? kFormatRGBA32F : target->Format(), false)) {
    beautyInput->AsTarget(beauty);
    clearTargets(EClearFlags::kClearColor, beauty);
  }

  Combination styled(*m_combinedWorlds);
  const bool hasStrokes = draws(kDrawScene) && m_style->hasScannedStroke();
  if (hasBackplate()) {
    ATarget* const behind = beauty ? beauty : target;
    drawBackplate(behind);
    if (draws(kDrawEnvironment))
      renderWorld(world(kEnvironmentWorld), behind, camera, m_fragments.scene);
    if (hasStrokes) prepareStrokes(target, nullptr, camera);
  } else {
    if (draws(kDrawEnvironment)) styled.add(world(kEnvironmentWorld));
    if (hasStrokes) {
      drawDepths(kEnvironmentWorld, target, camera);  // it hides strokes too
      prepareStrokes(target, m_depthStencil, camera);
      clearTargets(kClearDepth, target);
    }
  }
  if (draws(kDrawScene)) {
    styled.add(world(kDefaultWorld));
    styled.add(world(kCrossSectionWorld));
  }

  // The fragment runs also for empty worlds, and for a backplate alone: it is the graph that shows
  // the beauty pass.
  setInput(fragment, kClearColor, m_clearColor);
  setInput(fragment, kClearFlag, int(kClearDepth));
  m_interpreter->RenderFragment(fragment, camera, m_combinedWorlds, target);
  if (draws(kDrawScene)) {
    renderWorld(world(kCrossSectionOutlineWorld), target, camera, m_fragments.scene);
    m_style->clearScannedStrokeStyleData(world(kDefaultWorld));
  }
  if (beauty) beautyInput->AsTarget(nullptr);
}

// One step of the ray tracer. That gives no depths, so those for the highlight are drawn first.
void NativeRenderer::RenderBrixtelFrame(ATarget* target, AFragment* fragment,
                                        IRenderCamera* camera) {
  if (m_drawsSelection && draws(kDrawScene)) {
    AFragment* const scene = m_fragments.scene;
    setInput(scene, kDrawAgents, kCutWorkloadAgentList);
    setInput(scene, kDrawTransparency, false);
    setInput(scene, kIsWireframe, m_wireframe);
    drawDepths(kDefaultWorld, target, camera);
    setInput(scene, kIsWireframe, false);
    setInput(scene, kDrawTransparency, true);
    setInput(scene, kDrawAgents, kSceneAgentList);
  }
  m_rayTracer->showBackplate(draws(kDrawBackplate));
  if (draws(kDrawBackplate)) placeTracedBackplate(*target);

  m_context->BackgroundColor(m_clearColor);
  m_rayTracer->updateWorld(draws(kDrawScene) ? world(kDefaultWorld) : nullptr,
                           draws(kDrawEnvironment) ? world(kEnvironmentWorld) : nullptr);
  m_rayTracer->overrideEnvironmentGraphicSchemes();
  if (auto* const tracer = queryAs<QVR::Brixtel::ABrixtelFragment>(fragment)) {
    setInput(tracer, kCamera, camera);
    setInput(tracer, kFinal, target);
    tracer->Run();
  }
  m_context->GlobalGraphicScheme(nullptr);
}

bool NativeRenderer::hasBackplate() const {
  IWorld* const underlay = world(kUnderlayWorld);
  if (!underlay || underlay->Count() <= 0) return false;
  bool isShown = false;
  krQVR::forEachNode(underlay, [&](ARenderNode& node) { isShown |= !(node.Flags() & kNodeHidden); },
                     {.leavesOnly = true});
  return isShown;
}

// Its depths are those of another camera, and must hide nothing.
void NativeRenderer::drawBackplate(ATarget* target) {
  IWorld* const underlay = world(kUnderlayWorld);
  if (!draws(kDrawBackplate) || !underlay || underlay->Count() <= 0) return;
  renderWorld(underlay, target, backplateCamera(), m_fragments.scene);
  clearTargets(kClearDepth, target);
}

void NativeRenderer::drawDepths(WorldType type, ATarget* target, IRenderCamera* camera) {
  setInput(m_fragments.scene, kDisableColorWrite, true);
  renderWorld(world(type), target, camera, m_fragments.scene);
  setInput(m_fragments.scene, kDisableColorWrite, false);
}

void NativeRenderer::prepareStrokes(ATarget* target, ATarget* depth, IRenderCamera* camera) {
  static ClipCuts sCuts;
  m_context->AddVoidAttachment(QVR::Devices::ICuts::Name(),
                               static_cast<QVR::Devices::ICuts*>(&sCuts));
  const Surroundings surroundings(*m_context);
  getDevice()->Viewport(viewport());
  m_style->prepareScannedStrokeStyle(world(kDefaultWorld), target, depth, camera);
}

// A viewport shows the middle of the window's backplate, and a snapshot what its camera does.
void NativeRenderer::placeTracedBackplate(const ATarget& target) {
  const vec2<float> size{float(target.Width()), float(target.Height())};
  if (!m_backplateOverride) {
    const vec2<float> shown{size.x * viewport().z, size.y * viewport().w};
    return m_rayTracer->updateBackplate({1, 1}, {0, 0}, (size - shown) * 0.5f, shown, shown);
  }

  const vec2<float> tileScale = m_context->TileScale(), tileOffset = m_context->TileOffset();
  const vec2<float> picture{size.x / tileScale.x, size.y / tileScale.y};
  const Camera& camera = *m_backplateViewState->getCamera();
  const krLinear::Point middle = camera.getPosition();
  const vec2<float> scale{float(camera.getWindowWidth()) / picture.x,
                          float(camera.getWindowHeight()) / picture.y};
  const vec2<float> corner{float(middle.x) / scale.x - picture.x / 2,
                           float(middle.y) / scale.y - picture.y / 2};
  m_rayTracer->updateBackplate(scale, {picture.x * tileOffset.x, picture.y * tileOffset.y}, corner,
                               picture, size);
}

}  // namespace krViewing
