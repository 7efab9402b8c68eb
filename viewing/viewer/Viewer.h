#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

#include "krThread/Queue.h"
#include "scene/light/ShadowCaster.h"
#include "support/application/ExternalData.h"
#include "support/paging/DrawCacheMap.h"
#include "viewing/display/Display.h"
#include "viewing/orbitor/values/CameraParameters.h"
#include "viewing/render/NativeRenderer.h"
#include "viewing/viewer/ShaderGlobals.h"

class VFxOverlay;

namespace krDrawBridge {
class GeometryCache;
}

namespace krViewing {

class KREventTranslator;
class NativeWindow;
class OrbitorInterface;
class QVRSnapper;
class ViewerThread;

// Shows a scene in a window, which lies on no screen when there is no display:
//
//   Viewer viewer;
//   viewer.initialize(&dispatcher);
//   viewer.setScene(root);
//   viewer.run();  // until setExitRequest(true)
//
// `run` realizes the viewer: it opens the window and the device. Then it dispatches events and
// draws frames, and sleeps whenever the picture cannot change. While it runs the host works inside
// its dispatcher, on the loop's thread; other threads may do what Display allows them, and may end
// the viewer. Before it is realized and after `cleanup` there is no ray tracer, no proxy and no
// shadow: such setters do nothing, and picks and snapshots find nothing.
//
// Several viewers take turns, frame by frame; the scene is shown by the one realized last. Until
// that one ends, the others are empty and take no snapshots.
//
// Fork worker processes before the first viewer runs: a viewer hangs in those forked later.
class Viewer : public Display, public krInput::EventQueueClient {
 public:
  static constexpr int kMaxViewports = 5;
  static constexpr int kMaxSWAALevel = 9;

  Viewer();
  ~Viewer() override;  // stops the loop, waits for it, and cleans up

  // Life (Viewer.cpp)

  // Before `initialize`. When the parent is resized, call setPositionAndSize.
  void setParentWindow(unsigned long window) { m_parentWindow = window; }
  bool hasParentWindow() const { return m_parentWindow != 0; }
  bool initialize(krInput::EventDispatcher* dispatcher) override;
  void cleanup() override;  // for good; a loop on another thread is stopped first
  void mandatoryCleanup();  // of all viewers, and so of the graphics system
  bool isDone() const override { return m_cleanedUp; }
  bool drivesBridge() const override;
  bool claimBridge();  // takes it if no viewer has it; tells whether it is this one's now
  // The navigation, after `initialize`; borrowed. Null takes it back, and so does `cleanup`.
  virtual void setOrbitor(OrbitorInterface* adapter);
  OrbitorInterface* getOrbitor() const { return m_orbitor; }
  void configureMultiDisplay(int columns, int rows, int column, int row) override;

  // The frame loop (FrameLoop.cpp)

  // False when the viewer cannot be realized. At its end it cleans up or, unless the application
  // is to release all memory, only lets go of the scene.
  virtual bool run();
  virtual bool runAsynchronous();   // on a thread of its own; tells whether it was realized
  virtual bool waitAsynchronous();  // for that thread; what its `run` returned
  bool step() override;
  bool stopRequested() const override { return getExitRequest() || isDone(); }
  void requestRedraw() override;
  void userActivity(krInput::EventQueue&) override;
  // While it is set, the dispatcher is told before each sleep, under the script lock.
  void setScriptRunning(bool on) { m_scriptRunning = on; }
  bool getScriptRunning() const { return m_scriptRunning; }

  // With synchronized swapping a frame is shown by syncSwapBuffers, or before the next sleep. A
  // client then takes its level of anti-aliasing from the host alone.
  virtual void enableSynchronizedSwap(bool on);
  virtual bool isSynchronizedSwapEnabled() const { return m_synchronizedSwap; }
  virtual void syncSwapBuffers();
  virtual void enableClientMode(bool on) { m_clientMode = on; }
  virtual bool isClientModeEnabled() const { return m_clientMode; }
  virtual void setSWAALevel(int level);
  virtual int getSWAALevel() const { return m_swaaLevel; }
  virtual void computeSWAALevelForThisFrame();

  bool performOrbitorActiveOperations() override;
  const Orbitor::CameraParameters& getOrbitorParameters() const override { return m_orbitorCamera; }
  void setOrbitorParameters(const Orbitor::CameraParameters& parameters) override;
  bool isOrbitorChangePending() const override { return m_orbitorChangePending; }
  void setOrbitorChangePending(bool pending) override { m_orbitorChangePending = pending; }
  void setOrbitorWalking(bool walking) { m_orbitorWalking = walking; }
  bool getOrbitorWalking() const { return m_orbitorWalking; }

