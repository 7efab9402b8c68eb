// A viewer in a window. The adapter turns mouse events into a camera that it proposes, and draws
// the cube and the wheel; the host hands it the events and applies the camera.
#include <cmath>
#include <cstdio>

#include "examples/show/show.h"
#include "support/application/ApplicationSettings.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/conversions.h"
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

enum Key : unsigned { kR = 19, kW = 24, kEscape = 112 };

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
    if (isMouseButton(event.button)) {
      constexpr unsigned kTools[] = {krViewing::kOrbitTag, krViewing::kPanTag, krViewing::kZoomTag};
      if (!getHelmdial()->GetEnabled())
        onSetActiveTool(kTools[event.button - krInput::kLeftButton], false);
      onMouseDown(event.positionX, event.positionY);
    }
    if (event.button == kW) onShowHideHelmdial(true);
    if (event.button == kR) m_viewer.setEnableRT(!m_viewer.getEnableRT());
    if (event.button == kEscape) m_viewer.setExitRequest(true);
  }

  void release(const krInput::Event& event) {
    if (!isMouseButton(event.button)) return;
    moveCamera();  // by the last piece of the drag, which no frame has seen
    onMouseUp(event.positionX, event.positionY);
  }

  // Navigation takes the mouse wheel only while its own wheel is open.
  void turnMouseWheel(const krInput::Event& event) {
    constexpr int kNotch = 120;
    const int notches = event.button == krInput::kWheelForward ? 1 : -1;
    int x, yFromTop, y;
    getScreenCoords(event.positionX, event.positionY, x, yFromTop, y, false, false);
    if (getViewManager()->OnMouseWheel(x, y, notches * kNotch)) return;

    krLinear::Point eye, target;
    krLinear::Vector up;
    m_viewer.getCamera(0)->getView(eye, target, up);
    m_viewer.getCamera(0)->setView(target + (eye - target) * std::pow(0.9, notches), target, up);
  }

  void goHome() {
    m_studio.lookAtProduct(*m_viewer.getCamera(0));
    m_viewer.setPointOfInterest(m_studio.box().mid());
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
    m_viewer.setPointOfInterest(toPoint(next.pivot));
    m_viewer.setOrbitorChangePending(false);
  }

  const Studio& m_studio;
  krViewing::Viewer m_viewer;
  bool m_started = false;
};

}  // namespace

void openWindow(const Studio& studio, const IString& title) { Window(studio).run(title); }

}  // namespace show
