// A viewer in a window. The adapter turns mouse events into a camera that it proposes, and draws
// the cube and the wheel; the host hands it the events and applies the camera.
#include <cmath>
#include <cstdio>
#include <optional>

#include "examples/show/show.h"
#include "support/application/ApplicationSettings.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/OrbitorOperations.h"
#include "viewing/adapter/conversions.h"
#include "viewing/orbitor/cube/Gyrobox.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/orbitor/wheel/Helmdial.h"
#include "viewing/window/NativeWindow.h"

namespace show {
namespace {

constexpr char kKeys[] = R"(left button    orbit; click or drag the cube
middle button  pan
right button   zoom, as does the mouse wheel
W              opens and closes the navigation wheel
R              switches ray tracing on and off
Escape         ends
)";

enum Key : unsigned { kR = 19, kW = 24, kEscape = 112, kLeft = 115, kUp, kRight, kDown };

// With these the navigation wheel changes what a drag does.
constexpr std::pair<unsigned, Orbitor::KeyID> kWheelKeys[] = {
    {krInput::kShift, Orbitor::KeyID::Shift},
    {krInput::kControl, Orbitor::KeyID::Ctrl},
    {kLeft, Orbitor::KeyID::Left},
    {kRight, Orbitor::KeyID::Right},
    {kUp, Orbitor::KeyID::Up},
    {kDown, Orbitor::KeyID::Down}};

class Window : public krInput::EventDispatcher, private krViewing::OrbitorInterface {
 public:
  explicit Window(const Studio& studio) : m_studio(studio) {}

  void run(const IString& title) {
    krSupport::ApplicationSettings::instance().addDirectoryToSearchPath(
        krSupport::kResourceSearchPath, IString(WIDGET_FOLDER, krString::kUTF8));
    if (!m_viewer.initialize(this)) throw Failure("The viewer can't start.");
    m_viewer.getNativeWindow()->setTitle(title);
    m_studio.setUp(m_viewer);
    m_viewer.setOrbitor(this);
    setBoundingBox(m_studio.box());
    setGlobalBoundingBox(m_studio.box());
    enableCube(true);
    std::fputs(kKeys, stdout);
    std::fflush(stdout);
    if (!m_viewer.run()) throw Failure("There is no OpenGL 4.5 here.");
  }

  void dispatch(krInput::Event& event) override {
    switch (event.type) {
      case krInput::kPress:
      case krInput::kDoublePress:
        return press(event);
      case krInput::kMotion:
        return void(onMouseMove(event.positionX, event.positionY));
      case krInput::kPointerLeft:
        if (m_button == 0) getGyrobox()->SetViewportMousePosition(-1, -1);  // else it stays lit
        return;
      case krInput::kRelease:
        return release(event);
      case krInput::kWheel:
        return turnMouseWheel(event);
      case krInput::kMessage:
        if (event.name == u"BOOKMARK_HOME") goHome();
        return;
      case krInput::kTime:
        return prepareFrame();
      case krInput::kShutdown:
        return m_viewer.setExitRequest(true);
      default:
        return;
    }
  }

 private:
  static bool isMouseButton(unsigned code) {
    return code >= krInput::kLeftButton && code <= krInput::kRightButton;
  }

  // Navigation asks what lies under the pointer, to turn about that or to zoom towards it.
  bool intersect(double x, double y, krLinear::Point& hit) override {
    const auto picker = m_viewer.createIntersector(krViewing::NativeRenderer::kDrawScene);
    if (!picker->intersect(x, y)) return false;
    hit = picker->getIntersectionPoint(0);
    return true;
  }

  void press(const krInput::Event& event) {
    if (isMouseButton(event.button)) return beginDrag(event);
    for (const auto& [key, id] : kWheelKeys)
      if (event.button == key) getViewManager()->OnKeyDown(id);
    if (event.button == kW && m_button == 0) onShowHideHelmdial(true);
    if (event.button == kR) m_viewer.setEnableRT(!m_viewer.getEnableRT());
    if (event.button == kEscape) m_viewer.setExitRequest(true);
  }

  void release(const krInput::Event& event) {
    if (isMouseButton(event.button)) return endDrag(event);
    for (const auto& [key, id] : kWheelKeys)
      if (event.button == key) getViewManager()->OnKeyUp(id);
  }

  bool isWheelOpen() const {
    return getHelmdial()->GetActiveWheel() != Orbitor::Helmdial::NO_WHEEL;
  }

