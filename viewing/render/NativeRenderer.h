#pragma once

#include <array>
#include <functional>
#include <memory>

#include "drawbridge/mirror/ScriptsInterpreter.h"
#include "drawbridge/mirror/WorldManager.h"
#include "drawbridge/nodes/GlobalLODStrategy.h"
#include "drawbridge/shadows/ShadowManager.h"
#include "qvr/raytracing/BrixtelProxy.h"
#include "qvr/raytracing/MultiWorld.h"
#include "qvr/styles/StyleProxy.h"
#include "viewing/camera/ViewState.h"
#include "viewing/render/HdrFormat.h"
#include "viewing/render/MultiPassAA.h"

namespace krViewing {

// Draws the frames of one view from the bridge's worlds. Its owner holds it in an AutoPtr, hands it
// the managers and proxies, calls `initialize`, and then for each frame `setTargets` and
// `renderScene`. Before `initialize` and after `cleanup` it draws nothing. For the thread that
// draws.
//
// The sources: NativeRenderer.cpp for life and settings, Frame.cpp for the order of a frame,
// FrameKinds.cpp for the four ways to draw the scene, PostPasses.cpp for bloom, tone mapping, fade
// and anti-aliasing, Stereo.cpp for the camera of each eye.
class NativeRenderer : public FragmentRenderer {
 public:
  // The bits of the draw elements. That of value 2 draws nothing.
  enum DrawElement : int {
    kDrawScene = 1,  // with its selection and cross-sections
    kDrawBackplate = 4,
    kDrawEnvironment = 8,
    kDrawOverlay = 16,
    kDrawLocators = 32,  // and manipulators
    kDrawOffscreen = 64,
  };
  using SaveViewportCallback = std::function<void(AVirtualDevice*, ATarget*)>;

  // The camera is shared with the caller; for null it makes a perspective one.
  explicit NativeRenderer(kr::Reference<Camera> camera);
  NativeRenderer(const NativeRenderer&) = delete;
  NativeRenderer& operator=(const NativeRenderer&) = delete;
  ~NativeRenderer() override;

  // After registerRendererScripts and registerDrawAgents. Only the first call does anything; false
  // for a context without a device. The context is borrowed.
  virtual bool initialize(ADrawContext* context);
  bool isInitialized() const { return m_initialized; }
  virtual void cleanup();  // lets go of all it holds, for good
  virtual void triggerRedraw();
  virtual void reset() {}
  void stop() {}
  void setTextureSizeLimit(int) {}
  AVirtualDevice* getDevice() const { return m_context ? m_context->VirtualDevice() : nullptr; }
  krDrawBridge::ScriptsInterpreter* getScriptInterpreter() const { return m_interpreter.get(); }

  // What it draws, and with what. Any may be null.
  void setWorldManager(kr::Reference<krDrawBridge::WorldManager> worlds) { m_worlds = worlds; }
  kr::Reference<krDrawBridge::WorldManager> getWorldManager() const { return m_worlds; }
  void setWorldIndex(int index);  // has the manager create that view's worlds
  int getWorldIndex() const { return m_worldIndex; }
  bool setDrawElements(int elements);  // true when they have changed
  int getDrawElements() const { return m_drawElements; }
  void setLODStrategy(krDrawBridge::GlobalLODStrategy* strategy) { m_lodStrategy = strategy; }
  void setStyleProxy(kr::Reference<krQVR::StyleProxy> proxy) { m_style = proxy; }
  kr::Reference<krQVR::StyleProxy> getStyleProxy() const { return m_style; }
  void setSSAOProxy(kr::Reference<krQVR::SSAOProxy> proxy) { m_occlusion = proxy; }
  kr::Reference<krQVR::SSAOProxy> getSSAOProxy() const { return m_occlusion; }
  void setBrixtelProxy(kr::Reference<krQVR::BrixtelProxy> proxy) { m_rayTracer = proxy; }
  kr::Reference<krQVR::BrixtelProxy> getBrixtelProxy() const { return m_rayTracer; }
  void setShadowManager(kr::Reference<krDrawBridge::ShadowManager> shadows) { m_shadows = shadows; }
  kr::Reference<krDrawBridge::ShadowManager> getShadowManager() const { return m_shadows; }
  void enableWireframeMode(bool on) { m_wireframe = on; }
  bool isWireframe() const { return m_wireframe; }
  void enableSelectionWireframeMode(bool on) { m_selectionWireframe = on; }
  bool isSelectionWireframe() const { return m_selectionWireframe; }
  void setEnableSelectionDraw(bool on) { m_drawsSelection = on; }
  bool isSelectionDrawEnabled() const { return m_drawsSelection; }

