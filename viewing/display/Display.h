#pragma once

#include <atomic>

#include "krInput/Input.h"
#include "scene/node/NodeSignals.h"
#include "support/parameters/ValueParameterGroup.h"
#include "viewing/camera/Camera.h"
#include "viewing/camera/ViewState.h"
#include "viewing/display/PhotographicTonemapData.h"
#include "viewing/pick/Intersector.h"
#include "viewing/snapshot/Snapper.h"

namespace Orbitor {
struct CameraParameters;
}

namespace krViewing {

// The base of all that shows a scene. It has the queue of input events and runs the first half of
// each frame: events go to the host's dispatcher, then the scene is mirrored for drawing. It keeps
// the host's settings, but never draws; what only a Viewer can do has a neutral body here.
//
// For the thread of the frame loop, which is where the dispatcher is called. Other threads may
// queue events, report activity and request the exit.
class Display : public krScene::NodeDirtyListener {
 public:
  using IString = krString::IString;
  using ProjMatrix = krLinear::ProjMatrix;
  using Parameters = kr::Reference<krSupport::ValueParameterGroup>;

  enum DrawMode : int { kSolid, kWireframe };
  enum ShadingMode : int { kDefaultShading };
  enum TransparencyTechnique : int { kDefaultTransparency = 1 };
  enum MouseMode : int { kAbsoluteMouse, kRelativeMouse };

  static constexpr float kDefaultPhysicalScale = 1500;

  explicit Display(bool interactive);
  ~Display() override;

  // Life: initialize, setScene, one step for each frame, cleanup.

  virtual bool initialize(krInput::EventDispatcher* dispatcher);  // borrowed; null keeps the last
  virtual void realize() = 0;
  virtual bool step() { return update(); }  // false when it is time to stop
  virtual void cleanup();
  virtual bool isDone() const = 0;
  virtual bool stopRequested() const { return m_exitRequest; }
  void setExitRequest(bool on);  // also wakes a loop that sleeps
  bool getExitRequest() const { return m_exitRequest; }

  // The scene. The process shows one set of roots, and any of them may be null. A display gives its
  // own again when it gets back what another one has drawn with. Only changes below the scene's
  // own root count as activity.

  void setScene(krScene::Node* root);
  void setModelRoot(krScene::Node* root);
  // In pixels from the window's lower left corner. Each leaf needs the property kOverlay, also
  // below a group that has it; others are shown in the scene. Of labels that overlap, the one whose
  // origin has the smallest z lies on top; beyond 1 none is seen.
  void setOverlayRoot(krScene::Node* root);
  // What lies behind the scene. For a sky: an ImageGeometry with the property kUnderlay that fills
  // the window of w x h pixels, by AffineMatrix().translate(w / 2, h / 2, 0).scale(w / 2, h / 2, 1)
  // as its matrix. Its material is of the type "Background" and holds "backplateMapping" =
  // "latLong" (or "cube"), which a photo leaves out, and the picture's path as "backplateTexture".
  // For the ray tracer it also needs "RayTracingMaterialHint" = "BackplateMIC" and
  // "backplateUVMatrix" = AffineMatrix().scale(1 / w, 1 / h, 1). Textures of a sun and a sky show
  // only in real time, and behind a "cube" picture.
  //
  // With a backplate, traced scenes take their sky from its "sourceImage": the path of the light
  // that setEnvironmentLight has. It lights them, and isn't what is seen behind them.
  //
  // To turn the surroundings, give the group of setEnvironmentLight and this material a
  // "globalIBLMatrix" = AffineMatrix().rotateZ(radians), and the sky that is seen the opposite
  // angle, "backplateRotation" = "0 0 -degrees".
  void setBackplateRoot(krScene::Node* root);
  static void reloadBackplateImage();  // after its file was written anew
  virtual void reset();                // of the paging of geometry
  virtual bool isResetted();
  // Whether it is this display for which the scene is mirrored.
  virtual bool drivesBridge() const { return true; }

  // Events and time. Each list that is dispatched ends with one time event.

