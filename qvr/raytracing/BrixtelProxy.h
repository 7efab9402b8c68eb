#pragma once

#include <optional>

#include "qvr/Constants.h"
#include "qvr/ParameterProxy.h"
#include "qvr/raytracing/Refinement.h"
#include "qvr/raytracing/TracedLights.h"

namespace krQVR {

class krEnvironment;

// Drives the ray tracer's fragment of one viewport: its options, worlds, background and lights,
// the materials that are registered with Globals, and how long the picture is refined. Setters
// mostly note what is wanted; `update`, called before each run of the fragment, passes it on.
//
// Not traced are lines, points, texts, image planes, drawing styles and textures that live in
// memory. The unlit material "Unlit_DC" shows only its occlusion, and a decal of one colour covers
// its whole object.
//
// The render device must outlive the proxy. Without a draw context it takes no fragment and only
// keeps its settings.
class BrixtelProxy : public ParameterProxy {
 public:
  using ABrixtelFragment = QVR::Brixtel::ABrixtelFragment;

  BrixtelProxy(RenderDevice* device, ABrixtelFragment* fragment, ADrawContext* context);
  BrixtelProxy(const BrixtelProxy&) = delete;
  BrixtelProxy& operator=(const BrixtelProxy&) = delete;

  void enable(bool on) override;
  bool update() override;  // always true
  // For a new viewport: shares the other's options, and copies its background, its scene light, its
  // occlusion, its trace depth, and whether it has shadows and is enabled.
  void copyState(const kr::Reference<BrixtelProxy>& other);

  // What is traced: the scene and its surroundings, either of which may be null. Both are kept.
  void updateWorld(IWorld* first, IWorld* second);
  // This fragment lights the second world with the proxy's lights, not with its nodes' own.
  void overrideEnvironmentGraphicSchemes();

  // Options, kept in the proxy's group. The time-out is in milliseconds; 0 switches adaptive
  // sampling off, and means no limit for a cluster's threads and processors. No cluster is
  // connected: its settings are only kept.
  void setRTSyncTimeout(const float& time) { setValue(kRTSyncTimeout, time); }
  float getRTSyncTimeout() const { return getValue<float>(kRTSyncTimeout); }
  void setRTUseDoubleBuffering(const bool& on) { setValue(kRTUseDoubleBuffering, on); }
  bool getRTUseDoubleBuffering() const { return getValue<bool>(kRTUseDoubleBuffering); }
  void setRTProgressive(const bool& on) { setValue(kRTProgressive, on); }
  bool getRTProgressive() const { return getValue<bool>(kRTProgressive); }
  void setRTAdaptiveSampling(const float& threshold) { setValue(kRTAdaptiveSampling, threshold); }
  float getRTAdaptiveSampling() const { return getValue<float>(kRTAdaptiveSampling); }
  void setRTIBLMethod(const int& method) { setValue(kRTIBLMethod, method); }
  int getRTIBLMethod() const { return getValue<int>(kRTIBLMethod); }
  void setRTClusterEnable(const bool& on) { setValue(kRTClusterEnable, on); }
  bool getRTClusterEnable() const { return getValue<bool>(kRTClusterEnable); }
  void setRTClusterMasterHostname(const IString& name) { setValue(kRTClusterMasterHostname, name); }
  IString getRTClusterMasterHostname() const { return getValue<IString>(kRTClusterMasterHostname); }
  void setRTClusterMasterPort(const int& port) { setValue(kRTClusterMasterPort, port); }
  int getRTClusterMasterPort() const { return getValue<int>(kRTClusterMasterPort); }
  void setRTClusterMaxRenderThreads(const int& n) { setValue(kRTClusterMaxTotalRenderThreads, n); }
  int getRTClusterMaxRenderThreads() const {
    return getValue<int>(kRTClusterMaxTotalRenderThreads);
  }
  void setRTClusterMaxRenderCPUs(const int& n) { setValue(kRTClusterMaxTotalRenderCPUs, n); }
  int getRTClusterMaxRenderCPUs() const { return getValue<int>(kRTClusterMaxTotalRenderCPUs); }

  // The fragment's render settings.
  void setRTLightMode(int mode);  // 0, 1 or 2, any other counts as 0; kept, but changes no picture
  int getRTLightMode() const;
  void setRTRenderShadows(bool on) { changeSettings().ShadowsOn(on); }
  bool getRTRenderShadows() const { return settings().ShadowsOn(); }
  // How many surfaces one may see through or be mirrored in, one after the other: a solid pane has
  // two, a drinking glass four. Behind them there is only the background. At most 64 count.
  void setRTDesiredTraceDepth(int depth) { changeSettings().DesiredTraceDepth(depth); }
  int getRTDesiredTraceDepth() const { return settings().DesiredTraceDepth(); }
  void setRTNumericalPrecision(float precision) { changeSettings().Precision(precision); }
  float getRTNumericalPrecision() const { return settings().Precision(); }
  void setRTFilterType(int type);
  int getRTFilterType() const { return settings().Filter().Type; }
  void setRTFilterWidth(float pixels);
  float getRTFilterWidth() const { return settings().Filter().Width; }
  void setRTFilterHeight(float pixels);
  float getRTFilterHeight() const { return settings().Filter().Height; }
  void setInteractiveQuality(float frameRate) { changeSettings().DesiredFrameRate(frameRate); }
  float getInteractiveQuality() const { return settings().DesiredFrameRate(); }
  // How far occlusion reaches. Also a ground that only catches shadows blackens what faces it from
  // within that distance: for what hangs above one, take less than its height.
  void setRaytracedAODistance(float distance);
  float getRaytracedAODistance() const { return m_occlusionDistance; }

