// The host's mouse, on its way to the view manager.
#include "viewing/adapter/LumivistSpaceMouse.h"
#include "viewing/adapter/OrbitorInterface.h"
#include "viewing/adapter/OrbitorNavBarObserver.h"
#include "viewing/adapter/conversions.h"
#include "viewing/hud/OrbitorRenderer.h"
#include "viewing/orbitor/manager/ViewManager.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {
namespace {

// Also for what is far outside the window, or no number.
int truncated(double pixels) {
  constexpr double kFar = 1e6;
  return std::isnan(pixels) ? 0 : int(std::clamp(pixels, -kFar, kFar));
}

}  // namespace

// Places

// Answers whether the pointer has to jump, and to where. The pointers of tablets, remote desktops
// and virtual machines stay where the hand is, or come back there at once, and moves from before
// the jump may still be on their way. So only a step across the window tells that it has jumped.
bool OrbitorInterface::Wrap::apply(int& position, int size) {
  constexpr int kMargin = 2;
  const int last = size - kMargin;
  if (goal && std::abs(position - pointer) > size / 2) {
    if (position == *goal) return false;  // until the hand moves it on, it may come back
    offset += pointer - *std::exchange(goal, std::nullopt);
  }
  pointer = position;
  if (position >= kMargin && position <= last) return false;
  // The outermost pixels count as beyond the edge.
  pointer = position < kMargin ? std::min(position, 0) : std::max(position, size);
  goal = position = position < kMargin ? last : kMargin;
  return true;
}

void OrbitorInterface::wrapCursor(int& px, int& pyTop) {
  const bool jumpsX = m_wrapX.apply(px, m_width), jumpsY = m_wrapY.apply(pyTop, m_height);
  if (jumpsX || jumpsY) movePointer(px, pyTop);
  px = m_wrapX.counted();
  pyTop = m_wrapY.counted();
}

void OrbitorInterface::getScreenCoords(double x, double y, int& px, int& pyTop, int& pyBottom, bool,
                                       bool resetWrap) {
  px = truncated((x + 1) * m_width * 0.5 + 0.5);
  pyTop = truncated(m_height - (y + 1) * m_height * 0.5 + 0.5);
  if (resetWrap) m_wrapX = m_wrapY = {};
  if (m_wrapping) wrapCursor(px, pyTop);
  pyBottom = m_height - pyTop - 1;
}

OrbitorInterface::Pixel OrbitorInterface::toPixel(double x, double y, bool resetWrap) {
  int px, pyTop, pyBottom;
  getScreenCoords(x, y, px, pyTop, pyBottom, false, resetWrap);
  return {px, pyBottom};
}

void OrbitorInterface::orbitorToVirtual(int px, int py, double& x, double& y) const {
  x = float(px) / float(std::max(m_width, 1)) * 2 - 1;
  y = float(py) / float(std::max(m_height, 1)) * 2 - 1;
}

void OrbitorInterface::getScreenRay(double x, double y, krLinear::Point& origin,
                                    krLinear::Vector& direction) {
  guarded([&] {
    double left = 0, bottom = 0, width = 1, height = 1;
    if (m_viewer) m_viewer->getViewportRegion(left, bottom, width, height, x, y);
    const Orbitor::CameraParameters camera = queryCamera();
    Orbitor::Vector3 start, toTarget;
    Orbitor::GetScreenRay(truncated(m_width * (x * 0.5 + 0.5 - left)),
                          truncated(m_height * (y * 0.5 + 0.5 - bottom)), int(m_width * width),
                          int(m_height * height), camera, start, toTarget);
    origin = toPoint(start);
    direction = toVector(toTarget.Normalized());
  });
}

bool OrbitorInterface::getWrapCursor() const {
  return m_manager && m_manager->WantCursorWrapping();
}

// Buttons and moves

bool OrbitorInterface::onMouseDown(double x, double y) {
  m_buttonTag = m_flyoutTag = 0;
  const auto [px, py] = toPixel(x, y, true);
  const bool used = guarded([&] { return m_manager->OnLeftMouseDown(px, py); });
  m_wrapping = getWrapCursor();
  return used;
}

bool OrbitorInterface::onMouseMove(double x, double y) {
  const auto [px, py] = toPixel(x, y, false);
  return guarded([&] { return m_manager->OnMouseMove(px, py); });
}

bool OrbitorInterface::onMouseUp(double x, double y) {
  const auto [px, py] = toPixel(x, y, false);
  m_wrapping = false;
  bool used = false;
  guarded([&] {
    const unsigned wheelBefore = m_helmdial->GetEnabled() ? activeWheel() : kNoWheel;
    used = m_manager->OnLeftMouseUp(px, py);
    if (used && (isActiveTool(kZoomWindowTag) || isActiveTool(kZoomWindowButtonTag)))
      m_manager->SetActiveTool(0);  // it serves for one window
    if (wheelBefore != kNoWheel && activeWheel() == kNoWheel) {
      m_previousWheel = wheelBefore;
      m_currentWheel = kNoWheel;
    }
    m_buttonTag = m_barObserver->takeClickedTag();
    m_flyoutTag = m_barObserver->takeFlyoutTag();
  });
  return used;
}

bool OrbitorInterface::onMouseRightDown(double x, double y) {
  const auto [px, py] = toPixel(x, y, !m_wrapping);  // a drag that goes on keeps its count
  return guarded([&] { return m_manager->OnRightMouseDown(px, py); });
}

bool OrbitorInterface::onMouseRightUp(double x, double y) {
  const auto [px, py] = toPixel(x, y, false);
  return guarded([&] { return m_manager->OnRightMouseUp(px, py); });
}

// What is left for the host

unsigned OrbitorInterface::getNavBarButtonContextMenuTag() const {
  return m_barObserver ? m_barObserver->getContextMenuTag() : 0;
}

unsigned OrbitorInterface::getMenuID() {
  return unsigned(m_renderer ? m_renderer->TakeMenuID() : Orbitor::MenuID::None);
}

unsigned OrbitorInterface::getCurrentCursorID() const {
  return unsigned(m_renderer ? m_renderer->GetAppliedCursorID() : Orbitor::CursorID::Arrow);
}

// The 3D mouse

bool OrbitorInterface::isSpaceMouseEnabled() { return LumivistSpaceMouse::isEnabled(); }

bool OrbitorInterface::isSpaceMouseEvent(const krInput::NativeEvent& message) const {
  return m_spaceMouse && message.message == LumivistSpaceMouse::messageNumber();
}

void OrbitorInterface::onSpaceMouse(const krInput::Event* event) {
  if (event && isSpaceMouseEvent(event->getNativeEvent()))
    guarded([&] { m_spaceMouse->handle(event->getNativeEvent()); });
}

}  // namespace krViewing