  // Device and targets (Devices.cpp)

  EMultiSampleType getHWAALevel() const;
  void clearTargetCache();
  ShaderGlobals& getShaderGlobals() { return *m_globals; }  // from `initialize` to `cleanup`
  static unsigned long long GetUsedSystemMemory();
  // Pictures that no material uses any more stay there until all take 1 GB. For another limit call
  // Caches()->Textures()->Limit(bytes) of the device that the NativeRenderer draws on, which is
  // what getImplementation() gives.
  static unsigned long long GetUsedDeviceMemory();

  // Window and viewports (Viewports.cpp). Viewports lie side by side and share the camera; the one
  // with index i shows the nodes whose visibility mask begins with bit i. To see several sides of a
  // model at once, give each viewport a turned copy of its nodes over the same GeometryData.

  NativeWindow* getNativeWindow() const { return m_window; }
  void setPositionAndSize(int x, int y, int width, int height) override;  // 1 to 16,384 a side
  void getPositionAndSize(int& x, int& y, int& width, int& height) const override;
  void getWindowSize(int& width, int& height) const override;
  void setNumActiveViewports(int count);
  int numActiveViewports() const override { return int(m_renderers.size()); }
  void getViewportRegion(double& x, double& y, double& width, double& height,
                         int viewport) const override;
  void getViewportRegion(double& x, double& y, double& width, double& height, double px,
                         double py) const override;
  kr::Reference<Camera> getCamera(int) const override { return m_camera; }
  kr::Reference<ViewState> getViewState(int viewport) const override;
  void* getImplementation() override { return findRenderer(0); }
  kr::Reference<Snapper> getSnapper() override;
  kr::Reference<Intersector> createIntersector(int mode, double px, double py) override;
  kr::Reference<Intersector> createIntersector(int mode) override;
  kr::Reference<BoxIntersector> createBoxIntersector(int mode, double px, double py) override;
  kr::Reference<BoxIntersector> createBoxIntersector(int mode) override;
  void setMouseMode(MouseMode mode) override;
  virtual void clearButtonState();

  // Camera and stereo (CameraSettings.cpp)

  void setPointOfInterest(const krLinear::Point& point) override;
  void setOverwriteCameraMatrices(bool worldToView, bool projection) override;
  void setOverwriteCameraMatricesFromCurrent(float eyeDistance) override;
  void setOverwriteCameraWorldToView(const ProjMatrix&, const ProjMatrix&) override;
  void setOverwriteCameraProjection(const ProjMatrix&, const ProjMatrix&) override;
  void setOverwriteCameraWorldToViewRightEye(const ProjMatrix&, const ProjMatrix&) override;
  void setOverwriteCameraProjectionRightEye(const ProjMatrix&, const ProjMatrix&) override;
  void enableStereo() override;  // only on a device with a buffer for each eye
  void disableStereo() override;
  void setStereoEyeDistance(float distance) override;
  float getStereoEyeDistance() const override;
  void setStereoAutoEyeDistanceAdjust(bool on) override;
  void setStereoAutoEyeDistanceAdjustFactor(float factor) override;
  float getStereoAutoEyeDistanceAdjustFactor() const override;
  void setFocusDistance(float distance) override;
  float getFocusDistance() const override;
  void resetFocusDistance() override;
  void enableCameraAdjustment(double, double, double, double, double, double, double, double,
                              double, double, double, double) override;
  void disableCameraAdjustment() override;
  void enableManualStereo(double, double, double, double, double, double, double, double, double,
                          double, double, double, double, double, double, double, double, double,
                          double, double, double, double, double, double) override;
  void disableManualStereo() override;

  // Looks and ray tracing (ViewerSettings.cpp)