  // One button at a time: another one's press would end the drag.
  void beginDrag(const krInput::Event& event) {
    if (m_button != 0 && m_button != event.button) return;
    m_button = event.button;
    restorePivot();
    if (isWheelOpen() && event.button == krInput::kMiddleButton) {
      const auto [x, y] = pixelOf(event);
      getViewManager()->OnMiddleMouseDown(x, y);
      return;
    }
    if (!isWheelOpen()) {
      constexpr unsigned kTools[] = {krViewing::kOrbitTag, krViewing::kPanTag, krViewing::kZoomTag};
      onSetActiveTool(kTools[event.button - krInput::kLeftButton], false);
      if (event.button == krInput::kRightButton)
        m_pivot = getCameraOperations()->RefreshCamera().pivot;
    }
    onMouseDown(event.positionX, event.positionY);
  }

  void endDrag(const krInput::Event& event) {
    if (event.button != m_button) return;
    m_button = 0;
    if (event.button == krInput::kMiddleButton) {
      const auto [x, y] = pixelOf(event);
      getViewManager()->OnMiddleMouseUp(x, y);
    }
    onMouseUp(event.positionX, event.positionY);
    // The tool for zooming would go on to move the pivot with the pointer.
    if (!isWheelOpen()) onSetActiveTool(krViewing::kOrbitTag, false);
  }

  // Zooming puts the pivot under the pointer. The next drag turns the view about the old one.
  void restorePivot() {
    if (!m_pivot) return;
    getCameraOperations()->EndShot();  // of a click, which would go on with the other
    getCameraOperations()->PlacePivot(*std::exchange(m_pivot, std::nullopt));
  }

  struct Pixel {
    int x, y;  // y up
  };
  Pixel pixelOf(const krInput::Event& event) {
    int x, yFromTop, y;
    getScreenCoords(event.positionX, event.positionY, x, yFromTop, y, false, false);
    return {x, y};
  }

  // Navigation takes the mouse wheel only while its own wheel is open.
  void turnMouseWheel(const krInput::Event& event) {
    constexpr int kNotch = 120;
    const int notches = event.button == krInput::kWheelForward ? 1 : -1;
    const auto [x, y] = pixelOf(event);
    if (!getViewManager()->OnMouseWheel(x, y, notches * kNotch) && m_button == 0)
      zoom(event.positionX, event.positionY, std::pow(0.9, notches));
  }

  // Changes the distance to what lies under the pointer, which keeps its place in the window. The
  // eye stops where the clipping planes still spare that, also a face that is seen from aside.
  void zoom(double x, double y, double factor) {
    krViewing::OrbitorOperations& navigation = *getCameraOperations();
    navigation.EndShot();
    Orbitor::CameraParameters camera = navigation.RefreshCamera();
    krLinear::Point eye, hit;
    krLinear::Vector direction;
    getScreenRay(x, y, eye, direction);
    if (!intersect(x, y, hit)) hit = eye + direction * camera.ToTarget().Length();

    const double distance = (hit - eye).length() * factor;
    const krViewing::Camera& shown = *m_viewer.getCamera(0);
    if (factor < 1 ? distance < 5 * shown.getNearClip() : distance > shown.getFarClip() / 5) return;
    const Orbitor::Vector3 forward = camera.ToTarget().Normalized();
    const Orbitor::Vector3 toHit = krViewing::toOrbitor(hit - eye);
    camera.position += toHit * (1 - factor);
    camera.target = camera.position + forward * (forward.Dot(toHit) * factor);
    navigation.PlaceCamera(camera);
  }

  void goHome() {
    // Of a turn or a zoom that would go on to its own end.
    getCameraOperations()->EndShot();
    getCameraOperations()->EndOperation(Orbitor::OperationType::AllOperations);
    m_pivot.reset();
    m_studio.lookAtProduct(*m_viewer.getCamera(0));
    m_viewer.setPointOfInterest(m_studio.box().mid());
    m_viewer.setOrbitorChangePending(false);  // of a move from before
  }

  void prepareFrame() {
    if (!std::exchange(m_started, true)) {
      m_studio.switchOnLights(m_viewer);
      goHome();
    }
    moveCamera();
  }

  void moveCamera() {
    if (!m_viewer.performOrbitorActiveOperations()) return;
    const Orbitor::CameraParameters next = m_viewer.getOrbitorParameters();
    using krViewing::toPoint;
    krViewing::Camera& camera = *m_viewer.getCamera(0);
    camera.setView(toPoint(next.position), toPoint(next.target), krViewing::toVector(next.up));
    m_studio.setClipping(camera);
    m_viewer.setPointOfInterest(toPoint(next.pivot));
    m_viewer.setOrbitorChangePending(false);
  }

  const Studio& m_studio;
  krViewing::Viewer m_viewer;
  bool m_started = false;
  unsigned m_button = 0;                    // that drags
  std::optional<Orbitor::Vector3> m_pivot;  // of before the last zoom
};

}  // namespace

void openWindow(const Studio& studio, const IString& title) { Window(studio).run(title); }

}  // namespace show