  // Takes over what the host has set of another viewport: wireframes, selection, eyes and camera.
  void copyViewSettings(const NativeRenderer& other);

  // Cameras. Those of the overlay and the backplate are parallel and count in pixels. An override,
  // as each tile of a snapshot has, takes a camera's place until it is set to null.
  kr::Reference<ViewState> getViewState() const { return m_viewState; }
  kr::Reference<Camera> getCamera() const;
  ARenderCamera* getNativeCamera() const;
  ARenderCamera* getUiCamera() const;
  ARenderCamera* getBackplateCamera() const;
  void setViewport(int x, int y, int width, int height);
  void getViewport(int& x, int& y, int& width, int& height) const;
  void setUiWindow(double x, double y, double width, double height);
  void setBackplateWindow(double x, double y, double width, double height);
  void setOverriddenSceneCamera(ARenderCamera* camera) { m_sceneOverride = camera; }
  // With the part of the targets that the overlay then fills, as fractions, y from the bottom.
  void setOverriddenUiCamera(ARenderCamera* camera, const vec4<float>& region = {0, 0, 1, 1});
  void setOverriddenBackplateCamera(ARenderCamera* camera) { m_backplateOverride = camera; }

  // Targets, which it holds until it gets others. What is drawn over the scene whatever its depth
  // uses the late one.
  void setTargets(ATarget* color, ATarget* depthStencil, ATarget* lateDepthStencil);
  ATarget* getColorBuffer() const { return m_colorBuffer; }
  // The part of the targets that is drawn into, as fractions, y from the bottom.
  void setViewportRegion(double x, double y, double width, double height);
  void getViewportRegion(double& x, double& y, double& width, double& height) const;
  // Made linear while isLinearizingInput(). A cut-out is drawn on a page of that colour, white in
  // place of black, which is taken away at the end: that leaves colours multiplied by their alpha.
  void setClearColor(const double rgba[4], bool isCutOut = false);
  void getClearColor(double rgba[4]) const;

  // A frame.
  void renderScene();
  virtual void preRender();
  virtual void mainRender();
  virtual void postRender();
  bool RenderFrame() override;  // one pass of mainRender
  AFragment* getMainFragment() const;
  // For a picture in tiles: the levels that its whole view asks for, from the next frame on. The
  // target only gives the size; the tiles keep the levels while LodAgent is off.
  void chooseLevelsOfDetail(ATarget* target);
  bool hasBackplate() const;  // one that is shown
  int getTileMargin() const;  // how many pixels the effects must see beyond each side of a tile
  // Rows without gaps, the top one first. False without a colour buffer, or beyond its edges.
  bool copyRenderedBuffer(unsigned char* destination, HdrFormat format, const vec2<int>& origin,
                          const vec2<int>& size, EColorWriteEnable channels) const;
  // Called once, with the target of the next frame, by `saveViewport`: the owner knows when all
  // viewports in the target are drawn.
  void setSaveViewportCB(SaveViewportCallback callback) { m_saveViewport = std::move(callback); }
  void saveViewport();
  bool enableSynchronizedSwap(bool on);
  bool isSynchronizedSwapEnabled() const { return m_synchronizedSwap; }