  bool SetTonemapParameters(const PhotographicTonemapData& data) override;
  void SetGlobalPhysicalScale(float scale) override;  // above 0
  float GetGlobalPhysicalScale() const override { return m_physicalScale; }
  void ApplyBloomParameters(NativeRenderer* renderer);  // those of the display options
  void setUseFade(bool on) { m_useFade = on; }
  void setFadeFactor(float factor) { m_fadeFactor = factor; }
  void setFadeColor(float r, float g, float b) { m_fadeColor = {r, g, b}; }
  void setDrawMode(DrawMode mode) override;  // getDrawMode doesn't follow it
  void setSelectionDrawMode(DrawMode mode);
  DrawMode getSelectionDrawMode() const;
  bool setShadingMode(ShadingMode) override { return false; }
  // Which of the two is drawn, for layers of a snapshot; both or neither draw all. It counts for
  // the way of drawing that is on, so it comes after setEnableRT.
  void setGroundDrawMode(bool ground, bool shadow);
  // On at first: parts that look alike are merged. Two versions of a part in one place, one of them
  // clear, are then speckled.
  void setUseConsolidation(bool on);
  bool getUseConsolidation() const;
  void setDebugConsolidation(bool on);
  bool getDebugConsolidation() const;

  kr::Reference<krQVR::StyleProxy> getStyleProxy(int) const { return m_styleProxy; }
  kr::Reference<krQVR::SSAOProxy> getSSAOProxy(int) const { return m_ssaoProxy; }
  kr::Reference<krQVR::BrixtelProxy> getBrixtelProxy(int viewport) const;
  kr::Reference<krQVR::BrixtelProxy> getSnapperBrixtelProxy() const { return m_snapshotTracer; }
  bool hasShadowCaster(kr::Reference<krScene::ShadowCaster> caster) const;
  // Returns the caster that has taken its place.
  kr::Reference<krScene::ShadowCaster> addShadowCaster(kr::Reference<krScene::ShadowCaster> caster);

  bool setEnableRT(bool on) override;
  bool getEnableRT() const override;
  bool getRTUpdateMode() const override { return m_rtSynchronous; }  // LUMIVIST_BXT_SYNCHRONOUS
  bool setEnableRTCluster(bool on) override;
  bool getEnableRTCluster() const override;
  void setRTCluster(const IString& host, int port, int cpus) override;
  void setRTMaxAODistanceDefault(float distance) override;
  void setEnvironmentLight(Parameters light) override;
  void setUseBackgroundGeometry(bool on) override;

  // The overlay's movie (HostVariables.cpp). LUMIVIST_VECTRIX_DISABLE leaves the viewer without.

  void setVectrixUISize(int width, int height) override;
  void handlerSetVariableDouble(const IString& name, double value);
  double handlerGetVariableDouble(const IString& name);
  void handlerSetVariableString(const IString& name, const IString& value);
  IString handlerGetVariableString(const IString& name);
  void handlerSetVariableStringVector(const IString& name, const kr::vector<IString>& values);
  // The format must be the caller's own text, never one from a file or a message.
  bool handlerInvoke(const IString& name, const char* format, ...);
  // Sets a list variable to one field of the first `count` items, or of all if that is negative,
  // and returns their number. It returns `count` when there is no such list, or it is unchanged
  // and `force` isn't set.
  int handlerSetFromExternalData(const IString& variable,
                                 krSupport::ExternalDataAccess::DataType type, const IString& field,
                                 int count, bool force);
  // The width of the first line, in the unit of `size`.
  static float CalculateTextExtent(const IString& text, const IString& font, float size);

  // Hosts call these, and this viewer has no use for them.

  void printModel(const IString&) const override {}
  void setDefaultImagePath(const IString&) override {}
  void useCursor(bool) {}
  void setCleaningMode(bool) {}
  void printShadows() {}
  kr::Reference<krSupport::DrawCacheMap> getDrawCache() const { return nullptr; }
  void setDrawCache(kr::Reference<krSupport::DrawCacheMap>) {}
  void resetDrawCache() {}
  void saveDrawCache() {}

 protected:
  void realize() override;
  bool update() override;
  bool renderFrame(double time) override;
  void makeCurrent() override;
  void processEvents(krInput::EventList& events) override;
  void onDrawElementsChanged(int elements) override;
  virtual bool computeCurrentSWAALevel();  // returns whether the viewer is idle

  bool ifReallyIdleThenSleep();  // returns whether there is activity
  bool checkBusy() const { return getActivityStatus() || isDirtyCamera(); }
  void updatePerFrameGlobals();
  int getViewportIndex(double px, double py) const;  // the nearest, for a point outside

 private:
  static constexpr EMultiSampleType kDefaultSamples{4};
  static constexpr int kAllElements = NativeRenderer::kDrawOffscreen - 1;  // all but those