  krInput::EventQueue& getEventQueue() { return m_queue; }
  krInput::EventDispatcher* getEventDispatcher() { return m_dispatcher; }
  // True keeps the display from becoming idle in this frame, and queues an event each time.
  virtual void setActivityStatus(bool active);
  bool getActivityStatus() const { return m_activity; }
  bool getIdleState() const { return m_idle; }  // after a second without activity
  virtual void requestRedraw() {}
  // Above 0, the time events count on from this value.
  virtual void setFrameTimeValue(double seconds);
  virtual double getFrameTimeValue() const { return m_frameTimeValue; }
  // Whether all that is krSupport::TimeDriven is advanced before each dispatch.
  void setAdvancePerFrame(bool on) { m_advancePerFrame = on; }
  bool getAdvancePerFrame() const { return m_advancePerFrame; }

  // The window and its viewports. Regions are fractions of the window, from its lower left corner;
  // a point (px, py) runs from -1 to 1.

  virtual void setPositionAndSize(int /*x*/, int /*y*/, int /*width*/, int /*height*/) {}
  virtual void getPositionAndSize(int& x, int& y, int& width, int& height) const = 0;
  virtual void getWindowSize(int& width, int& height) const = 0;
  virtual int numActiveViewports() const { return 0; }
  virtual void getViewportRegion(double& x, double& y, double& width, double& height,
                                 int viewport) const;
  virtual void getViewportRegion(double& x, double& y, double& width, double& height, double px,
                                 double py) const;
  virtual void configureMultiDisplay(int, int, int, int) {}
  virtual int getRefreshRate() const { return 0; }
  virtual void setFullScreen(bool) {}  // nothing: cover the screen by setPositionAndSize
  virtual void toggleFullScreen() {}
  virtual bool isFullScreen() const { return false; }
  virtual bool isInteractive() const { return m_interactive; }
  virtual void setMouseMode(MouseMode) {}
  void setShortDescription(const IString& text) { m_shortDescription = text; }
  void getShortDescription(IString& text) const { text = m_shortDescription; }

  // The camera. What navigation proposes waits until the host applies it.

  virtual kr::Reference<Camera> getCamera(int /*viewport*/) const { return nullptr; }
  virtual kr::Reference<ViewState> getViewState(int /*viewport*/) const { return nullptr; }
  // Pixels from the lower left corner of the window, and the depth; zeros without a camera.
  krLinear::Point pointInPixelSpace(const krLinear::Point& point, int viewport) const;
  virtual void getPointOfInterest(krLinear::Point& point) const { point = m_pointOfInterest; }
  // What the user works on. The grid that marks selected parts gets its size from how far that is
  // from the eye at this call, so it comes after the camera is placed; else the size is wrong.
  virtual void setPointOfInterest(const krLinear::Point& point) { m_pointOfInterest = point; }
  virtual bool performOrbitorActiveOperations() = 0;  // true: a change is pending
  virtual const Orbitor::CameraParameters& getOrbitorParameters() const = 0;
  virtual void setOrbitorParameters(const Orbitor::CameraParameters& parameters) = 0;
  virtual bool isOrbitorChangePending() const = 0;
  virtual void setOrbitorChangePending(bool pending) = 0;

  // As Camera has them.
  virtual void setOverwriteCameraMatrices(bool worldToView, bool projection) = 0;
  virtual void setOverwriteCameraMatricesFromCurrent(float eyeDistance) = 0;
  virtual void setOverwriteCameraWorldToView(const ProjMatrix&, const ProjMatrix&) = 0;
  virtual void setOverwriteCameraProjection(const ProjMatrix&, const ProjMatrix&) = 0;
  virtual void setOverwriteCameraWorldToViewRightEye(const ProjMatrix&, const ProjMatrix&) = 0;
  virtual void setOverwriteCameraProjectionRightEye(const ProjMatrix&, const ProjMatrix&) = 0;

  // Stereo, as NativeRenderer has it.