  // The passes after the scene. Tone mapping, bloom values and the level count from `initialize`
  // on; a style takes the place of tone mapping, and ray tracing that of anti-aliasing.
  void setUseToneMapping(bool on);
  void updateToneMappingParams();  // from the style proxy
  float getGlobalPhysicalScale() const;
  void setUseBloom(bool on) { m_useBloom = on; }
  // 1 is the light that is shown as white; the radius is in pixels.
  void setBloomParameters(float threshold, float intensity, int radius);
  void setUseFade(bool on) { m_useFade = on; }
  void setFadeFactor(float factor) { m_fadeFactor = factor; }
  void setFadeColor(float red, float green, float blue) { m_fadeColor = {red, green, blue}; }
  void setMPAALevel(int level);  // 1 to 9 draw 2 to 16 passes, any other draws one

  // Stereo comes before manual stereo, and that before the adjustment. The eye that is drawn is
  // the camera's active one.
  virtual void enableStereo();
  virtual void disableStereo();
  virtual void setStereoEyeDistance(float distance);
  virtual float getStereoEyeDistance() const;
  virtual void setStereoAutoEyeDistanceAdjust(bool on);
  virtual void setStereoAutoEyeDistanceAdjustFactor(float factor);
  virtual float getStereoAutoEyeDistanceAdjustFactor() const;
  virtual void setFocusDistance(float distance);
  virtual float getFocusDistance() const;
  virtual void resetFocusDistance();  // to the middle between the clipping planes
  // See CameraAdjustment for the values.
  void enableCameraAdjustment(double minX, double minY, double maxX, double maxY, double offsetX,
                              double offsetY, double pitch, double yaw, double roll, double right,
                              double up, double back);
  void disableCameraAdjustment();
  void enableManualStereo(double leftMinX, double leftMinY, double leftMaxX, double leftMaxY,
                          double rightMinX, double rightMinY, double rightMaxX, double rightMaxY,
                          double leftOffsetX, double leftOffsetY, double rightOffsetX,
                          double rightOffsetY, double leftPitch, double leftYaw, double leftRoll,
                          double rightPitch, double rightYaw, double rightRoll, double leftMoveX,
                          double leftMoveY, double leftMoveZ, double rightMoveX, double rightMoveY,
                          double rightMoveZ);
  void disableManualStereo();
  // The first two set up one camera for the whole thread, which holds until either is called again.
  static ARenderCamera* getStereoCamera(bool leftEye, kr::Reference<Camera> camera,
                                        double eyeDistance);
  ARenderCamera* getManualStereoCamera(bool leftEye, kr::Reference<Camera> camera) const;
  ARenderCamera* getAdjustCamera(kr::Reference<Camera> camera);

  static const vec2<float> myJitterPattern[16];  // in pixels

 private:
  using WorldType = krDrawBridge::WorldType;
  struct Fragments {
    AutoPtr<AFragment> clear, scene, overlay, selection, fade, bloom, toneMap;
    AutoPtr<AFragment> cutOut;  // takes the page away without a tone curve
    AutoPtr<AFragment> effect;  // never run: it carries an anti-aliasing pass's camera and target
  };

  void initializeScripts();
  void initializeAntiAliasing();
  void initializeLevelPass();

  bool isRayTraced() const { return m_rayTracer && m_rayTracer->isEnabled(); }
  bool isStyled() const { return m_style && m_style->isEnabled(); }
  bool isOccluded() const { return m_occlusion && m_occlusion->isEnabled(); }
  bool isMultiPass() const { return m_passCount > 0 && !isRayTraced(); }
  bool isToneMapperActive() const;
  bool draws(int elements) const { return m_drawElements & elements; }
  krQVR::ParameterProxy* mainProxy() const;
  IWorld* world(WorldType type) const;
  vec4<float> viewport() const;
  ARenderCamera* getSceneCamera();
  ARenderCamera* backplateCamera() const;
  IRenderCamera* overlayCamera() const { return m_uiOverride ? m_uiOverride.Get() : getUiCamera(); }