  // Viewer.cpp
  void buildOnDevice();
  void setUpRenderer(NativeRenderer& renderer, ADrawContext* context,
                     kr::Reference<krQVR::BrixtelProxy> tracer);
  void setUpViewport(int viewport);
  void setUpSnapper();
  void takeBridge();
  void releaseBridge();
  void releaseRenderers();
  void closeWindow();
  void releaseDevice();

  // FrameLoop.cpp
  bool start();
  void finish();
  void stopLoop();
  bool drawsFrames() const;
  bool raisesSWAALevelOnIdle() const;
  bool isRefining() const;
  void sleep();
  bool setRenderQuality();
  void renderEyes();
  void renderFrameMono();
  bool prepareRayTracing();
  void checkCluster();

  // Devices.cpp
  AVirtualDevice* realizeDevice();
  static void deviceRestoredCallback(void* viewer, AVirtualDevice*);
  DevCacheManager* getCaches() const { return m_device->Caches(); }
  bool createTargets(int width, int height);
  void releaseTargets(bool clearCache);
  bool updateTargets(int width, int height);
  void setTargetToDevice();

  // Viewports.cpp
  NativeRenderer* findRenderer(int viewport) const;  // or null
  void addViewport();
  void layOutViewports(int x, int y, int width, int height);
  void layOutViewports();  // in the window as it is
  template <class Picker>
  kr::Reference<Picker> createPicker(int mode, int viewport);

  // ViewerSettings.cpp
  void applyToneMapping();
  static bool announceCluster(const krQVR::BrixtelProxy& tracer);
  template <class Call>
  void forEachTracer(Call call);  // of the viewports, then that of the snapshots

  // The loop and its threads.
  std::mutex m_loopMutex;                      // held while `run` runs
  std::atomic<std::thread::id> m_loopThread;   // nobody's otherwise
  std::unique_ptr<ViewerThread> m_drawThread;  // of runAsynchronous
  krThread::Barrier m_startBarrier{2};
  std::atomic<bool> m_hostAwaitsStart = false;
  std::atomic<bool> m_realized = false, m_cleanedUp = false;
  bool m_windowOpened = false;
  bool m_scriptRunning = false;
  double m_lastFrameTime = 0;

  // From `initialize` on.
  unsigned long m_parentWindow = 0;
  std::unique_ptr<KREventTranslator> m_translator;
  NativeWindow* m_window = nullptr;  // the translator's
  std::unique_ptr<krInput::MessageEvent> m_messages;
  AutoPtr<krDrawBridge::GlobalLODStrategy> m_lodStrategy;
  std::optional<ShaderGlobals> m_globals;

  // From `realize` on.
  AutoPtr<AVirtualDevice> m_device;
  AutoPtr<ADrawContext> m_context, m_snapshotContext;
  AutoPtr<ASwapChain> m_swapChain;  // all three targets are there, or none
  AutoPtr<ATarget> m_depth, m_lateDepth;
  EMultiSampleType m_samples = kDefaultSamples;
  vec2<int> m_targetSize;  // as last asked for
  kr::Reference<krQVR::StyleProxy> m_styleProxy;
  kr::Reference<krQVR::SSAOProxy> m_ssaoProxy;
  kr::Reference<krQVR::BrixtelProxy> m_snapshotTracer;
  kr::Reference<krDrawBridge::ShadowManager> m_shadows;
  kr::Reference<krDrawBridge::GeometryCache> m_geometryCache;

  // Until `cleanup`.
  std::vector<AutoPtr<NativeRenderer>> m_renderers;  // one for each viewport
  kr::Reference<QVRSnapper> m_snapper;
  std::unique_ptr<VFxOverlay> m_overlay;

  const kr::Reference<Camera> m_camera;
  OrbitorInterface* m_orbitor = nullptr;
  Orbitor::CameraParameters m_orbitorCamera;
  bool m_orbitorChangePending = false, m_orbitorWalking = false;

  int m_swaaLevel = 0;
  std::optional<bool> m_idleAtComputedLevel;  // set when the frame's level is computed already
  bool m_synchronizedSwap = false, m_swapPending = false, m_clientMode = false;

  bool m_rtSynchronous = false, m_restartRayTracing = false, m_clearRayTraceBuffers = false;
  bool m_clusterWorking = false;
  float m_adaptiveSamplingWithoutCluster = 1;

  float m_physicalScale = kDefaultPhysicalScale;
  bool m_useFade = false;
  float m_fadeFactor = 0;
  std::array<float, 3> m_fadeColor{};
};

}  // namespace krViewing