  static void setEnableStereoFormat();  // for the process, and for good
  static bool getEnableStereoFormat();
  virtual void enableStereo() {}
  virtual void disableStereo() {}
  virtual void setStereoEyeDistance(float) {}
  virtual float getStereoEyeDistance() const { return 1; }
  virtual void setStereoAutoEyeDistanceAdjust(bool) {}
  virtual void setStereoAutoEyeDistanceAdjustFactor(float) {}
  virtual float getStereoAutoEyeDistanceAdjustFactor() const { return 1; }
  virtual void setFocusDistance(float) {}
  virtual float getFocusDistance() const { return 1; }
  virtual void resetFocusDistance() {}
  // clang-format off
  virtual void enableCameraAdjustment(double, double, double, double,  // region: lower, upper corner
                                      double, double,                  // window offset
                                      double, double, double,          // pitch, yaw, roll
                                      double, double, double) {}       // right, up, backward
  // The same values, each for the left eye and then for the right one.
  virtual void enableManualStereo(double, double, double, double,  double, double, double, double,
                                  double, double,                  double, double,
                                  double, double, double,          double, double, double,
                                  double, double, double,          double, double, double) {}
  // clang-format on
  virtual void disableCameraAdjustment() {}
  virtual void disableManualStereo() {}

  // Picking and snapshots. The mode is a sum of NativeRenderer::DrawElement: the worlds to search.
  // The viewport is the one under the point, or the first.

  virtual kr::Reference<Intersector> createIntersector(int mode, double px, double py) = 0;
  virtual kr::Reference<Intersector> createIntersector(int mode) = 0;
  virtual kr::Reference<BoxIntersector> createBoxIntersector(int, double, double) { return {}; }
  virtual kr::Reference<BoxIntersector> createBoxIntersector(int) { return {}; }
  virtual kr::Reference<Snapper> getSnapper() { return nullptr; }

  // The looks. Setters that return bool tell whether the value changed.

  static void resetBackgroundColor();  // the colour is the process's
  static void setBackgroundColor(double r, double g, double b, double a);
  static void getBackgroundColorAsDouble(double rgba[4]);
  static void getBackgroundColorAsFloat(float rgba[4]);
  static void getBackgroundColorAsRGB(float& r, float& g, float& b);
  void setEnableRender(bool on) { m_renderEnabled = on; }
  bool getEnableRender() const { return m_renderEnabled; }
  bool setDrawElements(int elements);
  int getDrawElements() const { return m_drawElements; }
  virtual void setDrawMode(DrawMode mode) { m_drawMode = mode; }
  virtual DrawMode getDrawMode() const { return m_drawMode; }
  virtual bool setShadingMode(ShadingMode mode);
  virtual ShadingMode getShadingMode() const { return m_shadingMode; }
  virtual bool setTransparencyTechnique(TransparencyTechnique technique);
  virtual TransparencyTechnique getTransparencyTechnique() const { return m_transparency; }
  // "bloomEnable", "bloomIntensity", "bloomSize" and "bloomThreshold"; null after `cleanup`.
  Parameters getDisplayOptions() { return m_options; }
  virtual bool SetTonemapParameters(const PhotographicTonemapData& data);  // false: not valid
  virtual PhotographicTonemapData GetTonemapParameters() const { return m_tonemap; }
  virtual void SetGlobalPhysicalScale(float) {}
  virtual float GetGlobalPhysicalScale() const { return kDefaultPhysicalScale; }
  void setExposureCompensation(double value) { m_exposureCompensation = value; }  // only kept
  double getExposureCompensation() const { return m_exposureCompensation; }

  // Ray tracing. The two switches return what they were before.

  virtual bool setEnableRT(bool) { return false; }
  virtual bool getEnableRT() const { return false; }
  virtual bool getRTUpdateMode() const { return false; }
  virtual bool setEnableRTCluster(bool) { return false; }
  virtual bool getEnableRTCluster() const { return false; }
  virtual void setRTCluster(const IString& /*host*/, int /*port*/, int /*cpus*/) {}
  virtual void setRTMaxAODistanceDefault(float) {}
  // The sky for what is traced; what is drawn has it from Appearance::setEnvironmentLighting.
  virtual void setEnvironmentLight(Parameters) {}
  virtual void setUseBackgroundGeometry(bool) {}