  void drawFrame(ATarget* target, IRenderCamera* camera, AFragment* main);
  void beginFrame(AFragment* main);
  void chooseLevelsOfDetail(ATarget* target, IRenderCamera* camera);
  void drawScene(ATarget* target, IRenderCamera* camera, AFragment* main);
  void drawOverScene(ATarget* target, IRenderCamera* camera);
  void drawSelection(WorldType type, ATarget* target, IRenderCamera* camera);
  void drawInFront(WorldType type, ATarget* target, IRenderCamera* camera);
  void renderWorld(IWorld* world, ATarget* target, IRenderCamera* camera, AFragment* fragment);
  void clearTargets(int flags, ATarget* target);
  void setDepthTarget(ATarget* depth);

  void RenderGpuNormalFrame(ATarget* target, IRenderCamera* camera);
  void RenderGpuSSAOFrame(ATarget* target, AFragment* fragment, IRenderCamera* camera);
  void RenderGpuNPRFrame(ATarget* target, AFragment* fragment, IRenderCamera* camera);
  void RenderBrixtelFrame(ATarget* target, AFragment* fragment, IRenderCamera* camera);
  void drawBackplate(ATarget* target);
  void drawDepths(WorldType type, ATarget* target, IRenderCamera* camera);
  void prepareStrokes(ATarget* target, ATarget* depth, IRenderCamera* camera);
  void placeTracedBackplate(const ATarget& target);

  void drawPasses(ATarget* target);
  void finishScene(ATarget* scene, IRenderCamera* camera, bool blooms, bool mapsTones,
                   ATarget* target);
  void takePageAway(ATarget* source, ATarget* destination);
  void applyBloom(ATarget* source, ATarget* destination);
  void ApplyTonemappingToFrame(ATarget* source, ATarget* destination);
  void applyFade(ATarget* source);

  bool m_initialized = false;
  ADrawContext* m_context = nullptr;
  std::unique_ptr<krDrawBridge::ScriptsInterpreter> m_interpreter;  // null: nothing can be drawn
  Fragments m_fragments;

  kr::Reference<krDrawBridge::WorldManager> m_worlds;
  int m_worldIndex = 0, m_drawElements = 15;
  AutoPtr<krQVR::MultiWorld> m_combinedWorlds;  // for one pass of an effect over several worlds
  krDrawBridge::GlobalLODStrategy* m_lodStrategy = nullptr;  // borrowed
  APipeline m_levelPass, m_tracedLevelPass;
  AutoPtr<TraversalState> m_levelPassState;
  kr::Reference<krQVR::StyleProxy> m_style;
  kr::Reference<krQVR::SSAOProxy> m_occlusion;
  kr::Reference<krQVR::BrixtelProxy> m_rayTracer;
  kr::Reference<krDrawBridge::ShadowManager> m_shadows;
  bool m_wireframe = false, m_selectionWireframe = false, m_drawsSelection = true;

  kr::Reference<ViewState> m_viewState, m_uiViewState, m_backplateViewState;
  AutoPtr<ARenderCamera> m_sceneOverride, m_uiOverride, m_backplateOverride;
  kr::Reference<Camera> m_adjustCamera;
  bool m_cameraAdjusted = false, m_manualStereo = false;  // through this renderer

  AutoPtr<ATarget> m_colorBuffer, m_depthStencil, m_lateDepthStencil;
  ATarget* m_frameTarget = nullptr;  // in place of the colour buffer, while a faded frame is drawn
  std::array<double, 4> m_region{0, 0, 1, 1};
  vec4<float> m_clearColor;
  bool m_isCutOut = false;
  SaveViewportCallback m_saveViewport;
  bool m_synchronizedSwap = false;

  bool m_useBloom = false, m_useFade = false;
  int m_bloomMargin = 0;
  float m_fadeFactor = 0;
  vec3<float> m_fadeColor;
  int m_passCount = 0;  // of anti-aliasing; 0: off
  AutoPtr<MPAARenderer> m_passRenderer;
  AutoPtr<MultiPassAAIterator> m_passIterator;
  AutoPtr<FrameAccumulator> m_accumulator;
};

}  // namespace krViewing