  // The background. A backplate that is in use takes the environment's place.
  void setClearColor(const vec4<float>& color);  // alpha is ignored
  void setEnvironmentLight(const GroupRef& group);
  void setUseBackgroundGeometry(bool use);
  void showBackplate(bool on);  // without it its light stays
  void updateBackplate(const vec2<float>& cameraScale, const vec2<float>& cameraOffset,
                       const vec2<float>& curtainOffset, const vec2<float>& renderSize,
                       const vec2<float>& viewportSize);

  // These hold for all materials: baked occlusion instead of traced (tell the proxy for snapshots,
  // too, or it takes that back); and, at once, shadows alone.
  void setRTUsePrecalculatedAO(bool use);
  bool getRTUsePrecalculatedAO() const { return m_usePrecalculatedOcclusion; }
  void drawMereShadow(bool on);

  // The light of the surroundings is copied, so it is set again after each change; null gives white
  // light from above, as at first. The others are reported for each frame, one by one, and count
  // from `updateExtraLights` on.
  void setSceneLight(const kr::Reference<krScene::Light>& light);
  kr::Reference<krScene::Light> getSceneLight() const { return m_sceneLight; }
  void clearLights() { setDirty(kDirtySceneLight, true); }  // the scene light is read again
  void setExtraLight(const kr::Reference<krScene::Light>& light);
  void updateExtraLights() { m_lights.updateExtraLights(); }

  // When the limit is reached, `update` pauses this fragment until the picture starts anew.
  void setRTRefineImageMethod(int method);  // a Refinement::Method
  int getRTRefineImageMethod() const { return m_refinement.method; }
  void setRTRefineImageLevels(int levels);
  int getRTRefineImageLevels() const { return m_refinement.levels; }
  void setRTRefineImageMinutes(int minutes);
  int getRTRefineImageMinutes() const { return m_refinement.minutes; }
  bool isRefining() const;             // whether the limits ask for more
  bool isRefiningProgressive() const;  // whether another run would change the picture
  float getCurrentRenderLevel() const { return settings().CurrentRenderLevel(); }
  int getCurrentRenderTime() const { return m_refinement.seconds(); }
  float getCurrentRenderProgress() const { return m_refinement.progress(getCurrentRenderLevel()); }
  bool pauseBXT();
  bool resumeBXT();

  // While this is on, a viewport without the focus doesn't refine.
  void setRTPauseRendering(bool on) { m_pauseWithoutFocus = on; }
  bool getRTPauseRendering() const { return m_pauseWithoutFocus; }
  void setFocus() { m_hasFocus = true; }
  void killFocus() { m_hasFocus = false; }

 protected:
  ~BrixtelProxy() override;

 private:
  using RenderSettings = QVR::Brixtel::RenderSettings;
  using Materials = kr::set<AShader*>;
  enum DirtyCategory {
    kDirtyOcclusionSource = 1,
    kDirtySceneLight,
    kDirtyEnvironment,
    kDirtyClearColor,
    kDirtyOcclusionDistance,
    kDirtyRenderSettings,
  };

  ABrixtelFragment* getBXTFragment() const {
    return dynamic_cast<ABrixtelFragment*>(getFragment());
  }
  QVR::Brixtel::BrixtelProgressiveFragment* getProgressiveFragment() const;
  const RenderSettings& settings() const;
  RenderSettings& changeSettings();
  krEnvironment& environment() const;
  AShader* shownBackground() const;
  int deviceStamp() const { return getDevice() ? getDevice()->UpdateStamp() : 0; }
  void createOptions();

  // The steps of `update`. Each adds the materials that it has changed to `pending`.
  static bool realizeMICs(Materials& pending);
  static void updateBackplateMICParameters(Materials& pending);
  void updateMICSettings(Materials& pending);
  void updateBackground(Materials& pending);
  static void updateMICs(const Materials& pending);

  void updateRefineImageParameters();
  void updateRefinementTime();

  RenderDevice* m_device;
  RenderSettings m_settingsWithoutFragment;
  AutoPtr<IWorld> m_firstWorld, m_secondWorld;
  AutoPtr<QVR::Brixtel::ARefCountedEnvironment> m_environment;
  std::optional<zbq::Vec3f> m_clearColor;
  float m_occlusionDistance = 1000;
  bool m_usePrecalculatedOcclusion = false;
  kr::Reference<krScene::Light> m_sceneLight;
  TracedLights m_lights;
  Refinement m_refinement;
  bool m_paused = false, m_pauseWithoutFocus = false, m_hasFocus = true;
};

}  // namespace krQVR