  // The overlay with the host's user interface, in pixels. While it is shown, the messages of the
  // navigation tools move up by its height.

  void setVectrixUIShow(bool show);
  bool getVectrixUIShow() const { return m_uiShown; }
  virtual void setVectrixUISize(int width, int height);
  void getVectrixUISize(int& width, int& height) const { width = m_uiWidth, height = m_uiHeight; }
  void setVectrixUIWidth(int width) { setVectrixUISize(width, m_uiHeight); }
  int getVectrixUIWidth() const { return m_uiWidth; }
  void setVectrixUIHeight(int height) { setVectrixUISize(m_uiWidth, height); }
  int getVectrixUIHeight() const { return m_uiHeight; }

  // For a host's own displays; those of this library need none of them.

  virtual void bindDynamicTextures() {}
  virtual void releaseDynamicTextures() {}
  virtual void bindDynamicTexture(int) {}
  virtual void releaseDynamicTexture(int) {}
  virtual void setTextureSizeLimit(int) {}
  virtual void showNormals(bool) {}
  virtual void setEnableCulling(bool) {}
  virtual void printModel(const IString&) const = 0;
  virtual void setDefaultImagePath(const IString&) = 0;
  virtual void* getImplementation() { return nullptr; }

 protected:
  virtual bool update();
  virtual bool renderFrame(double time) = 0;
  virtual void synchronizeGraphs() {}
  virtual void makeCurrent() = 0;
  virtual void postDispatchChecks() { checkIdleStatus(m_dirtyCamera || m_activity); }
  virtual void awaitDrawCompletion() {}
  virtual void processEvents(krInput::EventList&) {}  // may edit the list before the host sees it
  virtual void onDrawElementsChanged(int) {}

  void showRoots();  // those of this display
  void dispatchEvents();
  double getLastDispatchTime() const { return m_lastDispatchTime; }
  void checkIdleStatus(bool busy);
  void setIdleState(bool idle);
  void setDirtyCamera(bool dirty);
  bool isDirtyCamera() const { return m_dirtyCamera; }
  void timerStart() {}
  void timerEnd(const char*) {}

 private:
  void onNodeDirty(krScene::Node*) override { setActivityStatus(true); }
  void post(krInput::EventType type);
  double countFrameTime();
  kr::Reference<krInput::Event> timeEvent(double time);

  kr::Reference<krScene::Node> m_scene, m_modelRoot, m_overlayRoot, m_backplateRoot;
  krInput::EventQueue m_queue;
  krInput::EventDispatcher* m_dispatcher = nullptr;
  krInput::EventList m_spareList;  // empty; these two save a quiet frame from taking memory
  kr::Reference<krInput::Event> m_timeEvent;
  // One for all, as every node of a new scene reports activity.
  const kr::Reference<krInput::Event> m_activityEvent = new krInput::Event(krInput::kActivity, 0);
  double m_lastDispatchTime = 0;
  double m_frameTimeValue = 0, m_frameTimeStart = 0;
  int m_frameTimeCount = 0;
  bool m_advancePerFrame = false;

  std::atomic<bool> m_exitRequest = false, m_activity = false, m_idle = false;
  double m_quietSince = -1;  // negative while there is activity
  bool m_dirtyCamera = false;

  IString m_shortDescription = u"The Null Display";
  const bool m_interactive;
  krLinear::Point m_pointOfInterest{0, 0, 0};
  bool m_renderEnabled = true;
  int m_drawElements = 0;
  DrawMode m_drawMode = kSolid;
  ShadingMode m_shadingMode = kDefaultShading;
  TransparencyTechnique m_transparency = kDefaultTransparency;
  Parameters m_options;
  PhotographicTonemapData m_tonemap;
  double m_exposureCompensation = 2.36;
  int m_uiWidth = 500, m_uiHeight = 180;
  bool m_uiShown = false;
};

}  // namespace krViewing
