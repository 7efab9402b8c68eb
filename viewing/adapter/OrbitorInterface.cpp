// The adapter's life, its drawing, and what passes between navigation and the viewer.
#include "viewing/adapter/OrbitorInterface.h"

#include "support/application/ScriptLock.h"
#include "viewing/adapter/LumivistSpaceMouse.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/OrbitorOperations.h"
#include "viewing/adapter/ViewerWidgets.h"
#include "viewing/adapter/conversions.h"
#include "viewing/display/GraphicsLock.h"
#include "viewing/hud/OrbitorRenderer.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/viewer/Viewer.h"
#include "viewing/window/NativeWindow.h"

namespace krViewing {
namespace {

// A hook may be a script of the host's. False when it throws.
template <class Hook>
bool callHook(Hook hook) try {
  const auto tunnel = krSupport::makeScriptLock(true);
  const krPython::Tunnel::Lock lock(tunnel.get());
  return hook();
} catch (...) {
  return false;
}

}  // namespace

OrbitorInterface::OrbitorInterface() = default;

OrbitorInterface::~OrbitorInterface() {
  const GraphicsLock lock;
  if (m_viewer && m_viewer->getOrbitor() == this) m_viewer->setOrbitor(nullptr);
  if (!m_manager) return;
  m_manager->Destroy();
  m_manager.reset();
  m_bar.reset();
  m_gyrobox.reset();
  m_helmdial.reset();
  m_spaceMouse.reset();
  if (m_renderer) m_renderer->ApplyTextureUsage();  // frees the texts that they have given back
}

void OrbitorInterface::initialize(Viewer* viewer) {
  if (m_operations) return;
  m_viewer = viewer;
  m_operations = std::make_unique<OrbitorOperations>(this);
  openSpaceMouse();
  createWidgets();
  m_initialized = true;

  onResetFront();
  enableCube(false);
  setViewportSize(m_width, m_height);
  if (m_spaceMouse)
    m_spaceMouseObserver->OnNavigationModeChanged(m_spaceMouse->GetNavigationMode());
}

void OrbitorInterface::openSpaceMouse() {
  if (!isSpaceMouseEnabled() || !m_viewer) return;
  auto spaceMouse = std::make_unique<LumivistSpaceMouse>();
  if (spaceMouse->open(m_viewer->getNativeWindow())) m_spaceMouse = std::move(spaceMouse);
}

void OrbitorInterface::createWidgets() {
  m_renderer = std::make_unique<OrbitorRenderer>(this);
  m_helmdial = std::make_unique<Orbitor::Helmdial>();
  m_gyrobox = std::make_unique<Gyrobox>();
  m_bar = std::make_unique<LumivistNavigationBar>();
  m_manager = std::make_unique<Orbitor::ViewManager>();
  m_barObserver =
      std::make_unique<OrbitorNavBarObserver>(m_bar.get(), m_manager.get(), m_spaceMouse.get());
  m_bar->AddObserver(m_barObserver.get());
  m_bar->SetVisible(false);
  if (m_spaceMouse) {
    m_spaceMouseObserver =
        std::make_unique<Lumivist3dControllerObserver>(m_spaceMouse.get(), m_bar.get());
    m_spaceMouse->AddObserver(m_spaceMouseObserver.get());
  }

  m_manager->SetOrbitor(m_operations.get());
  m_manager->SetNavigationBar(m_bar.get());
  m_manager->SetHelmdial(m_helmdial.get());
  m_manager->SetGyrobox(m_gyrobox.get());
  m_manager->SetRenderer(m_renderer.get());
  m_manager->SetCam3DController(m_spaceMouse.get());
  m_manager->Create();
}

// What the viewer hands in

void OrbitorInterface::setDevice(QVR::Devices::AVirtualDevice* device) {
  m_device = device;
  if (m_renderer) m_renderer->SetDevice(device);
}

void OrbitorInterface::setCamera(Camera* camera) {
  m_camera = camera;
  if (m_renderer) m_renderer->SetView(camera ? camera->getNativeCamera() : nullptr);
}

void OrbitorInterface::setViewportSize(int width, int height) {
  m_width = width;
  m_height = height;
  guarded([&] {
    m_manager->SetViewportSize(width, height);
    m_manager->Refresh();
  });
}

void OrbitorInterface::doSetCOI(const krLinear::Point& point) {
  if (!pivotBall()) return;
  pivotBall()->SetPosition(toOrbitor(point));
  setActive(true);
}

// Frames

void OrbitorInterface::performOperations() {
  guarded([&] { m_operations->PerformOperations(); });
}

void OrbitorInterface::draw() {
  m_drawing = true;
  guarded([&] {
    if (m_viewer && m_viewer->numActiveViewports() > 1)
      drawViewports();
    else
      m_manager->OnDraw();
  });
  m_drawing = false;
}

void OrbitorInterface::drawViewports() {
  const auto pixels = [](int size, double share) { return int(size * share + 0.5); };
  for (int i = 0; i < m_viewer->numActiveViewports(); ++i) {
    double x = 0, y = 0, width = 1, height = 1;
    m_viewer->getViewportRegion(x, y, width, height, i);
    m_manager->SetViewportOffset(pixels(m_width, x), pixels(m_height, y));
    m_manager->SetViewportSize(pixels(m_width, width), pixels(m_height, height));
    m_manager->OnDrawInScene();
  }
  m_manager->SetViewportOffset(0, 0);
  m_manager->SetViewportSize(m_width, m_height);
  m_manager->OnDrawOverlay();
}

// What navigation asks of the viewer and the host

void OrbitorInterface::doSetCamera(const Orbitor::CameraParameters& camera) {
  if (m_viewer) m_viewer->setOrbitorParameters(camera);
}

void OrbitorInterface::setActive(bool active) {
  if (m_viewer) m_viewer->setActivityStatus(active);
}

void OrbitorInterface::setWalking(bool walking) {
  if (m_viewer) m_viewer->setOrbitorWalking(walking);
}

bool OrbitorInterface::movePointer(int px, int pyTop) {
  NativeWindow* const window = m_viewer ? m_viewer->getNativeWindow() : nullptr;
  if (!window || !window->isRealized()) return false;
  window->getHandle()->movePointer(px, pyTop);
  return true;
}

void OrbitorInterface::doSetCursor(unsigned cursorId) {
  callHook([&] {
    setCursor(cursorId);
    return true;
  });
}

bool OrbitorInterface::doIntersect(int px, int py, krLinear::Point& hit) {
  double x, y;
  orbitorToVirtual(px, py, x, y);
  return callHook([&] { return intersect(x, y, hit); });
}

bool OrbitorInterface::doIntersectBox(int x0, int y0, int x1, int y1, krLinear::Point& hit) {
  return callHook([&] { return intersectBox(x0, y0, x1, y1, hit); });
}

// Parts of what it owns

Orbitor::GyroboxParameters* OrbitorInterface::getGyroboxParameters() const {
  return m_gyrobox ? &m_gyrobox->GetParameters() : nullptr;
}

OrbitorNavBarParameters* OrbitorInterface::getNavBarParameters() const {
  return m_barObserver ? &m_barObserver->getParameters() : nullptr;
}

Orbitor::ApplicationParameters& OrbitorInterface::parameters() const {
  return m_operations->GetApplicationParameters();
}

Orbitor::PivotBall* OrbitorInterface::pivotBall() const {
  return m_manager ? m_manager->GetPivotBall() : nullptr;
}

Orbitor::CameraParameters OrbitorInterface::queryCamera() const {
  Orbitor::CameraParameters camera;
  m_operations->QueryCameraParameters(camera);
  return camera;
}

}  // namespace krViewing
